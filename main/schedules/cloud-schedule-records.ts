// What Ruror Oviva says of a schedule and its runs, with every value checked and bounded before it is used.

import type { CloudSchedule, ScheduleRun } from '../../bridge/requests/schedules.ts'
import { cutText } from '../../ground/cut-text.ts'
import { isRecord, recordOrNull } from '../../ground/is-record.ts'

/**
 * The age is compared strictly: a one-time schedule exactly 60,000 ms past its moment still counts
 * as active, one at 61,000 ms as fired, and a known next run keeps it active at any age.
 */
const ONE_TIME_DONE_AFTER_MS = 60_000
const MAX_PROMPT = 200_000
/** A one-time schedule is described by its moment; nothing shows this. */
const NO_CRON = '0 0 1 1 *'

export const ANOTHER_COMPANION = 'Ruror Oviva returned a schedule for another companion.'

/** A longer text counts as missing. */
export const boundedText = (value: unknown, max: number) =>
  typeof value === 'string' && value.length <= max ? value : null

/**
 * The length is judged before trimming, so padding counts towards the limit. A text of spaces
 * alone ends as null and not as '', which lets a fallback behind `??` step in.
 */
const optionalText = (value: unknown, max: number) => boundedText(value, max)?.trim() || null

export function requiredId(value: unknown): string {
  const id = boundedText(value, 200)
  const isControl = (character: string) => character < ' ' || character === '\x7f'
  // An id becomes a map key and a part of a request path, so a bad one throws here instead of
  // turning into null. Missing or overlong values arrive as null and fail the same test as an
  // empty text.
  if (!id || /\s/.test(id) || [...id].some(isControl)) throw new Error('Ruror Oviva returned an invalid schedule id.')
  return id
}

/** From seconds, milliseconds or a date's text. */
function instant(value: unknown): string | null {
  // Numbers up to 1e12 are taken as seconds: 1,791,972,000 becomes 1,791,972,000,000 ms, while a
  // number that is already that large is left alone.
  const moment = typeof value === 'number' ? value * (value <= 1e12 ? 1000 : 1) : boundedText(value, 100)
  // toJSON gives null for a date that is out of range or unreadable, where toISOString would
  // throw; 1e300 therefore ends as null.
  return moment === null ? null : new Date(moment).toJSON()
}

function prompt(message: unknown): string {
  const messages = recordOrNull(message)?.messages
  if (!Array.isArray(messages) || messages.length > 100) return ''
  // The first user message wins, even behind a system one; if there is none, the first entry is
  // used.
  const content = recordOrNull(messages.find(entry => recordOrNull(entry)?.role === 'user') ?? messages[0])?.content
  if (typeof content === 'string') return cutText(content, MAX_PROMPT)
  if (!Array.isArray(content) || content.length > 1000) return ''
  const texts = content
    .filter(isRecord)
    .map(({ type, text }) => (type === 'text' && typeof text === 'string' ? text : ''))
  return cutText(texts.filter(Boolean).join('\n'), MAX_PROMPT)
}

export function toCloudSchedule(raw: unknown, agentId: string, now: number): CloudSchedule {
  if (!isRecord(raw) || raw.agent_id !== agentId) throw new Error(ANOTHER_COMPANION)
  const id = requiredId(raw.id)
  const timing = recordOrNull(raw.schedule)
  if (!timing) throw new Error(`Ruror Oviva schedule ${id} has no timing information.`)
  const type = timing.type ?? 'one-time'
  if (type !== 'recurring' && type !== 'one-time')
    throw new Error(`Ruror Oviva schedule ${id} has an unsupported timing type.`)
  const recurring = type === 'recurring'
  const scheduledFor = recurring ? null : instant(timing.scheduled_at)
  if (!recurring && !scheduledFor) throw new Error(`Ruror Oviva schedule ${id} has an invalid one-time date.`)
  // NO_CRON passes the five-field check below, so that check needs no case of its own for one-time
  // schedules. Only the number of fields is tested, not what they say.
  const cron = recurring ? boundedText(timing.cron_expression, 100) : NO_CRON
  if (cron === null || cron.trim().split(/\s+/).length !== 5)
    throw new Error(`Ruror Oviva schedule ${id} has an invalid cron pattern.`)

  const targetDeviceId = optionalText(raw.target_device_id, 200)
  const nextRunAt = instant(raw.next_scheduled_time)
  const isDone = scheduledFor !== null && !nextRunAt && now - Date.parse(scheduledFor) > ONE_TIME_DONE_AFTER_MS
  return {
    id,
    agentId,
    conversationId: optionalText(raw.conversation_id, 200),
    name: optionalText(raw.name, 200) ?? 'Cloud schedule',
    description: boundedText(raw.description, 2000) ?? '',
    cron,
    timezone: 'UTC',
    recurring,
    prompt: prompt(raw.message),
    status: isDone ? 'fired' : 'active',
    scheduledFor,
    lastRunAt: null,
    lastRunOutcome: null,
    lastRunError: null,
    fireCount: 0,
    executionTarget: targetDeviceId ?? 'cloud-sandbox',
    targetDeviceId,
    nextRunAt,
    createdAt: instant(raw.created_at),
  }
}

export function toCloudRun(raw: unknown, scheduleId: string, now: number): ScheduleRun {
  if (!isRecord(raw) || raw.scheduled_message_id !== scheduleId) {
    throw new Error('Ruror Oviva returned history for another schedule.')
  }
  // Missing or overlong text becomes '', which parses to NaN, and the run then takes the present
  // moment as its time.
  const at = Date.parse(boundedText(raw.sent_at, 100) ?? '')
  const connection = boundedText(recordOrNull(raw.response)?.connectionName, 200)
  const delivery = boundedText(recordOrNull(raw.response)?.delivery, 100)
  return {
    at: Number.isNaN(at) ? now : at,
    status: boundedText(raw.status, 100) ?? 'unknown',
    error: boundedText(raw.callback_error, 2000),
    summary: connection ? `Delivered to ${connection}` : delivery ? `Delivered by ${delivery}` : null,
  }
}
