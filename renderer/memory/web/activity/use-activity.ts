// A memory's commits, which of them are listed, and the one whose changes are open.
import { useEffect, useEffectEvent, useState } from 'react'
import type { AppEvent } from '../../../../bridge/events.ts'
import { useBridge } from '../../../store/use-app-store.tsx'
import { useReading } from '../../../ui/use-reading.ts'
import { newestFirst } from './commits.ts'
import { parseUnifiedDiff } from './unified-diff.ts'

export const ACTIVITY_LIMIT = 1000

/** A turn may have committed without the runtime telling of it. */
export function useMemoryChange(read: () => Promise<void>): void {
  const bridge = useBridge()
  const onEvent = useEffectEvent(
    ({ type }: AppEvent) => void ((type === 'memory.updated' || type === 'turn.finished') && read()),
  )
  useEffect(() => bridge.onEvent(onEvent), [bridge])
}

export type Activity = ReturnType<typeof useActivity>

export function useActivity(agentId: string, syncPaused: boolean) {
  const bridge = useBridge()
  const { value, error, read } = useReading(syncPaused ? null : agentId, () =>
    bridge.listMemoryActivity(agentId, ACTIVITY_LIMIT).then(newestFirst),
  )
  const [day, setDay] = useState<string | null>(null)
  const [dreamsOnly, setDreamsOnly] = useState(false)
  /** The commit whose changes are open, in the last dream's block or in the list. */
  const [open, setOpen] = useState<{ sha: string; dreamPreview: boolean } | null>(null)
  const sha = (!syncPaused && open?.sha) || null
  const changes = useReading(sha, () => bridge.readMemoryCommitDiff(agentId, sha!).then(parseUnifiedDiff))
  useMemoryChange(read)

  const isOpen = (sha: string, dreamPreview: boolean) => open?.sha === sha && open.dreamPreview === dreamPreview
  return {
    /** Newest first; null until they have been read. */
    commits: value,
    error,
    day,
    dreamsOnly,
    diff: changes.value,
    diffError: changes.error,
    isOpen,
    toggleCommit: (sha: string, dreamPreview: boolean) =>
      setOpen(isOpen(sha, dreamPreview) ? null : { sha, dreamPreview }),
    chooseDay(day: string | null) {
      setDay(day)
      setOpen(null)
    },
    showAllDays: () => setDay(null),
    toggleDreams: () => setDreamsOnly(!dreamsOnly),
  }
}
