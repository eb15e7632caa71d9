// When a new schedule shall fire, as its form holds it: each kind keeps its fields while another is tried.
import { localZone } from '../../../bridge/calendar-time.ts'
import type { ScheduleInput } from '../../../bridge/requests/schedules.ts'
import { isExplicitInstant } from '../planning/wall-time.ts'
import { onceCron, type ScheduleTiming, toCron, validateScheduleTiming } from './schedule-timing.ts'

/**
 * A flat record and not a union, so switching `kind` loses nothing. The fields of the other kinds
 * are carried along and ignored.
 */
export interface When {
  kind: ScheduleTiming['kind'] | 'once'
  time: string
  day: number
  every: number
  from: number
  to: number
  cron: string
  instant: string
  zone: string
}

/**
 * A heartbeat begins with every 4 hours from 9 to 22. A plain schedule begins daily at 09:00, and
 * its hours span the whole day should the person switch to that kind.
 */
export const firstWhen = (heartbeat: boolean): When => ({
  ...(heartbeat ? { kind: 'hours', from: 9, to: 22 } : { kind: 'daily', from: 0, to: 23 }),
  time: '09:00',
  day: 1,
  every: 4,
  cron: '0 9 * * *',
  instant: '',
  zone: localZone(),
})

/**
 * Compares with the present moment, so the same `once` value can pass now and fail a minute later.
 * Callers have to ask again just before saving.
 */
export function timingError({ kind, ...fields }: When): string | null {
  if (kind !== 'once') return validateScheduleTiming({ kind, ...fields })
  const isAhead = isExplicitInstant(fields.instant) && Date.parse(fields.instant) > Date.now()
  return isAhead ? null : 'Choose a future date and time with a confirmed timezone offset.'
}

export function timingFields({ kind, ...fields }: When): Pick<ScheduleInput, 'cron' | 'recurring' | 'scheduledFor'> {
  if (kind !== 'once') return { cron: toCron({ kind, ...fields }), recurring: true }
  // `toISOString` throws a RangeError of its own on an invalid date, so the check below comes
  // first and gives a readable message.
  const at = new Date(fields.instant)
  if (Number.isNaN(at.getTime())) throw new Error('Choose a date and time.')
  return { cron: onceCron(at), recurring: false, scheduledFor: at.toISOString() }
}
