// Work that the person asked for and that may take minutes. A page that is loaded again, or a window that was closed,
// gets no reply any more: the next page is told here what goes on, and how it ended.
import { BrowserWindow } from 'electron'
import { describeError } from '../../bridge/describe-error.ts'
import type { AppEvent } from '../../bridge/events.ts'
import type { LongWork, WorkEnd } from '../../bridge/records/long-work.ts'
import { reasonOf } from '../../bridge/refusal.ts'
import type { Live } from '../live/live.ts'

/** A page that is just being loaded again doesn't hear the reply to the one before. */
const RELOAD_MS = 2000

interface Needs {
  /** Tells the page that is there now. */
  tell(work: LongWork): void
  hasPage(): boolean
}

interface Begun extends LongWork {
  /** The page that waits for its reply. */
  page: number
}

export class LongWorks {
  readonly #needs: Needs
  readonly #begun = new Set<Begun>()
  #page = 0

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** For each page that starts. What has ended is told once. */
  forNewPage(): LongWork[] {
    this.#page += 1
    const works = [...this.#begun].map(({ page, ...work }) => work)
    for (const work of this.#begun) if (work.end) this.#begun.delete(work)
    return works
  }

  async run<Result>(about: Omit<LongWork, 'end'>, work: () => Result | Promise<Result>): Promise<Result> {
    const begun: Begun = { ...about, page: this.#page }
    this.#begun.add(begun)
    try {
      const value = await work()
      this.#end(begun, { ok: true, value })
      return value
    } catch (failure) {
      this.#end(begun, { ok: false, error: describeError(failure), reason: reasonOf(failure) })
      throw failure
    }
  }

  #end(begun: Begun, end: WorkEnd): void {
    begun.end = end
    if (!this.#needs.hasPage()) return
    const { page, ...work } = begun
    if (page === this.#page) setTimeout(() => this.#begun.delete(begun), RELOAD_MS).unref()
    else {
      this.#begun.delete(begun)
      this.#needs.tell(work)
    }
  }
}

export function createLongWorks({ live }: { live: Live }) {
  const told = (work: LongWork): AppEvent => ({
    type: 'connection',
    state: { ...live.connection.getConnection(), work: [work] },
  })
  return {
    longWorks: new LongWorks({
      tell: work => live.emit(told(work)),
      hasPage: () => BrowserWindow.getAllWindows().length > 0,
    }),
  }
}
