// The rooms that a handover changes, and the readings of them that its plan, inspection and read-backs share.
import type { ChannelId } from '../../../bridge/records/channels.ts'
import { textOf } from '../../../ground/is-record.ts'
import type { BackupFolder } from '../../backup/folder/backup-folder.ts'
import type { Channels } from '../../channels/create-channels.ts'
import type { Live } from '../../live/live.ts'
import type { LettaProgram } from '../../runtime/letta-program.ts'
import type { RuntimeSchedules } from '../../schedules/runtime-schedules.ts'
import type { RecoveryFences } from '../recovery-fences.ts'
import { type Fields, rows } from './whole-fields.ts'

export interface LiveSystem {
  live: Live
  program: Pick<LettaProgram, 'resolveRuntimeHome' | 'effectiveRuntimeHome'>
  fences: RecoveryFences
  channels: Channels
  schedules: Pick<RuntimeSchedules, 'setSchedulePaused'>
  backupFolder: Pick<BackupFolder, 'openStore'>
}

/** A Telegram or Discord bot. */
export interface BotId {
  channelId: ChannelId
  accountId: string
}

/** An account or a route as the gateway lists it, with the bot that it belongs to. */
export type OfBot = Fields & BotId

/** All schedules, bots and routes, of every companion. */
export interface LiveState {
  tasks: Fields[]
  accounts: OfBot[]
  routes: OfBot[]
}

export const isOf =
  ({ channelId, accountId }: BotId) =>
  (item: { channelId?: unknown; accountId?: unknown }) =>
    item.channelId === channelId && item.accountId === accountId

export async function cutoverChannelRequest({ channels }: LiveSystem, type: string, body: object): Promise<Fields> {
  const reply = await channels.gatewayRequest(type, body)
  if (reply?.type === `${type}_response` && reply.success === true && !reply.error) return reply
  throw new Error('Channel gateway did not return a verified successful response')
}

/** The gateway is ready before its bots are: until they are too, whether one runs says nothing. */
export async function settledChannels(system: LiveSystem): Promise<string[]> {
  const { channels } = await cutoverChannelRequest(system, 'channels_list', {})
  await system.channels.whenSettled()
  return rows(channels, 'Runtime channels').map(channel => textOf(channel.channel_id))
}

/**
 * A gateway that couldn't start is tried again only after minutes, and a lease that a kill has left half written is
 * moved aside only when a person asks. One who asks for a rollback shouldn't have to find that button first.
 */
export async function reviveGateway({ channels }: LiveSystem): Promise<void> {
  if (channels.hasNeverHadBots()) return
  await channels.gatewayRequest('channels_list').catch(error => {
    if (!['blocked', 'failed'].includes(channels.channelServiceStatus().state)) throw error
    return channels.recoverChannelService()
  })
}

const withBotId = (channelId: ChannelId, items: Fields[]): OfBot[] =>
  items.map(item => ({ ...item, channelId, accountId: textOf(item.account_id) }))

export async function accountsOn(system: LiveSystem, channelId: ChannelId, label = 'Runtime accounts') {
  const { accounts } = await cutoverChannelRequest(system, 'channel_accounts_list', { channel_id: channelId })
  return withBotId(channelId, rows(accounts, label))
}

export async function routesOn(system: LiveSystem, channelId: ChannelId, accountId?: string) {
  const scope = { channel_id: channelId, ...(accountId && { account_id: accountId }) }
  const { routes } = await cutoverChannelRequest(system, 'channel_routes_list', scope)
  return withBotId(channelId, rows(routes, 'Runtime routes'))
}

export async function tasksOf({ live }: LiveSystem, agentId: string): Promise<Fields[]> {
  return rows((await live.control.request('cron_list', { agent_id: agentId })).tasks, 'Schedule')
}

export async function readLiveState(system: LiveSystem, planned: BotId[]): Promise<LiveState> {
  const tasks = rows((await system.live.control.request('cron_list', {})).tasks, 'Runtime schedules')
  const state: LiveState = { tasks, accounts: [], routes: [] }
  // Asking would start the gateway, which then runs for nothing until the application ends.
  if (planned.length === 0 && system.channels.hasNeverHadBots()) return state
  const channelIds = await settledChannels(system)
  if (channelIds.includes('') || !planned.every(({ channelId }) => channelIds.includes(channelId))) {
    throw new Error('Runtime channel census is incomplete')
  }
  for (const channelId of channelIds as ChannelId[]) {
    state.routes.push(...(await routesOn(system, channelId)))
    state.accounts.push(...(await accountsOn(system, channelId)))
  }
  return state
}

/** The application's own record of the bot, when it runs it on that connection. */
export function ownBotRecord({ channels }: LiveSystem, { accountId }: BotId, connection: string) {
  const record = channels.bots.records.get(accountId)
  return record?.owner === 'tallowmere' && record.connection === connection ? record : undefined
}
