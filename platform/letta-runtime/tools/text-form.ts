// How a text lies in its file. An edit works on the file's own bytes, each as a character of a string, so that it touches
// nothing beside itself, whatever they are.
import { type TextEncoding, textEncoding } from '../../../ground/files/text-encoding.ts'

export interface TextForm {
  /** For a person; null for UTF-8, the usual one. */
  name: string | null
  /** As `TextDecoder` knows it. */
  encoding: string
  /** How many bytes of the file are one character of the opened one. */
  unit: 1 | 2
  /** The invisible character by which some programs know the form, as it stands in an opened file. */
  mark: string
  open(bytes: Buffer): string
  /** Gives the very bytes that were opened. */
  close(opened: string): Buffer
  /** How a text stands in an opened file. Fails for a character that the form can't hold. */
  written(text: string): string
}

const byBytes = {
  unit: 1 as const,
  open: (bytes: Buffer) => bytes.toString('latin1'),
  close: (opened: string) => Buffer.from(opened, 'latin1'),
}

const utf8: TextForm = {
  ...byBytes,
  name: null,
  encoding: 'utf-8',
  mark: '\xef\xbb\xbf',
  written: text => Buffer.from(text).toString('latin1'),
}

const damagedUtf8: TextForm = { ...utf8, name: 'UTF-8 with damaged characters' }

const utf16 = (encoding: 'utf-16le' | 'utf-16be'): TextForm => {
  const turned = (bytes: Buffer) => (encoding === 'utf-16le' ? bytes : bytes.swap16())
  return {
    name: 'UTF-16',
    encoding,
    unit: 2,
    mark: '\uFEFF',
    open: bytes => turned(Buffer.from(bytes)).toString('utf16le'),
    close: opened => turned(Buffer.from(opened, 'utf16le')),
    written: text => text,
  }
}

const ALL_BYTES = Uint8Array.from({ length: 256 }, (_, byte) => byte)
const BYTE_OF = new Map(
  Array.from(new TextDecoder('windows-1252').decode(ALL_BYTES), (character, byte) => [
    character,
    String.fromCharCode(byte),
  ]),
)

/** How older files hold a character, where that isn't as all do. */
export const byteOf = (character: string) => (character > '\x7f' ? BYTE_OF.get(character) : undefined)

const windows1252: TextForm = {
  ...byBytes,
  name: 'Windows-1252',
  encoding: 'windows-1252',
  mark: '',
  written: text =>
    text.replace(/[^\0-\x7f]/gu, character => {
      const byte = BYTE_OF.get(character)
      if (byte === undefined)
        throw new Error(`The file is written in Windows-1252, which has no “${character}”. Nothing was changed.`)
      return byte
    }),
}

const FORMS: Record<TextEncoding['name'], TextForm> = {
  'utf-8': utf8,
  'utf-16le': utf16('utf-16le'),
  'utf-16be': utf16('utf-16be'),
  'windows-1252': windows1252,
}

/** Null for what is no text. `isWhole`: the bytes don't end in the middle of a file. */
export function textForm(bytes: Buffer, isWhole = true): TextForm | null {
  const encoding = textEncoding(bytes, isWhole)
  return encoding && (encoding.isDamaged ? damagedUtf8 : FORMS[encoding.name])
}
