/*
 * Runs BackupStore against real temporary folders and judges it by what stands on the disk as well
 * as by what it returns. A typical test makes a store, plants a snapshot or puts a piece, then
 * cuts, swaps, edits or removes files behind the store's back and looks whether it still opens,
 * refuses with the right words, or leaves nothing behind. The steps inside a test build on the
 * same folder, so their order matters. The first test reads a folder with node's crypto alone.
 */
import { createDecipheriv, createHmac, hkdfSync, randomBytes, scryptSync } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { sha256 } from '../../system/sha256.ts'
import { AGENT, DAY, editJson, flipByte, newStore, plantSnapshot, writeFile } from '../fixture/store.ts'
import { BackupStore } from './backup-store.ts'
import { validEntryPath } from './snapshot-format.ts'

const MIB = 1024 * 1024
const json = (...path: string[]) => JSON.parse(readFileSync(join(...path), 'utf8'))

// The store writes here, but the reading is spelled out by hand. A round trip through the store
// would still pass if writing and reading changed together; this one fails, as folders already
// written would.
test('a folder opens by its description alone: the format must never change', async () => {
  const root = temporaryFolder()
  const { store, recoveryCode } = BackupStore.create(root)
  const { id } = await plantSnapshot(store, [['a.txt', 'memory', 'Tea at four']], { at: '2026-12-21T18:40:00.123Z' })
  expect(recoveryCode).toMatch(/^([A-HJ-NP-Z2-9]{5}-){5}[A-HJ-NP-Z2-9]{5}$/)
  // The id is the time with colons and the dot turned into dashes and the Z dropped, so it can be
  // a file name and sorts by time.
  expect(id).toBe('2026-12-21T18-40-00-123')

  function unseal(key: Buffer, sealed: Buffer): Buffer {
    // Sealed bytes are a 12-byte nonce, the ciphertext, then a 16-byte tag. `final` throws when
    // the tag doesn't fit the key and the bytes.
    const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(0, 12)).setAuthTag(sealed.subarray(-16))
    return Buffer.concat([decipher.update(sealed.subarray(12, -16)), decipher.final()])
  }
  // The signature covers the marker without itself, as JSON text, so the order of the members in
  // the file counts too.
  const { authentication, ...marker } = json(root, 'tallowmere-backup.json')
  const { salt, wrapped, check } = json(root, 'keys/recovery.json')
  // With the default block size, this N needs slightly more than the 32 MiB that node allows by
  // default; without `maxmem` the call would throw.
  const wrapping = scryptSync(recoveryCode, Buffer.from(salt, 'base64'), 32, { N: 32768, maxmem: 64 * MIB })
  const key = unseal(wrapping, Buffer.from(wrapped, 'base64'))
  // Each purpose gets a key of its own, derived with the store's id as salt. The same text
  // therefore signs differently in another folder or for another purpose.
  const sign = (purpose: string, text: string) =>
    createHmac(
      'sha256',
      Buffer.from(hkdfSync('sha256', key, `tallowmere-backup-store/v2/${marker.storeId}`, purpose, 32)),
    )
      .update(text)
      .digest('hex')
  expect(authentication).toBe(sign('marker-auth', JSON.stringify(marker)))
  expect(check).toBe(sign('key-check', JSON.stringify(marker)).slice(0, 16))
  const { header, sealed } = json(root, 'companions', AGENT, 'snapshots', `${id}.json`)
  // A piece is named by a keyed digest of its content, not by a plain SHA-256, and the name is the
  // same for the same content within one store.
  const hash = sign('object-id', 'Tea at four')
  expect(JSON.parse(unseal(key, Buffer.from(sealed, 'base64')).toString())).toEqual({
    header,
    entries: [{ path: 'a.txt', hash, size: 11, kind: 'memory' }],
  })
  expect(unseal(key, readFileSync(join(root, 'objects', hash.slice(0, 2), hash))).toString()).toBe('Tea at four')
})

test('only the newest recovery code opens a folder, however it is typed', async () => {
  const root = temporaryFolder()
  const { store, recoveryCode, key } = BackupStore.create(root)
  const { id } = await plantSnapshot(store, [['a', 'memory', 'a']])
  expect(BackupStore.openWithRecoveryCode(root, recoveryCode.toLowerCase().replaceAll('-', ' ')).key).toEqual(key)
  const newest = BackupStore.rewrapRecoveryCode(root, key)
  // The code before the rewrap, one with the letter O, which codes don't use, and an empty one all
  // get the same advice.
  for (const wrong of [recoveryCode, `O${newest.slice(1)}`, '']) {
    expect(() => BackupStore.openWithRecoveryCode(root, wrong)).toThrow('Check it letter by letter')
  }
  // A new code wraps the same key again, so a snapshot from before the change still verifies.
  expect((await BackupStore.openWithRecoveryCode(root, newest).store.verify(AGENT, id)).ok).toBe(true)
  expect(() => BackupStore.rewrapRecoveryCode(root, randomBytes(32))).toThrow("That key doesn't belong")
})

test('a folder whose drive was pulled out is not made anew in its place', async () => {
  const store = newStore()
  rmSync(store.root, { recursive: true })
  await expect(plantSnapshot(store, [['a', 'memory', 'a']])).rejects.toThrow("The backup folder isn't there any more.")
  expect(existsSync(store.root)).toBe(false)
  // As where the folder was the whole drive, and its place stays.
  mkdirSync(store.root)
  await expect(plantSnapshot(store, [])).rejects.toThrow("The backup folder isn't there any more.")
  expect(readdirSync(store.root)).toEqual([])
})

test('a setup that fails leaves nothing, and the keys of an unfinished one are never replaced', () => {
  const root = temporaryFolder()
  // Called when keys and pieces have their folders but the marker isn't written yet. If the
  // expectation in here failed, its error would replace "No keychain." and the test would notice.
  const refuse = () => {
    expect(readdirSync(root).sort()).toEqual(['keys', 'objects'])
    throw new Error('No keychain.')
  }
  expect(() => BackupStore.create(root, refuse)).toThrow('No keychain.')
  expect(readdirSync(root)).toEqual([])
  BackupStore.create(root)
  expect(() => BackupStore.create(root)).toThrow('already holds a Tallowmere backup')
  // Keys without a marker are what a setup broken off before its last step leaves. They may be the
  // sole way to the pieces, so another setup must refuse and not overwrite them.
  rmSync(join(root, 'tallowmere-backup.json'))
  const keyFile = json(root, 'keys/recovery.json')
  expect(() => BackupStore.create(root)).toThrow("from a setup that didn't finish")
  expect(json(root, 'keys/recovery.json')).toEqual(keyFile)
})

test.each<[string, (path: string) => void]>([
  ['is missing', path => rmSync(path)],
  ['has come by half', path => truncateSync(path, 40)],
])('a folder whose key file %s opens with its key, from which the file is made anew', async (_, damage) => {
  const root = temporaryFolder()
  const { key, recoveryCode } = BackupStore.create(root)
  expect(BackupStore.open(root, key).opensWithCode()).toBe(true)
  damage(join(root, 'keys/recovery.json'))
  expect(BackupStore.open(root, key).opensWithCode()).toBe(false)
  const { hash } = await BackupStore.open(root, key).putObject(Buffer.from('a'))
  // A wrong key is still refused while the key file is of no use, so the check can't rest on that
  // file alone.
  expect(() => BackupStore.open(root, randomBytes(32))).toThrow()
  expect(() => BackupStore.openWithRecoveryCode(root, recoveryCode)).toThrow('keys/recovery.json')
  const { store } = BackupStore.openWithRecoveryCode(root, BackupStore.rewrapRecoveryCode(root, key))
  expect(await store.getObject(hash)).toEqual(Buffer.from('a'))
})

test('a changed marker is noticed, and a folder of the first format still opens', async () => {
  const root = temporaryFolder()
  const { key, recoveryCode } = BackupStore.create(root)
  const marker = json(root, 'tallowmere-backup.json')
  // Each call starts from the original marker, so changes don't add up. A member set to undefined
  // is left out by JSON.stringify.
  const openWith = (change: object) => {
    writeFile(join(root, 'tallowmere-backup.json'), JSON.stringify({ ...marker, ...change }))
    return BackupStore.open(root, key)
  }
  expect(() => openWith({ version: 3 })).toThrow('newer Tallowmere (format 3)')
  expect(() => openWith({ storeId: '../x' })).toThrow('invalid identity marker')
  expect(() => openWith({ authentication: undefined })).toThrow('invalid or unauthenticated')
  // The key file's check covers the marker without its signature. A changed signature passes that
  // check and fails on its own, while a changed version or date below already fails the check and
  // is reported as a key that doesn't belong.
  expect(() => openWith({ authentication: '0'.repeat(64) })).toThrow('does not match its key')
  expect(() => openWith({ version: 1 })).toThrow("That key doesn't belong")
  expect(() => openWith({ createdAt: 'earlier' })).toThrow("That key doesn't belong")
  expect(() => BackupStore.openWithRecoveryCode(root, recoveryCode)).toThrow(
    /^That recovery code doesn't open this backup\.$/,
  )

  // In the first format the check is the start of the key's plain SHA-256 and the marker has no
  // signature; pieces are named by plain SHA-256 too.
  editJson(join(root, 'keys/recovery.json'), file => (file.check = sha256(key).slice(0, 16)))
  const legacy = openWith({ version: 1, authentication: undefined })
  expect((await legacy.putObject(Buffer.from('old'))).hash).toBe(sha256('old'))
  expect(BackupStore.openWithRecoveryCode(root, recoveryCode).store.version).toBe(1)
  rmSync(join(root, 'keys'), { recursive: true })
  // A folder of the second format opens with its key even when this file is gone, as tested above.
  // The first has no signed marker to hold the key against, so here the file is required.
  expect(() => BackupStore.open(root, key)).toThrow('missing its keys/recovery.json')
})

test('pieces of every size come back, are stored once, and are never trusted by their name', async () => {
  const store = newStore()
  // Empty, one byte, and both sides of one and two MiB, where reading or writing in blocks would
  // go wrong first.
  for (const size of [0, 1, MIB - 1, MIB, MIB + 1, 2 * MIB, 2 * MIB + 20]) {
    const bytes = randomBytes(size)
    const { hash, written } = await store.putObject(bytes)
    expect([written, (await store.putObject(bytes)).written]).toEqual([true, false])
    expect((await store.getObject(hash)).equals(bytes)).toBe(true)
    // Nonce and tag add 12 + 16 bytes: an empty piece takes 28 on the disk, one of a single byte
    // 29.
    expect(readFileSync(store.objectPath(hash)).length).toBe(size + 28)
  }
  const bytes = randomBytes(2 * MIB)
  const [{ hash }, other] = [await store.putObject(bytes), await store.putObject(Buffer.from('other'))]
  const path = store.objectPath(hash)
  // 27 bytes are one too few for nonce and tag. The next two fail on the tag. Another piece's file
  // decrypts well, since the key is the same, and is found out because its content doesn't match
  // the name it was asked for by.
  const damages: [() => void, string][] = [
    [() => truncateSync(path, 27), 'too short to be real'],
    [() => truncateSync(path, MIB), "couldn't be decrypted"],
    [() => flipByte(path, MIB + 500), "couldn't be decrypted"],
    [() => writeFile(path, readFileSync(store.objectPath(other.hash))), `is damaged (${hash.slice(0, 12)}…).`],
    [() => rmSync(path), `is missing (${hash.slice(0, 12)}…).`],
  ]
  // Putting the bytes again must replace a damaged file, not just see that one exists. It also
  // mends the piece before the next damage is done.
  for (const [damage, words] of damages) {
    damage()
    await expect(store.getObject(hash)).rejects.toThrow(words)
    expect(await store.putObject(bytes)).toEqual({ hash, written: true })
  }
  await expect(store.getObject(hash.toUpperCase())).rejects.toThrow('invalid name')

  rmSync(path)
  // A directory with something in it can't be replaced by a file, so the write fails at its end,
  // and its temporary file must go as well.
  mkdirSync(join(path, 'in-the-way'), { recursive: true })
  await expect(store.putObject(bytes)).rejects.toThrow()
  expect(readdirSync(join(path, '..')).filter(name => name.endsWith('.tmp'))).toEqual([])
})

test('listings pass over what is no snapshot, and a changed header is refused when it is opened', async () => {
  const store = newStore()
  const agentId = 'odd/../id'
  const older = await plantSnapshot(store, [['a', 'memory', 'a']], { agentId, at: '2026-01-01T00:00:00.000Z' })
  const newer = await plantSnapshot(store, [['b', 'memory', 'b']], { agentId, at: '2026-01-02T00:00:00.000Z' })
  // The slashes and dots of the id each become an underscore; the listing still gives the real id.
  const folder = join(store.root, 'companions', 'odd____id', 'snapshots')
  const size = await store.sizeOnDisk()
  symlinkSync('gone', join(folder, 'dangling'))
  symlinkSync(store.root, join(folder, 'circle'))
  // A link counts with the length of its own target text and isn't followed; "circle" would
  // otherwise lead back into the folder without end.
  expect(await store.sizeOnDisk()).toBe(size + 'gone'.length + store.root.length)
  symlinkSync(join(folder, `${older.id}.json`), join(folder, '2026-02-01T00-00-00-000.json'))
  writeFile(join(folder, 'notes.json'), '{}')
  writeFile(join(folder, '2026-03-01T00-00-00-000.json'), '{"header":')
  writeFile(join(store.root, 'companions', 'stray.txt'), '')
  expect(await store.listCompanions()).toEqual([{ agentId, agentName: 'Wren', snapshots: 2, latest: newer.at }])
  const baseline = async (id?: string | null) => [...(await store.latestEntries(agentId, id)).keys()]
  expect([await baseline(), await baseline(older.id), await baseline(null)]).toEqual([['b'], ['a'], []])

  editJson<{ header: { at: string } }>(join(folder, `${older.id}.json`), ({ header }) => (header.at = '2026-01-03'))
  expect((await store.listSnapshots(agentId)).map(({ id }) => id)).toEqual([newer.id, older.id])
  expect(() => store.readSnapshot(agentId, older.id)).toThrow("don't match its sealed copy")
  // The edited date makes the older snapshot the latest. As it can't be opened, the baseline is
  // empty and doesn't fall back to the other one.
  expect(await baseline()).toEqual([])
  const ahead = { agentId, at: new Date(Date.now() + 2 * DAY).toISOString() }
  await plantSnapshot(store, [['c', 'memory', 'c']], ahead)
  // The one dated two days ahead is counted, but its date isn't shown as the latest.
  expect((await store.listCompanions())[0]).toMatchObject({ snapshots: 3, latest: '2026-01-03' })
  expect(() => store.pin(agentId, older.id, 'recovery')).toThrow("don't match its sealed copy")
  expect(existsSync(join(store.root, 'pins'))).toBe(false)
  expect(() => store.readSnapshot(agentId, '../../x')).toThrow("That isn't a backup name.")
  expect(() => store.readSnapshot(AGENT, newer.id)).toThrow("isn't in this folder any more")
})

test('no entry can lead out of its place', async () => {
  // A colon is refused even in a folder name under memory, yet accepted in a chat's folder, as the
  // next check shows.
  const bad = ['', '/a', 'memory/a:b.md', 'memory//x', 'memory/../x', 'memory/./x', 'a\\b', 'a\tb', 'memory/main:a/b']
  expect(bad.filter(validEntryPath)).toEqual([])
  expect(validEntryPath('conversations/main:agent-1/0001.jsonl')).toBe(true)
  const twice = plantSnapshot(newStore(), [
    ['a', 'memory', '1'],
    ['a', 'memory', '2'],
  ])
  await expect(twice).rejects.toThrow('unsafe or duplicate entry path')
})
