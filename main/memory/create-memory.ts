/*
 * Builds what the application needs for a companion's memory, all of it on the one `control` of
 * `live`. The backend and the runtime home are passed on as functions, so each use gets the value
 * of that moment.
 */
import type { Live } from '../live/live.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { MemoryFiles } from './memory-files.ts'
import { localMemoryDir } from './memory-folder.ts'
import { MemoryReview } from './memory-review.ts'
import { memoryStatusChecks } from './memory-status.ts'

export function createMemory({ live, program }: { live: Live; program: LettaProgram }) {
  const { control, settings } = live
  const runtimeHome = () => program.effectiveRuntimeHome()
  const backend = () => settings.getConnectionConfig().backend
  return {
    memory: new MemoryFiles(control),
    memoryReview: new MemoryReview(control),
    checkMemoryStatus: memoryStatusChecks(control),
    localMemoryDir: (agentId: string) => localMemoryDir(agentId, runtimeHome()),
    async readMemoryCommitDiff(agentId: string, sha: string): Promise<string> {
      // Loaded when a diff is first asked for; later calls get the same module.
      const { readOwnedMemoryCommitDiff } = await import('./memory-commit-diff.ts')
      return readOwnedMemoryCommitDiff({ control, backend, runtimeHome }, agentId, sha)
    },
  }
}
