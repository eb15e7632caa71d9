// What the home asks the main process. "Not read yet", "unavailable" and "none" are three different answers.
import { useRef } from 'react'
import type { PresenceCalendarSummary } from '../../../bridge/requests/calendar.ts'
import type { PresenceChannelSummary } from '../../../bridge/requests/channels.ts'
import type { ConversationPreview } from '../../../bridge/requests/conversations.ts'
import type { MemoryCommit, MemoryCount } from '../../../bridge/requests/memory.ts'
import type { Schedule } from '../../../bridge/requests/schedules.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { useReading } from '../../ui/use-reading.ts'

export const CALENDAR_DAYS = 60
const COMMITS_READ = 3

/**
 * The two words can be told from a value by comparison because `useSummary` admits only objects as
 * values.
 */
export type Summary<Value> = Value | 'unread' | 'unavailable'

export interface ScheduleSummary {
  /** Without those that wait for an archived chat. */
  items: (Schedule & { origin: 'runtime' | 'cloud' })[]
  /**
   * Set when the cloud list alone failed; the items from the runtime are still good to show then.
   */
  cloudFailed: boolean
}

/**
 * Reads again whenever `round` changes. Without a `read` there is nothing to ask yet; one that gives null leaves what is
 * shown.
 */
function useSummary<Value extends object>(
  read: (() => Promise<Value | null>) | null,
  round: string | number,
  { keepsLast = false } = {},
): Summary<Value> {
  // Outlives the single reading, so an answer of null can be replaced by the last real one. Before
  // any real answer it is null as well, and the summary stays 'unread'.
  const last = useRef<Value>(null)
  const { value, error } = useReading(read && 'home', async () => (last.current = (await read?.()) ?? last.current), {
    round,
  })
  // An error normally hides an earlier value. With `keepsLast` the value stays, and the error
  // shows only if there was none.
  if (error !== null && !(keepsLast && value)) return 'unavailable'
  return value ?? 'unread'
}

export function usePreviews(agentId: string, chatIds: string[], round: number): Summary<ConversationPreview[]> {
  const bridge = useBridge()
  const read = chatIds.length > 0 ? () => bridge.listConversationPreviews(agentId, chatIds) : null
  // The ids are part of the round, as in '3 a,b', so a chat that joins, leaves or changes place
  // causes a new reading even though the counter stands still.
  return useSummary(read, `${round} ${chatIds}`, { keepsLast: true })
}

export function useMemoryCount(agentId: string, round: number): Summary<MemoryCount> {
  const bridge = useBridge()
  return useSummary(() => bridge.countMemory(agentId), round)
}

/** Newest first. */
export function useMemoryActivity(agentId: string, round: number): Summary<MemoryCommit[]> {
  const bridge = useBridge()
  const read = async () =>
    (await bridge.listMemoryActivity(agentId, COMMITS_READ)).toSorted((a, b) => b.timestamp - a.timestamp)
  return useSummary(read, round)
}

export function useScheduleSummary(agentId: string, round: number): Summary<ScheduleSummary> {
  const bridge = useBridge()
  const backend = useAppStore(({ connection }) => connection?.backend)
  // The three lists are asked for at once but fail differently: the runtime's failure fails the
  // whole summary, an archive that can't be read hides nothing, and a failed cloud list becomes
  // null, which sets `cloudFailed`.
  async function read(): Promise<ScheduleSummary> {
    const [ofRuntime, archived, ofCloud] = await Promise.all([
      bridge.listSchedules(agentId),
      // What another server does about an archived chat isn't known here.
      backend === 'remote' ? [] : bridge.listArchivedConversations(agentId).catch(() => []),
      backend === 'cloud' ? bridge.listCloudSchedules(agentId).catch(() => null) : [],
    ])
    // Applied to the runtime's schedules only; those from the cloud are passed on unfiltered.
    const isWaiting = ({ conversationId }: Schedule) => archived.some(({ id }) => id === conversationId)
    const from = (origin: 'runtime' | 'cloud', list: Schedule[]) => list.map(schedule => ({ ...schedule, origin }))
    return {
      items: [
        ...from(
          'runtime',
          ofRuntime.filter(schedule => !isWaiting(schedule)),
        ),
        ...from('cloud', ofCloud ?? []),
      ],
      cloudFailed: ofCloud === null,
    }
  }
  // The backend is part of the round because it decides which lists are asked for.
  return useSummary(read, `${round} ${backend}`)
}

export function useChannelSummary(agentId: string, round: number): Summary<PresenceChannelSummary> {
  const bridge = useBridge()
  const backend = useAppStore(({ connection }) => connection?.backend)
  const revision = useAppStore(({ channelService }) => channelService?.revision ?? 0)
  async function read() {
    const summary = await bridge.getPresenceChannels(agentId)
    // An answer behind the store's revision, say 4 against 5, is given up as null, so it can't
    // replace what is shown. A rise of the revision changes the round and asks again.
    return summary.revision >= revision ? summary : null
  }
  return useSummary(backend === 'remote' ? null : read, `${round} ${backend} ${revision}`)
}

export function useCalendarSummary(agentId: string, round: number): Summary<PresenceCalendarSummary> {
  const bridge = useBridge()
  const backend = useAppStore(({ connection }) => connection?.backend)
  function read() {
    const now = Date.now()
    // The window is measured afresh at each reading and moves along with the clock: 60 days of
    // 86,400,000 ms each.
    return bridge.getPresenceCalendar(agentId, now, now + CALENDAR_DAYS * 86_400_000)
  }
  return useSummary(read, `${round} ${backend}`)
}
