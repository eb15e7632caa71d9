/** Time as an argument, so that a test needn't wait for it. */
export interface Clock {
  now(): number
  /** Runs `action` once after `ms`, and gives back what calls it off. A waiting action never keeps the application running. */
  after(ms: number, action: () => void): () => void
}

export const systemClock: Clock = {
  now: Date.now,
  after(ms, action) {
    const timer = setTimeout(action, ms).unref()
    return () => clearTimeout(timer)
  },
}
