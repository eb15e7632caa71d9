import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { describeError } from '../../bridge/describe-error.ts'

/**
 * Removes what the runtime and the application keep of a companion beside its record; gives the paths that were left.
 * Of a symbolic link only the link goes.
 */
export async function removeLocalAgentFiles(agentId: string, runtimeHome: string): Promise<string[]> {
  if (!/^agent-[\w-]{1,120}$/.test(agentId)) return []
  const storage = process.env.LETTA_LOCAL_BACKEND_DIR || join(runtimeHome, '.letta', 'lc-local-backend')
  const left: string[] = []
  for (const path of [join(storage, 'memfs', agentId), join(runtimeHome, '.letta', 'tallowmere-recovery', agentId)]) {
    try {
      await rm(path, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 })
    } catch (error) {
      console.warn(`[agents] couldn't remove ${path}: ${describeError(error)}`)
      left.push(path)
    }
  }
  return left
}
