import { z } from 'zod'
import { type ConversationSummary, type HistoryPage, MAX_TITLE } from '../records/chat.ts'
import { read, request } from '../request.ts'
import { agentId, chatId, id, listOf, text, whole } from '../rules.ts'

/** The newest words of a chat, on one line. */
export interface ConversationPreview {
  conversationId: string
  kind: 'user' | 'assistant'
  /** It came through a bot, so its text names who wrote it. */
  isFromChannel?: boolean
  text: string
  date: string | null
}

const title = text(MAX_TITLE)
const fewChats = listOf(chatId, 5, 1).refine(
  ids => new Set(ids).size === ids.length,
  'Conversation ids must be unique.',
)
const cursor = z
  .strictObject({ before: id.optional(), around: id.optional() })
  .refine(({ before, around }) => before === undefined || around === undefined, 'Choose one history cursor.')

export const conversationRequests = {
  listConversations: read<ConversationSummary[]>().with(agentId),
  listConversationPreviews: read<ConversationPreview[]>().with(agentId, fewChats),
  listArchivedConversations: read<ConversationSummary[]>().with(agentId),
  listHistory: request<ConversationSummary[]>().with(agentId),
  /** Changes whenever a newer message arrives; null while the chat has none. */
  latestMessageMark: read<string | null>().with(chatId),
  renameConversation: request<ConversationSummary>().with(chatId, title),
  archiveConversation: request().with(chatId),
  restoreConversation: request<ConversationSummary>().with(chatId),
  forkConversation: request<ConversationSummary>().with(chatId),
  /** When a person last wrote through each channel, as ISO text. */
  channelActivity: request<Record<string, string>>().with(agentId),
  loadHistory: read<HistoryPage>().with(chatId, whole(1, 500), cursor.optional()),
}
