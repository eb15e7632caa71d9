// Which reminders a moment asks for.
import type { CalendarEvent, CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import type { CalendarStore } from '../calendar/calendar-file.ts'
import { placeInWindow, toOccurrence } from '../calendar/time-line.ts'

const MINUTE_MS = 60_000
/** Later than this, a reminder is reported as missed. */
const LATE_MS = 15 * MINUTE_MS
const LOOK_BACK_MS = 2 * 86_400_000

type Delivered = CalendarStore['delivered']

export interface DueReminder {
  key: string
  occurrence: CalendarOccurrence
  late: boolean
  lateBySeconds: number
  scheduledAt: string
}

/** Another start or lead time makes another reminder. */
export const reminderKey = ({ id, start, reminderMinutes }: Pick<CalendarEvent, 'id' | 'start' | 'reminderMinutes'>) =>
  `${id}@${start}@${reminderMinutes}`

/** Stands for a reminder that the person has seen, and whose companion is still to be told. */
export const shownKey = (key: string) => `${key}#shown`

function wasDelivered(delivered: Delivered, occurrence: CalendarOccurrence): boolean {
  const { id, start, reminderMinutes } = occurrence
  const isEarlierForm = (key: string) => key.startsWith(`${id}:`) && key.endsWith(`:${start}:${reminderMinutes}`)
  return reminderKey(occurrence) in delivered || Object.keys(delivered).some(isEarlierForm)
}

/** The events with a reminder that aren't long past, in the order of their starts. */
export function withReminders(events: CalendarEvent[], now: number) {
  const reminding = events.filter(({ reminderMinutes }) => typeof reminderMinutes === 'number')
  return placeInWindow(reminding.map(toOccurrence), now - LOOK_BACK_MS, Number.POSITIVE_INFINITY)
}

/** `keys` names all that are dealt with now: the due, the missed, and those of events that were over when they were saved. */
export function dueReminders(events: CalendarEvent[], delivered: Delivered, now: number) {
  const due: DueReminder[] = []
  const missed: CalendarOccurrence[] = []
  const keys: string[] = []
  for (const { occurrence, from, to } of withReminders(events, now)) {
    // A companion may ask for any lead time, also one that leads to no date.
    const at = new Date(from - occurrence.reminderMinutes! * MINUTE_MS).getTime()
    if (Number.isNaN(at) || at > now || wasDelivered(delivered, occurrence)) continue
    const key = reminderKey(occurrence)
    keys.push(key)
    const lateness = now - at
    const isOver = to <= now
    const reminder = {
      key,
      occurrence,
      lateBySeconds: Math.round(lateness / 1000),
      scheduledAt: new Date(at).toISOString(),
    }
    const wasSetTooLate = Date.parse(events.find(({ id }) => id === occurrence.id)!.updated) > at
    if (lateness <= LATE_MS && !isOver) due.push({ ...reminder, late: lateness > MINUTE_MS })
    else if (!wasSetTooLate) missed.push(occurrence)
    else if (!isOver) due.push({ ...reminder, late: false })
  }
  return { due, missed, keys }
}
