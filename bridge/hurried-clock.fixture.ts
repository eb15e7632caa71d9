import type { Clock } from './clock.ts'

/** A clock on which every wait is over at once. It remembers how long each was meant to be. */
export class HurriedClock implements Clock {
  readonly waited: number[] = []
  #now: number

  constructor(now = 1_700_000_000_000) {
    this.#now = now
  }

  now = () => this.#now

  after(ms: number, action: () => void): () => void {
    const timer = setTimeout(() => {
      this.waited.push(ms)
      this.#now += ms
      action()
    })
    return () => clearTimeout(timer)
  }
}
