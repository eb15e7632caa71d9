/*
 * Makes, shows and changes follow-ups, each stored as JSON in a row that belongs to one chat. A
 * new input is checked, then compared with what is stored, and only if nothing matches does it
 * become a row, subject to the chat's policy. Later changes name the revision they are based on;
 * inside a transaction the item is read afresh, refused if closed, and freed of any claim. What a
 * model may see is filtered by expiry and excluded topics before it is ordered and cut.
 */
import { randomUUID } from 'node:crypto'
import {
  type Followup,
  type FollowupAction,
  type FollowupActor,
  type FollowupInput,
  type FollowupOrigin,
  type FollowupPatch,
  type FollowupPolicy,
  type FollowupScope,
  isClosed,
} from '../../../bridge/records/followups.ts'
import { iso } from '../wall-clock.ts'
import type { Database } from './database.ts'
import { BLANK, findItem, openItems, readItems, requireItem, reviseAndUnclaim } from './item-rows.ts'
import { dedupeKey, scopeKey, scopeOfKey, semanticKey, sourceFingerprint } from './keys.ts'
import { policyOf } from './policies.ts'
import { isExcluded } from './policy-rules.ts'
import { ADD_SOURCE } from './schema.ts'
import { checkInput, checkInstant, checkPatch, demand, hasExpired, isWhole } from './value-rules.ts'

const ORIGINS = ['agent_created', 'classifier_proposed', 'user_created', 'policy_activated']
const ACTORS = ['agent', 'user', 'policy']
const MOST_RELEVANT = 3

const demandActivation = ({ enabled, autoActivate }: FollowupPolicy) =>
  demand(enabled && autoActivate, 'POLICY_FORBIDS_ACTIVATION')

/** Of open items those that may be shown to a model now, soonest first. */
export function showable(open: Followup[], policy: FollowupPolicy, now: number): Followup[] {
  // An item with notBefore on the 5th and eventAt on the 9th counts as the 5th; one with neither
  // is placed by its expiry.
  const nextMoment = (item: Followup) => Date.parse(item.notBefore ?? item.eventAt ?? item.expiresAt)
  const shown = open.filter(item => !hasExpired(item, now) && !isExcluded(policy, item))
  return shown.sort((a, b) => nextMoment(a) - nextMoment(b))
}

export const items = (db: Database) => ({
  /** Gives the item that it would duplicate, when there is one. */
  create(scope: FollowupScope, input: FollowupInput, origin: FollowupOrigin, adoptedBy: FollowupActor | null = null) {
    const key = scopeKey(scope)
    checkInput(input)
    demand(ORIGINS.includes(origin), 'INVALID_ORIGIN')
    demand(adoptedBy === null || ACTORS.includes(adoptedBy), 'INVALID_ACTOR')
    return db.tx(() => {
      // For a duplicate, origin and adoptedBy are ignored and the policy isn't asked; those checks
      // are in insert.
      const item = duplicateOf(db, key, input) ?? insert(db, key, input, origin, adoptedBy)
      // Written for a duplicate too, so that this source finds the item by its fingerprint next
      // time, even once it is closed. A fingerprint already stored keeps its first item.
      db.run(ADD_SOURCE, key, sourceFingerprint(input), item.id)
      return item
    })
  },

  get: (scope: FollowupScope, id: string) => findItem(db, scopeKey(scope), id),

  list: (scope: FollowupScope, includeClosed = false) =>
    includeClosed ? readItems(db, 'scope = ? ORDER BY id', scopeKey(scope)) : openItems(db, scopeKey(scope)),

  relevant(scope: FollowupScope, limit = MOST_RELEVANT): Followup[] {
    const key = scopeKey(scope)
    demand(isWhole(limit, 0, 100), 'INVALID_LIMIT')
    // Cut last, so that hidden items take no place. A limit of 10 still gives at most 3, and 0
    // gives none.
    return showable(openItems(db, key), policyOf(db, key), db.now()).slice(0, Math.min(limit, MOST_RELEVANT))
  },

  transition(
    scope: FollowupScope,
    id: string,
    revision: number,
    action: FollowupAction,
    actor: FollowupActor,
    notBefore?: string,
  ): Followup {
    demand(ACTORS.includes(actor), 'INVALID_ACTOR')
    if (notBefore !== undefined) checkInstant(notBefore)
    const key = scopeKey(scope)
    return db.tx(() => {
      const item = requireItem(db, key, id, revision)
      demand(!isClosed(item), 'CLOSED')
      // Asked inside the transaction, so that the settings are those in force at the write. The
      // user and the agent may adopt without it.
      if (action === 'adopt' && actor === 'policy') demandActivation(policyOf(db, key))
      return reviseAndUnclaim(db, item, changesOf(action, actor, notBefore))
    })
  },

  update(scope: FollowupScope, id: string, revision: number, patch: FollowupPatch): Followup {
    checkPatch(patch)
    const key = scopeKey(scope)
    return db.tx(() => {
      const item = requireItem(db, key, id, revision)
      demand(!isClosed(item), 'CLOSED')
      // A key present with undefined would win over the stored value in the spread and then vanish
      // from the JSON, losing the field.
      for (const value of Object.values(patch)) demand(value !== undefined, 'INVALID_PATCH')
      demand(!hasExpired({ ...item, ...patch }, db.now()), 'EXPIRED')
      return reviseAndUnclaim(db, item, patch)
    })
  },
})

function changesOf(action: FollowupAction, actor: FollowupActor, notBefore?: string): Partial<Followup> {
  switch (action) {
    case 'adopt':
      return { lifecycle: 'pending', adoptedBy: actor }
    case 'defer':
      demand(notBefore, 'NOT_BEFORE_REQUIRED')
      return { lifecycle: 'deferred', notBefore }
    case 'resolve':
      return { lifecycle: 'resolved', ...BLANK }
    case 'cancel':
      return { lifecycle: 'cancelled', ...BLANK }
    default:
      throw new Error('INVALID_TRANSITION')
  }
}

/** What the same source yielded, whatever became of it; else the same input, or an open item that means the same. */
function duplicateOf(db: Database, key: string, input: FollowupInput): Followup | undefined {
  const ofSource =
    'scope = ?1 AND id = (SELECT followup_id FROM intention_sources WHERE scope = ?1 AND fingerprint = ?2)'
  // The order decides. The fingerprint leaves out the times, so the same message and words with a
  // new eventAt give back the old item, closed or not. dedupe takes in the times and finds closed
  // items too. semantic is null once an item is closed, so it finds only open ones, and one that
  // has run out but isn't closed yet is passed over.
  return (
    readItems(db, ofSource, key, sourceFingerprint(input))[0] ??
    readItems(db, 'scope = ? AND dedupe = ?', key, dedupeKey(input))[0] ??
    readItems(db, 'scope = ? AND semantic = ?', key, semanticKey(input)).find(item => !hasExpired(item, db.now()))
  )
}

function insert(
  db: Database,
  key: string,
  input: FollowupInput,
  origin: FollowupOrigin,
  adoptedBy: FollowupActor | null,
): Followup {
  const policy = policyOf(db, key)
  demand(origin === 'user_created' || policy.enabled, 'POLICY_DISABLED')
  // A classifier's proposal adopted by the agent needs autoActivate as well as enabled; adopted by
  // the user it needs only enabled, as does an item the agent creates and adopts itself.
  const isAdoptedProposal = origin === 'classifier_proposed' && adoptedBy !== null && adoptedBy !== 'user'
  if (adoptedBy === 'policy' || origin === 'policy_activated' || isAdoptedProposal) demandActivation(policy)
  const now = db.now()
  demand(!hasExpired(input, now), 'EXPIRED')
  const { summary, action, eventAt, notBefore, expiresAt, timezone, sourceMessageId, sourceAt } = input
  const item: Followup = {
    ...{ summary, action, eventAt, notBefore, expiresAt, timezone, sourceMessageId, sourceAt },
    scope: scopeOfKey(key),
    origin,
    adoptedBy,
    id: randomUUID(),
    lifecycle: adoptedBy ? 'pending' : 'candidate',
    dispatch: 'not-requested',
    revision: 1,
    createdAt: iso(now),
    updatedAt: iso(now),
    attemptCount: 0,
    lastAttemptAt: null,
  }
  const sql = 'INSERT INTO intentions (id, scope, dedupe, data, semantic) VALUES (?, ?, ?, ?, ?)'
  db.run(sql, item.id, key, dedupeKey(input), JSON.stringify(item), semanticKey(input))
  return item
}
