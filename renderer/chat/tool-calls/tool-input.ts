/** The arguments of a tool call as the companion wrote them: nothing about them is certain. */
export type ToolInput = Record<string, unknown>

export const asToolInput = (input: unknown): ToolInput =>
  typeof input === 'object' && input !== null ? (input as ToolInput) : {}

/** The argument when it is text, without the blanks around it; else nothing. */
export function textOf(input: unknown, key: string): string {
  const value = asToolInput(input)[key]
  return typeof value === 'string' ? value.trim() : ''
}

const SUMMARY_KEYS = ['command', 'cmd', 'file_path', 'path', 'pattern', 'query', 'url', 'description', 'prompt']

/** The one argument that says most about a call. */
export function toolSummary(toolInput: unknown): string {
  const input = asToolInput(toolInput)
  for (const key of SUMMARY_KEYS) {
    const value = input[key]
    if (typeof value === 'string' && value.trim()) return value.trim()
    if (Array.isArray(value) && value.every(item => typeof item === 'string')) return value.join(' ')
  }
  return ''
}
