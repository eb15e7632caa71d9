// The companion's bots, through which its schedules can reach somebody.
import { CHANNEL_IDS, type ChannelAccount } from '../../../bridge/records/channels.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { useReading } from '../../ui/use-reading.ts'
import { channelDisplayName, type ScheduleDelivery } from './schedule-prompt.ts'

/** By channel; one whose list couldn't be read is absent. */
export type OwnBots = Map<string, ChannelAccount[]>

/** They are read again when `round` changes. */
export function useOwnBots(agentId: string | null, round: string | undefined): OwnBots {
  const bridge = useBridge()
  const readAll = async () => {
    const read = async (channelId: (typeof CHANNEL_IDS)[number]) => {
      const accounts = await bridge.listChannelAccounts(channelId, agentId!).catch(() => null)
      return accounts ? [[channelId, accounts.filter(({ here, mine }) => here && mine)] as const] : []
    }
    return new Map((await Promise.all(CHANNEL_IDS.map(read))).flat())
  }
  const bots = useReading(agentId, readAll, { round })
  return bots.value ?? new Map()
}

/** Why a schedule reaches nobody through its bot; null when it does, or as long as that isn't known. */
export function whyUnsent(delivery: ScheduleDelivery, bots: OwnBots): string | null {
  const own = delivery.kind === 'channel' && bots.get(delivery.channelId)
  if (!own) return null
  // The only one is meant, whatever it was called then.
  const bot = own.length === 1 ? own[0] : own.find(({ name, accountId }) => [name, accountId].includes(delivery.name))
  const meant = `It should send to ${channelDisplayName(delivery.channelId)} (${delivery.name})`
  if (!bot) return `${meant}, but this companion doesn’t have that bot any more.`
  // Discord tells who made a bot.
  if (bot.channelId === 'telegram' && !bot.personId)
    return `${meant}, but that bot doesn’t know yet which chat is yours. Channels says how to name it.`
  // One that is only starting isn't spoken of.
  return bot.running || (bot.enabled && !bot.problem) ? null : `${meant}, but that bot isn’t running.`
}
