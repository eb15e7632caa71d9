import { setImmediate as nextRound } from 'node:timers/promises'

const HOLD_UP_MS = 8

/**
 * For thousands of small files, which cost a tenth when nobody waits for each: to be awaited between them, so that the
 * chats go on this often.
 */
export function takingTurns(): () => Promise<void> {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < HOLD_UP_MS) return
    await nextRound()
    since = performance.now()
  }
}
