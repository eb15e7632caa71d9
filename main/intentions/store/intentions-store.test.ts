/*
 * Exercises the intentions store through its own calls: opening and migrating a database file,
 * keeping and changing items, capturing messages, and following check-ins and classifier jobs to
 * their end. `storeFixture` supplies a store whose clock the tests move by hand, so leases, days
 * and retention pass without waiting. The steps within a test build on each other, since later
 * calls depend on the revisions, owners and times that earlier ones left behind.
 */
import { chmodSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test, vi } from 'vitest'
import type { FollowupInput, FollowupPolicy } from '../../../bridge/records/followups.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { SCOPE, storeFixture } from '../fixture/store.ts'
import { DAY_MS, iso } from '../wall-clock.ts'
import { openIntentions } from './intentions-store.ts'
import { reportIntentionsStorageError } from './storage-error.ts'

function temporaryPath(): string {
  const folder = temporaryFolder()
  return join(folder, 'intentions.sqlite')
}

test('an old database is migrated and made private; a newer or a broken one is left alone', () => {
  const path = temporaryPath()
  const { store, keep, input, clock } = storeFixture({}, path)
  const { id } = keep('Exam')
  using raw = new DatabaseSync(path)
  // Takes the file back to an older shape. The index goes before the column, because SQLite won't
  // drop a column that an index still uses.
  raw.exec(`DROP TABLE intention_sources; DROP INDEX intentions_semantic;
    ALTER TABLE intentions DROP COLUMN semantic; PRAGMA user_version = 0`)
  chmodSync(path, 0o644)
  openIntentions(path, clock.now).close()
  // The mask leaves only the permission bits. Windows doesn't keep them in this form, so the check
  // is skipped there.
  if (process.platform !== 'win32') expect(statSync(path).mode & 0o777).toBe(0o600)
  expect(raw.prepare('SELECT * FROM intention_sources').all()).toHaveLength(1)
  // The migration has to restore both ways of knowing an item: the first input has the same source
  // with other details, the second the same content from another source.
  for (const same of [{ notBefore: null }, { sourceMessageId: 'another' }]) {
    expect(store.create(SCOPE, input('Exam', same), 'user_created').id).toBe(id)
  }
  // A version above the supported one must be refused, not migrated.
  raw.exec('PRAGMA user_version = 3')
  expect(() => openIntentions(path)).toThrow(/^UNSUPPORTED_STORE_VERSION$/)

  const logged = vi.spyOn(console, 'error')
  // The sentence with its space has 21 characters, so 100 of them make the 2100 bytes expected
  // below. No write-ahead log lies beside the file, hence ENOENT.
  writeFileSync(`${path}.broken`, 'This is no database. '.repeat(100))
  expect(() => openIntentions(`${path}.broken`)).toThrow(
    'Intentions storage could not read schema version (ERR_SQLITE_ERROR; SQLite 26). Your stored data has not been reset.',
  )
  expect(logged.mock.lastCall![1].initializationMetadata).toMatchObject({ databaseBytes: 2100, walStatus: 'ENOENT' })
  // Neither kind of slash may occur anywhere in the entry, so no path of the person's machine gets
  // into the log.
  expect(JSON.stringify(logged.mock.lastCall)).not.toMatch(/[/\\]/)
})

// SQLite keeps the primary code in the low byte and the subtype above it: 266 is 10 + 1 * 256. A
// subtype without a known name still shows as an I/O error, while code 5 gets no symbol here.
test.for([
  [266, 'SQLITE_IOERR_READ'],
  [10, 'SQLITE_IOERR'],
  [10 + 34 * 256, 'SQLITE_IOERR_IN_PAGE'],
  [10 + 40 * 256, 'SQLITE_IOERR_UNKNOWN_SUBTYPE'],
  [5, undefined],
] as const)('the result code %i is logged once, as %s', ([errcode, symbol]) => {
  // The spy may still hold the calls of the case before, which would spoil the count.
  const logged = vi.spyOn(console, 'error').mockClear()
  // Of these lines the message and the frame from a web address must vanish; the others lose
  // `async` and their folders.
  const stack =
    'Words\n    at async Store.open (file:///home/ana/main.js:1:2)\n    at https://x/a.js:1:2\n    at C:\\b.ts:3:4'
  const error = reportIntentionsStorageError({ code: 'ERR_SQLITE_ERROR', errcode, stack }, 'read')
  // An error already reported comes back as the same object, and isn't logged a second time.
  expect(reportIntentionsStorageError(error, 'again')).toBe(error)
  expect(logged.mock.calls.map(([, { sqliteSymbol, stack }]) => [sqliteSymbol, stack])).toEqual([
    [symbol, ['at Store.open (main.js:1:2)', 'at b.ts:3:4']],
  ])
})

test.for<[Partial<FollowupInput>, string]>([
  [{ eventAt: '2026-02-30T10:00:00Z' }, 'INVALID_DATE'],
  [{ eventAt: '2026-13-01T10:00:00Z' }, 'INVALID_DATE'],
  [{ eventAt: '2026-01-01T10:00Z' }, 'INVALID_DATE'],
  [{ eventAt: '2026-01-01T10:00:00.1234Z' }, 'INVALID_DATE'],
  [{ eventAt: '2026-01-01T10:00:00+0100' }, 'INVALID_DATE'],
  [{ action: '\u00a0' }, 'INVALID_STRING'],
  [{ timezone: 'Mars/Base' }, 'INVALID_TIMEZONE'],
  [{ expiresAt: '2026-03-10T12:00:00Z' }, 'EXPIRED'],
])('%o is refused with %s', ([changes, code]) => {
  expect(() => storeFixture().keep('Exam', changes)).toThrow(new Error(code))
})

test('what was kept once is not kept again, and a change names what it was made against', () => {
  const { store, keep, input, choose, clock } = storeFixture()
  const { id } = keep('The  Exam', { eventAt: '2026-03-11T09:00:00+01:00' })
  // The same moment written with another offset, and a title differing only in case and spacing,
  // must still lead to the first item, though the source is new.
  const again = { eventAt: '2026-03-11T08:00:00Z', sourceMessageId: 'again' }
  expect(keep('the exam', again).id).toBe(id)
  expect(store.update(SCOPE, id, 1, { action: 'Cheer' })).toMatchObject({ revision: 2, action: 'Cheer' })
  expect(() => store.transition(SCOPE, id, 1, 'resolve', 'user')).toThrow('STALE_REVISION')
  // Refused calls leave the revision at 2, which is why the resolve below can still name it.
  expect(() => store.transition(SCOPE, id, 2, 'defer', 'user')).toThrow('NOT_BEFORE_REQUIRED')
  expect(() => store.get({ ...SCOPE, agentId: 'other' }, id)).toThrow('SCOPE_MISMATCH')
  store.transition(SCOPE, id, 2, 'resolve', 'user')
  // Revision 3 is the current one, so the refusal comes from the item being closed and not from a
  // stale number.
  expect(() => store.update(SCOPE, id, 3, {})).toThrow('CLOSED')
  // A closed item loses its words but is still recognised, so the same matter doesn't come up
  // again.
  expect(keep('the exam', again)).toMatchObject({ id, lifecycle: 'resolved', summary: '', sourceMessageId: '' })

  const undated = keep('Seeds', { notBefore: null })
  clock.advance(DAY_MS)
  // Without a date, the same words a day later count as a new matter.
  expect(keep('Seeds', { notBefore: null, sourceMessageId: 'next day' }).id).not.toBe(undated.id)
  choose({ autoActivate: false })
  expect(() => store.create(SCOPE, input('New'), 'policy_activated', 'policy')).toThrow('POLICY_FORBIDS_ACTIVATION')
  choose({ enabled: false })
  expect(() => store.create(SCOPE, input('New'), 'agent_created', 'agent')).toThrow('POLICY_DISABLED')
})

test('only what bears on a reading makes a new generation, and a message is taken once', () => {
  const { store, choose } = storeFixture({ topicExclusions: ['golf', 'Tax'] })
  // The same topics in another order and case are no change, and neither check-ins nor quiet hours
  // affect how a message is read.
  choose({ topicExclusions: ['tax', 'Golf'], proactive: false, quietEnd: '09:00' })
  expect(store.policyGeneration(SCOPE)).toBe(1)
  choose({ timezone: 'Pacific/Auckland' })
  expect(store.policyGeneration(SCOPE)).toBe(2)
  const take = (sourceId: string, text: string, hour: number) =>
    store.beginCapture(SCOPE, { sourceId, text, at: `2026-03-10T${hour}:30:00Z` }, 2)
  // Auckland's day ends at 11:00 UTC.
  const taken = [take('a', 'Hi', 10), take('b', 'Hi ', 10), take('a', 'Ho', 10), take('c', 'Hi', 11)]
  // The second has the same words on the same day, apart from a space at the end, and the third
  // the same source. The last is sent at 00:30 on Auckland's next day, so its words count as new.
  expect(taken).toEqual([true, false, false, true])
})

test.for<[string, Partial<FollowupPolicy>, number]>([
  ['LEASE_EXPIRED', {}, 60_000],
  ['QUIET_HOURS', { timezone: 'Europe/Berlin', quietStart: '13:01', quietEnd: '08:00' }, 40_000],
  ['CLAIM_DAY_CHANGED', { timezone: 'Pacific/Fiji' }, -1],
])('a claim does not start after %s', ([code, policy, wait]) => {
  const { store, keep, clock } = storeFixture(policy)
  // A negative wait marks the case of the changing day: in Fiji the claim falls at 23:59:30 and
  // the start at 00:00:10, well within the lease. The quiet case claims at 13:00:30 in Berlin and
  // starts at 13:01:10.
  clock.advance(wait < 0 ? DAY_MS - 30_000 : 30_000)
  // The item's own zone differs from the policy's, to show that days and quiet hours follow the
  // policy.
  const { id } = keep('Exam', { timezone: 'Asia/Tokyo' })
  store.claim(SCOPE, id, 1, 'me', 60_000)
  clock.advance(wait < 0 ? 40_000 : wait)
  expect(() => store.markDispatch(SCOPE, id, 'me', 'started')).toThrow(code)
})

test('a check-in keeps its id over every claim, starts once, and is known for good', () => {
  const { store, keep, clock } = storeFixture()
  const { id } = keep('Exam')
  const claim = (owner: string, item = id) => store.claim(SCOPE, item, store.get(SCOPE, item)!.revision, owner, 60_000)
  const { otid } = claim('first')
  expect(() => claim('second')).toThrow('ALREADY_CLAIMED')
  clock.advance(60_000)
  // The first claim has lapsed, yet still holds the only place of the day against another item.
  expect(() => claim('other', keep('Dentist').id)).toThrow('DAILY_LIMIT')
  const second = claim('second')
  // Even an empty update takes the claim away from its owner: the dispatch becomes `failed`, and
  // the item may be claimed again.
  expect(store.update(SCOPE, id, second.followup.revision, {}).dispatch).toBe('failed')
  expect(() => store.markDispatch(SCOPE, id, 'second', 'started')).toThrow('CLAIM_INVALIDATED')
  expect([second.otid, claim('third').otid]).toEqual([otid, otid])
  store.markDispatch(SCOPE, id, 'third', 'started')
  store.markDispatch(SCOPE, id, 'third', 'unknown')
  clock.advance(DAY_MS)
  // Neither the new day nor the lapsed lease matters: the message may have arrived, so asking
  // again could repeat it.
  expect(() => claim('fourth')).toThrow('DISPATCH_ALREADY_ATTEMPTED')
  expect(() => store.markDispatch(SCOPE, id, 'third', 'delivered')).toThrow('DELIVERY_ID_REQUIRED')
  // The id belongs to a check-in, so it can't be remembered as the person's own input.
  expect(() => store.rememberInput(SCOPE, otid, iso(clock.now()))).toThrow('CONTROLLER_INPUT')

  clock.advance(7 * DAY_MS)
  expect(store.expire(SCOPE)).toBe(2)
  clock.advance(30 * DAY_MS)
  store.expire(SCOPE)
  // Exactly 30 days after expiring the item is still there without its words; one millisecond
  // later it is gone, while its `otid` stays known.
  expect(store.get(SCOPE, id)).toMatchObject({ lifecycle: 'expired', summary: '' })
  clock.advance(1)
  store.expire(SCOPE)
  expect([store.get(SCOPE, id), store.isControllerOtid(SCOPE, otid)]).toEqual([null, true])
})

test('checks are counted by the day, and one that was not archived is never forgotten', () => {
  const { store, clock } = storeFixture({ dailyClassifierLimit: 1 })
  // With a limit of 1, the next reservation succeeds only because this one was given back.
  store.releaseClassifierJob(SCOPE, store.reserveClassifierJob(SCOPE).id)
  const { id } = store.reserveClassifierJob(SCOPE)
  store.markClassifierJob(SCOPE, id, 'conv-1')
  // The job has been dispatched by now, so the release does nothing and the day's limit stays used
  // up.
  store.releaseClassifierJob(SCOPE, id)
  expect(() => store.reserveClassifierJob(SCOPE)).toThrow('CLASSIFIER_DAILY_LIMIT')
  store.markClassifierArchived(SCOPE, id, 'failed')
  clock.advance(40 * DAY_MS)
  store.expire(SCOPE)
  // After 40 days nothing counts for today any more, but the failed archive is kept together with
  // its conversation id.
  expect(store.classifierUsage(SCOPE)).toEqual({ usedToday: 0, limit: 1, archiveFailures: 1 })
  expect(store.unreconciledClassifierJobs(SCOPE)).toEqual([{ id, state: 'archive-failed', conversationId: 'conv-1' }])
})
