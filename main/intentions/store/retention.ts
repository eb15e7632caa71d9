// It is a short-term memory: items run out, and what they left behind goes 30 days later.
import type { FollowupScope } from '../../../bridge/records/followups.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { DAY_MS, iso } from '../wall-clock.ts'
import type { Database } from './database.ts'
import { BLANK, openItems, revise, reviseAndUnclaim } from './item-rows.ts'
import { scopeKey, scopeOfKey } from './keys.ts'
import { policyOf, savePolicy } from './policies.ts'
import { hasExpired } from './value-rules.ts'

export const RETENTION_MS = 30 * DAY_MS

/** The jobs whose check conversation may still stand in the account. They are kept for good. */
export const UNRECONCILED = "state IN ('archive-failed', 'archive-unconfirmed', 'conversation-unknown')"

const LONG_CLOSED = 'SELECT id FROM intentions WHERE scope = ?1 AND closed_at < ?2'
const PURGES = [
  `intention_outbox WHERE scope = ?1 AND id IN (${LONG_CLOSED})`,
  `intention_sources WHERE scope = ?1 AND followup_id IN (${LONG_CLOSED})`,
  'intentions WHERE scope = ?1 AND closed_at < ?2',
  'intention_owned_inputs WHERE scope = ?1 AND at < ?2',
  'intention_capture_log WHERE scope = ?1 AND at < ?2',
  'intention_invocations WHERE scope = ?1 AND at < ?2',
  `intention_classifier_jobs WHERE scope = ?1 AND at < ?2 AND NOT ${UNRECONCILED}`,
]

export const retention = (db: Database) => ({
  /** Gives how many items it closed. */
  expire(scope: FollowupScope): number {
    const key = scopeKey(scope)
    return db.tx(() => {
      const now = db.now()
      const overdue = openItems(db, key).filter(item => hasExpired(item, now))
      for (const item of overdue) {
        revise(db, item, { lifecycle: 'expired', ...BLANK }, now)
        db.run("UPDATE intention_outbox SET owner = '' WHERE id = ?", item.id)
      }
      purge(db, key)
      return overdue.length
    })
  },

  /** Switches off every chat of a companion that is gone, and cancels what was kept for it. */
  forgetCompanion(connectionId: string, agentId: string): void {
    db.tx(() => {
      const known = db.all<{ scope: string }>('SELECT scope FROM intention_settings UNION SELECT scope FROM intentions')
      for (const { scope: key } of known) {
        const scope = scopeOfKey(key)
        if (scope.connectionId !== connectionId || scope.agentId !== agentId) continue
        savePolicy(db, key, { ...policyOf(db, key), enabled: false, proactive: false })
        for (const item of openItems(db, key)) reviseAndUnclaim(db, item, { lifecycle: 'cancelled', ...BLANK })
      }
    })
    // The write-ahead log still holds the words.
    db.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  },
})

function purge(db: Database, key: string): void {
  // A check-in must be known as one for as long as it stands in the chat.
  for (const { otid } of db.all<{ otid: string }>('SELECT otid FROM intention_outbox WHERE scope = ?', key)) {
    db.run('INSERT OR IGNORE INTO intention_input_provenance (scope, otid_hash) VALUES (?, ?)', key, jsonDigest(otid))
  }
  const cutoff = iso(db.now() - RETENTION_MS)
  for (const rows of PURGES) db.run(`DELETE FROM ${rows}`, key, cutoff)
}
