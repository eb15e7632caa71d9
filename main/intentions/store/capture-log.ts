// A message is read once, by one reader, also across restarts: whoever takes it here has it, and never gives it back.
import { randomUUID } from 'node:crypto'
import type { FollowupScope } from '../../../bridge/records/followups.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { iso } from '../wall-clock.ts'
import type { Database } from './database.ts'
import { scopeKey } from './keys.ts'
import { policyOf } from './policies.ts'
import { checkText, demand, isWhole, localTime } from './value-rules.ts'

export interface CaptureIdentity {
  /** The message's `otid`, else its id. */
  sourceId: string
  at: string
  text: string
}

type CaptureEnd = 'discarded' | 'extracted' | 'failed' | 'applied'

const ITS_ROWS = 'scope = ? AND key IN (?, ?)'

export function captureLog(db: Database) {
  /** It is known by its source, and by its words on their day. */
  function captureKeys(scope: FollowupScope, { sourceId, at, text }: CaptureIdentity): [string, string] {
    checkText(sourceId, 500)
    checkText(text, 20_000)
    demand(typeof at === 'string' && at.length <= 40 && !Number.isNaN(Date.parse(at)), 'INVALID_DATE')
    const { day } = localTime(at, policyOf(db, scopeKey(scope)).timezone)
    return [jsonDigest(['source', sourceId]), jsonDigest(['content', day, text.trim()])]
  }

  const isTaken = (scope: FollowupScope, keys: string[]) =>
    db.count(`intention_capture_log WHERE ${ITS_ROWS}`, scopeKey(scope), ...keys) > 0

  return {
    wasCaptured: (scope: FollowupScope, identity: CaptureIdentity) => isTaken(scope, captureKeys(scope, identity)),

    /** False when it was taken before. */
    beginCapture(scope: FollowupScope, identity: CaptureIdentity, generation: number): boolean {
      const keys = captureKeys(scope, identity)
      demand(isWhole(generation, 0, Number.POSITIVE_INFINITY), 'INVALID_GENERATION')
      return db.tx(() => {
        if (isTaken(scope, keys)) return false
        const sql = `INSERT INTO intention_capture_log (scope, key, batch, at, state, generation)
          VALUES (?, ?, ?, ?, 'claimed', ?)`
        const batch = randomUUID()
        const at = iso(db.now())
        for (const key of keys) db.run(sql, scopeKey(scope), key, batch, at, generation)
        return true
      })
    },

    finishCapture(scope: FollowupScope, identity: CaptureIdentity, state: CaptureEnd): void {
      const keys = captureKeys(scope, identity)
      db.tx(() =>
        db.run(`UPDATE intention_capture_log SET state = ? WHERE ${ITS_ROWS}`, state, scopeKey(scope), ...keys),
      )
    },
  }
}
