// A check-in is claimed under a lease, counted when it starts, and followed to its delivery. Once it has started, its
// item is never claimed again.
import { randomUUID } from 'node:crypto'
import {
  type DispatchState,
  type Followup,
  type FollowupPolicy,
  type FollowupScope,
  isClosed,
} from '../../../bridge/records/followups.ts'
import { iso } from '../wall-clock.ts'
import type { Database } from './database.ts'
import { findItem, requireItem, revise } from './item-rows.ts'
import { scopeKey } from './keys.ts'
import { policyOf } from './policies.ts'
import { allowsCheckIns, isExcluded, isQuiet } from './policy-rules.ts'
import { checkText, demand, hasExpired, isWhole, localTime } from './value-rules.ts'

/**
 * What a claimant holds: the item as the claim left it, with what is needed to mark its progress.
 */
export interface FollowupClaim {
  followup: Followup
  /** Whoever marks the check-in must name it; empty once the item has changed. */
  owner: string
  /** The check-in's client message id, the same for every claim on the item. */
  otid: string
  leaseUntil: string
}

interface DispatchRow {
  owner: string
  otid: string
  lease_until: string
  state: DispatchState
  day: string
}

/**
 * `claimed` is left out because only `claim` may set it, after its own checks.
 */
type Outcome = Exclude<DispatchState, 'not-requested' | 'claimed'>

/**
 * A state without an entry, such as `delivered` or `failed`, allows no further step. An unknown
 * outcome may still turn out to have arrived, but can't be declared failed.
 */
const NEXT_STEPS: Partial<Record<DispatchState, Outcome[]>> = {
  claimed: ['started', 'unknown', 'failed'],
  started: ['replied', 'unknown', 'failed'],
  replied: ['delivered', 'unknown', 'failed'],
  unknown: ['replied', 'delivered'],
}

/**
 * Delivery moves the lifecycle to `awaiting-reply`, so a delivered item no longer counts as
 * adopted.
 */
export const isAdopted = ({ adoptedBy, lifecycle }: Followup) =>
  adoptedBy !== null && (lifecycle === 'pending' || lifecycle === 'deferred')

/** Its check-in was begun, and isn't known to have arrived. */
export const isUncertain = ({ dispatch }: Followup) => ['unknown', 'started', 'replied'].includes(dispatch)

const demandCheckIns = (policy: FollowupPolicy, { scope }: Followup) =>
  demand(allowsCheckIns(policy) && scope.audience === 'private', 'DISPATCH_DISABLED')

/**
 * An item whose `notBefore` is this very moment is already due.
 */
function demandDue(item: Followup, now: number): void {
  demand(!hasExpired(item, now), 'EXPIRED')
  demand(item.notBefore === null || Date.parse(item.notBefore) <= now, 'TOO_EARLY')
}

export function claims(db: Database) {
  const rowOf = (key: string, id: string) =>
    db.get<DispatchRow>('SELECT * FROM intention_outbox WHERE id = ? AND scope = ?', id, key)
  const startsOn = (key: string, day: string) => db.count('intention_invocations WHERE scope = ? AND day = ?', key, day)

  /** Asks again whatever may have changed since the claim, and counts the start. */
  function start(key: string, item: Followup, row: DispatchRow, now: number): void {
    // Policy and time are read afresh, since the person may have changed settings, or the day may
    // have turned, while the claim was held.
    const policy = policyOf(db, key)
    const { day, clock } = localTime(now, policy.timezone)
    // At the exact end of the lease a start is refused, and `claim` treats the lease as lapsed
    // from that same moment, so the two never overlap.
    demand(Date.parse(row.lease_until) > now, 'LEASE_EXPIRED')
    demandCheckIns(policy, item)
    demandDue(item, now)
    // The claim took its place in the limit of its own day. Claimed at 23:59:30 and started at
    // 00:00:10, it would count towards a day that never reserved it.
    demand(day === row.day, 'CLAIM_DAY_CHANGED')
    demand(!isQuiet(policy, clock), 'QUIET_HOURS')
    demand(!isExcluded(policy, item), 'TOPIC_EXCLUDED')
    // Other open claims needn't be added here: `claim` already left room for them.
    demand(startsOn(key, day) < policy.dailyLimit, 'DAILY_LIMIT')
    const sql = 'INSERT INTO intention_invocations (scope, followup_id, day, at) VALUES (?, ?, ?, ?)'
    // The caller's transaction covers this row too, so the count and the change of state stand or
    // fall together.
    db.run(sql, key, item.id, day, iso(now))
  }

  return {
    claim(scope: FollowupScope, id: string, revision: number, owner: string, leaseMs: number): FollowupClaim {
      checkText(owner, 200)
      demand(isWhole(leaseMs, 1000, 3_600_000), 'INVALID_LEASE')
      const key = scopeKey(scope)
      return db.tx(() => {
        const now = db.now()
        const item = requireItem(db, key, id, revision)
        const policy = policyOf(db, key)
        const { day, clock } = localTime(now, policy.timezone)
        demandCheckIns(policy, item)
        demand(isAdopted(item), 'NOT_ADOPTED')
        demand(!isExcluded(policy, item), 'TOPIC_EXCLUDED')
        demandDue(item, now)
        demand(!isUncertain(item) && item.dispatch !== 'delivered', 'DISPATCH_ALREADY_ATTEMPTED')
        demand(!isQuiet(policy, clock), 'QUIET_HOURS')
        const row = rowOf(key, id)
        // A claimant that vanished blocks the item only until its lease runs out.
        const hasLapsed = row?.state === 'claimed' && Date.parse(row.lease_until) <= now
        demand(!row || row.state === 'failed' || hasLapsed, 'ALREADY_CLAIMED')
        const others = "intention_outbox WHERE scope = ? AND day = ? AND state = 'claimed' AND id != ?"
        // Started check-ins and open claims share the limit. With a limit of 1, a claim on one
        // item refuses another item that day, even after its lease has lapsed, because its row
        // still says `claimed`. The item's own row is left out, so that claiming it again doesn't
        // count against itself.
        demand(startsOn(key, day) + db.count(others, key, day, id) < policy.dailyLimit, 'DAILY_LIMIT')

        // The id of an earlier claim is kept, and the update on conflict leaves it alone too. A
        // message sent under an older claim can therefore still be recognised.
        const otid = row?.otid ?? randomUUID()
        const leaseUntil = iso(now + leaseMs)
        const sql = `INSERT INTO intention_outbox (id, scope, owner, otid, lease_until, state, day)
          VALUES (?, ?, ?, ?, ?, 'claimed', ?)
          ON CONFLICT (id) DO UPDATE
          SET owner = excluded.owner, lease_until = excluded.lease_until, state = 'claimed', day = excluded.day`
        db.run(sql, id, key, owner, otid, leaseUntil, day)
        return { followup: revise(db, item, { dispatch: 'claimed' }, now), owner, otid, leaseUntil }
      })
    },

    // Gives the stored claim in whatever state it is, lapsed or finished ones included; the lease
    // is checked only when the check-in starts.
    getClaim(scope: FollowupScope, id: string): FollowupClaim | null {
      const key = scopeKey(scope)
      const followup = findItem(db, key, id)
      const row = rowOf(key, id)
      return followup && row ? { followup, owner: row.owner, otid: row.otid, leaseUntil: row.lease_until } : null
    },

    markDispatch(
      scope: FollowupScope,
      id: string,
      owner: string,
      outcome: Outcome,
      runId?: string,
      deliveryId?: string,
    ) {
      checkText(owner, 200)
      for (const given of [runId, deliveryId]) if (given !== undefined) checkText(given, 500)
      const key = scopeKey(scope)
      return db.tx(() => {
        const now = db.now()
        const item = requireItem(db, key, id)
        const row = rowOf(key, id)
        // A change to the item empties the row's owner, so a claimant who worked from the earlier
        // item is stopped here.
        demand(row?.owner === owner && !isClosed(item), 'CLAIM_INVALIDATED')
        demand(NEXT_STEPS[row.state]?.includes(outcome), 'INVALID_DISPATCH_TRANSITION')
        // This must come before the update: if a check fails, the whole transaction is undone and
        // the row stays `claimed`.
        if (outcome === 'started') start(key, item, row, now)
        // The delivery id has to come with this very call; one stored by an earlier step isn't
        // looked at.
        demand(outcome !== 'delivered' || deliveryId, 'DELIVERY_ID_REQUIRED')
        const sql = `UPDATE intention_outbox
          SET state = ?, run_id = coalesce(?, run_id), delivery_id = coalesce(?, delivery_id) WHERE id = ?`
        // An id that isn't given is passed as null, and `coalesce` then keeps the one stored
        // before.
        db.run(sql, outcome, runId ?? null, deliveryId ?? null, id)
        // Only a start counts as an attempt, so claims that lapse or fail before it leave
        // `attemptCount` as it was.
        const changes: Partial<Followup> = {
          dispatch: outcome,
          ...(outcome === 'started' && { attemptCount: item.attemptCount + 1, lastAttemptAt: iso(now) }),
          ...(outcome === 'delivered' && { lifecycle: 'awaiting-reply' }),
        }
        return revise(db, item, changes, now)
      })
    },
  }
}
