/** The words of whatever was thrown. */
export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/** What a failure says to a person. */
export function failureText(error: unknown): string {
  if ((error as NodeJS.ErrnoException | null)?.code === 'ENOSPC')
    return 'The disk is full. Free some space, then try again.'
  return messageOf(error)
}
