// A message that a turn is to answer: who sent it, whom the answer concerns, and what comes first.
import type { Connection } from '../audience.ts'
import type { TurnFinishedFrame } from '../protocol/pushed-frames.ts'
import type { Guest } from '../protocol/requests.ts'
import type { StoredMessage, UserMessage } from '../store/store.ts'
import { type Rights, rightsOf } from './rights.ts'

export interface Input extends Rights {
  message: UserMessage
  /** The socket that sent it and is asked for permissions; null for schedules. */
  from: Connection | null
  /** Told when its turn begins. Until then the sender keeps it, also over the end of the runtime. */
  begins?(): void
  /** Told once, however its turn ends. */
  done?(outcome: Outcome): void
}

export interface Outcome {
  stopReason: TurnFinishedFrame['stop_reason']
  error?: string
  detail?: string
  /** Of an answer that ended by itself: the active messages, as its model has read and written them. */
  messages?: StoredMessage[]
}

export const inputOf = (message: UserMessage, rights: Rights): Input => ({ message, from: null, ...rightsOf(rights) })

/** The person comes before whoever writes from outside, and those whom they know before strangers. */
export const rankOf = ({ guest }: Input) => (guest ? (guest.known ? 1 : 2) : 0)

/** A chat on Telegram or Discord, in which strangers and others are apart. */
export const outsideChatOf = ({ known, origin: { accountId, chatId, threadId } }: Guest) =>
  JSON.stringify([known, accountId, chatId, threadId])

/** Each chat of strangers is one of its own, and so is everybody who uses the server. */
export const audienceOf = ({ client, guest }: Pick<Rights, 'client' | 'guest'> = { client: '' }) =>
  guest?.known === false ? outsideChatOf(guest) : client
