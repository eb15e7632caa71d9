import { splitFront } from './front-block.ts'

/** In one line, and alone: what goes on below it is somebody's own. */
const DESCRIPTION = /^description: ([^\r\n]+)\r?\n(?![ \t])/m

/** In one line, without the signs of headings. */
export const beginningOf = (text: string) =>
  text
    .replace(/\s+/g, ' ')
    .slice(0, 150)
    .toWellFormed()
    .replace(/(?<![^ ])#+ /g, '')
    .replace(/^[\s"']+|[\s"']+$/g, '')

/** Whether nobody has said what a note is about: its description is how it begins, or began before lines were added. */
export const isBeginning = (about: string, body: string) =>
  body.split('\n', 20).some((_, last, lines) => beginningOf(lines.slice(0, last + 1).join('\n')) === beginningOf(about))

/** Such a description changes with its note: of one in a folder, prompts show nothing else. */
export function withBeginning(text: string, before: string): string {
  const [now, old] = [text, before].map(splitFront)
  const [line, about] = DESCRIPTION.exec(old?.block ?? '') ?? []
  if (!now || !old || !line || !about || DESCRIPTION.exec(now.block)?.[0] !== line) return text
  if (!isBeginning(about, old.body)) return text
  // A title that somebody also gave as the description is right as long as the note has it.
  if (beginningOf(about) !== beginningOf(old.body) && isBeginning(about, now.body)) return text
  return text.replace(line, () => line.replace(about, () => beginningOf(now.body) || about))
}
