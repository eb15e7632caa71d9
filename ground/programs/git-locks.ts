// Several programs run git in one memory: the runtime, an import, the person. Each waits a moment for the others.
import { existsSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

const PATIENCE_MS = 6000
const LOOK_MS = 20
/** Of a lock that git didn't name. */
const UNNAMED_MS = 300

/** What git says, when it found the repository locked. */
function lockedBy(error: unknown): string | null {
  const { message = '', errorOutput = '' } = error as { message?: string; errorOutput?: string }
  const said = `${message}\n${errorOutput}`
  return /\.lock'?: File exists|cannot lock ref(?!.*reference broken)/i.test(said) ? said : null
}

/** Whoever works for long, as a large import, lets go in between, but only for a moment. */
async function untilFree(said: string, ends: number): Promise<void> {
  const lock = /'([^'\n]+\.lock)': File exists/i.exec(said)?.[1]
  if (!lock) return wait(UNNAMED_MS)
  do await wait(LOOK_MS)
  while (existsSync(lock) && Date.now() < ends)
}

/** Runs a git command, and again when the repository is locked; `onLocked` may see to a lock that nobody holds. */
export async function despiteGitLocks<T>(work: () => Promise<T>, onLocked = async () => {}): Promise<T> {
  for (const ends = Date.now() + PATIENCE_MS; ; ) {
    try {
      return await work()
    } catch (error) {
      const said = lockedBy(error)
      if (!said || Date.now() >= ends) throw error
      await onLocked()
      await untilFree(said, ends)
    }
  }
}
