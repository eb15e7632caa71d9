// What is kept once for each chat: the person's settings, and how far its history was read.
import { DEFAULT_FOLLOWUP_POLICY, type FollowupPolicy, type FollowupScope } from '../../../bridge/records/followups.ts'
import type { Database } from './database.ts'
import { materialPolicyKey, scopeKey, scopeOfKey } from './keys.ts'
import { checkPolicy, checkText } from './value-rules.ts'

export function policyOf(db: Database, key: string): FollowupPolicy {
  const row = db.get<{ policy: string | null }>('SELECT policy FROM intention_settings WHERE scope = ?', key)
  // A chat that has only a checkpoint has a row with a null policy and gets the default as well.
  // It is cloned so that a caller's changes can't leak into the shared constant.
  return row?.policy ? JSON.parse(row.policy) : structuredClone(DEFAULT_FOLLOWUP_POLICY)
}

/**
 * Both tables must change in one transaction, which the caller opens, or the generation could miss
 * a change.
 */
export function savePolicy(db: Database, key: string, policy: FollowupPolicy): void {
  db.run(
    `INSERT INTO intention_settings (scope, policy) VALUES (?, ?)
     ON CONFLICT (scope) DO UPDATE SET policy = excluded.policy`,
    key,
    JSON.stringify(policy),
  )
  // The comparison gives 0 or 1, and bare names in the UPDATE mean the stored row. At generation
  // 4, a new excluded topic makes it 5, while moving quietStart leaves 4, since materialPolicyKey
  // doesn't hold it. The first save gives 1.
  db.run(
    `INSERT INTO intention_policy_state (scope, generation, material) VALUES (?, 1, ?)
     ON CONFLICT (scope) DO UPDATE
     SET generation = generation + (material != excluded.material), material = excluded.material`,
    key,
    materialPolicyKey(policy),
  )
}

export const policies = (db: Database) => ({
  getPolicy: (scope: FollowupScope) => policyOf(db, scopeKey(scope)),

  setPolicy(scope: FollowupScope, policy: FollowupPolicy): FollowupPolicy {
    const key = scopeKey(scope)
    checkPolicy(policy)
    db.tx(() => savePolicy(db, key, policy))
    return policyOf(db, key)
  },

  /** Rises with every change that makes a reading under the old settings worthless. */
  policyGeneration(scope: FollowupScope): number {
    const sql = 'SELECT generation FROM intention_policy_state WHERE scope = ?'
    // 0 stands for a chat whose policy was never saved, so the first save counts as a change too.
    return db.get<{ generation: number }>(sql, scopeKey(scope))?.generation ?? 0
  },

  /** Those that are switched on. */
  scopes: (): FollowupScope[] =>
    db
      .all<{ scope: string; policy: string }>('SELECT scope, policy FROM intention_settings WHERE policy IS NOT NULL')
      .filter(row => JSON.parse(row.policy).enabled === true)
      .map(row => scopeOfKey(row.scope)),

  getCheckpoint(scope: FollowupScope): string | null {
    const sql = 'SELECT cursor FROM intention_settings WHERE scope = ?'
    return db.get<{ cursor: string | null }>(sql, scopeKey(scope))?.cursor ?? null
  },

  setCheckpoint(scope: FollowupScope, cursor: string): void {
    const key = scopeKey(scope)
    checkText(cursor, 4000)
    // Touches cursor alone, as savePolicy touches policy alone, so neither undoes the other in the
    // row they share.
    const sql = `INSERT INTO intention_settings (scope, cursor) VALUES (?, ?)
      ON CONFLICT (scope) DO UPDATE SET cursor = excluded.cursor`
    db.tx(() => db.run(sql, key, cursor))
  },
})
