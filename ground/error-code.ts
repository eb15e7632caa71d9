/** What the operating system calls a failure, such as "EEXIST". */
export const errorCode = (error: unknown) => (error as NodeJS.ErrnoException | null | undefined)?.code

export const isMissing = (error: unknown) => errorCode(error) === 'ENOENT'

const NEVER_LEFT = ['ENOTFOUND', 'EAI_AGAIN', 'ECONNREFUSED', 'ENETUNREACH', 'EHOSTUNREACH', 'UND_ERR_CONNECT_TIMEOUT']

/** The code of a failed `fetch` that never reached anybody; after every other failure it may have. */
export function unreachedCode(failure: unknown): string | undefined {
  const { cause } = (failure ?? {}) as { cause?: unknown }
  const { code, errors } = (errorCode(cause) ? cause : (failure ?? {})) as { code?: string; errors?: unknown[] }
  // Only a server with several addresses has a list of errors: none of them took the connection.
  return errors || NEVER_LEFT.some(name => name === code) ? code : undefined
}

/** For a file that may not be there: `readFile(path, 'utf8').catch(nullWhenMissing)`. */
export function nullWhenMissing(error: unknown): null {
  if (isMissing(error)) return null
  throw error
}

export const isDiskFull = (error: unknown) =>
  [error, (error as Error | undefined)?.cause].some(failure => errorCode(failure) === 'ENOSPC')

/** The code of a failed git command, which says it in words alone. */
export const gitErrorCode = (complaint: string) =>
  /No space left on device|Out of diskspace/.test(complaint) ? { code: 'ENOSPC' } : {}

export const DISK_FULL = 'The disk is full. Free some space, then try again.'
