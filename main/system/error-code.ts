/** What the operating system calls a failure, such as "EEXIST". */
export const errorCode = (error: unknown) => (error as NodeJS.ErrnoException | null | undefined)?.code

export const isMissing = (error: unknown) => errorCode(error) === 'ENOENT'
