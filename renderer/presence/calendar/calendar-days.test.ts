/*
 * Checks where keys lead from a day, and when a time label names the day of its end.
 */
import { expect, test } from 'vitest'
import type { CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { dayByKey, localTime, timeLabel } from './calendar-days.ts'

// Home and End keep to a week that starts on Monday. From 31 January 2024, PageDown stops at 29
// February, the month's last day.
test.each([
  ['2025-01-01', 'ArrowUp', '2024-12-25'],
  ['2025-03-30', 'ArrowRight', '2025-03-31'],
  ['2025-03-30', 'Home', '2025-03-24'],
  ['2025-03-31', 'End', '2025-04-06'],
  ['2024-01-31', 'PageDown', '2024-02-29'],
  ['2025-01-15', 'PageUp', '2024-12-15'],
  ['2025-01-15', 'Enter', undefined],
])('from %s the key %s leads to %s', (day, key, reached) => expect(dayByKey(day, key)).toBe(reached))

test('what lasts longer than a day names the one on which it ends, and the hour', () => {
  const label = (end: string) => timeLabel({ start: '2027-01-15T15:00:00Z', end } as CalendarOccurrence)
  expect(label('2027-01-17T17:00:00Z')).toMatch(RegExp(`Jan.*${localTime('2027-01-17T17:00:00Z')}$`))
  // Eleven hours pass midnight but stay under a day, so only the hour is given.
  expect(label('2027-01-16T02:00:00Z')).not.toContain('Jan')
})
