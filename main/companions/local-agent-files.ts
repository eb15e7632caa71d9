import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { describeError } from '../../bridge/describe-error.ts'
import { isAgentId, localMemoryHome } from '../memory/memory-folder.ts'

const LONGEST_ID = 'agent-'.length + 120

/**
 * Removes what the runtime and the application keep of a companion beside its record; gives the paths that were left.
 * Of a symbolic link only the link goes.
 */
export async function removeLocalAgentFiles(agentId: string, runtimeHome: string): Promise<string[]> {
  if (!isAgentId(agentId) || agentId.length > LONGEST_ID) return []
  const places = [localMemoryHome(agentId, runtimeHome), join(runtimeHome, '.letta', 'tallowmere-recovery', agentId)]
  const left: string[] = []
  for (const path of places) {
    try {
      await rm(path, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 })
    } catch (error) {
      console.warn(`[agents] couldn't remove ${path}: ${describeError(error)}`)
      left.push(path)
    }
  }
  return left
}
