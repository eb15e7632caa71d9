import type { RequestFailure } from '../../bridge/reply.ts'
import { messageOf } from '../../ground/message-of.ts'

/** What the main process said, without the words that the road to the window puts before it. */
export const requestFailure = (failure: unknown) =>
  messageOf(failure).replace(/^Error invoking remote method '[^']*': (?:Error: )?/, '')

/** The same, with what has become of the request. One that says nothing of that may have done its work. */
export function refusalOf(failure: unknown): RequestFailure {
  const { outcome = 'unknown', reason } = (failure ?? {}) as Partial<RequestFailure>
  return { message: requestFailure(failure), outcome, reason }
}
