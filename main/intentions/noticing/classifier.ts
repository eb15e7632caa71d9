// Asks a model about one message, in a conversation of its own that is archived afterwards. It is never asked twice.
import type { FollowupScope } from '../../../bridge/records/followups.ts'
import { isRecord } from '../../../ground/is-record.ts'
import type { Clock } from '../../system/clock.ts'
import { settledWithin } from '../../system/settled-within.ts'
import type { ArchiveOutcome, ClassifierReservation } from '../store/classifier-jobs.ts'
import { CAPTURE_SCHEMA, CAPTURE_SYSTEM_PROMPT, type CaptureRequest, captureUserMessage } from './capture-prompt.ts'
import { type CaptureReview, validateDecisions } from './decisions.ts'

/**
 * The grace applies to the interrupt and to closing. As closing isn't waited for, a check that
 * hangs everywhere ends after 45 + 3 + 10 = 58 seconds.
 */
const CLASSIFIER_LIMITS = { deadlineMs: 45_000, graceMs: 3000, archiveMs: 10_000 }

export interface ClassifierJob {
  /** It stays on the conversation, so it tells nothing of the message. */
  name: string
  model: string
  system: string
  prompt: string
  parentAgentId: string
  schema: Record<string, unknown>
}

export interface ClassifierHandle {
  stream: AsyncIterable<unknown>
  /**
   * May be undefined: without an id there is nothing to archive, and the job is recorded with
   * null.
   */
  conversationId(): string | undefined
  interrupt(): Promise<void>
  /**
   * May return a promise or nothing; settleWithin copes with both, and with a throw.
   */
  close(): unknown
  /** Through the connection on which the job began, whichever account is in use by then. */
  archive(conversationId: string): Promise<unknown>
}

export interface ClassifierTransport {
  /**
   * Must throw if the job couldn't begin, since that is the one case in which the reservation is
   * released. Once it has returned a handle, the check counts as used.
   */
  start(job: ClassifierJob): ClassifierHandle
  /** The reason for the person, when a failed start means that this connection can't classify. */
  unsupported?(error: unknown): string | null
}

/** Only `reserve` may fail. */
export interface ClassifierBudget {
  /**
   * The id it returns ties the later release, dispatch and archive records to this reservation.
   */
  reserve(scope: FollowupScope): ClassifierReservation
  release(scope: FollowupScope, id: string): void
  dispatched(scope: FollowupScope, id: string, conversationId: string | null): void
  archived(scope: FollowupScope, id: string, outcome: ArchiveOutcome): void
}

/**
 * Thrown when nothing could be asked at all, with a message meant for the person. A check that ran
 * and failed gives a plain Error instead.
 */
export class ClassifierUnavailable extends Error {
  override readonly name = 'ClassifierUnavailable'
}

interface Classification {
  scope: FollowupScope
  request: CaptureRequest
  model: string
  transport: ClassifierTransport
  budget: ClassifierBudget
  clock: Clock
}

/**
 * 'unconfirmed' means that the archive call was made but hadn't settled in time, so it may yet
 * succeed.
 */
const ARCHIVE_OUTCOMES = { ok: 'archived', failed: 'failed', pending: 'unconfirmed' } as const

/**
 * Reserves a check, starts the conversation, waits for its result and holds that against the
 * request. Whatever comes of it, the job is then recorded and its conversation archived before the
 * caller gets the review or the error.
 */
export async function classifyMessage(options: Classification): Promise<CaptureReview> {
  const { scope, request, transport, budget, clock } = options
  const model = options.model.trim()
  if (!model) throw new ClassifierUnavailable('No model is chosen for short-term memory, so nothing is classified.')
  // Reserving comes first, so a refusal stops the check before any conversation exists.
  const { id } = budget.reserve(scope)

  let handle: ClassifierHandle
  try {
    handle = transport.start({
      name: `Tallowmere short-term memory check ${id.slice(0, 8)}`,
      model,
      system: CAPTURE_SYSTEM_PROMPT,
      prompt: captureUserMessage(request),
      parentAgentId: scope.agentId,
      schema: CAPTURE_SCHEMA,
    })
  } catch (failure) {
    // Without an explanation from the transport, the caller gets the original error.
    const reason = transport.unsupported?.(failure)
    budget.release(scope, id)
    throw reason ? new ClassifierUnavailable(reason) : failure
  }

  try {
    return validateDecisions(request, await collect(handle, clock))
  } finally {
    // The id is read before closing and again after: the later reading wins, and this one is the
    // fallback in case the closed handle no longer gives it.
    const noted = handle.conversationId()
    // It isn't waited for: a line that has gone silent mustn't hold up the archiving.
    void settleWithin(clock, () => handle.close(), CLASSIFIER_LIMITS.graceMs)
    const conversationId = handle.conversationId() ?? noted
    // Recorded before archiving, so the store already knows which conversation the job left if
    // archiving fails or stalls.
    budget.dispatched(scope, id, conversationId ?? null)
    if (conversationId) {
      const outcome = await settleWithin(clock, () => handle.archive(conversationId), CLASSIFIER_LIMITS.archiveMs)
      budget.archived(scope, id, ARCHIVE_OUTCOMES[outcome])
    }
  }
}

/** The structured output of the stream, in time or not at all. */
async function collect(handle: ClassifierHandle, clock: Clock): Promise<unknown> {
  const reading = firstResult(handle.stream)
  // If the deadline passes, the run is asked to stop and this throws either way. Whether the stop
  // was confirmed changes just the wording, as an unconfirmed run may still be going on.
  if (!(await settledWithin(clock, reading, CLASSIFIER_LIMITS.deadlineMs))) {
    const stop = await settleWithin(clock, () => handle.interrupt(), CLASSIFIER_LIMITS.graceMs)
    throw new Error(
      stop === 'ok'
        ? 'The classification took too long and was stopped. Nothing from it was recorded.'
        : 'The classification took too long. A stop was requested but not confirmed, so it may still be running; its output is discarded and nothing from it was recorded.',
    )
  }
  const result = await reading
  if (!result) throw new Error('The classification ended without a result. Nothing was recorded.')
  // Anything but an explicit true is a failure, also a result that lacks the field.
  if (result.success !== true) {
    // The first non-empty text is used, with the error before its code: a result with just the
    // code 'busy' reads "failed (busy)".
    const why = [result.error, result.errorCode].find(text => typeof text === 'string' && text !== '')
    throw new Error(
      why
        ? `The classification failed (${why}). Nothing was recorded.`
        : 'The classification failed. Nothing was recorded.',
    )
  }
  // Catches null and undefined. An object of the wrong shape passes here, and validateDecisions
  // then makes no operations of it.
  if (result.structuredOutput == null) {
    throw new Error('The classification returned no structured result. Nothing was recorded.')
  }
  return result.structuredOutput
}

async function firstResult(stream: AsyncIterable<unknown>): Promise<Record<string, unknown> | undefined> {
  let result: Record<string, unknown> | undefined
  // The first result is kept, but the stream is read to its end. One that stays open after its
  // result therefore still runs into the deadline.
  for await (const event of stream) if (isRecord(event) && event.type === 'result') result ??= event
  return result
}

/** Never fails. */
async function settleWithin(clock: Clock, work: () => unknown, ms: number): Promise<'ok' | 'failed' | 'pending'> {
  // Calling work() inside the promise turns an immediate throw into a rejection, and both endings
  // become plain values. So an outcome that arrives after the time is up can't surface as an
  // unhandled rejection.
  const outcome = new Promise(resolve => resolve(work())).then(
    () => 'ok' as const,
    () => 'failed' as const,
  )
  return (await settledWithin(clock, outcome, ms)) ? outcome : 'pending'
}
