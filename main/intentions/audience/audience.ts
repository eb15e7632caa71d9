// Who can read a conversation. It counts as private only when the channel service has answered, and no bot reaches it.
import { mainChatAgent, mainChatId } from '../../../bridge/chat/main-chat.ts'
import { CHANNEL_IDS } from '../../../bridge/records/channels.ts'
import { isRecord, textOf } from '../../../ground/is-record.ts'
import type { Channels } from '../../channels/create-channels.ts'

export const PRIVATE_CHAT = 'This conversation is private to this desktop app.'

/**
 * Callers must keep shared and unknown apart: validateConversation throws SharedChat for the first
 * and a plain Error for the second. The reason is worded for the person and ends up in that error.
 */
export interface AudienceDecision {
  audience: 'private' | 'shared' | 'unknown'
  reason: string
}

/**
 * The answers are typed unknown because they come from the channel service; conversationAudience
 * checks their shape before it relies on them.
 */
export interface AudienceInputs {
  accounts(): Promise<unknown>
  routes(agentId: string): Promise<unknown>
  isMainChat(conversationId: string): boolean
}

export type AudienceChannels = Pick<Channels, 'audienceChannelBindings' | 'gatewayRequest'>

interface BotRecord {
  ownerAgentId: string | null
  boundAgentId: string | null
  /** Its owner is on this connection. */
  here: boolean
}

/**
 * Checks every field that the verdict reads. One bot that fails makes the whole list unreadable,
 * since it might be the one that reaches the chat.
 */
const isBotRecord = (bot: unknown): bot is BotRecord =>
  isRecord(bot) &&
  [bot.ownerAgentId, bot.boundAgentId].every(id => id === null || typeof id === 'string') &&
  typeof bot.here === 'boolean'

const unknown = (reason: string): AudienceDecision => ({ audience: 'unknown', reason })
const shared = (reason: string): AudienceDecision => ({ audience: 'shared', reason })

/** Never fails. */
async function conversationAudience(
  agentId: string,
  conversationId: string,
  inputs: AudienceInputs,
): Promise<AudienceDecision> {
  if (!textOf(agentId) || !textOf(conversationId)) return unknown('The companion or conversation was not named.')
  // Side by side, since a message waits for them.
  const [bots, routes] = await Promise.allSettled([inputs.accounts(), inputs.routes(agentId)])
  // Both requests have settled by now, so a failure of either becomes an unknown verdict here
  // instead of a rejection. Bots are judged first, and their reason wins when both failed.
  if (bots.status === 'rejected') {
    return unknown(
      "The list of channel bots could not be read, so this conversation's audience is unknown. Short-term memory stays off until it can be checked.",
    )
  }
  if (!Array.isArray(bots.value) || !bots.value.every(isBotRecord)) {
    return unknown('The list of channel bots could not be read.')
  }
  if (routes.status === 'rejected') {
    return unknown(
      "This companion's channel chats could not be read, so this conversation's audience is unknown. Short-term memory stays off until it can be checked.",
    )
  }
  if (!Array.isArray(routes.value)) return unknown("This companion's channel chats could not be read.")

  // A route without a readable conversation becomes an empty string, which both branches below
  // treat as a sign against privacy.
  const targets = routes.value.map(route => textOf(route?.conversationId))
  // Bots count for the main chat alone. A named chat is judged only by the routes that point at
  // it.
  if (inputs.isMainChat(conversationId)) return mainChatAudience(agentId, bots.value, targets)
  // Comes before the search for a match, so one route without a target gives unknown even if
  // another names this chat.
  if (targets.includes('')) {
    return unknown('A channel chat does not say which conversation it uses, so this one cannot be shown to be private.')
  }
  if (targets.includes(conversationId)) return shared('This conversation receives Telegram or Discord messages.')
  return { audience: 'private', reason: PRIVATE_CHAT }
}

function mainChatAudience(agentId: string, bots: BotRecord[], targets: string[]): AudienceDecision {
  // A bot bound to the companion counts wherever its owner is; one that is merely owned counts
  // only when its owner is on this connection.
  if (bots.some(bot => bot.boundAgentId === agentId || (bot.ownerAgentId === agentId && bot.here))) {
    return shared(
      'This companion has a Telegram or Discord bot, and its main chat is where channel messages can arrive. Use a separate chat for short-term memory.',
    )
  }
  // For 'wren' the targets '', 'default' and mainChatId('wren') all mean the main chat. A route
  // that names nothing is thus shared here, while for a named chat it is unknown.
  if (targets.some(target => ['', 'default', mainChatId(agentId)].includes(target))) {
    return shared("A channel chat points at this companion's main chat, so it is not private.")
  }
  const reason = 'No channel bot is bound to this companion, so its main chat is private to this desktop.'
  return { audience: 'private', reason }
}

/** By the bots and routes of this moment; asking for them starts the channel service. */
export function intentionsAudience(channels: AudienceChannels, agentId: string, conversationId: string) {
  // Asks one channel for this companion's routes and brings them to the field names that
  // conversationAudience reads.
  async function routesOn(channel_id: string) {
    const { routes } = await channels.gatewayRequest('channel_routes_list', { channel_id, agent_id: agentId })
    // An answer without a list must not pass for an empty one, which would make the chat look
    // private.
    if (!Array.isArray(routes)) throw new Error("Cannot verify the conversation's audience.")
    return routes.map(route => ({
      conversationId: textOf(route?.conversation_id),
      accountId: textOf(route?.account_id),
    }))
  }
  return conversationAudience(agentId, conversationId, {
    accounts: () => channels.audienceChannelBindings(agentId),
    // Promise.all rejects when one channel fails, so the routes of the others are not taken for
    // the whole picture.
    routes: async () => (await Promise.all(CHANNEL_IDS.map(routesOn))).flat(),
    isMainChat: id => mainChatAgent(id) !== null || id === 'default' || id === '',
  })
}

/** A bot reaches the chat by now. */
export class SharedChat extends Error {}

/**
 * Meant for verdicts other than private, since the text always says that a private conversation is
 * needed.
 */
export const audienceRefusal = ({ reason }: AudienceDecision) =>
  `Short-term memory needs a private desktop conversation. ${reason}`
