/*
 * Feeds helperOwnership one status reply at a time, with the scope, the accepted revision of 3 and
 * the time held fixed, and compares the verdict. The rows vary one good entry, so a different
 * verdict points at what was varied. An owner, nobody, and null for outdated evidence are kept
 * apart.
 */
import { expect, test } from 'vitest'
import { helperOwnership } from './helper-owner.ts'

const NOW = 1_000_000
const scope = { agent_id: 'wren', conversation_id: 'default' }
/**
 * An age of exactly 120 seconds still counts as fresh; the row with 121 loses its owner but keeps
 * revision 5.
 */
const entry = {
  conversation_id: 'default',
  revision: 5,
  last_activity_at: NOW - 120_000,
  active_harness: { connection_id: 'conn-1' },
}
/**
 * The three revisions differ on purpose: 5 in a verdict comes from the entry, 9 from the reply,
 * and 3 means the evidence was turned down.
 */
const judge = (...statuses: unknown[]) => helperOwnership({ agent_id: 'wren', revision: 9, statuses }, scope, 3, NOW)

test.each([
  ['whoever was last active', [entry], { owner: 'conn-1', revision: 5 }],
  [
    "the reply's revision, without one of its own",
    [{ ...entry, revision: undefined }],
    { owner: 'conn-1', revision: 9 },
  ],
  ['an old activity', [{ ...entry, last_activity_at: NOW - 121_000 }], { owner: null, revision: 5 }],
  ['a clock far ahead', [{ ...entry, last_activity_at: NOW + 5001 }], { owner: null, revision: 5 }],
  ['a conflict', [{ ...entry, has_conflicting_listeners: true }], { owner: null, revision: 5 }],
  ['a nameless connection', [{ ...entry, active_harness: { connection_id: ' ' } }], { owner: null, revision: 5 }],
  ['two entries', [entry, entry], { owner: null, revision: 3 }],
  ['another chat', [{ ...entry, conversation_id: 'c' }], { owner: null, revision: 3 }],
  ['no number', [{ ...entry, revision: 5.5 }], { owner: null, revision: 3 }],
  ['an older status', [{ ...entry, revision: 2 }], null],
])('%s is judged', (_name, statuses, verdict) => {
  expect(judge(...statuses)).toEqual(verdict)
})
