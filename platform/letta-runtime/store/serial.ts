/** Runs works one after another, in the order in which they were given. */
export class Serial {
  #last: Promise<unknown> = Promise.resolve()

  run<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#last.then(work)
    this.#last = result.catch(() => {})
    return result
  }

  /** Completes when everything given so far has ended. */
  async idle(): Promise<void> {
    await this.#last
  }
}
