// How an item is read and written, inside whatever transaction is open.
import { type Followup, isClosed } from '../../../bridge/records/followups.ts'
import { iso } from '../wall-clock.ts'
import type { Database } from './database.ts'
import { scopeKey, semanticKey } from './keys.ts'
import { checkText, demand } from './value-rules.ts'

/** A closed item keeps none of what was said. */
export const BLANK = { summary: '', action: '', sourceMessageId: '' }

/**
 * The condition becomes part of the SQL and may carry an ORDER BY, so it must be fixed text;
 * whatever varies belongs in the bound values.
 */
export const readItems = (db: Database, condition: string, ...values: string[]): Followup[] =>
  db.all<{ data: string }>(`SELECT data FROM intentions WHERE ${condition}`, ...values).map(row => JSON.parse(row.data))

export const openItems = (db: Database, key: string) =>
  readItems(db, 'scope = ? AND closed_at IS NULL ORDER BY id', key)

/**
 * Looks up by id alone, so that an item of another chat is refused with SCOPE_MISMATCH, while null
 * means that no chat has the id.
 */
export function findItem(db: Database, key: string, id: string): Followup | null {
  checkText(id, 100)
  const row = db.get<{ scope: string; data: string }>('SELECT scope, data FROM intentions WHERE id = ?', id)
  if (!row) return null
  demand(row.scope === key, 'SCOPE_MISMATCH')
  return JSON.parse(row.data)
}

export function requireItem(db: Database, key: string, id: string, revision?: number): Followup {
  const item = findItem(db, key, id)
  demand(item, 'NOT_FOUND')
  // With the item at 3, a caller who still holds 2 is refused; without a revision nothing is
  // compared.
  demand(revision === undefined || revision === item.revision, 'STALE_REVISION')
  return item
}

/** Saves the item's next revision. */
export function revise(db: Database, before: Followup, changes: Partial<Followup>, now = db.now()): Followup {
  const item = { ...before, ...changes, revision: before.revision + 1, updatedAt: iso(now) }
  // closed_at and semantic follow from the item and must be written with it. Closing empties
  // semantic, so a closed item is no longer matched by meaning; dedupe stays as inserted.
  db.run(
    'UPDATE intentions SET data = ?, closed_at = ?, semantic = ? WHERE id = ? AND scope = ?',
    JSON.stringify(item),
    isClosed(item) ? item.updatedAt : null,
    isClosed(item) ? null : semanticKey(item),
    item.id,
    scopeKey(item.scope),
  )
  return item
}

/** The same for a change after which nobody may check in on what the item was. */
export function reviseAndUnclaim(db: Database, before: Followup, changes: Partial<Followup>): Followup {
  // Outbox and item must change in one transaction, which the caller opens. The outbox row has its
  // item's id; only a claimed one turns to failed, other states stay.
  const sql = "UPDATE intention_outbox SET owner = '', state = iif(state = 'claimed', 'failed', state) WHERE id = ?"
  db.run(sql, before.id)
  return revise(db, before, { ...changes, dispatch: before.dispatch === 'claimed' ? 'failed' : before.dispatch })
}
