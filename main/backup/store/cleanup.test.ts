/*
 * Plants snapshots of chosen ages, runs the store's cleanup at a chosen time, and compares what is
 * left on the disk with the counts and reasons it returns. Snapshots and pieces are judged apart:
 * a snapshot goes by age, pins and whether a better one remains, a piece once nothing names it any
 * more. With a `usesFile` the store remembers between cleanups what was in use, so those tests run
 * several in a row with rising times. Where the cleanup can't be sure, it must hold back and say
 * why.
 */
import { existsSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import {
  AGENT,
  capture,
  DAY,
  editJson,
  flipByte,
  messages,
  newStore,
  picture,
  plantSnapshot,
  playedSources,
  writeFile,
} from '../fixture/store.ts'
import type { BackupStore } from './backup-store.ts'

/** Two days ahead, so that what a test writes is old enough to go. */
const NOW = Date.now() + 2 * DAY
const fileOf = (store: BackupStore, id: string) => join(store.snapshotsDir(AGENT), `${id}.json`)

/** "40n" is 40 days old with native state; "f" failed its check, "p" is pinned, "x" doesn't open, "m" misses a piece. */
async function plant(store: BackupStore, snapshots: string): Promise<Map<string, string>> {
  const names = new Map<string, string>()
  for (const name of snapshots.split(' ')) {
    // parseInt stops at the first letter, so "35nm" is 35 days old.
    const at = new Date(NOW - Number.parseInt(name, 10) * DAY).toISOString()
    const path = name.includes('n') ? 'native-state/manifest.json' : 'agent.json'
    // The name is also the content, so each snapshot has a piece of its own and the removed pieces
    // can be counted.
    const { id } = await plantSnapshot(store, [[path, 'agent', name]], { at })
    if (name.includes('m')) rmSync(store.objectPath(store.readSnapshot(AGENT, id).entries[0]!.hash))
    if (name.includes('f')) await store.markFailedCheck(AGENT, id)
    if (name.includes('p')) store.pin(AGENT, id, 'recovery')
    // Comes last because pinning and reading need a snapshot that opens. The new value is proper
    // base64 and long enough, but doesn't decrypt.
    if (name.includes('x')) editJson(fileOf(store, id), file => (file.sealed = btoa('x'.repeat(40))))
    names.set(id, name)
  }
  return names
}

// Exactly 30 days still stays. Beyond that, the newest sound snapshot is kept when nothing younger
// is sound: in "40f 35 20f" the 35 stays because the 20 failed its check. The newest sound one
// with native state is kept likewise, so 60n stays beside 12. Pinned ones and those that don't
// open stay at any age.
test.each([
  ['40 35 30 20', '30 20'],
  ['50 40', '40'],
  ['40f 35 20f', '35 20f'],
  ['90p 60 31 1', '90p 1'],
  ['60 50 45x 40x', '50 45x 40x'],
  ['70n 60n 50nf 40 12', '60n 12'],
  ['40n 12n 11', '12n 11'],
  // Its computer was lost before all of the last backup had reached a synchronised folder.
  ['60n 50 45 35nm', '60n 45 35nm'],
  ['60nm 50nm 45m 12m', '50nm 12m'],
  // Perhaps a clock that is a year ahead: ten old ones stay until the new ones cover the time.
  ['411 410 409 408 407 406 405 404 403 402 401 2 1', '410 409 408 407 406 405 404 403 402 401 2 1'],
  ['400 399 40 31 1', '1'],
])('of %s, thirty days keep %s', async (snapshots, kept) => {
  const store = newStore()
  const names = await plant(store, snapshots)
  const result = await store.prune(30, NOW)
  expect((await store.listSnapshots(AGENT)).map(({ id }) => names.get(id)).join(' ')).toBe(kept)
  const retired = names.size - kept.split(' ').length
  // Each retired snapshot frees its one piece, with two exceptions. Beside one that doesn't open,
  // nobody knows which pieces it names, so none go; and in the row with 50nm the pieces of the
  // retired ones were missing already.
  expect(result).toMatchObject({ snapshots: retired, objects: /x|50nm/.test(kept) ? 0 : retired })
  // The mark of a failed check must not outlive its snapshot.
  for (const id of names.keys())
    expect(existsSync(store.failedCheckPath(fileOf(store, id))) && !existsSync(fileOf(store, id))).toBe(false)
})

test('a piece goes a week after no snapshot named it any more, and stays while a picture is still in a chunk', async () => {
  const store = newStore()
  store.usesFile = join(temporaryFolder(), 'uses', store.storeId)
  const rows = [picture('one'), ...messages(1)]
  const first = await capture(store, playedSources(rows))
  await capture(store, playedSources(rows), { mode: 'incremental' })
  const last = await capture(store, playedSources(rows), { mode: 'incremental' })
  const stray = await store.putObject(Buffer.from("another computer's running backup"))
  const temporary = `${store.objectPath(stray.hash)}.1.00000000.tmp`
  writeFile(temporary, '')
  const cleanUp = (day: number) => store.prune(30, Date.now() + day * DAY)

  // A synchronised folder may get the pieces before the snapshots, and those by half.
  const folder = store.snapshotsDir(AGENT)
  renameSync(folder, `${folder}.later`)
  writeFile(fileOf(store, last.id), readFileSync(join(`${folder}.later`, `${last.id}.json`)).subarray(0, 1000))
  // While the snapshots are away, all pieces look unused from day 2 on. Day 8 is only six days
  // later, so nothing may go yet.
  for (const day of [2, 8]) expect(await cleanUp(day)).toEqual({ snapshots: 0, objects: 0, skipped: [] })
  rmSync(folder, { recursive: true })
  renameSync(`${folder}.later`, folder)
  const chunkReads = vi.spyOn(store, 'referencesOf')
  // Now eight days have passed for the stray piece, while the others are named again. The
  // temporary file goes too, but isn't counted.
  expect((await cleanUp(10)).objects).toBe(1)
  // Three snapshots share the same chunk, and it is read once for all of them.
  expect(chunkReads).toHaveBeenCalledTimes(1)
  expect([store.hasObject(stray.hash), existsSync(temporary), (await first.check()).ok]).toEqual([false, true, true])

  // Another computer has removed it.
  rmSync(fileOf(store, first.id))
  // The week starts at the first cleanup that finds the pieces unnamed: day 11. Day 17 is too
  // early, day 18 is not.
  for (const day of [11, 17]) expect((await cleanUp(day)).objects).toBe(0)
  expect((await cleanUp(18)).objects).toBeGreaterThan(0)
  expect((await last.check()).ok).toBe(true)

  delete store.usesFile
  await store.putObject(Buffer.from('stray'))
  flipByte(store.objectPath(last.entries.find(({ kind }) => kind === 'conversation')!.hash))
  // The stray piece is old enough to go, but an unreadable chat can't tell which pictures it
  // names, so all pieces stay.
  expect(await store.prune(30, NOW)).toMatchObject({
    objects: 0,
    skipped: [expect.stringContaining("has a chat that can't be read")],
  })
})

test('whoever was away for a month leaves what another computer’s backups of the same companion may still need', async () => {
  const store = newStore()
  store.usesFile = join(temporaryFolder(), 'uses', store.storeId)
  const back = async (daysAgo: number, note: string) => {
    const at = new Date(NOW - daysAgo * DAY).toISOString()
    return plantSnapshot(store, [['note.md', 'memory', note]], { at })
  }
  await back(35, 'Old')
  // This cleanup still sees "Old" in use. The long gap until the next one must not count as time
  // in which nobody needed it.
  await store.prune(30, NOW - 34 * DAY)
  const late = await back(5, 'Old')
  const file = fileOf(store, late.id)
  // Under this name it isn't listed, like a snapshot that hasn't been synchronised yet. It shares
  // its piece with the 35 days old one.
  renameSync(file, `${file}.later`)
  await back(0, 'New')
  expect(await store.prune(30, NOW)).toEqual({ snapshots: 1, objects: 0, skipped: [] })
  renameSync(`${file}.later`, file)
  expect((await store.verify(AGENT, late.id)).ok).toBe(true)
})

test('a cleanup opens what is new, and counts anew what somebody else has changed', async () => {
  const store = newStore()
  store.usesFile = join(temporaryFolder(), 'uses', store.storeId)
  const opened = vi.spyOn(store, 'openSnapshotPatiently')
  const cleanUp = async () => {
    opened.mockClear()
    const { objects, skipped } = await store.prune(30, NOW)
    expect([skipped, (await store.verify(AGENT, (await store.listSnapshots(AGENT)).at(-1)!.id)).ok]).toEqual([[], true])
    // The verification above opens one snapshot itself, which is taken off here.
    return [objects, opened.mock.calls.length - 1]
  }
  await plant(store, '20 19 18')
  const sharing = (daysAgo: number) =>
    plantSnapshot(store, [['a', 'memory', 'both']], { at: new Date(NOW - daysAgo * DAY).toISOString() })
  // Both hold the same content and so share one piece, which must outlive the first of them.
  const [older] = [await sharing(4), await sharing(3)]
  expect([await cleanUp(), await cleanUp()]).toEqual([
    [0, 5],
    [0, 0],
  ])
  await plant(store, '17 31')
  // Both are opened once to be counted, the older one to be retired too, with the newest good one.
  expect(await cleanUp()).toEqual([1, 4])
  rmSync(fileOf(store, older.id))
  // A snapshot that vanished without the cleanup's doing makes the remembered counts useless, so
  // the five left are all opened again. A damaged uses file has the same effect below.
  expect(await cleanUp()).toEqual([0, 5])
  flipByte(store.usesFile, 40)
  expect(await cleanUp()).toEqual([0, 5])
})

// The number is how many snapshots still go. Something odd among the companions holds back just
// the pieces, since it may name some; an unclear pin or a held lock holds back the snapshots as
// well, since any of them may be protected.
test.each<[string, (root: string) => void, number, RegExp]>([
  [
    'a stray file',
    root => writeFile(join(root, 'companions/notes.txt'), ''),
    1,
    /^Unused pieces were kept: An unsafe backup directory/,
  ],
  [
    'a linked snapshot',
    root => symlinkSync('x', join(root, 'companions', AGENT, 'snapshots/2020-01-01T00-00-00-000.json')),
    1,
    /An unsafe snapshot/,
  ],
  ['a held lock', root => writeFile(join(root, 'pins.lock'), '{}'), 0, /^Old backups were kept: Another Tallowmere/],
  [
    'a strange pin',
    root => writeFile(join(root, 'pins/copy.json'), '{}'),
    0,
    /recognise in its "pins" folder \(copy.json\)/,
  ],
  [
    'a damaged pin',
    root => writeFile(join(root, `pins/${crypto.randomUUID()}.json`), 'null'),
    0,
    /protection .* is damaged/,
  ],
])('cleanup holds back for %s', async (_, disturb, snapshots, reason) => {
  const store = newStore()
  await plant(store, '40 12')
  // Files that macOS and Windows drop into folders are no reason to hold back: the one reason
  // expected below is the disturbance.
  writeFile(join(store.root, 'companions/.DS_Store'), '')
  writeFile(join(store.root, 'pins/Thumbs.db'), '')
  disturb(store.root)
  expect(await store.prune(30, NOW)).toEqual({ snapshots, objects: 0, skipped: [expect.stringMatching(reason)] })
})

test('a pin is made under the lock, learns its companion, and protects until it is removed', async () => {
  const store = newStore()
  const [old] = (await plant(store, '40 12')).keys()
  const lock = join(store.root, 'pins.lock')
  // The lock can't be taken twice, not even by the process that holds it. On the way out it is
  // removed only if it still holds the own token; the removal after this block would throw if the
  // file were gone.
  store.withPinLock(() => {
    expect(JSON.parse(readFileSync(lock, 'utf8')).pid).toBe(process.pid)
    expect(() => store.pin(AGENT, old!, 'recovery')).toThrow('Another Tallowmere')
    writeFile(lock, '{"token":"another"}')
  })
  // It has become another's lock, so it stays.
  rmSync(lock)
  const pin = store.pin(AGENT, old!, 'recovery')
  store.updatePin(pin.id, 'agent-copy')
  expect(store.pins()).toEqual([{ ...pin, destinationAgentId: 'agent-copy' }])
  expect((await store.prune(30, NOW)).snapshots).toBe(0)
  store.unpin(pin.id)
  // A removed pin isn't brought back by an update.
  expect(() => store.updatePin(pin.id, 'x')).toThrow("isn't in this backup folder any more")
  expect(() => store.unpin('../tallowmere-backup')).toThrow("That isn't a protection name.")
  expect([(await store.prune(30, NOW)).snapshots, existsSync(lock)]).toEqual([1, false])
})
