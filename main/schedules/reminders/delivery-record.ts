// Which reminders were dealt with. What can't be written counts all the same, or a full disk would repeat each of them.
import type { Clock } from '../../system/clock.ts'
import type { CalendarFile } from '../calendar/calendar-file.ts'
import { Traces } from './delivery-traces.ts'
import { reminderKey, withReminders } from './due-reminders.ts'

const KEPT_MS = 60 * 86_400_000

export class DeliveryRecord {
  readonly #file: CalendarFile
  readonly #clock: Clock
  readonly #traces: Traces
  #unwritten: Record<string, string>
  /** Why some of it isn't in the file yet. */
  failure: Error | null = null

  constructor(file: CalendarFile, clock: Clock) {
    this.#file = file
    this.#clock = clock
    this.#traces = new Traces(`${file.path}.delivered-`)
    const now = new Date(clock.now()).toISOString()
    this.#unwritten = Object.fromEntries(this.#traces.read().map(key => [key, now]))
  }

  entries(): Record<string, string> {
    return { ...this.#file.load().delivered, ...this.#unwritten }
  }

  /** Writes these with what is left from before; with nothing at all, nothing is written. */
  markDelivered(keys: string[]): void {
    const now = this.#clock.now()
    for (const key of keys) this.#unwritten[key] = new Date(now).toISOString()
    if (Object.keys(this.#unwritten).length === 0) return
    try {
      const { events, delivered } = this.#file.loadToChange()
      // The reminder of an event that lasts for months, or was announced months ahead, would come again.
      const needed = new Set(withReminders(events, now).map(({ occurrence }) => reminderKey(occurrence)))
      const isOld = ([key, at]: [string, string]) => now - Date.parse(at) > KEPT_MS && !needed.has(key)
      const kept = Object.entries({ ...delivered, ...this.#unwritten }).filter(entry => !isOld(entry))
      this.#file.save({ delivered: Object.fromEntries(kept) })
      this.#traces.remove(Object.keys(this.#unwritten))
      this.#unwritten = {}
      this.failure = null
    } catch (failure) {
      this.#traces.leave(keys)
      this.failure = failure as Error
    }
  }
}
