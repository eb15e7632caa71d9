// A backend's own failure may quote addresses, tokens and bodies. What is stored, logged or shown of it is only this.
import { SOURCE_CODES, type SourceCode } from '../../bridge/records/backup-notes.ts'
import { isCount } from './values.ts'

/**
 * Serves twice: the type below is derived from it, and `soundContext` checks against it at run
 * time.
 */
const OPERATIONS = [
  'messages.list',
  'agent.retrieve',
  'conversations.list',
  'metadata.recheck',
  'artifacts.capture',
  'git.capture',
  'schedules.list',
  'repositories.list',
  'repository.read',
  'passages.list',
] as const

export type SourceOperation = (typeof OPERATIONS)[number]

export interface SourceContext {
  operation: SourceOperation
  chat?: 'main' | 'named'
  page?: number
  /** Records read so far. */
  count?: number
  returned?: number
  limit?: number
}

export const CLOUD_PAGE_DEADLINE_MS = 60_000
export const CLOUD_EXPORT_DEADLINE_MS = 300_000

/** Request options that end the request after `ms`, whatever the client's own time-out, or earlier with `stop`. */
export const cloudDeadline = (ms: number, stop?: AbortSignal) => ({
  signal: AbortSignal.any([AbortSignal.timeout(ms), ...(stop ? [stop] : [])]),
})

/**
 * The message is put together only from values that passed a check here, so the original error's
 * text has no way into it. The same checked values stay readable as fields.
 */
export class BackupSourceError extends Error {
  override name = 'BackupSourceError'
  readonly context: SourceContext
  readonly code: SourceCode
  readonly status: number | undefined

  constructor(given: SourceContext, givenCode: SourceCode, givenStatus?: unknown) {
    const context = soundContext(given)
    const code = SOURCE_CODES.includes(givenCode) ? givenCode : 'request_failed'
    const status = failureStatus(givenStatus)
    // An undefined status spreads to nothing. A time-out on page 3 reads `Backup source operation
    // failed [operation=messages.list, page=3, code=request_timeout]. Request details omitted.`
    const details = Object.entries({ ...context, code, ...(status && { status }) }).map(pair => pair.join('='))
    super(`${labelOf(code, context.operation)} [${details.join(', ')}]. Request details omitted.`)
    this.context = context
    this.code = code
    this.status = status
  }
}

/**
 * Keeps HTTP error statuses only: 404 stays, 302 becomes undefined.
 */
export const failureStatus = (status: unknown) =>
  isCount(status) && status >= 400 && status <= 599 ? status : undefined

/**
 * Copies known fields one by one instead of spreading, so that a stray property can't end up in
 * the message. An unknown operation falls back to `messages.list`.
 */
function soundContext(given: SourceContext): SourceContext {
  const context: SourceContext = { operation: OPERATIONS.includes(given.operation) ? given.operation : 'messages.list' }
  if (given.chat === 'main' || given.chat === 'named') context.chat = given.chat
  for (const key of ['page', 'count', 'returned', 'limit'] as const) if (isCount(given[key])) context[key] = given[key]
  return context
}

/**
 * The operation matters only for codes that start with `cursor_`; the others are settled before it
 * is looked at.
 */
function labelOf(code: SourceCode, operation: SourceOperation): string {
  if (code === 'page_limit') return 'Backup page limit reached'
  if (code === 'capture_limit') return 'Backup capture limit reached'
  if (code === 'group_split') return "A message's parts don't fit in one backup page"
  if (!code.startsWith('cursor_')) return 'Backup source operation failed'
  if (operation === 'messages.list') return 'Incomplete messages'
  return operation === 'passages.list' ? 'Incomplete archival records' : 'Incomplete records'
}

type Link = Error & { code?: unknown; status?: unknown }

const TIMEOUT_NAMES = ['AbortError', 'TimeoutError', 'LettaAbortError', 'LettaTimeoutError']
const TIMEOUT_CODES = ['ETIMEDOUT', 'UND_ERR_CONNECT_TIMEOUT', 'UND_ERR_HEADERS_TIMEOUT', 'UND_ERR_BODY_TIMEOUT']
const CONNECTION_CODES = ['ECONNRESET', 'ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'EPIPE', 'UND_ERR_SOCKET']

/** The failure and its causes, four at most. */
export function causesOf(failure: unknown): Link[] {
  const chain: Link[] = []
  // The limit also ends a chain whose causes form a circle. Something thrown that isn't an Error
  // gives an empty chain.
  for (let link = failure; link instanceof Error && chain.length < 4; link = link.cause) chain.push(link)
  return chain
}

export const isTimeout = ({ name, code }: Link) =>
  TIMEOUT_NAMES.includes(name) || TIMEOUT_CODES.includes(code as string)

export const isConnectionFailure = ({ name, code }: Link) =>
  name === 'LettaConnectionError' || CONNECTION_CODES.includes(code as string)

/** Says what kind of failure it was, and nothing of its own words. */
export function backupSourceFailure(error: unknown, context: SourceContext): BackupSourceError {
  // One that was classified already keeps its code and status and isn't logged again. Where both
  // contexts have a field, the caller's wins.
  if (error instanceof BackupSourceError) {
    return new BackupSourceError({ ...error.context, ...context }, error.code, error.status)
  }
  const chain = causesOf(error)
  let code: SourceCode = 'request_failed'
  // A time-out anywhere in the chain goes first: a `LettaConnectionError` caused by `ETIMEDOUT`
  // counts as `request_timeout`, not as `connection_failed`.
  if (chain.some(isTimeout)) code = 'request_timeout'
  else if (chain.some(isConnectionFailure)) code = 'connection_failed'
  // Read from the outermost failure only, not from its causes. Anything can be thrown, even null,
  // hence the `?.`.
  const own = (error as Link | null | undefined)?.status
  const status = typeof own === 'number' ? own : undefined
  // Outermost first, for example `LettaConnectionError <- Error:ECONNRESET`. Numeric codes, such
  // as those of a DOMException, are left out.
  const kinds = chain.map(link => `${link.name || '?'}${typeof link.code === 'string' ? `:${link.code}` : ''}`)
  console.warn(
    `[backup] ${context.operation} failed: ${code}${status ? ` status ${status}` : ''} (${kinds.join(' <- ')})`,
  )
  return new BackupSourceError(context, code, status)
}
