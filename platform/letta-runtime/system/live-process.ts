import { uptime } from 'node:os'

/**
 * Whether the process that left a note with its id at `since`, in ms, still runs. Another one may have the id after a
 * restart of the computer.
 */
export function isAlive(pid: unknown, since: number): boolean {
  const started = Date.now() - uptime() * 1000
  if (!Number.isInteger(pid) || since < started) return false
  try {
    process.kill(pid as number, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
