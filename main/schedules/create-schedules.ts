/*
 * Builds the objects behind the schedules and the calendar and returns them in one bundle.
 * Calendar, subscriptions and reminders share a single CalendarFile and the same clock. Reminders
 * takes the subscriptions, so it is built after them. `atQuit` holds the calls that pause the
 * reminders and resume them again.
 */
import type { Live } from '../live/live.ts'
import type { CloudAccess } from '../providers/cloud-api.ts'
import { userDataPath } from '../system/user-data.ts'
import { Calendar } from './calendar/calendar.ts'
import { CalendarFile } from './calendar/calendar-file.ts'
import { calendarToolLender } from './calendar/calendar-tools.ts'
import { CloudSchedules } from './cloud-schedules.ts'
import { Subscriptions } from './feeds/subscriptions.ts'
import { Reminders } from './reminders/reminders.ts'
import { RuntimeSchedules } from './runtime-schedules.ts'

/** What happens at chosen times: the companions' schedules, and the person's calendar with its feeds and reminders. */
export function createSchedules({ live, cloudAccess }: { live: Live; cloudAccess: CloudAccess }) {
  const { settings, control, clock } = live
  const file = new CalendarFile(userDataPath('calendar.json'), clock)
  const calendar = new Calendar(file, clock)
  const subscriptions = new Subscriptions(file, settings, clock)
  const reminders = new Reminders(file, subscriptions, clock)
  return {
    schedules: new RuntimeSchedules(control),
    cloudSchedules: new CloudSchedules({
      auth: cloudAccess,
      // Passed as functions, so CloudSchedules sees a connection that changes while it waits for
      // an answer.
      backend: () => settings.getConnectionConfig().backend,
      revision: () => settings.getSettings().connectionRevision ?? '',
      clock,
    }),
    calendar,
    calendarTools: calendarToolLender(calendar, clock),
    subscriptions,
    reminders,
    atQuit: { cancel: [() => reminders.pause()], reopen: [() => reminders.resume()] },
  }
}
