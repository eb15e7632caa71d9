/** The arguments of a tool call as the companion wrote them: nothing about them is certain. */
export type ToolInput = Record<string, unknown>

export const asToolInput = (input: unknown): ToolInput =>
  typeof input === 'object' && input !== null ? (input as ToolInput) : {}

/** The argument when it is text, without the blanks around it; else nothing. */
export function textOf(input: unknown, key: string): string {
  const value = asToolInput(input)[key]
  return typeof value === 'string' ? value.trim() : ''
}
