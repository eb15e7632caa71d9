import { uptime } from 'node:os'
import { isPid, processExists } from '../../../ground/programs/process-tree.ts'

/**
 * Whether the process that left a note with its id at `since`, in ms, still runs. Another one may have the id after a
 * restart of the computer.
 */
export function isAlive(pid: unknown, since: number): boolean {
  const started = Date.now() - uptime() * 1000
  return since >= started && isPid(pid) && processExists(pid)
}
