/*
 * Tells the time and runs delayed, cancellable actions with the platform's timers.
 */
import type { Clock } from '../bridge/clock.ts'

export const windowClock: Clock = {
  now: Date.now,
  after(ms, action) {
    const timer = setTimeout(action, ms)
    return () => clearTimeout(timer)
  },
}
