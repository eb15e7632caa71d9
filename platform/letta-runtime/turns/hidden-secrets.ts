// A companion's commands know its secrets, and the model and the transcript never do.
import type { ToolResult } from '../tools/tool.ts'

/** A shorter value is in every other line, and keeps nobody out. */
const SHORTEST = 4
/** Up to here it counts only as a word of its own. */
const SHORT = 8

/** As programs print them: as they are, a line of a key alone, or in another program's writing. */
const formsOf = (value: string) => [
  value.trim(),
  ...value.split('\n').map(line => line.trim()),
  JSON.stringify(value).slice(1, -1),
  encodeURIComponent(value.toWellFormed()),
  Buffer.from(value).toString('base64').replace(/=+$/, ''),
]

const literally = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

export function withoutSecrets(result: ToolResult, secrets: Record<string, string>): ToolResult {
  const names = new Map(
    Object.entries(secrets).flatMap(([name, value]) => formsOf(value).map(form => [form, name] as const)),
  )
  const forms = [...names.keys()].filter(({ length }) => length >= SHORTEST).sort((a, b) => b.length - a.length)
  if (forms.length === 0) return result
  const patterns = forms.map(form => (form.length < SHORT ? `(?<!\\w)${literally(form)}(?!\\w)` : literally(form)))
  const all = new RegExp(patterns.join('|'), 'g')
  const content = result.content.map(part =>
    part.type === 'text' ? { ...part, text: part.text.replace(all, form => `[secret ${names.get(form)}]`) } : part,
  )
  return { ...result, content }
}
