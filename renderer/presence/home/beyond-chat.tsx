/*
 * Turns four readings about one companion into four tiles in a grid. Each tile calls its reading
 * hook with the agent's id and a counter from `rounds`, puts the result through a copy function
 * that yields a single string, and gives that string to a Territory along with the store action
 * that opens the matching screen. Memory follows the `files` and `memory` counters, while the
 * other three follow `domain`, so news about memory alone leaves them as they are. The tiles keep
 * no state of their own.
 */
import type { AgentSummary } from '../../../bridge/records/agents.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { CalendarIcon, ClockIcon, MemoryIcon, SendIcon } from '../../ui/icons.tsx'
import { Eyebrow } from '../../ui/layout/prose.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { presenceCalendarCopy, presenceChannelCopy, presenceMemoryCopy, presenceScheduleCopy } from './presence-copy.ts'
import {
  useCalendarSummary,
  useChannelSummary,
  useMemoryActivity,
  useMemoryCount,
  useScheduleSummary,
} from './presence-readings.ts'
import type { Rounds } from './presence-refresh.ts'
import { Territory } from './territory.tsx'

interface TileProps {
  agent: AgentSummary
  rounds: Rounds
}

export const BeyondChat = (props: TileProps) => (
  <Section title="What exists beyond chat" beside={<Eyebrow>Beyond conversation</Eyebrow>}>
    <div className="grid grid-cols-[repeat(auto-fit,minmax(min(280px,100%),1fr))] gap-3">
      <MemoryTile {...props} />
      <ChannelsTile {...props} />
      <SchedulesTile {...props} />
      <CalendarTile {...props} />
    </div>
  </Section>
)

/**
 * A connection that isn't there yet counts as not remote, so the tiles speak of this computer
 * until the backend is known.
 */
const useIsRemote = () => useAppStore(({ connection }) => connection?.backend === 'remote')

function MemoryTile({ agent, rounds }: TileProps) {
  const openMemory = useAppStore(state => state.openMemory)
  // The count and the activity hang on separate counters because counting files takes longer; the
  // latest change can be read again before the count is.
  const count = useMemoryCount(agent.id, rounds.files)
  const detail = presenceMemoryCopy(count, useMemoryActivity(agent.id, rounds.memory), rounds.now)
  return (
    <Territory
      icon={<MemoryIcon size={18} />}
      eyebrow="Inner world"
      title="Memory"
      detail={detail}
      onOpen={openMemory}
    />
  )
}

function ChannelsTile({ agent, rounds }: TileProps) {
  const openChannels = useAppStore(state => state.openChannels)
  const service = useAppStore(({ channelService }) => channelService?.state)
  // The selector returns a number and not the filtered array. A new array would look like a change
  // on each store update and render the tile again.
  const chats = useAppStore(({ conversations }) => conversations.filter(({ channel }) => channel).length)
  // On a remote backend the summary stays 'unread', since its hook asks nothing there; the copy
  // function therefore looks at the remote flag first.
  const detail = presenceChannelCopy(useIsRemote(), useChannelSummary(agent.id, rounds.domain), service, chats)
  return (
    <Territory icon={<SendIcon size={18} />} eyebrow="Reach" title="Channels" detail={detail} onOpen={openChannels} />
  )
}

function SchedulesTile({ agent, rounds }: TileProps) {
  const openSchedules = useAppStore(state => state.openSchedules)
  const detail = presenceScheduleCopy(
    useScheduleSummary(agent.id, rounds.domain),
    useIsRemote() ? 'server' : 'this computer',
  )
  return (
    <Territory
      icon={<ClockIcon size={18} />}
      eyebrow="Rhythm"
      title="Schedules"
      detail={detail}
      onOpen={openSchedules}
    />
  )
}

function CalendarTile({ agent, rounds }: TileProps) {
  const openCalendar = useAppStore(state => state.openCalendar)
  const detail = presenceCalendarCopy(agent.name, useCalendarSummary(agent.id, rounds.domain))
  return (
    <Territory
      icon={<CalendarIcon size={18} />}
      eyebrow="Shared time"
      title="Calendar"
      detail={detail}
      onOpen={openCalendar}
    />
  )
}
