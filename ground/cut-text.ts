/** The first `length` characters, or one fewer where that would cut through one that takes two. */
export function cutText(text: string, length: number): string {
  const cut = text.slice(0, length)
  return /[\uD800-\uDBFF]$/.test(cut) ? cut.slice(0, -1) : cut
}

export const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

/** One line of at most `length` characters, the dots of a longer one included. No space stands before them. */
export function shortLine(text: string, length: number): string {
  const line = oneLine(text)
  return line.length > length ? `${cutText(line, length - 1).trimEnd()}…` : line
}
