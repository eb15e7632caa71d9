import type { Clock } from './clock.ts'

/** A clock that a test moves forward by hand. */
export class ManualClock implements Clock {
  #now: number
  #waiting = new Set<{ due: number; action: () => void }>()

  constructor(now = 1_700_000_000_000) {
    this.#now = now
  }

  now = () => this.#now

  after(ms: number, action: () => void): () => void {
    const entry = { due: this.#now + ms, action }
    this.#waiting.add(entry)
    return () => this.#waiting.delete(entry)
  }

  /** How long until each waiting action, soonest first. */
  get waits(): number[] {
    return [...this.#waiting].map(entry => entry.due - this.#now).sort((a, b) => a - b)
  }

  /** Time passes while the computer sleeps: nothing runs, and what waits goes on waiting. */
  sleep(ms: number): void {
    this.#now += ms
    for (const entry of this.#waiting) entry.due += ms
  }

  /** Runs what falls due on the way, in order, each at its own time. */
  advance(ms: number): void {
    const end = this.#now + ms
    for (;;) {
      const next = [...this.#waiting].filter(entry => entry.due <= end).sort((a, b) => a.due - b.due)[0]
      if (!next) break
      this.#waiting.delete(next)
      this.#now = Math.max(this.#now, next.due)
      next.action()
    }
    this.#now = end
  }
}
