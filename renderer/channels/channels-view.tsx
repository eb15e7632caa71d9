// Where a companion gets its Telegram and Discord bots. Nothing is decided here: every change is a request, and every
// refusal is shown in its own words.

import { useEffect, useReducer, useRef, useState } from 'react'
import type { ChannelSummary } from '../../bridge/records/channels.ts'
import type { ChannelRoute } from '../../bridge/requests/channels.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Lead } from '../ui/layout/prose.tsx'
import { Screen } from '../ui/layout/screen.tsx'
import { Loading } from '../ui/states/loading.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { useOutlivesWindow } from '../ui/use-outlives-window.ts'
import { ChannelCard } from './channel-card.tsx'
import { ChannelServiceLine } from './service-line.tsx'

export function ChannelsView() {
  const agentId = useAppStore(state => state.agentId)
  const companion = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name ?? 'Your agent')
  const backend = useAppStore(({ connection }) => connection?.backend)
  const computer = useAppStore(({ settings }) => settings?.executionComputer?.name)
  return (
    <Screen title={`${companion} on Telegram and Discord`}>
      {backend === 'cloud' && computer ? (
        <Lead>
          Bots pause while tools run on {computer}. To have them answer again, choose “This computer” under “Run tools
          on” in the settings.
        </Lead>
      ) : backend === 'remote' ? (
        <Lead>Channels run on your server. Set them up there; Tallowmere shows the chats once they're connected.</Lead>
      ) : (
        <Channels key={`${backend} ${agentId}`} agentId={agentId} companion={companion} />
      )}
    </Screen>
  )
}

function Channels({ agentId, companion }: { agentId: string | null; companion: string }) {
  const { loaded, activity, error, refresh } = useChannels(agentId)
  const refreshConversations = useAppStore(state => state.refreshConversations)
  const closing = useOutlivesWindow() ? 'keeps it running' : 'quits it'
  function changed() {
    refresh()
    // An approval or a chat mode changes which chats there are, and which of them a bot answers in.
    void refreshConversations()
  }
  return (
    <>
      <Lead>
        Talk to {companion} from your phone. Channels run while Tallowmere is running on this computer (closing the
        window {closing}). For always-on, run your companion on your own server.
      </Lead>
      <ChannelServiceLine />
      {error && <InlineNotice kind="failure">{error}</InlineNotice>}
      {!loaded && !error && <Loading>Starting the channel service…</Loading>}
      <div className="flex flex-col gap-3">
        {agentId &&
          loaded?.channels.map(channel => (
            <ChannelCard
              key={channel.id}
              channel={channel}
              agentId={agentId}
              companion={companion}
              routes={loaded.routes}
              lastMessage={activity[channel.id]}
              onChanged={changed}
            />
          ))}
      </div>
    </>
  )
}

function useChannels(agentId: string | null) {
  const bridge = useBridge()
  const [loaded, setLoaded] = useState<{ channels: ChannelSummary[]; routes: ChannelRoute[] }>()
  const [activity, setActivity] = useState<Record<string, string>>({})
  const [error, setError] = useState<string | null>(null)
  const [round, refresh] = useReducer((count: number) => count + 1, 0)
  useWhenItBecomes(
    useAppStore(({ channelService }) => channelService?.state === 'running'),
    refresh,
  )
  // Before the first bot the service starts only when it is asked, so after a reconnect somebody has to ask.
  useWhenItBecomes(
    useAppStore(({ connection }) => connection?.status === 'ready'),
    refresh,
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: each round asks again
  useEffect(() => {
    if (!agentId) return
    let isLatest = true
    Promise.all([bridge.listChannels(), bridge.listChannelRoutes(agentId)]).then(
      ([channels, routes]) => {
        if (!isLatest) return
        setLoaded({ channels, routes })
        setError(null)
        bridge.channelActivity(agentId).then(setActivity, () => {})
      },
      failure => isLatest && setError(requestFailure(failure)),
    )
    return () => {
      isLatest = false
    }
  }, [bridge, agentId, round])

  return { loaded, activity, error, refresh }
}

/** What is so from the beginning doesn't count. */
function useWhenItBecomes(isSo: boolean, action: () => void): void {
  const wasSo = useRef(isSo)
  useEffect(() => {
    if (isSo && !wasSo.current) action()
    wasSo.current = isSo
  }, [isSo, action])
}
