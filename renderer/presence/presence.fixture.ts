/*
 * Gives tests a fixed clock and ready-made records. The builders fill in every required field and
 * spread `change` last, so a test names only what matters to it and can override any default.
 */
import { vi } from 'vitest'
import type { ConnectionState } from '../../bridge/records/connection.ts'
import type { CalendarOccurrence } from '../../bridge/requests/calendar.ts'
import type { CloudSchedule } from '../../bridge/requests/schedules.ts'

/** The computer stands in Berlin on Wednesday, 14 October 2026; the clocks go back on the 25th. */
export function inOctober(time = '14:20'): void {
  // The zone has to be set before the next line, because the time parsed there has no offset and
  // is read as local: 14:20 becomes 12:20Z, summer time still being in force. Only Date is faked,
  // so timeouts and intervals run on as usual.
  vi.stubEnv('TZ', 'Europe/Berlin')
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse(`2026-10-14T${time}`) })
}

export const connectedTo = (backend: ConnectionState['backend']) => ({
  getConnection: (): ConnectionState => ({ status: 'ready', backend, detail: '', providers: false }),
})

/**
 * The name serves as the id too, so schedules that appear together need different names, or an
 * `id` in `change`.
 */
export const sampleSchedule = (name: string, change: Partial<CloudSchedule> = {}): CloudSchedule => ({
  id: name,
  agentId: 'anna',
  conversationId: 'default',
  name,
  description: '',
  cron: '0 9 * * *',
  timezone: 'UTC',
  recurring: true,
  prompt: 'Good morning',
  status: 'active',
  scheduledFor: null,
  lastRunAt: null,
  lastRunOutcome: null,
  lastRunError: null,
  fireCount: 0,
  executionTarget: 'cloud-sandbox',
  targetDeviceId: null,
  nextRunAt: null,
  createdAt: null,
  ...change,
})

/**
 * A start without a clock time makes it an all-day entry: '2026-10-14' does, '2026-10-14T09:00'
 * doesn't.
 */
export const sampleOccurrence = (
  title: string,
  start: string,
  change: Partial<CalendarOccurrence> = {},
): CalendarOccurrence => ({
  id: title,
  eventId: title,
  source: 'tallowmere',
  sourceName: 'Tallowmere',
  title,
  start,
  end: null,
  allDay: !start.includes('T'),
  location: null,
  notes: null,
  reminderMinutes: null,
  remindAgentId: null,
  revision: 1,
  readOnly: false,
  ...change,
})
