import type { Clock } from './clock.ts'

/** Runs `action` again and again, each time `ms` after the last, and gives back what ends it. */
export function every(clock: Clock, ms: number, action: () => void): () => void {
  let cancel = clock.after(ms, run)
  let ended = false
  function run() {
    action()
    if (!ended) cancel = clock.after(ms, run)
  }
  return () => {
    ended = true
    cancel()
  }
}
