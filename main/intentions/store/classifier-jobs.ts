// Every question to the noticing model is counted before it is asked, and its conversation followed until it is archived.
import { randomUUID } from 'node:crypto'
import { DEFAULT_FOLLOWUP_POLICY, type FollowupScope } from '../../../bridge/records/followups.ts'
import { iso } from '../wall-clock.ts'
import type { Database } from './database.ts'
import { scopeKey } from './keys.ts'
import { policyOf } from './policies.ts'
import { isNoticing } from './policy-rules.ts'
import { UNRECONCILED } from './retention.ts'
import { CLASSIFIER_DAILY_LIMIT, checkText, demand, localTime } from './value-rules.ts'

/**
 * The day is the local one in the policy's time zone, and is the day the job is counted under.
 */
export interface ClassifierReservation {
  id: string
  day: string
}

export type ArchiveOutcome = 'archived' | 'failed' | 'unconfirmed'

export function classifierJobs(db: Database) {
  // Usage is the number of job rows for the local day, whatever their state, so there is no
  // separate counter to keep in step.
  function budgetAt(key: string, now: number) {
    // The default stands in only for a missing limit; a limit of 0 stays 0 and refuses every job.
    const { timezone, dailyClassifierLimit = DEFAULT_FOLLOWUP_POLICY.dailyClassifierLimit } = policyOf(db, key)
    const { day } = localTime(now, timezone)
    const usedToday = db.count('intention_classifier_jobs WHERE scope = ? AND day = ?', key, day)
    // A policy can lower the fixed limit but not raise it.
    return { day, usedToday, limit: Math.min(dailyClassifierLimit, CLASSIFIER_DAILY_LIMIT) }
  }

  // `change` becomes part of the SQL, so it must be fixed text and never a caller's value. Its
  // placeholders come before those of scope and id, and `values` must follow their order. An id
  // that isn't in the scope changes nothing, without an error.
  function changeJob(scope: FollowupScope, id: string, change: string, ...values: (string | null)[]): void {
    const key = scopeKey(scope)
    checkText(id, 100)
    db.tx(() => db.run(`UPDATE intention_classifier_jobs SET ${change} WHERE scope = ? AND id = ?`, ...values, key, id))
  }

  return {
    reserveClassifierJob(scope: FollowupScope): ClassifierReservation {
      const key = scopeKey(scope)
      // Counting and inserting share one transaction, so two callers can't both take the last
      // place of the day.
      return db.tx(() => {
        demand(isNoticing(policyOf(db, key)), 'POLICY_DISABLED')
        demand(scope.audience === 'private', 'AUDIENCE_NOT_PRIVATE')
        const now = db.now()
        const { day, usedToday, limit } = budgetAt(key, now)
        demand(usedToday < limit, 'CLASSIFIER_DAILY_LIMIT')
        const id = randomUUID()
        const sql = "INSERT INTO intention_classifier_jobs (id, scope, day, at, state) VALUES (?, ?, ?, ?, 'reserved')"
        db.run(sql, id, key, day, iso(now))
        return { id, day }
      })
    },

    /** Only a job that never reached the model is given back. */
    releaseClassifierJob(scope: FollowupScope, id: string): void {
      const key = scopeKey(scope)
      checkText(id, 100)
      // Deleting the row is what frees its place. Once `markClassifierJob` has changed the state,
      // this matches nothing and the job stays counted.
      const sql = "DELETE FROM intention_classifier_jobs WHERE scope = ? AND id = ? AND state = 'reserved'"
      db.tx(() => db.run(sql, key, id))
    },

    markClassifierJob(scope: FollowupScope, id: string, conversationId: string | null): void {
      if (conversationId !== null) checkText(conversationId, 500)
      // Without a conversation id the job still leaves `reserved`, so it can't be released any
      // more.
      const state = conversationId === null ? 'conversation-unknown' : 'dispatched'
      changeJob(scope, id, 'state = ?, conversation_id = ?', state, conversationId)
    },

    markClassifierArchived(scope: FollowupScope, id: string, outcome: ArchiveOutcome): void {
      // Only a confirmed archive clears the conversation id; the other outcomes keep it, so that
      // the conversation can still be found.
      if (outcome === 'archived') changeJob(scope, id, "state = 'archived', conversation_id = NULL")
      else changeJob(scope, id, 'state = ?', outcome === 'failed' ? 'archive-failed' : 'archive-unconfirmed')
    },

    // Newest first, with `rowid` deciding between jobs of the same moment.
    unreconciledClassifierJobs: (scope: FollowupScope) =>
      db.all<{ id: string; state: string; conversationId: string | null }>(
        `SELECT id, state, conversation_id AS conversationId FROM intention_classifier_jobs
         WHERE scope = ? AND ${UNRECONCILED} ORDER BY at DESC, rowid DESC LIMIT 100`,
        scopeKey(scope),
      ),

    classifierUsage(scope: FollowupScope) {
      const key = scopeKey(scope)
      const { usedToday, limit } = budgetAt(key, db.now())
      // Counted over all days and without the list's cap of 100, so it may exceed what
      // `unreconciledClassifierJobs` returns.
      const archiveFailures = db.count(`intention_classifier_jobs WHERE scope = ? AND ${UNRECONCILED}`, key)
      return { usedToday, limit, archiveFailures }
    },
  }
}
