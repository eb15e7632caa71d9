// Models that are to write a whole text anew write "… (rest unchanged)" in place of what they don't change. It would be gone.
// Others give the whole text where they are to add to it.
import { splitFront } from './front-block.ts'

const COMMENT = String.raw`(?://|\{?/\*|#|<!--)`
const DOTS = String.raw`(?:…|\.{3})`
/** Python's empty body. */
const EMPTY_BODY = String.raw`(?!\s+\.{3}$)`

/** Stand for lines: dots alone or in a comment, "… (as before)", "...old notes...", and what says so in words. */
const SURELY = [
  String.raw`^\s*${COMMENT}\s*${DOTS}`,
  String.raw`^${EMPTY_BODY}[\s*-]*[([]?${DOTS}(?:\s+\([^)]*\)|.*${DOTS})?[\s)\]]*$`,
  // "// Other functions stay the same" and "## Ingredients (unchanged)", but no sentence.
  String.raw`^\s*(?:${COMMENT}|${DOTS}|[([<]).{0,40}\b(?:unchanged|(?:remain|stay)s? the same|as (?:before|above|is|it is|they are)|omitted|existing code|rest of .*code)(?: here)?[^\p{L}.]*$`,
  // "// Existing imports", "<!-- Keep the rest. -->"
  String.raw`^\s*(?://|\{?/\*|<!--)\W*(?:(?:keep|the|your) )*(?:rest|remaining|existing|previous)\b.{0,35}$`,
  // "[The rest of the letter]", also behind a sentence
  String.raw`(?:^[\s*_>-]*|[.!?…]["”]?\s+)[([](?=[^)\]]{0,60}\b(?:unchanged|rest(?! \d)|remaining|existing|previous|the same|same as (?:before|above)|omitted|as before)\b)[\p{L}\d\s'’.–-]+[)\]][\W_]*$`,
].map(mark => new RegExp(mark, 'iu'))
/** May stand for lines, unlike "...options" in code and "…and then" in a story. */
const PERHAPS = new RegExp(String.raw`^${EMPTY_BODY}[^\p{L}\p{N}]*${DOTS}(?![\p{L}\p{N}_$([{'"./…])`, 'u')

const missingIn = (text: string, lines: string[]): string[] => {
  const there = new Set(text.split('\n').map(line => line.trim()))
  return lines.filter(line => line.trim() && !there.has(line.trim()))
}

/** `before`: what the new text replaces. What is only added to it stands for nothing else. */
export function refuseLeftOut(text: string, before: string): void {
  const lines = text.split('\n')
  // What stands above a note stays also when it's left out.
  const linesBefore = (splitFront(before)?.body ?? before).split('\n')
  if (missingIn(text, linesBefore).length === 0) return
  // Of a story that is corrected or translated no line is gone.
  const isShorter = lines.length < linesBefore.length
  const line = missingIn(before, lines).find(
    line => SURELY.some(mark => mark.test(line)) || (isShorter && PERHAPS.test(line)),
  )
  if (!line) return
  throw new Error(
    `Nothing was replaced: write out what “${line.trim()}” stands for. If it stands for no lines, word it differently.`,
  )
}

const bodyOf = (text: string) => (splitFront(text)?.body ?? text).trim().replaceAll('\r\n', '\n')

/** The same once more, below a heading of its own, may be wanted. */
export function refuseDoubled(added: string, before: string): void {
  const there = bodyOf(before)
  if (there.includes('\n') && bodyOf(added).startsWith(there))
    throw new Error(
      'Nothing was added: your text has all that stands there already. Give only what is new, or replace the piece that changes.',
    )
}

/** For whoever has written a text anew and still has the old one before it: what it has shortened unawares it can put back. */
export function toldShorter(text: string, before: string): string {
  const [had, has] = [before, text].map(text => bodyOf(text).split('\n').length) as [number, number]
  return 2 * has < had ? ` It had ${had} lines, and has ${has} now.` : ''
}
