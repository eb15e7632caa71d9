/*
 * Serves the lists of a companion's conversations, the changes to a single one, and the reading of
 * its messages. Listing, renaming, archiving, restoring and forking go to the conversations
 * service. Previews, message marks, channel activity and history come from functions that are
 * given the live state as their first argument. Nothing is kept or changed on the way, so errors
 * reach the caller as they were thrown.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { conversationRequests } from '../../../bridge/requests/conversations.ts'
import { channelActivity } from '../../chat/history/channel-activity.ts'
import { listConversationPreviews } from '../../chat/history/chat-previews.ts'
import { loadHistory } from '../../chat/history/history.ts'
import { latestMessageMark } from '../../chat/history/message-pages.ts'
import type { Services } from '../services.ts'

export const conversationHandlers = ({ live, conversations }: Services) =>
  ({
    listConversations: agentId => conversations.listConversations(agentId),
    listArchivedConversations: agentId => conversations.listArchivedConversations(agentId),
    listHistory: agentId => conversations.listHistory(agentId),
    listConversationPreviews: (agentId, chatIds) => listConversationPreviews(live, agentId, chatIds),
    latestMessageMark: chatId => latestMessageMark(live, chatId),
    channelActivity: agentId => channelActivity(live, agentId),
    renameConversation: (chatId, title) => conversations.renameConversation(chatId, title),
    archiveConversation: chatId => conversations.archiveConversation(chatId),
    restoreConversation: chatId => conversations.restoreConversation(chatId),
    forkConversation: chatId => conversations.forkConversation(chatId),
    // The limit and the cursor go on as they came; no default is filled in here.
    loadHistory: (chatId, limit, cursor) => loadHistory(live, chatId, limit, cursor),
  }) satisfies Handlers<typeof conversationRequests>
