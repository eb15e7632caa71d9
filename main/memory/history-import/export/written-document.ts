import { fieldsOf, listOf, textOf } from '../../../../ground/is-record.ts'

const PROSE = /markdown|^document$|\.(?:md|txt)$/i

/**
 * What an assistant wrote with such a call into a panel beside the conversation, as a letter or a plan; of a later change,
 * its new words. Empty when it wrote none.
 */
export function writtenDocument(input: unknown): string {
  const { content, file_text, new_str, updates, type, path } = fieldsOf(input)
  const changes = listOf(updates).map(update => fieldsOf(update).replacement)
  const words = [content, file_text, new_str, ...changes].map(textOf).join('\n').trim()
  const kind = textOf(type) || textOf(path)
  if (!words || !kind || PROSE.test(kind)) return words && `\n${words}\n`
  return `\n\`\`\`\`\n${words}\n\`\`\`\`\n`
}
