// Who sent a message, by its client message id: the person on this desktop, a check-in, or somebody else.
import type { FollowupScope } from '../../../bridge/records/followups.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { iso } from '../wall-clock.ts'
import type { Database } from './database.ts'
import { scopeKey } from './keys.ts'
import { policyOf } from './policies.ts'
import { RETENTION_MS } from './retention.ts'
import { checkInstant, checkText, demand } from './value-rules.ts'

export function ownedInputs(db: Database) {
  function isControllerOtid(scope: FollowupScope, otid: string): boolean {
    const key = scopeKey(scope)
    checkText(otid, 500)
    // The outbox holds the id itself; once purge deletes that row, only the digest in the
    // provenance table is left. Either is enough for a yes.
    const sql = `SELECT 1 FROM intention_outbox WHERE scope = ?1 AND otid = ?2
      UNION ALL SELECT 1 FROM intention_input_provenance WHERE scope = ?1 AND otid_hash = ?3`
    return db.get(sql, key, otid, jsonDigest(otid)) !== undefined
  }

  /** When the person sent it; null for what isn't theirs, or is too old. */
  function inputTimestamp(scope: FollowupScope, otid: string): string | null {
    // Asked first, so that a check-in's id gives null even if it was also stored as an input.
    if (isControllerOtid(scope, otid)) return null
    // Stored times are UTC in one fixed form, so comparing them as text compares the moments. The
    // bound also hides old rows that purge hasn't deleted yet.
    const sql = 'SELECT at FROM intention_owned_inputs WHERE scope = ? AND otid = ? AND at >= ?'
    return db.get<{ at: string }>(sql, scopeKey(scope), otid, iso(db.now() - RETENTION_MS))?.at ?? null
  }

  return {
    isControllerOtid,
    inputTimestamp,
    ownsInput: (scope: FollowupScope, otid: string) => inputTimestamp(scope, otid) !== null,

    // max over no rows still gives one row, with null in it. Rows count here until they are
    // deleted, with no age limit.
    lastInputTimestamp(scope: FollowupScope): string | null {
      const sql = 'SELECT max(at) AS at FROM intention_owned_inputs WHERE scope = ?'
      return db.get<{ at: string | null }>(sql, scopeKey(scope))?.at ?? null
    },

    rememberInput(scope: FollowupScope, otid: string, at: string): void {
      const key = scopeKey(scope)
      checkText(otid, 500)
      checkInstant(at)
      db.tx(() => {
        demand(policyOf(db, key).enabled && scope.audience === 'private', 'POLICY_DISABLED')
        demand(!isControllerOtid(scope, otid), 'CONTROLLER_INPUT')
        // The first time stored for an id stands; repeating it with another time changes nothing.
        db.run('INSERT OR IGNORE INTO intention_owned_inputs (scope, otid, at) VALUES (?, ?, ?)', key, otid, iso(at))
      })
    },
  }
}
