// The order in which the calls of one answer run. What only looks, and most that runs in the application, goes side by side;
// what changes something waits for all before it, and all after it wait for that. The person is asked in that order, too.
import type { Tool, ToolKind } from '../../tools/tool.ts'

export interface PlaceInOrder {
  /** Completes when it is the call's turn. */
  reached: Promise<unknown>
  /** Completes when all before it have asked the person, or need no permission. */
  mayAsk: Promise<unknown>
  /** Lets the next one ask. */
  hasAsked(): void
  leave(): void
}

const CHANGES: ToolKind[] = ['memory', 'edit', 'run']

/** The lines of a list stand in the order in which they were added. */
export const changesSomething = ({ kind, changesFiles, leaves }: Tool) =>
  CHANGES.includes(kind) || changesFiles === true || leaves === 'text'

export class CallOrder {
  #change: Promise<void> = Promise.resolve()
  #beside: Promise<void>[] = []
  #asked: Promise<unknown> = Promise.resolve()

  next(isChange: boolean): PlaceInOrder {
    const { promise, resolve: leave } = Promise.withResolvers<void>()
    const reached = isChange ? Promise.all([this.#change, ...this.#beside]) : this.#change
    if (isChange) {
      this.#change = promise
      this.#beside = []
    } else this.#beside.push(promise)
    const mayAsk = this.#asked
    const { promise: asked, resolve: hasAsked } = Promise.withResolvers<void>()
    this.#asked = Promise.all([mayAsk, asked])
    return {
      reached,
      mayAsk,
      hasAsked,
      leave() {
        hasAsked()
        leave()
      },
    }
  }
}
