import { useEffect, useState } from 'react'
import type { MemoryCommit, MemoryFile } from '../../../bridge/requests/memory.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { newestFirst } from './activity/commits.ts'
import { onMemoryChange } from './activity/use-activity.ts'

/** Tells of the newest commit that `load` gives, now and after every signal; of none while that isn't known. */
function watchLatestMemoryChange(
  load: () => Promise<MemoryCommit[]>,
  subscribe: (signal: () => void) => () => void,
  onChange: (commit: MemoryCommit | null) => void,
): () => void {
  let newest = 0
  async function refresh() {
    const own = ++newest
    onChange(null)
    const commits = await load().catch(() => [])
    if (own === newest) onChange(newestFirst(commits)[0] ?? null)
  }
  const unsubscribe = subscribe(refresh)
  void refresh()
  return () => {
    newest++
    unsubscribe()
  }
}

export function useLastChange(agentId: string, file: MemoryFile, syncPaused: boolean): MemoryCommit | null {
  const { path, content, description, system, size } = file
  const bridge = useBridge()
  const [last, setLast] = useState<{ agentId: string; path: string; commit: MemoryCommit | null } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a file that reads differently has a newer commit
  useEffect(() => {
    if (syncPaused) return
    return watchLatestMemoryChange(
      () => bridge.listMemoryHistory(agentId, path),
      signal => onMemoryChange(bridge, signal),
      commit => setLast({ agentId, path, commit }),
    )
  }, [bridge, agentId, syncPaused, path, content, description, system, size])
  return !syncPaused && last?.agentId === agentId && last.path === path ? last.commit : null
}
