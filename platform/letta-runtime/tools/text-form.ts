// How a text lies in its file. An edit works on the file's own bytes, each as a character of a string, so that it touches
// nothing beside itself, whatever they are.
import { isUtf8 } from 'node:buffer'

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

/** Latin-1 is a part of it. */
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

/** Null for what is no text. `isWhole`: the bytes don't end in the middle of a file. */
export function textForm(bytes: Buffer, isWhole = true): TextForm | null {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return utf16('utf-16le')
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return utf16('utf-16be')
  if (bytes.includes(0) || hasManyControls(bytes)) return null
  if (isUtf8(bytes)) return utf8
  const { characters, strays } = countedIn(bytes, isWhole)
  if (strays === 0) return utf8
  return characters > strays ? damagedUtf8 : windows1252
}

function hasManyControls(bytes: Uint8Array): boolean {
  let controls = 0
  const seen = bytes.subarray(0, 8192)
  for (const byte of seen) if (byte < 32 && !(byte >= 8 && byte <= 13) && byte !== 27) controls++
  return controls > seen.length / 20
}

/** The characters of more than one byte, and the bytes that belong to none. */
function countedIn(bytes: Uint8Array, isWhole: boolean): { characters: number; strays: number } {
  let characters = 0
  let strays = 0
  let last = 0
  for (let at = 0; at < bytes.length; ) {
    const length = bytes[at]! < 0x80 ? 1 : lengthAt(bytes, at)
    if (length > 1) characters++
    if (length === 0) strays++
    else last = at + length
    at += length || 1
  }
  const cutOff = bytes.length - last
  return { characters, strays: isWhole || cutOff > 3 ? strays : strays - cutOff }
}

/** How many bytes the character there has; 0 when it is none. */
function lengthAt(bytes: Uint8Array, at: number): number {
  const first = bytes[at]!
  const length =
    first >= 0xc2 && first < 0xe0 ? 2 : first >= 0xe0 && first < 0xf0 ? 3 : first >= 0xf0 && first < 0xf5 ? 4 : 0
  for (let next = 1; next < length; next++) if ((bytes[at + next]! & 0xc0) !== 0x80) return 0
  const second = bytes[at + 1]!
  // Longer than need be, halves of a pair, or beyond the last character.
  if ((first === 0xe0 && second < 0xa0) || (first === 0xed && second >= 0xa0)) return 0
  if ((first === 0xf0 && second < 0x90) || (first === 0xf4 && second >= 0x90)) return 0
  return length
}
