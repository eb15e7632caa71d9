/*
 * Writes an instant as weekday, date, time, offset and zone name, by cutting the text from
 * `onTheClock` at fixed places.
 */
import { computersZone, onTheClock } from '../../../ground/computers-zone.ts'

const DAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

/** "Saturday 2026-12-26 14:05 +01:00 (Europe/Vienna)", in this computer's zone. */
export function localTime(ms: number): string {
  const time = onTheClock(ms)
  const day = DAYS[new Date(ms).getDay()]
  // Characters 0 to 9 are the date, 11 to 15 the time, and the offset is all from 16 on.
  return `${day} ${time.slice(0, 10)} ${time.slice(11, 16)} ${time.slice(16)} (${computersZone()})`
}
