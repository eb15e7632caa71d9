import { z } from 'zod'
import { read, request } from '../request.ts'
import { agentId, bool, id, text, whole } from '../rules.ts'

/** One item on the calendar's time line: an event of the person's own or an entry of a subscription. */
export interface CalendarOccurrence {
  id: string
  eventId: string
  /** "tallowmere" or the subscription's id. */
  source: string
  sourceName: string
  title: string
  start: string
  end: string | null
  allDay: boolean
  location: string | null
  notes: string | null
  reminderMinutes: number | null
  remindAgentId: string | null
  revision: number
  readOnly: boolean
}

export interface CalendarEvent {
  id: string
  title: string
  start: string
  /** Of an all-day event: the date after its last day. */
  end: string | null
  allDay: boolean
  timezone: string
  location: string | null
  notes: string | null
  reminderMinutes: number | null
  remindAgentId: string | null
  /** "person" or a companion's id. */
  createdBy: string
  revision: number
  updated: string
}

/** A subscription as the window may know it: its link stays in the main process. */
export interface CalendarSubscriptionView {
  id: string
  name: string
  host: string
  /** The last download that succeeded. */
  lastFetched: string | null
  status: 'pending' | 'ok' | 'stale' | 'error'
  error: string | null
  count: number
}

export interface PresenceCalendarSummary {
  /** Whether the companion may see the calendar. */
  shared: boolean
  /** What is under way, else what comes next. */
  occurrence: CalendarOccurrence | null
}

const eventInput = z.strictObject({
  id: id.optional(),
  revision: z.int().optional(),
  title: text(200),
  start: text(40),
  end: text(40).nullable().optional(),
  allDay: bool.optional(),
  timezone: text(80).optional(),
  location: text(300).nullable().optional(),
  notes: text(4000).nullable().optional(),
  reminderMinutes: whole(0, 40_320).nullable().optional(),
  remindAgentId: agentId.nullable().optional(),
})

export type CalendarEventInput = z.output<typeof eventInput>

const NINETY_DAYS = 7_776_000_000
const milliseconds = z.int()
const eventId = id
const subscriptionId = id

export const calendarRequests = {
  listCalendar: read<CalendarOccurrence[]>().with(milliseconds, milliseconds),
  getPresenceCalendar: read<PresenceCalendarSummary>()
    .with(agentId, milliseconds, milliseconds)
    .where(([, from, to]) => to > from && to - from <= NINETY_DAYS, 'Choose a future window no longer than 90 days.'),
  saveCalendarEvent: request<CalendarEvent>().with(eventInput),
  deleteCalendarEvent: request().with(eventId),

  listCalendarSubscriptions: read<CalendarSubscriptionView[]>().with(),
  addCalendarSubscription: request<CalendarSubscriptionView>().with(text(100), text(4000)),
  removeCalendarSubscription: request().with(subscriptionId),
  refreshCalendarSubscription: request().with(subscriptionId),

  /** The companions that may see the calendar. */
  calendarAccess: read<string[]>().with(),
  setCalendarAccess: request<string[]>().with(agentId, bool),
}
