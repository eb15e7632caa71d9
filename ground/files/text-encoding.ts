// Tells from a file's bytes how its text is written. Not everybody's programs write UTF-8.

export interface TextEncoding {
  /** As `TextDecoder` knows it. */
  name: 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252'
  /** Some of its bytes are no characters. */
  isDamaged?: true
}

/** Null for what is no text. `isWhole`: the bytes don't end in the middle of a file. */
export function textEncoding(bytes: Uint8Array, isWhole = true): TextEncoding | null {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return { name: 'utf-16le' }
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return { name: 'utf-16be' }
  if (bytes.includes(0) || hasManyControls(bytes)) return null
  if (isUtf8(bytes)) return { name: 'utf-8' }
  const { characters, strays } = countedIn(bytes, isWhole)
  if (strays === 0) return { name: 'utf-8' }
  // Latin-1 is a part of it.
  return characters > strays ? { name: 'utf-8', isDamaged: true } : { name: 'windows-1252' }
}

function isUtf8(bytes: Uint8Array): boolean {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    return true
  } catch {
    return false
  }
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
