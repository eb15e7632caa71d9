import type { SendMessageInput } from '../../../bridge/requests/chat.ts'

/** Who sends: the person, or the application by itself. */
export type SendOrigin = 'human' | 'controller'

/** One message on its way. */
export interface Send {
  input: SendMessageInput
  origin: SendOrigin
  /** When it was handed in, however long it has waited since. */
  sentAt: string
  /** Ends when the person stops the send or the connection ends. */
  signal: AbortSignal
  /** Takes the chat for this send; fails when something else has it. */
  reserve(chatId: string): void
  /** Told of a chat that was made for this message. */
  madeChat(chatId: string): void
  /** From here on the message may have left. */
  submissionPossible(): void
}
