/**
 * Replaces a piece of a text. A model writes plain line breaks, also for a file that has those of Windows, or both kinds:
 * what isn't changed keeps its own.
 */
export function replaceText(content: string, old: string, next: string, all = false): string {
  if (old === '') throw new Error('The text to replace is empty.')
  const wanted = plainBreaks(old)
  const pattern = wanted.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replaceAll('\n', '\r?\n')
  const found = [...content.matchAll(new RegExp(pattern, 'g'))]
  if (found.length === 0) throw new Error('The text to replace was not found. Read the file again and copy it exactly.')
  if (found.length > 1 && !all)
    throw new Error(`The text to replace stands there ${found.length} times. Give more of what surrounds it.`)

  const given = plainBreaks(next)
  const same = sameEnds(wanted, given)
  const inserted = given.slice(same.start, given.length - same.end)
  const pieces: string[] = []
  let rest = 0
  for (const { index, 0: match } of found) {
    const from = index + placeIn(match, same.start)
    const to = index + placeIn(match, wanted.length - same.end)
    pieces.push(content.slice(rest, from), inserted.replaceAll('\n', breakAt(content, from)))
    rest = to
  }
  return pieces.join('') + content.slice(rest)
}

const plainBreaks = (text: string) => text.replaceAll('\r\n', '\n')

/** How much both texts have in common at their start and at their end. */
function sameEnds(one: string, other: string): { start: number; end: number } {
  const most = Math.min(one.length, other.length)
  let start = 0
  while (start < most && one[start] === other[start]) start++
  let end = 0
  while (end < most - start && one.at(-1 - end) === other.at(-1 - end)) end++
  return { start, end }
}

/** Where a place of the text with plain line breaks lies in the text as it is. */
function placeIn(text: string, place: number): number {
  let at = 0
  for (let passed = 0; passed < place; passed++) at += text.startsWith('\r\n', at) ? 2 : 1
  return at
}

/** The line break that is usual there: that of the line before, or else of the next one. */
function breakAt(content: string, place: number): string {
  const before = content.lastIndexOf('\n', place - 1)
  const at = place > 0 && before >= 0 ? before : content.indexOf('\n', place)
  return at > 0 && content[at - 1] === '\r' ? '\r\n' : '\n'
}
