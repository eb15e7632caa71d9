// Where a companion gets its Telegram and Discord bots. Nothing is decided here: every change is a request, and every
// refusal is shown in its own words.

import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Lead } from '../ui/layout/prose.tsx'
import { Screen } from '../ui/layout/screen.tsx'
import { ReadingState } from '../ui/states/reading-state.tsx'
import { useOutlivesWindow } from '../ui/use-outlives-window.ts'
import { useReading } from '../ui/use-reading.ts'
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
  const { reading, activity } = useChannels(agentId)
  const refreshConversations = useAppStore(state => state.refreshConversations)
  const closing = useOutlivesWindow() ? 'keeps it running' : 'quits it'
  function changed() {
    void reading.read()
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
      <ReadingState reading={reading} awaited="Starting the channel service…" />
      <div className="flex flex-col gap-3">
        {agentId &&
          reading.value?.channels.map(channel => (
            <ChannelCard
              key={channel.id}
              channel={channel}
              agentId={agentId}
              companion={companion}
              routes={reading.value!.routes}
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
  // Before the first bot the service starts only when it is asked, and what it tells changes once it is up.
  const isRunning = useAppStore(({ channelService }) => channelService?.state === 'running')
  // Somebody may have written through a bot for the first time.
  const latest = useAppStore(({ conversations }) => Math.max(...conversations.map(({ updatedAt }) => updatedAt)))
  const reading = useReading(
    agentId,
    async () => {
      const [channels, routes] = await Promise.all([bridge.listChannels(), bridge.listChannelRoutes(agentId!)])
      return { channels, routes }
    },
    { round: `${isRunning} ${latest}` },
  )
  const activity = useReading(agentId, () => bridge.channelActivity(agentId!), { round: reading.value })
  return { reading, activity: activity.value ?? {} }
}
