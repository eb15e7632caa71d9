import { isFilledText } from '../../backup/values.ts'
import type { CapturedChat } from './captured-chat.ts'

/** Of one history volume: so much the chat view opens at once. */
export const HISTORY_VOLUME_LIMITS = { bytes: 4 * 1024 * 1024, messages: 400 }

export interface CloudConversionOptions {
  /** The captured record, with the source's id and a name. */
  agent: Record<string, unknown>
  localAgentId: string
  conversations: AsyncIterable<CapturedChat> | Iterable<CapturedChat>
  /** The working folder that every transcript names. */
  sessionCwd: string
  limits?: { bytes: number; messages: number } | undefined
  /** Chats that the person chose to keep as history only. */
  excludeChats?: readonly string[] | undefined
  /** The person accepts every lenient treatment that isn't settled below. */
  fallbacks?: boolean | undefined
  pictures?: 'block' | 'placeholder' | undefined
  /** For a tool call without any result, outside the window. */
  unansweredCalls?: 'block' | 'annotate' | undefined
  /** For one inside it. */
  windowCalls?: 'block' | 'close' | undefined
}

/** Where a captured message went. */
export interface MessagePlacement {
  sourceConversationId: string
  sourceMessageId: string
  archiveMessageId: string
  archiveConversationId: string
  role: 'user' | 'assistant' | 'toolResult' | 'summary'
}

/** The conversion writes through nothing else. It waits for each operation. */
export interface ConversionSink {
  file(path: string, bytes: Buffer): unknown
  message(placement: MessagePlacement): unknown
}

/** For input that is malformed in itself: the conversion ends at once, without a report. */
export function refuse(message: string): never {
  throw new Error(`Cloud conversion: ${message}`)
}

export function checkOptions({ agent, localAgentId, sessionCwd, limits }: CloudConversionOptions): void {
  if (!/^agent-local-[a-zA-Z0-9-]+$/.test(localAgentId)) refuse('destination needs a minted local agent ID')
  if (localAgentId === agent.id) refuse('the minted local ID must differ from the Cloud agent ID')
  if (!isFilledText(sessionCwd)) refuse('a session working directory must be chosen')
  if (limits && !(limits.bytes > 0 && limits.messages > 0)) refuse('invalid volume limits')
  if (!isFilledText(agent.name)) refuse('the captured agent record has no name')
}
