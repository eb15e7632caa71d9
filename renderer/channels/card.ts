// What the parts of one channel's card share: whose screen it is, what was read, and the one action that may run.
import type { ChannelId } from '../../bridge/records/channels.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { useReading } from '../ui/use-reading.ts'

const REFRESH_MS = 5_000

export interface Card {
  channelId: ChannelId
  agentId: string
  companion: string
  busy: boolean
  /** Sends a change, and reads everything again when it worked. */
  act(request: () => Promise<unknown>): void
}

export function useCompanionName(): (agentId: string | null) => string {
  const agents = useAppStore(state => state.agents)
  return agentId => agents.find(({ id }) => id === agentId)?.name ?? 'another companion'
}

export function useCardReadings(channelId: ChannelId, agentId: string) {
  const bridge = useBridge()
  const card = useReading(
    `${channelId} ${agentId}`,
    async () => {
      const [accounts, pairings] = await Promise.all([
        bridge.listChannelAccounts(channelId, agentId),
        bridge.listPairings(channelId, agentId),
      ])
      return { accounts, pairings }
    },
    { everyMs: () => REFRESH_MS },
  )
  const onDiscord = channelId === 'discord' ? (card.value?.accounts ?? []) : []
  const own = onDiscord.filter(({ ownerAgentId, here }) => ownerAgentId === agentId && here)
  // Discord is asked for the names, which may take its time.
  const muted = useReading(
    own.map(({ accountId }) => accountId).join(' ') || null,
    async () => {
      const lists = own.map(({ accountId }) => bridge.listMutedChannels(accountId, agentId).catch(() => []))
      return (await Promise.all(lists)).flat()
    },
    { round: card.value },
  )
  return { accounts: card.value?.accounts, pairings: card.value?.pairings ?? [], muted: muted.value ?? [], ...card }
}
