// What tools and helpers report to a chat after their turn: the running turn reads it, an idle chat answers it, and what
// nobody is to answer is only kept.
import type { Guest } from '../protocol/requests.ts'
import type { UserMessage } from '../store/store.ts'
import { audienceOf, type Input, inputOf } from './input.ts'
import type { Rights } from './rights.ts'

/** Turns in a row that reports begin, each of which may send the next helper. */
const MOST_UNASKED = 10

export class Notices {
  /** What the running turn has yet to read. */
  waiting: UserMessage[] = []
  /** Those that an idle chat answers. */
  private readonly reports = new WeakMap<UserMessage, Rights>()
  private unasked = 0

  markReport(message: UserMessage, rights: Rights): void {
    this.reports.set(message, rights)
  }

  get mayBeginTurn(): boolean {
    return this.unasked < MOST_UNASKED
  }

  turnBegins({ message }: Input): void {
    this.unasked = this.reports.has(message) ? this.unasked + 1 : 0
  }

  /** Those whose helpers have reported. */
  get guests(): Guest[] {
    return this.waiting.flatMap(notice => this.reports.get(notice)?.guest ?? [])
  }

  private audienceOf = (notice: UserMessage) => audienceOf(this.reports.get(notice))

  /** For the running turn: what others have their helpers find isn't read with the person's rights, nor the reverse. */
  take(turn: Pick<Rights, 'client' | 'guest'>): UserMessage[] {
    const isFor = (notice: UserMessage) =>
      this.reports.has(notice) ? this.audienceOf(notice) === audienceOf(turn) : turn.guest?.known !== false
    const taken = this.waiting.filter(isFor)
    this.waiting = this.waiting.filter(notice => !isFor(notice))
    return taken
  }

  /** Keeps what the turn didn't read any more. When a report is among it, the last is answered, if anything may be. */
  async leave(keep: (notice: UserMessage) => Promise<void>, answer?: (report: Input) => void): Promise<void> {
    let rights: Rights | undefined
    this.waiting = [...Map.groupBy(this.waiting, this.audienceOf).values()].flat()
    while (this.waiting.length > 0) {
      const [notice, next] = this.waiting as [UserMessage, UserMessage?]
      rights ??= this.reports.get(notice)
      const isLast = !next || this.audienceOf(next) !== this.audienceOf(notice)
      if (isLast && answer && rights && this.mayBeginTurn) {
        this.reports.set(notice, rights)
        answer(inputOf(notice, rights))
      } else await keep(notice).catch(() => {})
      if (isLast) rights = undefined
      this.waiting.shift()
    }
  }
}
