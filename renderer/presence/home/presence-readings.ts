// What the home asks the main process. "Not read yet", "unavailable" and "none" are three different answers.
import { useEffect, useState } from 'react'
import type { PresenceCalendarSummary } from '../../../bridge/requests/calendar.ts'
import type { PresenceChannelSummary } from '../../../bridge/requests/channels.ts'
import type { ConversationPreview } from '../../../bridge/requests/conversations.ts'
import type { MemoryCommit } from '../../../bridge/requests/memory.ts'
import type { Schedule } from '../../../bridge/requests/schedules.ts'
import { isReady } from '../../store/sending/queue-holds.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'

export const CALENDAR_DAYS = 60
const COMMITS_READ = 3

export type Reading<Value> = Value | 'unread' | 'unavailable'

export interface ScheduleSummary {
  items: (Schedule & { origin: 'runtime' | 'cloud' })[]
  cloudFailed: boolean
}

/**
 * Reads while the connection is ready, and again whenever `readingKey` changes; an answer that was overtaken is dropped.
 * Without a `read` there is nothing to ask yet; one that gives null leaves what is shown.
 */
function useReading<Value extends object>(
  read: (() => Promise<Value | null>) | null,
  readingKey: string | number,
  { keepsLast = false } = {},
): Reading<Value> {
  const ready = useAppStore(isReady) && read !== null
  const [reading, setReading] = useState<Reading<Value>>('unread')
  // biome-ignore lint/correctness/useExhaustiveDependencies: `readingKey` names all that `read` depends on
  useEffect(() => {
    if (!ready) return
    let isLatest = true
    read().then(
      value => isLatest && value && setReading(value),
      () => isLatest && setReading(shown => (keepsLast && shown !== 'unread' ? shown : 'unavailable')),
    )
    return () => {
      isLatest = false
    }
  }, [ready, readingKey])
  return reading
}

export function usePreviews(agentId: string, chatIds: string[], round: number): Reading<ConversationPreview[]> {
  const bridge = useBridge()
  const read = chatIds.length > 0 ? () => bridge.listConversationPreviews(agentId, chatIds) : null
  return useReading(read, `${round} ${chatIds}`, { keepsLast: true })
}

/** Newest first. */
export function useMemoryActivity(agentId: string, round: number): Reading<MemoryCommit[]> {
  const bridge = useBridge()
  const read = async () =>
    (await bridge.listMemoryActivity(agentId, COMMITS_READ)).toSorted((a, b) => b.timestamp - a.timestamp)
  return useReading(read, round)
}

export function useScheduleSummary(agentId: string, round: number): Reading<ScheduleSummary> {
  const bridge = useBridge()
  const backend = useAppStore(({ connection }) => connection?.backend)
  async function read(): Promise<ScheduleSummary> {
    const [ofRuntime, ofCloud] = await Promise.all([
      bridge.listSchedules(agentId),
      backend === 'cloud' ? bridge.listCloudSchedules(agentId).catch(() => null) : [],
    ])
    const from = (origin: 'runtime' | 'cloud', list: Schedule[]) => list.map(schedule => ({ ...schedule, origin }))
    return { items: [...from('runtime', ofRuntime), ...from('cloud', ofCloud ?? [])], cloudFailed: ofCloud === null }
  }
  return useReading(read, `${round} ${backend}`)
}

export function useChannelSummary(agentId: string, round: number): Reading<PresenceChannelSummary> {
  const bridge = useBridge()
  const backend = useAppStore(({ connection }) => connection?.backend)
  const revision = useAppStore(({ channelService }) => channelService?.revision ?? 0)
  async function read() {
    const summary = await bridge.getPresenceChannels(agentId)
    return summary.revision >= revision ? summary : null
  }
  return useReading(backend === 'remote' ? null : read, `${round} ${backend} ${revision}`)
}

export function useCalendarSummary(agentId: string, round: number): Reading<PresenceCalendarSummary> {
  const bridge = useBridge()
  const backend = useAppStore(({ connection }) => connection?.backend)
  function read() {
    const now = Date.now()
    return bridge.getPresenceCalendar(agentId, now, now + CALENDAR_DAYS * 86_400_000)
  }
  return useReading(backend === 'remote' ? null : read, `${round} ${backend}`)
}
