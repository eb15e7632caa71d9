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

const asText = (value: unknown): string | null => {
  if (typeof value === 'string') return value.trim() || null
  return Array.isArray(value) && value.every(item => typeof item === 'string') ? value.join(' ') : null
}

/** The one argument that says most about a call. */
export const summaryKey = (toolInput: unknown): string | undefined =>
  SUMMARY_KEYS.find(key => asText(asToolInput(toolInput)[key]) !== null)

export function toolSummary(toolInput: unknown): string {
  const key = summaryKey(toolInput)
  return key === undefined ? '' : asText(asToolInput(toolInput)[key])!
}
