import { expect, test } from 'vitest'
import { sha256 } from '../../system/sha256.ts'
import { beforeAllocation, CopyFailure } from './destination.ts'
import { readRecoveryCapsule } from './recovery-capsule.ts'
import { inertFile } from './reserved-paths.ts'
import { capsuleInventory, restoreInventory } from './snapshot-inventory.ts'

const piece = Buffer.from('tea')
const entry = { path: 'memory/a.md', kind: 'memory', hash: sha256(piece), size: 3 }
const record = (...entries: object[]) => ({ id: 'snapshot', agentId: 'agent-1', omissions: [], entries })

test('control files, scripts and the places of recovery are never applied', () => {
  const paths = ['memory/.GIT/config', 'Scripts/tool.py', 'a/recovery-capsule/b', 'my-scripts/a.md']
  expect(paths.filter(inertFile)).toEqual(['my-scripts/a.md'])
})

test.for<[object, string]>([
  [{ ...record(), omissions: [1] }, 'Invalid snapshot manifest'],
  [record(entry, entry), 'Invalid snapshot entry'],
  [record({ ...entry, size: 2 ** 30 + 1 }), 'Snapshot object size limit exceeded'],
  [record(entry, { ...entry, path: 'b', size: 4 }), 'Conflicting snapshot object sizes'],
  [{ ...record(), entries: Array(100_001).fill(entry) }, 'Snapshot entry limit exceeded'],
])('a record beyond the limits is refused (%#)', ([snapshot, message]) => {
  expect(() => restoreInventory(snapshot)).toThrow(message)
})

test("a shared piece counts once towards a capsule's size", () => {
  const large = (path: string, digit: string) => ({ ...entry, path, hash: digit.repeat(64), size: 2 ** 28 })
  expect(capsuleInventory(record(large('a', '1'), large('b', '1'), large('c', '2'))).size).toBe(2)
  expect(() => capsuleInventory(record(large('a', '1'), large('b', '2'), entry))).toThrow(
    'Recovery capsule total size limit exceeded',
  )
})

test('a capsule counts only with the very bytes that were expected', async () => {
  const text = JSON.stringify(record(entry))
  const expected = { snapshotIdentity: sha256(text), sourceAgentId: 'agent-1' }
  const reader = (manifest: string, object: string) => async (path: string) =>
    Buffer.from(path === 'recovery-capsule/snapshot.json' ? manifest : object)

  expect((await readRecoveryCapsule(reader(text, 'tea'), expected)).objects).toEqual(new Map([[entry.hash, piece]]))
  await expect(readRecoveryCapsule(reader(`${text} `, 'tea'), expected)).rejects.toThrow('manifest identity mismatch')
  await expect(readRecoveryCapsule(reader(text, 'sea'), expected)).rejects.toThrow('object integrity failure')
  await expect(readRecoveryCapsule(reader(text, 'tea'), { ...expected, sourceAgentId: 'agent-2' })).rejects.toThrow(
    'source identity mismatch',
  )
})

test('a failure before the request for a copy keeps its message, and says that nothing was made', async () => {
  const failure = await beforeAllocation(() => Promise.reject(new Error('Not connected.'))).catch(error => error)
  expect(failure).toBeInstanceOf(CopyFailure)
  expect(failure).toMatchObject({ message: 'Not connected.', allocation: 'none' })
})
