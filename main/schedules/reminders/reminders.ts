// Looks for due reminders while the application runs: each comes once, or is reported as missed.
import { describeError } from '../../../bridge/describe-error.ts'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import type { Clock } from '../../system/clock.ts'
import { every } from '../../system/every.ts'
import type { CalendarFile } from '../calendar/calendar-file.ts'
import type { Subscriptions } from '../feeds/subscriptions.ts'
import { DeliveryRecord } from './delivery-record.ts'
import { type DueReminder, dueReminders, reminderKey, shownKey } from './due-reminders.ts'
import { missedNotice, type Notice, reminderNote, reminderNotice } from './reminder-wording.ts'

const TICK_MS = 30_000
const REFRESH_MS = 10 * 60_000
const AGENT_TRIES = 4
/** After the first, second and third failed attempt. */
const AGENT_RETRY_GAPS_MS = [0, 2 * 60_000, 5 * 60_000]

export interface ReminderWays {
  /** Tells the person on their desktop. */
  notify(notice: Notice): void
  /** Completes when the companion has taken the note. */
  sendToAgent(agentId: string, text: string): Promise<void>
}

type Feeds = Pick<Subscriptions, 'refreshAllSubscriptions' | 'refreshUnreached'>

export class Reminders {
  readonly #file: CalendarFile
  readonly #feeds: Feeds
  readonly #clock: Clock
  readonly #record: DeliveryRecord
  readonly #agentTries = new Map<string, { count: number; nextAt: number }>()
  #ways: ReminderWays | undefined
  #endTicker: (() => void) | undefined
  #isTicking = false
  #refreshedAt = Number.NEGATIVE_INFINITY
  readonly #passes = new OneAtATime()

  constructor(file: CalendarFile, feeds: Feeds, clock: Clock) {
    this.#file = file
    this.#feeds = feeds
    this.#clock = clock
    this.#record = new DeliveryRecord(file, clock)
  }

  startCalendar(ways: ReminderWays): void {
    this.#ways = ways
    this.resume()
  }

  /** While the application quits, a reminder that is due is left for its next start. */
  pause(): void {
    this.#endTicker?.()
    this.#endTicker = undefined
  }

  resume(): void {
    if (this.#endTicker || !this.#ways) return
    this.#endTicker = every(this.#clock, TICK_MS, () => void this.#tick())
    // Whoever starts this has a window to open first.
    queueMicrotask(() => void this.#tick())
  }

  /** One pass, behind the one that may be running. Never fails. */
  checkRemindersNow(): Promise<void> {
    return this.#deliverDue().catch(failure =>
      console.warn(`[calendar] reminders couldn't be checked: ${describeError(failure)}`),
    )
  }

  async #tick(): Promise<void> {
    // A busy companion is waited for, and the person's other reminders aren't to come late for that.
    if (this.#isTicking) return void this.#showDue(this.#ways!, this.#clock.now())
    this.#isTicking = true
    this.#refreshFeeds(this.#clock.now())
    await this.checkRemindersNow()
    this.#isTicking = false
  }

  #refreshFeeds(now: number): void {
    // A clock that was set back mustn't keep the feeds waiting until it has caught up.
    const areDue = Math.abs(now - this.#refreshedAt) > REFRESH_MS
    if (areDue) this.#refreshedAt = now
    const refreshed = areDue ? this.#feeds.refreshAllSubscriptions() : this.#feeds.refreshUnreached()
    refreshed.catch(() => {})
  }

  #deliverDue(): Promise<void> {
    return this.#passes.run(() => this.#ways && this.#deliverDueOnce(this.#ways, this.#clock.now()))
  }

  /** The person is told of everything, and that is recorded, before any companion is waited for. */
  async #deliverDueOnce(ways: ReminderWays, now: number): Promise<void> {
    for (const reminder of this.#showDue(ways, now)) {
      if (await this.#tell(ways, reminder, now)) this.#record.markDelivered([reminder.key])
    }
    if (this.#record.failure) throw this.#record.failure
  }

  /** Gives what companions are still to be told. */
  #showDue(ways: ReminderWays, now: number): DueReminder[] {
    const delivered = this.#record.entries()
    const { due, missed, keys } = dueReminders(this.#file.load().events, delivered, now)
    const isNews = (key: string) => !(shownKey(key) in delivered)
    for (const reminder of due) if (isNews(reminder.key)) notify(ways, reminderNotice(reminder, now))
    const unseen = missed.filter(occurrence => isNews(reminderKey(occurrence)))
    if (unseen.length > 0) notify(ways, missedNotice(unseen))

    const toTell = due.filter(reminder => this.#companionOf(reminder) !== null)
    const open = toTell.map(({ key }) => key)
    this.#record.markDelivered([...keys.filter(key => !open.includes(key)), ...open.filter(isNews).map(shownKey)])
    for (const key of this.#agentTries.keys()) if (!open.includes(key)) this.#agentTries.delete(key)
    return toTell
  }

  /** As things are now: while another companion was waited for, the event may have gone, or the access. */
  #companionOf({ key }: DueReminder): string | null {
    const { events, agentAccess } = this.#file.load()
    const agentId = events.find(event => reminderKey(event) === key)?.remindAgentId
    return agentId && agentAccess.includes(agentId) ? agentId : null
  }

  /** Whether that is the end of it. */
  async #tell(ways: ReminderWays, reminder: DueReminder, passAt: number): Promise<boolean> {
    const { key, occurrence } = reminder
    const agentId = this.#companionOf(reminder)
    const tries = this.#agentTries.get(key)
    if (agentId === null || (tries && tries.nextAt > passAt)) return false
    try {
      await ways.sendToAgent(agentId, reminderNote(reminder, agentId, this.#clock.now()))
    } catch (failure) {
      const count = (tries?.count ?? 0) + 1
      const what = `[calendar] couldn't tell the agent about "${occurrence.title}"`
      if (count < AGENT_TRIES) {
        this.#agentTries.set(key, { count, nextAt: passAt + AGENT_RETRY_GAPS_MS[count - 1]! })
        console.warn(`${what} (will try again while it's due): ${describeError(failure)}`)
        return false
      }
      console.warn(`${what} after ${count} tries; not trying again: ${describeError(failure)}`)
    }
    this.#agentTries.delete(key)
    return true
  }
}

/** A desktop that refuses one notification mustn't have those before it shown again and again. */
function notify(ways: ReminderWays, notice: Notice): void {
  try {
    ways.notify(notice)
  } catch (failure) {
    console.warn(`[calendar] a reminder couldn't be shown: ${describeError(failure)}`)
  }
}
