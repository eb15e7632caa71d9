import { isExplicitInstant } from '../presence/planning/wall-time.ts'

/** The value of a date and time field, unless it may still mean several moments or none. */
export function explicitInstant(value: string): string {
  if (isExplicitInstant(value)) return value
  throw new Error('Use an ISO timestamp with an explicit offset, for example 2026-10-20T09:00:00Z.')
}
