import { messageOf } from '../../ground/message-of.ts'

/** What the main process said, without the words that the road to the window puts before it. */
export const requestFailure = (failure: unknown) =>
  messageOf(failure).replace(/^Error invoking remote method '[^']*': (?:Error: )?/, '')
