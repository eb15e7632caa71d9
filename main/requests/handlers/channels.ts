/*
 * Connects the window's channel requests to the functions that manage bots, pairings, routes and
 * Discord places. Most of them work on the shared bots object, and a channel with a bot's id is
 * first turned into one address. Requests that would let a companion begin to answer pass the
 * recovery fence before anything changes. The service's status, its recovery and the set-up of a
 * channel go to the channels service itself.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { channelRequests } from '../../../bridge/requests/channels.ts'
import {
  approvePairing,
  declinePairing,
  listPairings,
  nameOwnChat,
  setChannelAccess,
} from '../../channels/bots/access.ts'
import { listChannelAccountsForPage } from '../../channels/bots/adoption.ts'
import { addressOf } from '../../channels/bots/bots.ts'
import { listChannels } from '../../channels/bots/channel-list.ts'
import { removeChannelRoute } from '../../channels/bots/disconnect.ts'
import {
  claimChannelBot,
  previewChannelBotReassign,
  reassignChannelBot,
  resumeChannelBotMove,
} from '../../channels/bots/owner-change.ts'
import { removeChannelAccount, removeUnassignedChannelBot } from '../../channels/bots/removal.ts'
import { setChannelAccountRunning } from '../../channels/bots/switching.ts'
import { setChannelChatMode } from '../../channels/discord/chat-modes.ts'
import { listChannelRoutes } from '../../channels/discord/labelled-routes.ts'
import { listMutedChannels, setDiscordChannelListening } from '../../channels/discord/listening.ts'
import {
  listDiscordPlaces,
  setDiscordCompanionParticipation,
  setDiscordPlaceMode,
} from '../../channels/discord/places.ts'
import type { Services } from '../services.ts'

/**
 * Narrower than Services, so a caller can supply just these parts.
 */
type Needs = Pick<Services, 'channels' | 'recovery'> & { road: Pick<Services['road'], 'fences'> }

export function channelHandlers({ channels, recovery, road }: Needs) {
  const { bots } = channels
  /** A bot's messages go straight to the runtime, which knows nothing of recovery copies. */
  const assertMayAnswer = (agentId: string) => road.fences.assertRecoveryAutomationAdmission(agentId)

  // The first three entries are functions taken off the channels object. Called through this table
  // they don't get channels as their "this", so they must not rely on it.
  return {
    getChannelServiceStatus: channels.channelServiceStatus,
    recoverChannelService: channels.recoverChannelService,
    getPresenceChannels: channels.presenceChannelSummary,
    listChannels: () => listChannels(bots),

    // The listing receives the recovery gate's function so that it can run a change of its own
    // under it.
    listChannelAccounts: (channel, agentId) =>
      listChannelAccountsForPage(bots, channel, agentId, recovery.withRecoveryMutation),
    // Being async turns an error thrown by the fence into a rejected promise, as with the other
    // guarded requests below.
    async setupChannel(input) {
      assertMayAnswer(input.agentId)
      return channels.setupChannel(input)
    },
    async setChannelAccountRunning(channel, bot, running, agentId) {
      // Only starting is guarded. A bot can be stopped whatever the fence says, so a companion
      // behind it can still be silenced.
      if (running) assertMayAnswer(agentId)
      return setChannelAccountRunning(bots, addressOf(channel, bot), running, agentId)
    },
    setChannelAccess: (channel, bot, access, allowedUsers, agentId) =>
      setChannelAccess(bots, addressOf(channel, bot), access, allowedUsers, agentId),
    removeChannelAccount: (channel, bot, agentId) => removeChannelAccount(bots, addressOf(channel, bot), agentId),
    claimChannelBot: (channel, bot, agentId) => claimChannelBot(bots, addressOf(channel, bot), agentId),
    removeUnassignedChannelBot: (channel, bot) => removeUnassignedChannelBot(bots, addressOf(channel, bot)),

    previewChannelBotReassign: (channel, bot, to) => previewChannelBotReassign(bots, addressOf(channel, bot), to),
    // The fence is asked about the companion that receives the bot, since that one would answer
    // from then on.
    async reassignChannelBot(input) {
      assertMayAnswer(input.toAgentId)
      return reassignChannelBot(bots, input)
    },
    resumeChannelBotMove: (channel, bot, action) => resumeChannelBotMove(bots, addressOf(channel, bot), action),

    listPairings: (channel, agentId) => listPairings(bots, channel, agentId),
    // Arrives as one object, unlike its neighbours; channel and account together form the bot's
    // address.
    approvePairing: ({ channelId, accountId, code, agentId }) =>
      approvePairing(bots, addressOf(channelId, accountId), code, agentId),
    declinePairing: code => declinePairing(bots, code),
    listChannelRoutes: agentId => listChannelRoutes(bots, agentId),
    nameOwnChat: (channel, bot, chatId, agentId) => nameOwnChat(bots, addressOf(channel, bot), chatId, agentId),
    removeChannelRoute: (channel, bot, chatId, agentId) =>
      removeChannelRoute(bots, addressOf(channel, bot), chatId, agentId),

    // The requests from here on concern Discord alone, so they carry the bot's bare id and need no
    // address.
    setDiscordCompanionParticipation: (bot, policy, agentId) =>
      setDiscordCompanionParticipation(bots, bot, policy, agentId),
    setChannelChatMode: (bot, mode, agentId) => setChannelChatMode(bots, bot, mode, agentId),
    // The watch is renewed after the change has gone through. If the change fails, the error
    // leaves first and the watch stays as it was.
    async setDiscordChannelListening(bot, chatId, on, agentId) {
      await setDiscordChannelListening(bots, bot, chatId, on, agentId)
      channels.watchDiscord()
    },
    listMutedChannels: (bot, agentId) => listMutedChannels(bots, bot, agentId),
    listDiscordPlaces: (bot, agentId) => listDiscordPlaces(bots, bot, agentId),
    setDiscordPlaceMode: (bot, kind, id, mode, agentId) => setDiscordPlaceMode(bots, bot, { kind, id }, mode, agentId),
  } satisfies Handlers<typeof channelRequests>
}
