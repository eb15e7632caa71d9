import type { NotSubmittedReply } from '../../../bridge/records/chat.ts'
import type { SendMessageInput } from '../../../bridge/requests/chat.ts'
import { AdmissionUnsettled } from '../../execution/owner/ownership.ts'
import { describeConnectionError } from '../../live/connection-error.ts'
import type { Live } from '../../live/live.ts'
import { UnreadableAttachment } from './pdf-text.ts'

/** A reply, a send or a handed-over message has the chat. */
export class StillWorking extends Error {
  override name = 'StillWorking'

  constructor() {
    super('This chat is still working. Stop it or wait for it to finish.')
  }
}

/** Ruror Oviva has refused the message, so it surely didn't leave. */
export class NeverSent extends Error {
  override name = 'NeverSent'
}

/** The person has to choose where the chat runs before anything is sent. */
export class DestinationRequired extends Error {
  override name = 'DestinationRequired'
}

/** Tells the window that a message never left, and whether it may go later. */
export function notSubmitted(
  { settings }: Live,
  { otid, conversationId }: SendMessageInput,
  failure: unknown,
): NotSubmittedReply {
  const reason = reasonOf(failure)
  return {
    kind: 'not-submitted',
    clientMessageId: otid,
    conversationId,
    error: describeConnectionError(failure, settings.getConnectionConfig()),
    ...(reason && { reason }),
  }
}

function reasonOf(failure: unknown): NotSubmittedReply['reason'] {
  if (failure instanceof StillWorking || failure instanceof AdmissionUnsettled) return 'retry-later'
  if (failure instanceof UnreadableAttachment) return 'unreadable-attachment'
  return failure instanceof DestinationRequired ? 'destination-required' : undefined
}
