import type { MessageListQuery, MessagePage, MessageRecord } from '#letta-client'
import { mainChatAgent } from '../../../bridge/chat/main-chat.ts'
import { fieldsOf, listOf, textOf } from '../../../ground/is-record.ts'
import type { Live } from '../../live/live.ts'

/** One page of a chat's messages. Only a main chat's page names the cursor of the next one itself. */
export async function readMessages(
  live: Live,
  chatId: string,
  query: MessageListQuery,
): Promise<MessagePage & { nextBefore?: unknown }> {
  const client = await live.connection.ensureClient()
  const agent_id = mainChatAgent(chatId)
  if (agent_id === null) return client.conversations.listMessages(chatId, query)
  const body = { conversation_id: 'default', query: { agent_id, ...query } }
  const reply = await live.control.request('conversation_messages_list', body)
  return {
    messages: (reply.messages ?? []) as MessageRecord[],
    ...(typeof reply.has_more === 'boolean' && { hasMore: reply.has_more }),
    nextBefore: reply.next_before,
  }
}

/** The newest message; undefined when the chat has none. */
export async function newestMessage(live: Live, chatId: string): Promise<MessageRecord | undefined> {
  const { messages } = await readMessages(live, chatId, { limit: 1, order: 'desc' })
  return messages[0]
}

/** Changes whenever a newer message arrives; null while the chat has none. */
export async function latestMessageMark(live: Live, chatId: string): Promise<string | null> {
  const newest = await newestMessage(live, chatId)
  return newest ? `${newest.id ?? ''}@${newest.date ?? newest.created_at ?? ''}` : null
}

/** The words of a message's `content`, which is a text or a list of parts. */
export function contentText(content: unknown): string {
  return typeof content === 'string'
    ? content
    : listOf(content)
        .map(part => textOf(fieldsOf(part).text))
        .join('\n')
}
