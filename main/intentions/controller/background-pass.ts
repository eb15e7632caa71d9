// One pass over the chats: items run out, missed messages are read, and at most one check-in is sent.
import { randomUUID } from 'node:crypto'
import { describeError } from '../../../bridge/describe-error.ts'
import type { Followup, FollowupScope, ScanResult } from '../../../bridge/records/followups.ts'
import { SharedChat } from '../audience/audience.ts'
import { type FollowupClaim, isAdopted, isUncertain } from '../store/claims.ts'
import { allowsCheckIns } from '../store/policy-rules.ts'
import { demand } from '../store/value-rules.ts'
import { DAY_MS } from '../wall-clock.ts'
import type { ControllerParts } from './hooks.ts'

const FRESH_MS = 60_000
const LEASE_MS = 60_000
/** Later than this, asking how it went would be odd. */
const LATEST_MS = DAY_MS

/** The pass has taken too long to act on what it read; what is left waits for the next one. */
export const STALE_TICK = 'STALE_TICK'

export interface TickResult extends ScanResult {
  dispatched: number
  expired: number
  errors: { scope: FollowupScope; error: string }[]
}

export const emptyTick = (): TickResult => ({ scanned: 0, proposed: 0, dispatched: 0, expired: 0, errors: [] })

/**
 * Serves a single pass: the start time is fixed in the constructor and the counts add up across
 * chats, so a second `run` on the same instance would begin with an old clock and old totals.
 */
export class BackgroundPass {
  readonly #parts: ControllerParts
  readonly #scan: (scope: FollowupScope) => Promise<ScanResult>
  readonly #began: number
  readonly #result = emptyTick()

  constructor(parts: ControllerParts, scan: (scope: FollowupScope) => Promise<ScanResult>) {
    this.#parts = parts
    this.#scan = scan
    this.#began = parts.now()
  }

  /** What fails in one chat doesn't hold up the next. */
  async run(scopes: FollowupScope[]): Promise<TickResult> {
    // Chats are visited one after another because `dispatched` is shared: the first check-in sent
    // keeps the later chats from sending theirs. Once the pass is stale, each remaining chat fails
    // its first recheck.
    for (const scope of scopes) await this.#visit(scope).catch(failure => this.#note(scope, failure))
    return this.#result
  }

  async #visit(scope: FollowupScope): Promise<void> {
    const { store, hooks, now } = this.#parts
    try {
      await this.#recheck(scope)
    } catch (failure) {
      // Its own panel says so, and nothing has failed.
      if (failure instanceof SharedChat) return
      throw failure
    }
    if (!store.getPolicy(scope).enabled || (await hooks.isBusy(scope))) return
    this.#result.expired += store.expire(scope)
    const { scanned, proposed } = await this.#scan(scope)
    this.#result.scanned += scanned
    this.#result.proposed += proposed
    // Busy is asked before the recheck, so that no wait lies between the recheck and the policy
    // read below.
    const isBusy = await hooks.isBusy(scope)
    await this.#recheck(scope)
    if (isBusy || !allowsCheckIns(store.getPolicy(scope)) || scope.audience !== 'private') return

    for (const item of store.list(scope).filter(isAdopted)) {
      if (isUncertain(item)) {
        await this.#reconcile(scope, item.id)
        await this.#recheck(scope)
      } else if (this.#result.dispatched === 0 && this.#isDue(item)) {
        // `#isDue` has ruled out a missing `notBefore`. An item due 25 hours ago is past the
        // 24-hour limit and is put off until it expires; one due 23 hours ago is still sent.
        if (now() - Date.parse(item.notBefore!) > LATEST_MS) {
          store.transition(scope, item.id, item.revision, 'defer', 'policy', item.expiresAt)
        } else if ((await this.#checkIn(item)) === 'stop') return
      }
    }
  }

  #isDue({ scope, id, dispatch, notBefore }: Followup): boolean {
    const { store, now } = this.#parts
    const hasPassed = (at: string | null | undefined) => at != null && Date.parse(at) <= now()
    if (!hasPassed(notBefore)) return false
    // A claimed item comes back only when its lease has run out. Without a stored claim
    // `hasPassed` gets undefined, and the item isn't due.
    return dispatch === 'not-requested' || (dispatch === 'claimed' && hasPassed(store.getClaim(scope, id)?.leaseUntil))
  }

  /** Says whether the chat's other items are still looked at. */
  async #checkIn({ scope, id, revision }: Followup): Promise<'stop' | 'go on'> {
    if ((await this.#parts.hooks.isArchived(scope)) || (await this.#mustWait(scope))) return 'stop'
    await this.#recheck(scope)
    let claim: FollowupClaim
    try {
      claim = this.#parts.store.claim(scope, id, revision, randomUUID(), LEASE_MS)
    } catch (refusal) {
      const code = describeError(refusal)
      // Quiet hours and the daily limit hold for the whole chat, so its other items needn't be
      // tried; an excluded topic concerns this item alone. Any other refusal ends the visit and is
      // noted as an error.
      if (code === 'QUIET_HOURS' || code === 'DAILY_LIMIT') return 'stop'
      if (code === 'TOPIC_EXCLUDED') return 'go on'
      throw refusal
    }
    return this.#send(claim)
  }

  /** A claim that is left to lapse is taken up by a later pass. Once it has started, it is never sent again. */
  async #send(claim: FollowupClaim): Promise<'stop' | 'go on'> {
    const { store, hooks } = this.#parts
    const { owner } = claim
    const { scope, id, revision } = claim.followup
    let hasStarted = false
    try {
      await this.#recheck(scope)
      if (await this.#mustWait(scope)) return 'stop'
      await this.#recheck(scope)
      // Policy and revision are read again after the last wait, with nothing awaited before the
      // item is marked as started. An edit made since the claim changes the revision and stops the
      // send.
      demand(allowsCheckIns(store.getPolicy(scope)), 'DISPATCH_DISABLED')
      demand(store.get(scope, id)?.revision === revision, 'CLAIM_INVALIDATED')
      // Marked before the invocation: if the program ends during the send, the item is left as
      // started, not as a claim whose lease lapses and which would be sent again.
      const followup = store.markDispatch(scope, id, owner, 'started')
      hasStarted = true
      // Counted before the outcome is known, so a send that fails still uses up the one check-in
      // of this pass.
      this.#result.dispatched++

      const { runId, delivered, deliveryId } = await hooks.invoke({ ...claim, followup })
      await hooks.assertScope(scope)
      store.markDispatch(scope, id, owner, 'replied', runId)
      if (delivered && deliveryId) store.markDispatch(scope, id, owner, 'delivered', runId, deliveryId)
      else store.markDispatch(scope, id, owner, 'unknown', runId)
      return 'go on'
    } catch (failure) {
      // Staleness before the start says nothing about the item, so its claim is left to lapse.
      // Other failures before the start become `failed`; after it, even staleness becomes
      // `unknown`, since the message may have gone out.
      if (!hasStarted && describeError(failure) === STALE_TICK) throw failure
      try {
        store.markDispatch(scope, id, owner, hasStarted ? 'unknown' : 'failed')
      } catch (marking) {
        // The failed marking is noted on its own, and the first failure is still thrown, so the
        // chat can have two errors.
        this.#note(scope, marking)
      }
      throw failure
    }
  }

  /** Looks for evidence that an uncertain check-in has arrived. */
  async #reconcile(scope: FollowupScope, id: string): Promise<void> {
    const { store, hooks } = this.#parts
    const claim = store.getClaim(scope, id)
    if (!hooks.reconcile || !claim) return
    await hooks.assertScope(scope)
    const { state, runId, deliveryId } = await hooks.reconcile(scope, claim.otid)
    await hooks.assertScope(scope)
    if (state !== 'delivered' || !deliveryId) return
    // A started item is first taken through `replied`, the same order of steps as in `#send`.
    if (claim.followup.dispatch === 'started') store.markDispatch(scope, id, claim.owner, 'replied', runId)
    store.markDispatch(scope, id, claim.owner, 'delivered', runId, deliveryId)
  }

  async #mustWait(scope: FollowupScope): Promise<boolean> {
    const { hooks } = this.#parts
    return hooks.isFenced(scope) || (await hooks.isBusy(scope)) || (await hooks.isElsewhere(scope))
  }

  /** After every wait. */
  async #recheck(scope: FollowupScope): Promise<void> {
    await this.#parts.hooks.assertScope(scope)
    // The clock is read after `assertScope`, so the time spent waiting there counts too. Exactly
    // 60,000 ms still passes; a negative value means the clock was set back, and the age can't be
    // judged.
    const elapsed = this.#parts.now() - this.#began
    demand(elapsed >= 0 && elapsed <= FRESH_MS, STALE_TICK)
  }

  #note(scope: FollowupScope, failure: unknown): void {
    this.#result.errors.push({ scope, error: describeError(failure) })
  }
}
