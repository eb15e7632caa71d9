import type { MemoryCommit, MemoryFile } from '../../../bridge/requests/memory.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { useReading } from '../../ui/use-reading.ts'
import { newestFirst } from './activity/commits.ts'
import { useMemoryChange } from './activity/use-activity.ts'

/** A file's newest commit, and none while that isn't known. */
export function useLastChange(agentId: string, file: MemoryFile, syncPaused: boolean): MemoryCommit | null {
  const { path } = file
  const bridge = useBridge()
  const commits = useReading(
    syncPaused ? null : `${agentId} ${path}`,
    () => bridge.listMemoryHistory(agentId, path).then(newestFirst),
    // A file that reads differently has a newer commit.
    { round: file },
  )
  useMemoryChange(commits.read)
  return (commits.error === null && commits.value?.[0]) || null
}
