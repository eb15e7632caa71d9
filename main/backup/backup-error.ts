import type { BackupFailureCode } from '../../bridge/records/backup-notes.ts'
import { DISK_FULL, isDiskFull } from '../../ground/error-code.ts'
import { BackupSourceError, backupSourceFailure, type SourceOperation } from './source-error.ts'

/** A failure whose message the person is to read. Of any other, a backup shows nothing but a fixed sentence. */
export class BackupError extends Error {
  /** By which the window explains it. */
  readonly code: BackupFailureCode | undefined

  constructor(message: string, code?: BackupFailureCode) {
    super(message)
    this.code = code
  }
}

export const failureCode = (error: unknown) =>
  error instanceof BackupError || error instanceof BackupSourceError ? error.code : undefined

/** Scheme, host and path: without a login, a query or a fragment. Empty for what is no address. */
export function safeUrl(text: string): string {
  const address = URL.parse(text)
  return address ? `${address.protocol}//${address.host}${address.pathname}` : ''
}

const LABEL = /(?:api[ _-]?key|token|password|authorization)\\?["']?\s*[:=]\s*/
const QUOTED = /\\".*?(?:\\"|$)|"(?:[^"\\]|\\.)*"?|'(?:[^'\\]|\\.)*'?/
const BARE = /(?:(?:bearer|basic|digest|negotiate|token|bot)\s+)?(?:"[^"]*"|'[^']*'|[^\s,;]+)/
const LABELLED_SECRET = new RegExp(`(${LABEL.source})(?:${QUOTED.source}|${BARE.source})`, 'gis')

/** The text of any failure that may be shown, logged or stored. */
export function safeBackupError(error: unknown): string {
  if (error instanceof BackupSourceError) return new BackupSourceError(error.context, error.code, error.status).message
  if (isDiskFull(error)) return DISK_FULL
  if (!(error instanceof BackupError)) {
    return 'Backup source or verification operation failed; request details were omitted to avoid saving credentials.'
  }
  return error.message.replace(/https?:\/\/\S+/gi, safeUrl).replace(LABELLED_SECRET, '$1[redacted]')
}

/** Reads from a backend, and lets none of its words out when that fails. */
export async function sourceRead<Value>(read: () => Promise<Value>, operation: SourceOperation): Promise<Value> {
  try {
    return await read()
  } catch (error) {
    if (error instanceof BackupError) throw new BackupError(safeBackupError(error), error.code)
    throw backupSourceFailure(error, { operation })
  }
}
