import type { Clock } from '../../bridge/clock.ts'

export type { Clock }

/** A waiting action never keeps the application running. */
export const systemClock: Clock = {
  now: Date.now,
  after(ms, action) {
    const timer = setTimeout(action, ms).unref()
    return () => clearTimeout(timer)
  },
}
