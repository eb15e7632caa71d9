// A model's answer is held against what it was shown. What doesn't fit is dropped, and every instant is worked out here.
import type { FollowupInput, FollowupPatch } from '../../../bridge/records/followups.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { isText } from '../store/value-rules.ts'
import { DAY_MS, HOUR_MS, iso, isValidTimezone, isZonedTime, resolveLocalDateTime } from '../wall-clock.ts'
import { type CaptureRequest, MAX_ACTION, MAX_DECISIONS, MAX_REASON, MAX_SUMMARY } from './capture-prompt.ts'

const DEFAULT_FOLLOWUP_HOURS = 2
/**
 * Seven days; a longer offset isn't cut to this but replaced by the default.
 */
const MAX_FOLLOWUP_HOURS = 168
const KEEP_DAYS = 7
const MAX_KEEP_DAYS = 30

type ItemChange =
  | { kind: 'update'; id: string; revision: number; patch: FollowupPatch }
  | { kind: 'transition'; id: string; revision: number; action: 'resolve' | 'cancel' }

/**
 * Changes carry the revision that the model was shown, which ties them to that state of the item.
 */
export type ReviewOperation = { kind: 'create'; input: FollowupInput } | ItemChange

export interface CaptureReview {
  operations: ReviewOperation[]
}

type Decision = Record<string, unknown>

/**
 * Text that doesn't pass is dropped whole, not shortened.
 */
const read = (value: unknown, max: number) => (isText(value, max) ? value.trim() : undefined)

export function validateDecisions(request: CaptureRequest, value: unknown): CaptureReview {
  const operations: ReviewOperation[] = []
  const sourceId = read(request.message.sourceId, 500)
  // Without a source, a valid moment and a valid zone, neither evidence nor times can be judged,
  // so the whole answer is passed over.
  if (!sourceId || !isZonedTime(request.capturedAt) || !isValidTimezone(request.timezone)) return { operations }
  const decisions = isRecord(value) ? value.decisions : undefined
  if (!Array.isArray(decisions) || decisions.length > MAX_DECISIONS) return { operations }

  for (const decision of decisions.filter(isRecord)) {
    const operation =
      decision.kind === 'notice' ? noticeOf(request, sourceId, decision) : changeOf(request, sourceId, decision)
    if (!operation) continue
    // The first accepted change to an item wins. A rejected one doesn't count: after an update
    // without a reason, a cancel still goes through, and a second update is then dropped. New
    // items aren't compared with each other.
    const isConcerned = (id: string) => operations.some(earlier => earlier.kind !== 'create' && earlier.id === id)
    if (operation.kind === 'create' || !isConcerned(operation.id)) operations.push(operation)
  }
  return { operations }
}

function noticeOf(request: CaptureRequest, sourceMessageId: string, decision: Decision): ReviewOperation | undefined {
  const { timezone, capturedAt } = request
  const summary = read(decision.summary, MAX_SUMMARY)
  const action = read(decision.action, MAX_ACTION)
  // A notice that names an existing item contradicts itself and is dropped.
  if (decision.itemId != null || !summary || !action) return
  // A time that is missing and one that names no single instant come to the same here: the item is
  // kept unscheduled.
  const times = timesOf(request, decision, eventInstant(decision, timezone) ?? null)
  if (!times) return
  return { kind: 'create', input: { summary, action, ...times, timezone, sourceMessageId, sourceAt: iso(capturedAt) } }
}

function changeOf(request: CaptureRequest, sourceId: string, decision: Decision): ItemChange | undefined {
  const item = request.open.find(({ id }) => id === read(decision.itemId, 100))
  // The revision is compared strictly, so the text "2" doesn't match the number 2. Naming the item
  // twice, in itemId and relatesTo, must agree as well.
  if (!item || decision.itemRevision !== item.revision || read(decision.relatesTo, 100) !== item.id) return
  if (!read(decision.reason, MAX_REASON)) return
  const { id, revision } = item
  const { kind } = decision
  // Cancelling needs no evidence. A resolve that cites anything but this message falls through and
  // is dropped below, as is 'none'.
  if (kind === 'cancel' || (kind === 'resolve' && read(decision.evidenceSourceId, 500) === sourceId)) {
    return { kind: 'transition', id, revision, action: kind }
  }
  if (kind !== 'update') return

  const summary = read(decision.summary, MAX_SUMMARY)
  const action = read(decision.action, MAX_ACTION)
  const eventAt = eventInstant(decision, request.timezone)
  // An update that gives no time leaves the schedule alone. One marked ambiguous, or whose stated
  // time names no single instant, clears it, since the old time may no longer hold.
  const keepsTime = eventAt === undefined && decision.timeAmbiguous !== true
  const times = keepsTime ? {} : timesOf(request, decision, eventAt ?? null)
  // Spreading an undefined summary or action adds nothing, so the patch holds just what changes.
  const patch = { ...(summary && { summary }), ...(action && { action }), ...times }
  // For an event already over, times is undefined and the whole update goes, even with a new
  // summary. An update that changes nothing goes too.
  return times && Object.keys(patch).length > 0 ? { kind: 'update', id, revision, patch } : undefined
}

/** Nothing for an event that was over when the person spoke. */
function timesOf({ capturedAt }: CaptureRequest, decision: Decision, eventAt: string | null) {
  const from = Date.parse(capturedAt)
  if (eventAt === null) return { eventAt, notBefore: null, expiresAt: expiry(from) }
  // An event at the very moment of the message also counts as over.
  if (Date.parse(eventAt) <= from) return undefined
  const notBefore = followupAfter(eventAt, decision.followupOffsetHours)
  // The keeping time runs from the follow-up, so a late event isn't forgotten a week after it was
  // mentioned, but the cap still counts from the message.
  return { eventAt, notBefore, expiresAt: expiry(from, Date.parse(notBefore)) }
}

/** Undefined when no time was given; null when the one given names no single instant. */
function eventInstant({ timeAmbiguous, eventDate, eventTime }: Decision, timezone: string): string | null | undefined {
  // A date without a time counts as no time given, so an update with just a new day keeps the old
  // schedule.
  if (timeAmbiguous === true || !isRecord(eventDate) || !isRecord(eventTime)) return undefined
  // Digits given as text are accepted, so "9" becomes 9. Null becomes NaN, where Number(null)
  // would have made it 0, a valid hour.
  const number = (value: unknown) => (isText(value, 10) || typeof value === 'number' ? Number(value) : Number.NaN)
  const date = { year: number(eventDate.year), month: number(eventDate.month), day: number(eventDate.day) }
  return resolveLocalDateTime({ ...date, hour: number(eventTime.hour), minute: number(eventTime.minute) }, timezone)
}

/**
 * For a message of 10 March and a follow-up on 12 March this gives 19 March. With a follow-up on
 * 20 April the cap of 30 days applies, which is 9 April.
 */
const expiry = (from: number, anchor = from) =>
  iso(Math.min(anchor + KEEP_DAYS * DAY_MS, from + MAX_KEEP_DAYS * DAY_MS))

function followupAfter(eventAt: string, offset: unknown): string {
  // Zero is allowed and means the moment of the event itself. A negative offset, NaN or one given
  // as text falls back to two hours.
  const isUsable = typeof offset === 'number' && offset >= 0 && offset <= MAX_FOLLOWUP_HOURS
  return iso(Date.parse(eventAt) + (isUsable ? offset : DEFAULT_FOLLOWUP_HOURS) * HOUR_MS)
}
