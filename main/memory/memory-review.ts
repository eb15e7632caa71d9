// A reviewed save: the person reads the exact texts that lie uncommitted in a memory, and only those are committed. The
// runtime does the work; here its tokens are held to one companion, one connection, five minutes and one apply.
import {
  type MemoryInventory,
  type MemoryProposal,
  type MemorySaveOutcome,
  REVIEW_MARKER,
} from '../../bridge/requests/memory.ts'
import { isRecord } from '../../ground/is-record.ts'
import type { ControlConnection, ControlLease } from '../runtime/control-connection.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { localOverview } from './memory-status.ts'

const REVIEW_TIMEOUT_MS = 120_000
/**
 * Counted from the reply that brought the token. A preview brings a token of its own, with a full
 * five minutes again.
 */
const TICKET_LIFETIME_MS = 300_000
/**
 * Tokens of inventories and of proposals both count, for all companions together.
 */
const MOST_TICKETS = 64

const UNVERIFIED = 'The reviewed memory operation could not be verified.'

/** A step that was refused before anything was saved. */
class MemoryReviewRefusal extends Error {
  /**
   * Without the marker, since here the text becomes the message of an outcome and isn't thrown.
   */
  get refusalReason(): string {
    return this.message.replace(REVIEW_MARKER, '')
  }
}

interface ReviewTicket {
  agentId: string
  /**
   * The control generation from before the token was asked for. Once the connection's generation
   * differs, the ticket is void.
   */
  generation: number
  expires: number
  /**
   * Stays set even if the apply fails, so asking again looks up the outcome and can't commit a
   * second time.
   */
  submitted?: true
  /**
   * There while the apply is under way, which also keeps an expired ticket from being swept out.
   */
  pending?: Promise<MemorySaveOutcome> | undefined
}

type ReviewAction = 'inventory' | 'propose' | 'apply' | 'outcome'

export class MemoryReview {
  readonly #control: ControlConnection
  readonly #clock: Clock
  readonly #reviewTickets = new Map<string, ReviewTicket>()

  constructor(control: ControlConnection, clock = systemClock) {
    this.#control = control
    this.#clock = clock
  }

  inspectMemoryChanges(agentId: string): Promise<MemoryInventory> {
    return this.#withTicket(agentId, () => this.#reviewRequest(agentId, 'inventory'))
  }

  previewMemorySave(agentId: string, token: string, paths: string[]): Promise<MemoryProposal> {
    // Needs the inventory's token and registers the new one from the reply. The old ticket stays
    // valid until it expires.
    return this.#withTicket(agentId, () => this.#reviewRequest(agentId, 'propose', token, paths))
  }

  /** Sent once for a token, however often it's asked for. A refusal and a lost reply are outcomes, not failures. */
  async applyMemorySave(agentId: string, token: string): Promise<MemorySaveOutcome> {
    const ticket = this.#validTicket(token, agentId)
    // Thrown, not answered as not_saved: the token may have been applied before its ticket ran
    // out.
    if (!ticket) {
      throw new Error(
        `${REVIEW_MARKER}The memory account or review changed. No new apply was sent. Check the earlier save outcome and Git history before taking further action.`,
      )
    }
    if (ticket.pending) return ticket.pending
    if (ticket.submitted) return this.memorySaveOutcome(agentId, token)
    // Set with no await since the checks above, so of two calls made together just the first gets
    // here.
    ticket.submitted = true
    // Failures become outcomes before the promise is shared, so those who wait for it all get an
    // answer.
    ticket.pending = this.#reviewRequest<MemorySaveOutcome>(agentId, 'apply', token)
      .catch(failure => outcomeOfFailure(token, failure))
      .finally(() => {
        ticket.pending = undefined
      })
    return ticket.pending
  }

  /** Needs no ticket: a receipt can be looked up after a restart. */
  memorySaveOutcome(agentId: string, token: string): Promise<MemorySaveOutcome> {
    return this.#reviewRequest(agentId, 'outcome', token)
  }

  async #withTicket<Result extends { token: string }>(agentId: string, step: () => Promise<Result>): Promise<Result> {
    // Read before the request, so a token that arrives after a change of connection is never
    // registered under the new one.
    const generation = this.#control.controlGeneration()
    const result = await step()
    if (generation !== this.#control.controlGeneration()) throw new Error('The memory account changed. Start again.')
    this.#keepReviewToken(result.token, agentId, generation)
    return result
  }

  #keepReviewToken(token: string, agentId: string, generation: number): void {
    const now = this.#clock.now()
    // Sweeping comes before counting, so expired tickets don't use up the limit. One made at 0
    // goes at 300,000.
    for (const [held, { expires, pending }] of this.#reviewTickets) {
      if (expires <= now && !pending) this.#reviewTickets.delete(held)
    }
    if (this.#reviewTickets.size >= MOST_TICKETS) {
      throw new Error('Too many outstanding reviews. Let previous reviews expire before starting another.')
    }
    this.#reviewTickets.set(token, { agentId, generation, expires: now + TICKET_LIFETIME_MS })
  }

  #validTicket(token: string, agentId: string): ReviewTicket | undefined {
    // An unknown token, another companion's, one from a former connection and an expired one all
    // give undefined; callers can't tell them apart.
    const ticket = this.#reviewTickets.get(token)
    const isOwn = ticket?.agentId === agentId && ticket.generation === this.#control.controlGeneration()
    return isOwn && ticket.expires > this.#clock.now() ? ticket : undefined
  }

  async #reviewRequest<Result>(
    agent_id: string,
    action: ReviewAction,
    token?: string,
    paths?: string[],
  ): Promise<Result> {
    const control = this.#control
    const generation = control.controlGeneration()
    // An inventory has no token yet, and an outcome may be asked for without a ticket.
    if (token && action !== 'outcome' && !this.#validTicket(token, agent_id)) {
      throw new MemoryReviewRefusal(
        'The memory account or review changed. Start a new review; do not repeat an uncertain save.',
      )
    }
    // Takes the lease out of the callback, so that the request and the overview after it use the
    // same connection. Getting it may take a while, hence the second look at the generation.
    const lease = await control.withControlClient(opened => opened)
    if (generation !== control.controlGeneration()) {
      // A refusal, because nothing has been sent yet: an apply that stops here is surely not
      // saved.
      throw new MemoryReviewRefusal('The memory connection changed. Nothing further was sent.')
    }

    const body = { agent_id, ...(token && { token }), ...(paths && { paths }) }
    const reply = await control
      .requestAllowingFailureOn(lease, `tallowmere_memory_review_${action}`, body, REVIEW_TIMEOUT_MS)
      // Also in place of the failure with which the former connection has ended.
      .finally(() => {
        if (generation === control.controlGeneration()) return
        // A plain error, as the request had already gone out. An apply that ends here is
        // uncertain.
        throw new Error('The memory account changed. Recheck the save outcome before doing anything else.')
      })
    // Looked at before success, because a runtime that doesn't know the command answers with a
    // failure that has no review_protocol.
    if (reply.review_protocol !== 1) {
      throw new MemoryReviewRefusal('This runtime does not support safe human-reviewed saves.')
    }
    if (reply.success === false) {
      throw new MemoryReviewRefusal(REVIEW_MARKER + ((typeof reply.error === 'string' && reply.error) || UNVERIFIED))
    }
    // Neither a refusal nor a result, so for an apply this too ends as uncertain.
    if (!isRecord(reply.result)) throw new Error(REVIEW_MARKER + UNVERIFIED)
    // When other changes remain uncommitted, clean isn't true and the outcome goes back without an
    // overview.
    const isCleanSave = action === 'apply' && reply.result.state === 'local_saved' && reply.result.clean === true
    return (isCleanSave ? await this.#withOverview(reply.result, lease, agent_id) : reply.result) as Result
  }

  /** The overview is what unlocks editing. */
  async #withOverview(outcome: Record<string, unknown>, lease: ControlLease, agentId: string): Promise<object> {
    // The commit is already made. A failure that got out of here would turn a known save into an
    // uncertain one.
    try {
      return { ...outcome, overview: await localOverview(this.#control, lease, agentId) }
    } catch {
      const message = `${outcome.message} Fresh overview could not be verified; memory remains read-only. Recheck the outcome.`
      return { ...outcome, message }
    }
  }
}

/** Only a refusal says that nothing was saved. */
function outcomeOfFailure(token: string, failure: unknown): MemorySaveOutcome {
  if (failure instanceof MemoryReviewRefusal) {
    return { token, state: 'not_saved', sync: 'not_attempted', message: failure.refusalReason }
  }
  const message =
    'The save outcome could not be received. Do not apply again. Check the retained outcome and Git history.'
  return { token, state: 'uncertain', sync: 'not_attempted', message }
}
