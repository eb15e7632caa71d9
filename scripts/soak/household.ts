// What all parts of a soak share: the profile, the ledger, the time that is left, and chance.
import { createHash } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import type { AppEvent } from '../../bridge/events.ts'
import type { LivedInProfile } from '../../e2e/fixture/lived-in-profile.ts'
import type { Companion } from '../../e2e/fixture/lived-in-steps.ts'
import { answerTo, type Ledger, marksIn } from './ledger.ts'

/** Choices that are the same for the same name and seed. */
export class Chance {
  readonly #seed: string
  #draws = 0

  constructor(seed: string) {
    this.#seed = seed
  }

  between(low: number, high: number): number {
    const drawn = createHash('sha256')
      .update(`${this.#seed} ${this.#draws++}`)
      .digest()
      .readUInt32BE()
    return low + ((high - low) * drawn) / 2 ** 32
  }

  oneOf<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.between(0, items.length))]!
  }
}

export const firstLine = (failure: unknown) =>
  String((failure as Error)?.message ?? failure)
    .split('\n')[0]!
    .replace(/^page\.evaluate: (Error: )?/, '')

export class Household {
  readonly profile: LivedInProfile
  readonly ledger: Ledger
  /** Emits "work" whenever the application has begun something. */
  readonly activity = new EventEmitter()
  /** False while the application is down or starting. */
  isOpen = true
  /** What was sent on a full disk can stand in the field again after a kill. */
  diskWasFull = false
  /** Where a copy takes the place of a companion, nobody turns to that one. */
  resting: Companion | null = null
  /** Those whose place a copy has taken for good; they live on only in their backups. */
  readonly former: Companion[] = []
  /** The addresses that the application opened in the browser. */
  readonly browsed: string[] = []
  readonly #seed: number
  readonly #over = new AbortController()

  constructor(profile: LivedInProfile, ledger: Ledger, seed: number) {
    this.profile = profile
    this.ledger = ledger
    this.#seed = seed
  }

  get isOver(): boolean {
    return this.#over.signal.aborted
  }

  get reachable(): Companion[] {
    return Object.values(this.profile.companions).filter(companion => companion !== this.resting)
  }

  blame = (failure: unknown) => this.ledger.fault(firstLine(failure))

  end = () => this.#over.abort()

  chance = (name: string) => new Chance(`${this.#seed} ${name}`)

  /** Shorter when the time is up. */
  pause = (ms: number) => wait(ms, undefined, { signal: this.#over.signal }).catch(() => {})

  /** Does it again and again, about so many seconds apart. With all that goes on it may fail: that is only noted. */
  async keepDoing(name: string, seconds: number, act: (chance: Chance) => unknown): Promise<void> {
    const chance = this.chance(name)
    for (
      await this.pause(chance.between(0, 5000));
      !this.isOver;
      await this.pause(chance.between(500, 1500) * seconds)
    ) {
      try {
        await act(chance)
      } catch (failure) {
        this.ledger.write('failed', { name, failure: firstLine(failure) })
      }
    }
  }

  /** Listens to what the main process tells the page that is there now. */
  async watchWindow(): Promise<void> {
    const { page } = this.profile.application
    page.setDefaultTimeout(10_000)
    await page.exposeFunction('tellLedger', (event: AppEvent) => this.#heard(event))
    const listen = () => void bridge.onEvent(event => Reflect.get(globalThis, 'tellLedger')(event))
    page.on('load', () => void page.evaluate(listen).catch(() => {}))
    await page.evaluate(listen)
  }

  /** They are kept by the main process until they are asked for. */
  async collectNotifications(): Promise<void> {
    for (const note of await this.profile.application.controls.noted()) {
      if (note.kind === 'notification') this.ledger.notified.push(note.title)
      if (note.kind === 'url') this.browsed.push(note.target)
      if (note.kind === 'error') this.ledger.count('error boxes', note)
    }
  }

  /** A message is confirmed once the main process shows it, or its answer, in the chat. */
  #heard(event: AppEvent): void {
    if (event.type === 'turn.started' || event.type === 'backup.progress') this.activity.emit('work')
    if (event.type === 'turn.finished' && event.error) this.ledger.write('reply failed', event)
    if (event.type !== 'turn.rows') return
    for (const row of event.rows) {
      const marks = row.kind === 'user' || row.kind === 'assistant' ? marksIn(row.text) : []
      for (const mark of marks.filter(mark => mark.includes('window')))
        this.ledger.confirm(mark.replace(answerTo(''), ''))
    }
  }
}
