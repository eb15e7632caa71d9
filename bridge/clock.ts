/** Time as an argument, so that a test needn't wait for it. */
export interface Clock {
  now(): number
  /** Runs `action` once after `ms`, and gives back what calls it off. */
  after(ms: number, action: () => void): () => void
}
