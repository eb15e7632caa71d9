import { computersZone } from '../../../ground/computers-zone.ts'

const DAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

/** "Saturday 2026-12-26 14:05 +01:00 (Europe/Vienna)", in this computer's zone. */
export function localTime(ms: number): string {
  const ahead = -new Date(ms).getTimezoneOffset()
  const onTheClock = new Date(ms + ahead * 60_000)
  const time = onTheClock.toISOString().slice(0, 16).replace('T', ' ')
  const offset = `${ahead < 0 ? '-' : '+'}${new Date(Math.abs(ahead) * 60_000).toISOString().slice(11, 16)}`
  return `${DAYS[onTheClock.getUTCDay()]} ${time} ${offset} (${computersZone()})`
}
