import type { NotSubmittedReply } from '../../../bridge/records/chat.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import type { SendMessageInput } from '../../../bridge/requests/chat.ts'
import { describeConnectionError } from '../../live/connection-error.ts'
import type { Live } from '../../live/live.ts'

/** A reply, a send or a handed-over message has the chat. */
export const stillWorking = () =>
  new Refusal('This chat is still working. Stop it or wait for it to finish.', { reason: 'retry-later' })

/** The person has to choose where the chat runs before anything is sent. */
export const destinationRequired = (message: string) => new Refusal(message, { reason: 'destination-required' })

/** Ruror Oviva has refused a message that was handed to it: the window was told of a reply that will never come. */
export class NeverSent extends Refusal {}

const TOO_SLOW = 'The place where this chat runs took too long to answer. Try again in a moment.'

/** Tells the window that a message never left, and whether it may go later. */
export function notSubmitted(
  { settings }: Live,
  { otid, conversationId }: SendMessageInput,
  failure: unknown,
): NotSubmittedReply {
  const reason = failure instanceof Refusal ? failure.reason : undefined
  const error = describeConnectionError(failure, settings.getConnectionConfig())
  return {
    kind: 'not-submitted',
    clientMessageId: otid,
    conversationId,
    error: error.startsWith('Timed out waiting for') ? TOO_SLOW : error,
    ...(reason && { reason }),
  }
}
