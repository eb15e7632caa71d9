// Models that are to write a whole text anew write "… (rest unchanged)" in place of what they don't change. It would be gone.

/** Dots that stand alone, but neither "...options" or Python's empty body in code, nor "…and then" in a story. */
const DOTS = String.raw`(?![ \t]+\.{3}$)[^\p{L}\p{N}\n]*(?:…|\.{3})(?![\p{L}\p{N}_$([{'"]).*`
const REMARK = String.raw`[ \t]*[([<.…].*\bunchanged\b.*`
const LEFT_OUT = new RegExp(`^(?:${DOTS}|${REMARK})`, 'gimu')

/** `before`: what the new text replaces. Its own lines may stand there again. */
export function refuseLeftOut(text: string, before: string): void {
  if (before.trim() === '') return
  const line = text.match(LEFT_OUT)?.find(line => !before.includes(line.trim()))
  if (line) throw new Error(`Nothing was replaced: write out what “${line.trim()}” stands for.`)
}
