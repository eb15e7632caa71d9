// What every operation on bots works with, and the small steps that many of them share.
import type { ChannelId } from '../../../bridge/records/channels.ts'
import type { Settings } from '../../settings/settings-store.ts'
import type { Clock } from '../../system/clock.ts'
import type { WithBot } from '../gateway/bot-queue.ts'
import type { BotRecords } from './bot-records.ts'

export interface Bots {
  settings: Settings
  clock: Clock
  records: BotRecords
  withBot: WithBot
  gatewayRequest(type: string, body?: object): Promise<Record<string, unknown>>
  gatewayWanted(): boolean
  /** When each bot that couldn't be started is tried again. */
  startRetries: Map<string, number>
  /** Where the gateway keeps the files of a channel. */
  folderOf(channelId: ChannelId): string
  /** The ids of this connection's companions; fails when they can't be listed. */
  companionIds(): Promise<Set<string>>
}

/** One bot, as commands name it. */
export interface BotAddress {
  channel_id: ChannelId
  account_id: string
}

export const addressOf = (channel_id: ChannelId, account_id: string): BotAddress => ({ channel_id, account_id })

/** Null when they can't be listed just now. */
export const knownCompanions = (bots: Bots) => bots.companionIds().catch(() => null)

export const mainChatOf = (agent_id: string) => ({ agent_id, conversation_id: 'default' })

/** What the gateway gives as anything but text counts as empty. */

/** The owner is tested before the change waits for its turn, and again when it has it. */
export async function withOwnedBot<Result>(
  { records, withBot }: Bots,
  accountId: string,
  agentId: string,
  action: string,
  change: () => Promise<Result>,
): Promise<Result> {
  records.assertBotOwnedBy(accountId, agentId, action)
  return withBot(accountId, () => {
    records.assertBotOwnedBy(accountId, agentId, action)
    return change()
  })
}
