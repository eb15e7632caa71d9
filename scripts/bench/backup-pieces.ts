// Storing pieces and reading them back, beside the bare work that this takes.
import { createCipheriv, createDecipheriv, createHmac, randomBytes } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BackupStore } from '../../main/backup/store/backup-store.ts'
import type { SnapshotEntry } from '../../main/backup/store/snapshot-format.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

/**
 * At 1 MiB each, 200 MiB that stay in memory for the whole measurement.
 */
const PIECES = 200
const ROUNDS = 5

/**
 * Runs the bare work and the store in turn within each round, so that a slow spell of the computer
 * touches both. The goal compares their medians: with 1,000 ms for the bare work, the store may
 * take 1,300.
 */
export const measure: Measure = async () => {
  // Random content makes the pieces differ, which matters because a piece is named by its hash and
  // equal ones would share a file.
  const pieces = Array.from({ length: PIECES }, () => randomBytes(1024 * 1024))
  const times = { store: [] as number[], bare: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    times.bare.push(await inNewFolder(folder => bare(folder, pieces)))
    times.store.push(await inNewFolder(folder => throughStore(folder, pieces)))
  }
  return [
    {
      what: `storing and checking ${PIECES} pieces of 1 MiB`,
      ms: median(times.store),
      reference: { what: 'bare HMAC, AES-GCM and file copy, there and back', ms: median(times.bare) },
      goal: { timesReference: 1.3 },
    },
  ]
}

/**
 * Making and removing the folder stays outside the time, which `time` measures itself. The `await`
 * is needed: without it the folder would be removed while the work is still going on.
 */
async function inNewFolder(time: (folder: string) => Promise<number> | number): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  try {
    return await time(folder)
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/**
 * Times storing, writing the snapshot and verifying it together, but not creating the store. A
 * failed check throws, so no figure comes from a broken backup.
 */
async function throughStore(folder: string, pieces: Buffer[]): Promise<number> {
  const { store } = BackupStore.create(folder)
  const began = performance.now()
  const entries: SnapshotEntry[] = []
  for (const bytes of pieces) {
    const { hash } = await store.putObject(bytes)
    entries.push({ path: `memory/${entries.length}`, hash, size: bytes.length, kind: 'memory' })
  }
  const header = { agentId: 'a', agentName: 'A', at: new Date().toISOString(), counts: {}, omissions: [], app: '' }
  const { id } = await store.writeSnapshot(header, entries)
  if (!(await store.verify('a', id)).ok) throw new Error("The pieces didn't read back.")
  return performance.now() - began
}

/**
 * Does by hand what the comparison needs: name by HMAC, encrypt, write, then read, decrypt and
 * name again.
 */
function bare(folder: string, pieces: Buffer[]): number {
  const [key, nonce] = [randomBytes(32), randomBytes(12)]
  const nameOf = (bytes: Buffer) => createHmac('sha256', key).update(bytes).digest('hex')
  const began = performance.now()
  const written = pieces.map(bytes => {
    const name = nameOf(bytes)
    const cipher = createCipheriv('aes-256-gcm', key, nonce)
    writeFileSync(join(folder, name), cipher.update(bytes))
    // The tag exists only after `final`. In GCM the ciphertext is complete before that, so nothing
    // is left to write.
    cipher.final()
    return { name, tag: cipher.getAuthTag() }
  })
  for (const { name, tag } of written) {
    const decipher = createDecipheriv('aes-256-gcm', key, nonce).setAuthTag(tag)
    if (nameOf(decipher.update(readFileSync(join(folder, name)))) !== name) throw new Error('A piece has changed.')
    // Throws if the tag set above doesn't fit what was decrypted.
    decipher.final()
  }
  return performance.now() - began
}
