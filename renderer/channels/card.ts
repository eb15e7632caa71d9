// What the parts of one channel's card share: whose screen it is, what was read, and the one action that may run.
import { useCallback, useEffect, useState } from 'react'
import type { ChannelAccount, ChannelId, MutedChannel } from '../../bridge/records/channels.ts'
import type { ChannelPairing } from '../../bridge/requests/channels.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'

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

/** A card is made anew for another channel or companion, so a late answer finds nobody. */
export function useCardReadings(channelId: ChannelId, agentId: string) {
  const bridge = useBridge()
  const [accounts, setAccounts] = useState<ChannelAccount[]>()
  const [pairings, setPairings] = useState<ChannelPairing[]>([])
  const [muted, setMuted] = useState<MutedChannel[]>([])
  const [loadError, setLoadError] = useState<string | null>(null)

  const refresh = useCallback(async () => {
    try {
      const [bots, requests] = await Promise.all([
        bridge.listChannelAccounts(channelId, agentId),
        bridge.listPairings(channelId, agentId),
      ])
      setAccounts(bots)
      setPairings(requests)
      setLoadError(null)
      if (channelId !== 'discord') return
      const own = bots.filter(({ ownerAgentId, here }) => ownerAgentId === agentId && here)
      const lists = own.map(({ accountId }) => bridge.listMutedChannels(accountId, agentId).catch(() => []))
      setMuted((await Promise.all(lists)).flat())
    } catch (error) {
      setLoadError(requestFailure(error))
    }
  }, [bridge, channelId, agentId])

  useEffect(() => {
    void refresh()
    const timer = setInterval(refresh, REFRESH_MS)
    return () => clearInterval(timer)
  }, [refresh])

  return { accounts, pairings, muted, loadError, refresh }
}
