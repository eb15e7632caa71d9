// What Telegram and Discord have in common, as the rest of the gateway sees them.
import { setTimeout as wait } from 'node:timers/promises'
import { unreachedCode } from '../../../../ground/error-code.ts'

/** For whose words are passed on, when their name isn't given. */
export const ANOTHER_CHAT = 'another chat'

export interface IncomingFile {
  kind: 'image' | 'video' | 'voice' | 'audio' | 'file'
  name?: string | undefined
  mimeType?: string | undefined
  size?: number | undefined
  /** By what the platform hands it out. */
  source: string
  /** Who had sent it, when the message only answers it. */
  ownerId?: string
}

export interface ChatAddress {
  chatId: string
  threadId: string | null
}

/** Where a message of the companion's goes. */
export interface Receiver extends ChatAddress {
  /** The message that it answers, where several people talk. */
  answers?: string | undefined
  /** Ends a wait, not a request that has left. */
  signal: AbortSignal
  /** Shared by all that is sent together. */
  patience?: Patience | undefined
}

/** How long the platform may still have the companion wait. */
export interface Patience {
  leftMs: number
}

export interface Incoming extends ChatAddress {
  id: string
  chatType: 'direct' | 'group' | 'channel'
  chatName?: string | undefined
  serverId?: string | undefined
  senderId: string
  senderName: string
  /** "@name", which nobody else there has. */
  senderHandle?: string | undefined
  fromBot: boolean
  /** It mentions the bot, replies to it, or is a command for it. */
  addressed: boolean
  text: string
  files: IncomingFile[]
  /** By the platform's clock: it may have waited there for a night. */
  sentAt?: number | undefined
  /** Who had said what it answers. */
  replyTo?: string | undefined
  /** Their id; absent when it was the bot. */
  answeredId?: string | undefined
  /** The message's id, when it was the bot's. */
  answeredOwnId?: string | undefined
  /** Whose words it passes on. */
  forwardedFrom?: string | undefined
  /** Their id, where the platform tells. */
  forwardedId?: string | undefined
  /** The names of those whom its text calls "<@id>". */
  mentioned?: Record<string, string>
}

/** The message that began a turn. The runtime keeps it for the turn, so a new gateway can answer for one that ended. */
export type Origin = Pick<Incoming, 'chatId' | 'threadId' | 'chatType' | 'senderId' | 'serverId'> & {
  channel: string
  accountId: string
  room: string
  messageId: string
  /** The person had allowed or approved the sender, and the turn has the rights of such a one. */
  wasKnown?: boolean
  /** It was meant for the bot, and by a person. */
  isQuestion?: boolean
}

export interface OutgoingFile {
  name: string
  data: Uint8Array
}

/** What a platform is given. */
export interface Host {
  token: string
  env: NodeJS.ProcessEnv
  /** The person has just said that it is to run here. */
  takesOver: boolean
  /** Ends everything that it does. */
  signal: AbortSignal
  /** What it last gave to `receive`, also before a restart. */
  position: unknown
  /** Once this returns, the messages are safe. */
  receive(messages: Incoming[], position: unknown): void
  /** Without messages the position else waits for the next write. */
  savePosition(): void
  directChats(): string[]
  /** The platform gave a chat another id. */
  moved(chatId: string, to: string): void
  warn(error: unknown): void
  /** Why it doesn't answer for now, though it goes on trying; null once it does again. */
  troubled(error: Error | null): void
  /** It has stopped, and trying again is of no use. */
  failed(error: Error): void
}

export interface Platform {
  readonly limits: { text: number; caption: number; upload: number }
  readonly showsMarkdown: boolean
  /** Who made the bot, where the platform tells; known once it has started. */
  readonly makerId?: string | undefined
  /** What the bot is called there; known once it has started. */
  readonly ownName?: string | undefined
  /** Completes when messages come in. */
  start(): Promise<void>
  /** The name of a server's channel, and for a thread the channel that it follows. */
  describe?(chatId: string): Promise<{ name: string; parentId: string | null }>
  download(file: IncomingFile, signal: AbortSignal): Promise<Response>
  /** Gives the message's id, as `sendFile` does. */
  sendText(to: Receiver, text: string): Promise<string>
  sendFile(to: Receiver, file: OutgoingFile, caption: string): Promise<string>
  react(to: Receiver, messageId: string, emoji: string, remove: boolean): Promise<void>
}

/** The request may have reached the platform. */
export class NoAnswer extends Error {}

/** The platform did nothing, and may do it when it is asked again. */
export class NotYet extends Error {
  readonly waitMs: number

  constructor(message: string, waitMs: number) {
    super(message)
    this.waitMs = waitMs
  }
}

const LOOK_AGAIN_MS = 3_000

/** Of the failure only its code is told: its words may hold an address, and Telegram's addresses hold the token. */
export function networkFailure(platform: string, failure: unknown): Error {
  const known = unreachedCode(failure)
  return known
    ? new NotYet(`${platform} could not be reached (network: ${known}).`, LOOK_AGAIN_MS)
    : new NoAnswer(`${platform} did not answer (network).`)
}

/** How long to wait after so many failures in a row. */
export const pauseAfter = (failures: number) => Math.min(500 * 2 ** failures, 30_000)

export const newPatience = (): Patience => ({ leftMs: 60_000 })

/** The bot has asked for too much. */
export class TooMuch extends NotYet {
  constructor(platform: string, waitMs: number) {
    super(`${platform} takes nothing more from this bot for ${inWords(waitMs)}. Nothing was sent.`, waitMs)
  }
}

function inWords(ms: number): string {
  const [count, unit] =
    ms < 90_000 ? [ms / 1000, 'second'] : ms < 5_400_000 ? [ms / 60_000, 'minute'] : [ms / 3_600_000, 'hour']
  const whole = Math.max(1, Math.round(count))
  return `${whole} ${unit}${whole === 1 ? '' : 's'}`
}

/** Asks again when the platform says when, or the network may be back; what would take long holds up nobody. */
export async function withPatience<Result>(
  { signal, patience = newPatience() }: Pick<Receiver, 'signal' | 'patience'>,
  request: () => Promise<Result>,
): Promise<Result> {
  for (;;) {
    signal.throwIfAborted()
    const began = performance.now()
    try {
      return await request()
    } catch (error) {
      if (!(error instanceof NotYet) || error.waitMs > patience.leftMs) throw error
      await wait(error.waitMs, undefined, { signal }).catch(() => signal.throwIfAborted())
      // A platform that never means it is asked a few dozen times at most.
      patience.leftMs -= Math.max(performance.now() - began, 1_000)
    }
  }
}
