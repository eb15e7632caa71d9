/*
 * Passes requests about events, calendar access and subscriptions to two services, the calendar
 * and its subscriptions. It holds no state and checks nothing itself, so errors from the services
 * reach the caller as they are.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { calendarRequests } from '../../../bridge/requests/calendar.ts'
import type { Services } from '../services.ts'

export const calendarHandlers = ({ calendar, subscriptions }: Services) =>
  ({
    listCalendar: (from, to) => calendar.listOccurrences(from, to),
    getPresenceCalendar: (agentId, from, to) => calendar.presenceCalendar(agentId, from, to),
    // The second argument records that the person made this change; the window can't choose
    // another origin.
    saveCalendarEvent: input => calendar.saveEvent(input, 'person'),
    deleteCalendarEvent: id => calendar.deleteEvent(id),
    calendarAccess: () => calendar.calendarAccess(),
    setCalendarAccess: (agentId, allow) => calendar.setCalendarAccess(agentId, allow),
    listCalendarSubscriptions: () => subscriptions.listSubscriptions(),
    addCalendarSubscription: (name, link) => subscriptions.addSubscription(name, link),
    removeCalendarSubscription: id => subscriptions.removeSubscription(id),
    refreshCalendarSubscription: id => subscriptions.refreshSubscription(id),
  }) satisfies Handlers<typeof calendarRequests>
