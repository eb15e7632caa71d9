/** The words of whatever was thrown. */
export function messageOf(failure: unknown): string {
  const message = (failure as { message?: unknown } | null | undefined)?.message
  return typeof message === 'string' ? message : String(failure)
}
