// What Telegram and Discord have in common, as the rest of the gateway sees them.

export interface IncomingFile {
  kind: 'image' | 'video' | 'voice' | 'audio' | 'file'
  name?: string | undefined
  mimeType?: string | undefined
  size?: number | undefined
  /** By what the platform hands it out. */
  source: string
}

export interface ChatAddress {
  chatId: string
  threadId: string | null
}

export interface Incoming extends ChatAddress {
  id: string
  chatType: 'direct' | 'group' | 'channel'
  chatName?: string | undefined
  serverId?: string | undefined
  senderId: string
  senderName: string
  fromBot: boolean
  /** It mentions the bot, replies to it, or is a command for it. */
  addressed: boolean
  text: string
  files: IncomingFile[]
}

export interface OutgoingFile {
  name: string
  data: Uint8Array
}

/** What a platform is given. */
export interface Host {
  token: string
  env: NodeJS.ProcessEnv
  /** Ends everything that it does. */
  signal: AbortSignal
  /** What it last gave to `receive`, also before a restart. */
  position: unknown
  /** Once this returns, the messages are safe. */
  receive(messages: Incoming[], position: unknown): void
  directChats(): string[]
  warn(error: unknown): void
  /** It has stopped, and trying again is of no use. */
  failed(error: Error): void
}

export interface Platform {
  readonly limits: { text: number; caption: number; upload: number }
  /** Who made the bot, where the platform tells; known once it has started. */
  readonly makerId?: string | undefined
  /** Completes when messages come in. */
  start(): Promise<void>
  /** The name of a server's channel, and for a thread the channel that it follows. */
  describe?(chatId: string): Promise<{ name: string; parentId: string | null }>
  download(file: IncomingFile, signal: AbortSignal): Promise<Response>
  sendText(to: ChatAddress, text: string): Promise<void>
  sendFile(to: ChatAddress, file: OutgoingFile, caption: string): Promise<void>
  react(to: ChatAddress, messageId: string, emoji: string, remove: boolean): Promise<void>
}

/** The request may have reached the platform. */
export class NoAnswer extends Error {}

const NEVER_LEFT = ['ENOTFOUND', 'EAI_AGAIN', 'ECONNREFUSED', 'ENETUNREACH', 'EHOSTUNREACH', 'UND_ERR_CONNECT_TIMEOUT']

/** Of the failure only its code is told: its words may hold an address, and Telegram's addresses hold the token. */
export function networkFailure(platform: string, failure: unknown): Error {
  const { code, cause } = (failure ?? {}) as { code?: unknown; cause?: { code?: unknown } }
  const known = NEVER_LEFT.find(name => name === (cause?.code ?? code))
  return known
    ? new Error(`${platform} could not be reached (network: ${known}).`)
    : new NoAnswer(`${platform} did not answer (network).`)
}

/** How long to wait after so many failures in a row. */
export const pauseAfter = (failures: number) => Math.min(500 * 2 ** failures, 30_000)
