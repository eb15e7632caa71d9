/**
 * Changes a text up to the last closing tag in it. Behind that no element ends, and a pattern for whole elements would
 * look from each further opening to the very end: the square of the length, in a text that anybody may have sent.
 */
export function withinElements(text: string, closing: string, change: (text: string) => string): string {
  const last = text.lastIndexOf(closing)
  if (last === -1) return text
  let end = last + closing.length
  while (end < text.length && /\s/.test(text[end]!)) end++
  return change(text.slice(0, end)) + text.slice(end)
}
