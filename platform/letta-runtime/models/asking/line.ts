// A server at home often answers one question at a time, and may keep one model loaded. What nobody waits for, such as a
// dream, gives way there: it is dropped when somebody else asks, and put again once the server has been free for a while.
import { setTimeout as wait } from 'node:timers/promises'

/** Between two questions of one turn its tools run. */
const FREE_AFTER_MS = 2_000
/** The server would load a model in place of the one that is talked with, and that one again for the next message. */
const LEFT_AFTER_MS = 120_000
const LOOK_AGAIN_MS = 250

export class Line {
  /** What somebody waits for, each with its model. */
  private readonly first = new Set<{ model: string }>()
  private latest: string | undefined
  private freeSince = -Infinity
  /** What is asked meanwhile, each with its model: another's would end it. */
  private readonly giving = new Map<AbortController, string>()

  /** Somebody waits for the answer, until the returned function is called. */
  enter(model: string): () => void {
    const question = { model }
    this.first.add(question)
    this.latest = model
    for (const other of this.giving.keys()) other.abort()
    return () => {
      this.first.delete(question)
      this.freeSince = Date.now()
    }
  }

  /** Whether somebody waits for the answer of another model. */
  isTaken = (model: string) => this.first.values().some(other => other.model !== model)

  async afterOthers(model: string, signal: AbortSignal): Promise<void> {
    while (this.isTaken(model)) await wait(LOOK_AGAIN_MS, undefined, { signal })
  }

  /** `ask` is called anew each time that it had to give way. */
  async behind<Answer>(
    model: string,
    ask: (signal: AbortSignal) => Promise<Answer>,
    signal: AbortSignal,
  ): Promise<Answer> {
    const isFree = () =>
      this.first.size === 0 &&
      this.giving.values().every(other => other === model) &&
      Date.now() - this.freeSince >= (this.latest === model ? FREE_AFTER_MS : LEFT_AFTER_MS)
    for (;;) {
      while (!isFree()) {
        await wait(LOOK_AGAIN_MS, undefined, { signal })
      }
      const giving = new AbortController()
      this.giving.set(giving, model)
      try {
        return await ask(AbortSignal.any([signal, giving.signal]))
      } catch (error) {
        if (signal.aborted || !giving.signal.aborted) throw error
      } finally {
        this.giving.delete(giving)
      }
    }
  }
}
