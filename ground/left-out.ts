// Models that are to write a whole text anew write "… (rest unchanged)" in place of what they don't change. It would be gone.

/** Dots that stand alone, but neither "...options" or Python's empty body in code, nor "…and then" in a story. */
const DOTS = String.raw`(?![ \t]+\.{3}$)[^\p{L}\p{N}\n]*(?:…|\.{3})(?![\p{L}\p{N}_$([{'"]).*`
const REMARK = String.raw`[ \t]*[([<.…].*\bunchanged\b.*`
const LEFT_OUT = new RegExp(`^(?:${DOTS}|${REMARK})`, 'gimu')

const leftOutIn = (text: string): string[] => (text.match(LEFT_OUT) ?? []).map(line => line.trim())

/** `before`: what the new text replaces. Its own lines may stand there again. */
export function refuseLeftOut(text: string, before: string): void {
  if (before.trim() === '') return
  const lines = leftOutIn(text)
  const linesBefore = leftOutIn(before)
  // Of a poem that is corrected or translated no line is gone.
  if (lines.length <= linesBefore.length && text.split('\n').length >= before.split('\n').length) return
  const line = lines.find(line => !linesBefore.includes(line))
  if (line) throw new Error(`Nothing was replaced: write out what “${line}” stands for.`)
}
