import { z } from 'zod'
import { isBase64 } from '../base64.ts'
import { REASONING_EFFORTS } from '../records/agents.ts'
import { type ChatHelper, type ConversationSummary, MAX_MESSAGE, type NotSubmittedReply } from '../records/chat.ts'
import { read, request } from '../request.ts'
import { agentId, chatId, id, listOf, text, trimmed, whole } from '../rules.ts'

const base64 = (limit: number) => z.string().min(1).max(limit).refine(isBase64, 'Not base64.')

const attachment = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('image'),
    name: text(260),
    mediaType: z.enum(['image/png', 'image/jpeg', 'image/gif', 'image/webp']),
    data: base64(7_000_000),
  }),
  z.strictObject({ kind: z.literal('text'), name: text(260), text: text(200_000) }),
  z.strictObject({ kind: z.literal('pdf'), name: text(260), data: base64(28_000_000) }),
])

const message = z
  .strictObject({
    agentId,
    conversationId: chatId.nullable(),
    text: trimmed(0, MAX_MESSAGE),
    /** The client's id of the message. */
    otid: id,
    cwd: text(4000),
    model: text(300).optional(),
    reasoningEffort: z.enum(REASONING_EFFORTS).optional(),
    attachments: listOf(attachment, 8).optional(),
  })
  .refine(({ text, attachments = [] }) => text !== '' || attachments.length > 0, 'Message is empty.')

const decision = z.discriminatedUnion('behavior', [
  z.strictObject({
    behavior: z.literal('allow'),
    updatedInput: z.record(z.string(), z.unknown()).optional(),
    suggestionIds: listOf(id, 50).optional(),
  }),
  z.strictObject({ behavior: z.literal('deny'), message: text(5000).optional() }),
])

export type SendMessageInput = z.output<typeof message>
export type ApprovalDecision = z.output<typeof decision>

export interface MessageSearchResult {
  messageId: string
  conversationId: string
  role: string
  text: string
  date: string | null
}

const requestId = id
const query = trimmed(1, 500)

export const chatRequests = {
  /** For a new chat, `conversationId` is null and the reply names the chat. */
  sendMessage: request<ConversationSummary | NotSubmittedReply>().with(message),
  stopTurn: request().with(chatId),
  respondApproval: request().with(chatId, requestId, decision),
  /** With null the chat follows its companion's context window again. */
  setConversationContextWindow: request<ConversationSummary>().with(chatId, whole(4000, 10_000_000).nullable()),
  searchMessages: read<MessageSearchResult[]>().with(agentId, query),
  /** The path of the written file, or null when the person chose none. */
  exportConversation: request<string | null>().with(chatId),
  listChatHelpers: request<ChatHelper[]>().with(chatId),
  /** What the window before this one left, in the window's own form. */
  readUnsentWords: read<string | null>().with(),
  keepUnsentWords: request().with(z.string()),
}
