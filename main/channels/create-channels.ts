import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { CHANNEL_IDS, type ChannelId } from '../../bridge/records/channels.ts'
import { isRecord } from '../../ground/is-record.ts'
import { messageOf } from '../../ground/message-of.ts'
import { listAgents } from '../companions/list-agents.ts'
import type { Live } from '../live/live.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import type { InstalledAt } from '../runtime/runtime-folder.ts'
import { buildValue } from '../settings/build-values.ts'
import { audienceChannelBindings, presenceChannelSummary } from './bots/accounts.ts'
import { BotRecords } from './bots/bot-records.ts'
import { addressOf, type Bots } from './bots/bots.ts'
import { releaseArchivedChat } from './bots/disconnect.ts'
import { parkForeignBotsBeforeStart } from './bots/parking.ts'
import { applyChannelPermissionMode } from './bots/permission-mode.ts'
import { reconcileBotOwners } from './bots/reconciliation.ts'
import { inspectChannelRoutes } from './bots/routes.ts'
import { BotSetup } from './bots/setup.ts'
import { StartRetries } from './bots/start-retries.ts'
import { setRecoveryBotRunning, stopBotsForAgent } from './bots/switching.ts'
import type { DiscordBots } from './discord/discord-bots.ts'
import { DiscordReader } from './discord/discord-reader.ts'
import { DiscordMaintenance } from './discord/maintenance.ts'
import { botQueue } from './gateway/bot-queue.ts'
import { GATEWAY_READY, GatewayService } from './gateway/gateway-service.ts'
import { launchGateway } from './gateway/launch.ts'
import { channelsFolder } from './gateway/lease.ts'

/** After the companions couldn't be listed. */
const LOOK_AGAIN_MS = 30_000

interface Needs {
  live: Live
  program: LettaProgram
  installedAt: InstalledAt
}

export type Channels = ReturnType<typeof createChannels>['channels']

export function createChannels({ live, program, installedAt }: Needs) {
  const { settings, clock } = live
  const records = new BotRecords(settings)
  const root = () => channelsFolder(program.effectiveRuntimeHome())
  const service = new GatewayService({
    clock,
    home: () => program.effectiveRuntimeHome(),
    park: () => parkForeignBotsBeforeStart(program.resolveRuntimeHome().sandbox ? root() : null, records),
    launch: (target, relayUrl) => launchGateway(program, installedAt, target, relayUrl),
  })
  const { status, gatewayRequest, gatewayWanted } = service
  const withBot = botQueue()
  const common: Bots = {
    settings,
    clock,
    records,
    withBot,
    gatewayRequest,
    gatewayWanted,
    startRetries: new Map(),
    folderOf: channelId => join(root(), channelId),
    companionIds: async () => new Set((await listAgents(live)).map(({ id }) => id)),
  }
  const reader = new DiscordReader(common, () => buildValue('discordApiUrl'))
  const bots: DiscordBots = { ...common, reader, helpers: () => live.higherRooms.chatModeHelpers }
  const maintenance = new DiscordMaintenance(bots)
  const retries = new StartRetries(bots)
  const { setupChannel, setOnChannelsUsed } = new BotSetup(bots, areAllHome)

  const logged = (step: string, work: Promise<void>) =>
    work.catch(error => console.warn(`[channels] ${step}: ${messageOf(error)}`))
  const pushMode = () => logged('permission mode', applyChannelPermissionMode(bots))

  /** Calls off the look that waits. */
  let lookAgain = () => {}
  /** False: as `reconcileBotOwners` says it. */
  async function settleBots(): Promise<boolean> {
    lookAgain()
    let isSettled = true
    // Before, for the bots that already answer; after, for those that have just found their owner.
    await pushMode()
    await logged(
      'bot owners',
      reconcileBotOwners(bots, retries).then(areAllHome => {
        isSettled = areAllHome
      }),
    )
    await pushMode()
    if (!isSettled) {
      lookAgain = clock.after(LOOK_AGAIN_MS, () => {
        settling = settleBots()
      })
    }
    return isSettled
  }

  let settling = Promise.resolve(true)
  async function areAllHome(): Promise<boolean> {
    const last = settling
    if (await last) return true
    // Whoever waits for it needn't wait for the next look.
    if (settling === last) settling = settleBots()
    return settling
  }
  service.setGatewayEventListener(event => {
    if (!isRecord(event) || event.type !== GATEWAY_READY) return
    maintenance.restart()
    settling = settleBots()
  })

  const channels = {
    // For the window's requests.
    bots,
    setupChannel,
    watchDiscord: () => maintenance.watch(),
    recoverChannelService: service.recoverChannelService,
    async presenceChannelSummary(agentId: string) {
      const { revision } = status.channelServiceStatus()
      // Every window opens on a home, which mustn't start the gateway to count nothing.
      if (!records.hasBotOnRecord(agentId)) return { revision, configured: 0, running: 0, problems: 0 }
      // The gateway is ready before its bots are, and the home doesn't ask again for minutes.
      await gatewayRequest('channels_list')
      await settling
      return presenceChannelSummary(bots, agentId, revision, status.channelServiceRunningSince)
    },

    /** The gateway keeps each channel's bots and routes in a folder: without one it has nothing to tell. */
    hasNeverHadBots: () => !settings.channelsUsed() && !CHANNEL_IDS.some(id => existsSync(common.folderOf(id))),

    // For the start and the chats.
    channelServiceStatus: status.channelServiceStatus,
    onChannelServiceStatus: status.onChannelServiceStatus,
    setOnChannelsUsed,
    /** Never fails. */
    applyChannelPermissionMode: pushMode,
    /** Without labels; a channel that can't be asked has none. */
    releaseArchivedChat: (conversationId: string) => releaseArchivedChat(bots, conversationId),
    stopBotsForAgent: (agentId: string) => stopBotsForAgent(bots, agentId),

    // For moves, follow-ups, backups and recovery. Whatever asks the gateway starts it.
    gatewayRequest,
    /** Completes when the bots of the gateway that last came up have been started or parked. */
    whenSettled: () => settling,
    withBot,
    botOwner: records.botOwner,
    setBotOwner: records.setBotOwner,
    hasBotOnRecord: records.hasBotOnRecord,
    inspectChannelRoutes: (agentId: string) => inspectChannelRoutes(bots, agentId),
    audienceChannelBindings: (agentId: string, channelIds?: readonly ChannelId[]) =>
      audienceChannelBindings(bots, agentId, channelIds),
    setRecoveryBotRunning: (channelId: ChannelId, accountId: string, running: boolean) =>
      setRecoveryBotRunning(bots, addressOf(channelId, accountId), running),
  }
  return {
    channels,
    forLowerRooms: { setGatewayTarget: service.setGatewayTarget },
    atQuit: { close: [service.shutdownGateway], reopen: [service.reopenGatewayAfterFailedQuit] },
  }
}
