// How a text lies in its file. Decoding and encoding again gives the same bytes, whatever they were, so that an edit
// touches nothing beside itself.

export interface TextForm {
  /** For a person; null for UTF-8, the usual one. */
  name: string | null
  /** As `TextDecoder` knows it. */
  encoding: string
  decode(bytes: Uint8Array): string
  /** Fails for a character that the form can't hold. */
  encode(text: string): Buffer
}

const MARK = '\uFEFF'

const utf8: TextForm = {
  name: null,
  encoding: 'utf-8',
  decode: bytes => new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes),
  encode: text => Buffer.from(text),
}

const utf16 = (encoding: 'utf-16le' | 'utf-16be'): TextForm => ({
  name: 'UTF-16',
  encoding,
  decode: bytes => new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes),
  encode(text) {
    const bytes = Buffer.from(text, 'utf16le')
    return encoding === 'utf-16le' ? bytes : bytes.swap16()
  },
})

const ALL_BYTES = Uint8Array.from({ length: 256 }, (_, byte) => byte)
const WINDOWS = new TextDecoder('windows-1252').decode(ALL_BYTES)
const BYTE_OF = new Map([...WINDOWS].map((character, byte) => [character, byte]))

/** Latin-1 is a part of it. */
const windows1252: TextForm = {
  name: 'Windows-1252',
  encoding: 'windows-1252',
  decode: bytes => new TextDecoder('windows-1252').decode(bytes),
  encode: text =>
    Buffer.from(
      Array.from(text, character => {
        const byte = BYTE_OF.get(character)
        if (byte === undefined)
          throw new Error(`The file is written in Windows-1252, which has no “${character}”. Nothing was changed.`)
        return byte
      }),
    ),
}

/** Bytes that belong to no character become lone surrogates from U+DC80 on, which no text has otherwise. */
const damagedUtf8: TextForm = {
  name: 'UTF-8 with damaged characters',
  encoding: 'utf-8',
  decode(bytes) {
    let text = ''
    for (const { start, end, isStray } of runsOf(bytes)) {
      const run = bytes.subarray(start, end)
      text += isStray ? String.fromCharCode(...Array.from(run, byte => 0xdc00 + byte)) : utf8.decode(run)
    }
    return text
  },
  encode: text =>
    Buffer.concat(
      text
        .split(/((?<![\uD800-\uDBFF])[\uDC80-\uDCFF])/)
        .map((piece, index) => (index % 2 === 1 ? Buffer.of(piece.charCodeAt(0) - 0xdc00) : Buffer.from(piece))),
    ),
}

/** Null for what is no text. `isWhole`: the bytes don't end in the middle of a file. */
export function textForm(bytes: Uint8Array, isWhole = true): TextForm | null {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return utf16('utf-16le')
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return utf16('utf-16be')
  if (bytes.includes(0) || hasManyControls(bytes)) return null
  let strays = 0
  let characters = 0
  for (const run of runsOf(bytes)) {
    const isCutOff = !isWhole && run.end === bytes.length && run.end - run.start < 4
    if (run.isStray && !isCutOff) strays += run.end - run.start
    characters += run.characters
  }
  if (strays === 0) return utf8
  return characters > strays ? damagedUtf8 : windows1252
}

/** The invisible character by which some programs know the form. */
export const markOf = (text: string) => (text.startsWith(MARK) ? MARK : '')

function hasManyControls(bytes: Uint8Array): boolean {
  let controls = 0
  const seen = bytes.subarray(0, 8192)
  for (const byte of seen) if (byte < 32 && !(byte >= 8 && byte <= 13) && byte !== 27) controls++
  return controls > seen.length / 20
}

interface Run {
  start: number
  end: number
  isStray: boolean
  /** Those of more than one byte. */
  characters: number
}

/** The bytes cut into pieces of good UTF-8 and of bytes that are none. */
function* runsOf(bytes: Uint8Array): Generator<Run> {
  let run: Run = { start: 0, end: 0, isStray: false, characters: 0 }
  for (let at = 0; at < bytes.length; ) {
    const length = lengthAt(bytes, at)
    if ((length === 0) !== run.isStray) {
      if (run.end > run.start) yield run
      run = { start: at, end: at, isStray: length === 0, characters: 0 }
    }
    at += length || 1
    run.end = at
    if (length > 1) run.characters++
  }
  if (run.end > run.start) yield run
}

/** How many bytes the character there has; 0 when it is none. */
function lengthAt(bytes: Uint8Array, at: number): number {
  const first = bytes[at]!
  if (first < 0x80) return 1
  const length =
    first >= 0xc2 && first < 0xe0 ? 2 : first >= 0xe0 && first < 0xf0 ? 3 : first >= 0xf0 && first < 0xf5 ? 4 : 0
  for (let next = 1; next < length; next++) if ((bytes[at + next]! & 0xc0) !== 0x80) return 0
  const second = bytes[at + 1]!
  // Longer than need be, halves of a pair, or beyond the last character.
  if ((first === 0xe0 && second < 0xa0) || (first === 0xed && second >= 0xa0)) return 0
  if ((first === 0xf0 && second < 0x90) || (first === 0xf4 && second >= 0x90)) return 0
  return length
}
