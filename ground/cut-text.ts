const characters = new Intl.Segmenter()
/** An emoji that is joined of many takes as much. */
const LONG_CHARACTER = 64

/** The first `length` units, or fewer where that would cut through what is read as one character. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const from = Math.max(0, length - LONG_CHARACTER)
  const around = text.slice(from, length + LONG_CHARACTER)
  return text.slice(0, from + characters.segment(around).containing(length - from)!.index)
}

export const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

/** One line of at most `length` characters, the dots of a longer one included. No space stands before them. */
export function shortLine(text: string, length: number): string {
  const line = oneLine(text)
  return line.length > length ? `${cutText(line, length - 1).trimEnd()}…` : line
}
