/** Runs tasks in the order in which they come, each when the one before has ended, well or badly. */
export class OneAtATime {
  #last: Promise<unknown> = Promise.resolve()

  run<Result>(task: () => Result | Promise<Result>): Promise<Result> {
    const result = this.#last.then(task)
    this.#last = result.catch(() => {})
    return result
  }

  /** Completes when all that have come so far have ended; never fails. */
  async idle(): Promise<void> {
    await this.#last
  }
}
