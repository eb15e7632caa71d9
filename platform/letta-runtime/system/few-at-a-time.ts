/** Lets a few works run at once. The others wait in their order, or until their signal ends the waiting. */
export class FewAtATime {
  private free: number
  private readonly waiting = new Set<() => void>()

  constructor(most: number) {
    this.free = most
  }

  async run<T>(work: () => Promise<T>, signal: AbortSignal): Promise<T> {
    signal.throwIfAborted()
    if (this.free > 0) this.free--
    else await this.turn(signal)
    try {
      return await work()
    } finally {
      const [next] = this.waiting
      if (next) next()
      else this.free++
    }
  }

  private turn(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const leave = () => {
        this.waiting.delete(begin)
        signal.removeEventListener('abort', stop)
      }
      const begin = () => {
        leave()
        resolve()
      }
      const stop = () => {
        leave()
        reject(signal.reason)
      }
      this.waiting.add(begin)
      signal.addEventListener('abort', stop)
    })
  }
}
