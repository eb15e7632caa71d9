// Several programs run git in one memory: the runtime, an import, the person. Each waits a moment for the others.
import { setTimeout as wait } from 'node:timers/promises'

/** The commit of a large import takes some seconds. */
const AGAIN_AFTER_MS = [100, 300, 900, 1700, 3000]

const isLocked = (error: unknown) => {
  const { message = '', errorOutput = '' } = error as { message?: string; errorOutput?: string }
  return /\.lock'?: File exists|cannot lock ref(?!.*reference broken)/i.test(`${message}\n${errorOutput}`)
}

/** Runs a git command, and again when the repository is locked; `onLocked` may see to a lock that nobody holds. */
export async function despiteGitLocks<T>(work: () => Promise<T>, onLocked = async () => {}): Promise<T> {
  for (const delay of AGAIN_AFTER_MS) {
    try {
      return await work()
    } catch (error) {
      if (!isLocked(error)) throw error
      await onLocked()
      await wait(delay)
    }
  }
  return work()
}
