import { writeSync } from 'node:fs'

/** Seldom, since it wakes a process that has nothing to do; the application's next start doesn't wait for it. */
const LOOK_EVERY_MS = 4_000

/**
 * Ends this process like a polite signal once nobody can read its output any more: the program that started it was
 * killed. Whoever writes to a file or a terminal is never left alone.
 */
export function endWhenLeftAlone(): void {
  const timer = setInterval(() => {
    try {
      // Nothing is written, but it fails when the other side has gone.
      writeSync(1, '')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EPIPE') return
      clearInterval(timer)
      process.kill(process.pid, 'SIGTERM')
    }
  }, LOOK_EVERY_MS).unref()
}
