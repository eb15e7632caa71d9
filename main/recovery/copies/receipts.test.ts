/*
 * Checks the receipt store on real temporary folders, and what the list of copies and the history
 * evidence make of its records. A valid input is saved and read back, then its file is renamed to
 * show that name and content must agree. Faulty variants of the same input must fail before
 * anything reaches the disk. The last test adds handover journals and a broken receipt, which the
 * two readers treat differently.
 */
import { existsSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { writeFile } from '../../backup/fixture/store.ts'
import { historyEvidence, knownCopies } from './list-copies.ts'
import { createRecoveryReceiptStore, type ReceiptInput } from './receipts.ts'

/**
 * A letter rather than a digit, because one case below turns it into upper case, and digits would
 * come out unchanged.
 */
const hash = 'a'.repeat(64)
const artifact = { path: 'memory/a.md', hash, size: 1 }
const input: ReceiptInput = {
  source: { connection: 'unknown', agentId: 'agent-1' },
  target: { connection: 'local', agentId: 'agent-local-2' },
  ...{ storeId: 'store', snapshotId: 'snapshot', snapshotIdentity: hash },
  ...{ sourceConnectionIdentity: null, targetConnectionIdentity: hash },
  ...{ sourceFingerprint: hash, targetFingerprint: hash, targetDataMark: hash },
  ...{ capabilities: [], mappings: [], contextCoverage: 'archive-only' as const, omissions: [], unrestoredParts: [] },
  artifacts: [artifact],
}

test("a receipt is its owner's alone, and counts only under its own name", () => {
  const folder = join(temporaryFolder(), 'receipts')
  const receipts = createRecoveryReceiptStore(folder)
  // The folder does not exist yet, which reads as no receipts rather than as an error.
  expect(receipts.ids()).toEqual([])
  const saved = receipts.save(input)
  const file = join(folder, `${saved.id}.json`)
  expect(receipts.get(saved.id)).toEqual(saved)
  // The mask drops the bits for the file type, so that only the permissions are compared.
  expect([statSync(folder).mode & 0o777, statSync(file).mode & 0o777]).toEqual([0o700, 0o600])

  // Thirty-six zeros fit the pattern for ids, so the refusal comes from the comparison with the id
  // inside the file.
  const other = '0'.repeat(36)
  renameSync(file, join(folder, `${other}.json`))
  expect(() => receipts.get(other)).toThrow('Recovery receipt identity mismatch')
  expect(() => receipts.get('../settings')).toThrow('Invalid recovery receipt ID')
})

test.for<[Partial<ReceiptInput>, string]>([
  [{ sourceFingerprint: hash.toUpperCase() }, 'Invalid recovery receipt'],
  [{ target: { connection: 'local', agentId: '' } }, 'Invalid recovery receipt'],
  [{ artifacts: [] }, 'Recovery readback evidence is incomplete'],
  [{ artifacts: [artifact, artifact] }, 'Invalid recovery readback artifact'],
  [{ artifacts: [{ ...artifact, path: 'a/../b' }] }, 'Invalid recovery readback artifact'],
])('a receipt that proves nothing is never written: %j', ([change, message]) => {
  const folder = join(temporaryFolder(), 'receipts')
  // Given an Error, toThrow compares the whole message; a string would match any part of it.
  expect(() => createRecoveryReceiptStore(folder).save({ ...input, ...change })).toThrow(new Error(message))
  // The check runs before the folder is made, so a refused receipt leaves not even an empty
  // folder.
  expect(existsSync(folder)).toBe(false)
})

test('the list of copies leaves out what is damaged; the evidence of read-only chats fails for it', async () => {
  const [folder, handovers] = [temporaryFolder(), temporaryFolder()]
  const receipts = createRecoveryReceiptStore(folder)
  const mappings = [{ kind: 'conversation' as const, originalId: `history-${'0'.repeat(24)}`, destinationId: 'old' }]
  const { id } = receipts.save({ ...input, mappings })
  expect(historyEvidence(receipts)).toEqual([{ agentId: 'agent-local-2', conversationIds: ['old'] }])

  const named = (digit: string) => digit.repeat(36)
  // The change is spread last, so a case can also override the id and contradict its own file
  // name.
  const journal = (digit: string, change: object) =>
    writeFile(
      join(handovers, `${named(digit)}.json`),
      JSON.stringify({ version: 1, id: named(digit), receipt: { id }, ...change }),
    )
  journal('1', { state: 'blocked' })
  journal('2', { state: 'rolled-back' })
  // Named with 3 but holding the id with 4, so it must not count as a handover of this copy.
  journal('3', { state: 'active', id: named('4') })
  // Cut off after its first character, so parsing it throws.
  writeFile(join(folder, `${named('5')}.json`), '{')
  // The array must match in length too: the broken receipt adds no entry, and of the three
  // journals only the blocked one is joined to the copy.
  expect(await knownCopies(receipts, handovers)).toMatchObject([
    { info: { receiptId: id, handoverId: named('1'), handoverState: 'blocked' }, isListed: true, needsBackup: true },
  ])
  expect(() => historyEvidence(receipts)).toThrow()
})
