/*
 * Answers the questions the intentions runtime asks of the app around it, and carries out its
 * check-ins. Whether a chat is connected, busy, held or fenced is asked of the road at each call,
 * while messages are read through `backupSources`. `invoke` hands a claim on to the check-in, and
 * `reconcile` can later look for that input in the chat by its `otid`.
 */
import { mainChatAgent } from '../../bridge/chat/main-chat.ts'
import type { BackupSources } from '../backup/sources/backup-sources.ts'
import { projectHistory } from '../chat/history/chat-rows.ts'
import type { MessageRoad } from '../chat/message-road.ts'
import type { AudienceChannels } from './audience/audience.ts'
import { validateConversation } from './audience/conversation-check.ts'
import { checkIn, whyHeld } from './check-in/check-in.ts'
import type { Intentions, IntentionsRuntimeHooks } from './intentions.ts'
import { classifierTransport } from './noticing/classifier-transport.ts'
import { decodeIntentionsPage } from './turn/senders.ts'

/**
 * An input that lies further back than this many messages isn't found, and is reported as unknown.
 */
const RECONCILED_MESSAGES = 100

export interface Backend {
  road: MessageRoad
  channels: AudienceChannels
  backupSources: Pick<BackupSources, 'backupMessages'>
}

/** Joins follow-ups to the connection, its chats and the channel service. */
export const runtimeHooks = (
  intentions: Intentions,
  { road, channels, backupSources }: Backend,
): IntentionsRuntimeHooks => ({
  isConnected: () => road.live.connection.getConnection().status === 'ready',
  validateConversation: (agentId, chatId) =>
    validateConversation(road.live, channels, intentions.intentionsConnectionId, agentId, chatId),
  capture: classifierTransport(road.live),
  // A held conversation settles it at once; only otherwise is the agent's work looked up.
  isBusy: async ({ agentId, conversationId }) =>
    road.live.isHeld(conversationId) || (await road.live.running.isAtWork(agentId)),
  isElsewhere: async ({ conversationId }) => (await whyHeld(road, conversationId)) !== null,
  invoke: claim => checkIn(road, intentions, claim),

  isFenced({ agentId }) {
    try {
      // A refusal comes as an exception, so a plain return is what means "not fenced".
      road.fences.assertRecoveryAutomationAdmission(agentId)
      return false
    } catch {
      // Fences that can't be read hold everybody back.
      return true
    }
  },

  async isArchived({ conversationId }) {
    // A main chat is answered before any client is asked for, and never counts as archived.
    if (mainChatAgent(conversationId) !== null) return false
    const { conversations } = await road.live.connection.ensureClient()
    return (await conversations.retrieve(conversationId)).archived === true
  },

  async readPage(scope, options) {
    const { messages, hasMore } = await backupSources.backupMessages(scope.conversationId, options)
    return { messages: decodeIntentionsPage(messages, scope, intentions.intentionsStore()), hasMore }
  },

  /** That the input stands in the chat doesn't prove that it was answered. */
  async reconcile({ conversationId }, otid) {
    // Newest first, so that the limit cuts off the oldest messages and not the recent ones, where
    // the input is likely to be.
    const { messages } = await backupSources.backupMessages(conversationId, {
      limit: RECONCILED_MESSAGES,
      order: 'desc',
    })
    const isPresent = projectHistory(messages).some(row => row.kind === 'user' && row.otid === otid)
    return { state: isPresent ? 'present' : 'unknown' }
  },
})
