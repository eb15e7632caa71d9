/*
 * Checks where `baseline` gets a restored copy's data from once the stored backup is damaged. The
 * test restores a copy, deletes a piece of its backup and expects a refusal, then lays a capsule
 * into the copy's memory folder and expects that to be read. Last it swaps in a hard link and a
 * symbolic link, each of which must be refused.
 */
import { globSync, linkSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { canonicalSnapshotView } from '../../../backup/store/portable-view.ts'
import { recoveryFixture } from '../../fixture/recovery.ts'
import { json } from '../whole-fields.ts'
import { baseline } from './baseline.ts'

test("a damaged backup gives way to the copy's capsule, of which no link is followed", async () => {
  const f = await recoveryFixture()
  const agentId = await f.newCompanion()
  const { id } = await f.backupRuns.backUpNow(agentId)
  const { copy, receipt } = await f.restore({ agentId, id })
  const stored = f.store.readSnapshot(agentId, id)
  const { snapshot, readObject } = await canonicalSnapshotView(f.store, stored)
  const capsule = join(f.memoryOf(copy), 'recovery-capsule')
  // The objects are read into memory now, because the store can't give them all once a piece is
  // deleted.
  const objects = await Promise.all(snapshot.entries.map(async ({ hash }) => [hash, await readObject(hash)] as const))

  const piece = stored.entries.find(({ path }) => path === 'extras.json')!.hash
  // The name is matched without the hash's first two characters: for "abcdef" any file with "cdef"
  // in its name goes.
  for (const path of globSync(`**/*${piece.slice(2)}*`, { cwd: f.root })) rmSync(join(f.root, path))
  await expect(baseline(f, receipt)).rejects.toThrow("The backup this copy was restored from didn't pass its check")

  mkdirSync(join(capsule, 'objects'), { recursive: true })
  writeFileSync(join(capsule, 'snapshot.json'), JSON.stringify(snapshot))
  for (const [hash, bytes] of objects) writeFileSync(join(capsule, 'objects', `${hash}.bin`), bytes)
  expect(await json(await baseline(f, receipt), 'extras.json')).toMatchObject({ channelBots: [] })

  const object = join(capsule, 'objects', `${objects[0]![0]}.bin`)
  const outside = join(f.folder, 'outside')
  linkSync(object, outside)
  await expect(baseline(f, receipt)).rejects.toThrow('Unsafe recovery capsule file')
  // With the second name gone the object has a single link again, so the next refusal can come
  // only from the directory.
  rmSync(outside)
  renameSync(dirname(object), outside)
  symlinkSync(outside, dirname(object))
  await expect(baseline(f, receipt)).rejects.toThrow('Unsafe recovery capsule directory')
}, 120_000)
