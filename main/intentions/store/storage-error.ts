// A failure of the database, told apart from a refusal. Its own words may hold a path or what the person said, so only
// known codes and bare frames reach the log.
import { collectStorageMetadata } from './storage-metadata.ts'
import { isWhole } from './value-rules.ts'

const words = (list: string) => list.trim().split(/\s+/)

const SQLITE_CODES = ['ERR_SQLITE_ERROR', 'ERR_SQLITE_BUSY']
const FILE_CODES = words(`EACCES EPERM ENOENT EEXIST ENOSPC EDQUOT EROFS EIO EBUSY EMFILE ENFILE ENOTDIR EISDIR
  ENOTEMPTY EINVAL EBADF ELOOP ENAMETOOLONG EXDEV ENODEV ENXIO`)
const SYSCALLS = words(`open close read write fsync fdatasync ftruncate truncate stat lstat fstat statfs mkdir chmod
  unlink rename`)
const SQLITE_IOERR = 10
/** In SQLite's order, from 1. */
const IOERR_SUBTYPES = words(`READ SHORT_READ WRITE FSYNC DIR_FSYNC TRUNCATE FSTAT UNLOCK RDLOCK DELETE BLOCKED NOMEM
  ACCESS CHECKRESERVEDLOCK LOCK CLOSE DIR_CLOSE SHMOPEN SHMSIZE SHMLOCK SHMMAP SEEK DELETE_NOENT MMAP GETTEMPPATH
  CONVPATH VNODE AUTH BEGIN_ATOMIC COMMIT_ATOMIC ROLLBACK_ATOMIC DATA CORRUPTFS IN_PAGE`)
const INT_MAX = 2 ** 31 - 1

export class IntentionsStorageError extends Error {
  override readonly name = 'IntentionsStorageError'
  readonly operation: string
  readonly code: string | undefined
  readonly errcode: number | undefined

  /** `operation` completes "Intentions storage could not …". */
  constructor(operation: string, code?: string, errcode?: number) {
    const details = [code, errcode !== undefined && `SQLite ${errcode}`].filter(Boolean).join('; ')
    super(
      `Intentions storage could not ${operation}${details && ` (${details})`}. Your stored data has not been reset.`,
    )
    this.operation = operation
    this.code = code
    this.errcode = errcode
  }
}

/** Anything may have been thrown, also something that fails when it is looked at. */
function looking<Value>(look: () => Value): Value | undefined {
  try {
    return look()
  } catch {
    return undefined
  }
}

const fieldOf = (failure: unknown, name: string) => looking(() => (failure as Record<string, unknown>)[name])
const isReported = (failure: unknown) => looking(() => failure instanceof IntentionsStorageError) === true

function isIntentionsStorageError(failure: unknown): boolean {
  const code = fieldOf(failure, 'code')
  return isReported(failure) || (typeof code === 'string' && /^ERR_SQLITE_[A-Z0-9_]{1,64}$/.test(code))
}

/** Logs a failure once, and gives the error that stands for it. `path` is given while the database is being opened. */
export function reportIntentionsStorageError(failure: unknown, operation: string, path?: string) {
  if (isReported(failure)) return failure as IntentionsStorageError
  const given = fieldOf(failure, 'code')
  const code = [...SQLITE_CODES, ...FILE_CODES].find(known => known === given)
  const number = fieldOf(failure, 'errcode')
  const errcode = isWhole(number, 0, INT_MAX) ? (number as number) : undefined
  looking(() =>
    console.error('[intentions] Storage operation failed', {
      operation,
      category: categoryOf(failure, code),
      ...(code && { code }),
      ...(errcode !== undefined && resultCodes(errcode)),
      ...systemFacts(failure, code),
      ...(path !== undefined && { initializationMetadata: collectStorageMetadata(path) }),
      stack: safeStack(failure),
    }),
  )
  return new IntentionsStorageError(operation, code, errcode)
}

/** A failure of the database is logged and put into words; any other comes back as it is. */
export const describeStorageFailure = (failure: unknown, operation: string): unknown =>
  isIntentionsStorageError(failure) ? reportIntentionsStorageError(failure, operation) : failure

function categoryOf(failure: unknown, code: string | undefined): string {
  if (code) return SQLITE_CODES.includes(code) ? 'SQLiteError' : 'FilesystemError'
  return looking(() => failure instanceof Error) ? 'Error' : 'UnknownError'
}

function resultCodes(errcode: number) {
  const codes = { errcode, primaryCode: errcode & 255, extendedCode: errcode }
  if (codes.primaryCode !== SQLITE_IOERR) return codes
  const subtype = errcode === SQLITE_IOERR ? '' : `_${IOERR_SUBTYPES[(errcode >> 8) - 1] ?? 'UNKNOWN_SUBTYPE'}`
  return { ...codes, sqliteSymbol: `SQLITE_IOERR${subtype}` }
}

function systemFacts(failure: unknown, code = '') {
  const errno = fieldOf(failure, 'errno')
  const syscall = SYSCALLS.find(known => known === fieldOf(failure, 'syscall'))
  return {
    ...(SQLITE_CODES.includes(code) && {
      windowsNativeCode: 'unavailable',
      windowsNativeCodeReason: "The SQLite binding does not expose the operating system's native error.",
    }),
    ...(isWhole(errno, -INT_MAX - 1, INT_MAX) && {
      reportedErrno: errno,
      errnoSource: 'error.errno_not_windows_last_error',
    }),
    ...(syscall && { reportedSyscall: syscall, syscallSource: 'error.syscall' }),
  }
}

const FRAME = /^\s+at (?:async )?(?:([\w$]+(?:\.[\w$]+)*) \((.+):(\d+:\d+)\)|([^()]+):(\d+:\d+))$/
const SOURCE_FILE = /^[\w.-]+\.(?:[cm]?[jt]s|[jt]sx)$/

/** The frames without their folders. */
function safeStack(failure: unknown): string[] {
  const stack = fieldOf(failure, 'stack')
  if (typeof stack !== 'string') return []
  const lines = stack.slice(0, 16_384).split('\n').slice(1, 41)
  return lines.flatMap(line => {
    const [, name, namedFile, namedPlace, bareFile, barePlace] = FRAME.exec(line) ?? []
    // The application's own modules are named by an address that is no more than a path.
    const location = (namedFile ?? bareFile ?? '').replace(/^file:\/\//, '')
    const file = location.split(/[/\\]/).at(-1)!
    if (/[?#]|:\/\//.test(location) || !SOURCE_FILE.test(file)) return []
    return name ? `at ${name} (${file}:${namedPlace})` : `at ${file}:${barePlace}`
  })
}
