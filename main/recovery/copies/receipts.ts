// Whatever acts on a copy starts from its receipt. Receipts are only ever added: none is changed or deleted.
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { RecoveryReceipt } from '../../../bridge/records/recovery.ts'
import { writeFileAtomically } from '../../../ground/files/atomic-file.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { isHash } from '../../backup/digests.ts'
import { isFilledText } from '../../backup/values.ts'
import { assertRecoveryReadback } from '../readback.ts'

/**
 * Leaves out the four fields that save sets itself.
 */
export type ReceiptInput = Omit<RecoveryReceipt, 'id' | 'version' | 'createdAt' | 'verified'>
export type ReceiptStore = ReturnType<typeof createRecoveryReceiptStore>

/**
 * Looser than a UUID: any 36 characters of lowercase hex digits and dashes. It lets no dot or
 * slash through, so an id cannot lead out of the folder once it becomes a file name.
 */
const isRecordId = (id: string) => /^[0-9a-f-]{36}$/.test(id)

/** The ids of the records in a folder of recovery's, which may not exist yet. */
export function recordIdsIn(directory: string): string[] {
  const names = existsSync(directory) ? readdirSync(directory) : []
  return names
    .filter(name => name.endsWith('.json'))
    .map(name => name.slice(0, -'.json'.length))
    .filter(isRecordId)
}

/**
 * Keeps nothing in memory, so several stores on one folder see the same receipts.
 */
export function createRecoveryReceiptStore(directory: string) {
  function fileOf(id: string): string {
    if (!isRecordId(id)) throw new Error('Invalid recovery receipt ID')
    return join(directory, `${id}.json`)
  }

  return {
    ids: () => recordIdsIn(directory),

    save(input: ReceiptInput): RecoveryReceipt {
      // The fields after the spread win over any of the same name in the input.
      const receipt = { ...input, id: randomUUID(), version: 1, createdAt: new Date().toISOString(), verified: true }
      // Must come before the folder is made and the file written, so that a refused input leaves
      // no trace.
      assertReceipt(receipt)
      // The mode applies only to folders made by this call; one that is already there keeps its
      // own.
      mkdirSync(directory, { recursive: true, mode: 0o700 })
      writeFileAtomically(fileOf(receipt.id), JSON.stringify(receipt), { flushFolder: true })
      return receipt
    },

    get(id: string): RecoveryReceipt {
      const receipt: unknown = JSON.parse(readFileSync(fileOf(id), 'utf8'))
      assertReceipt(receipt)
      // A receipt copied or renamed to another id is refused. Since ids goes by file names alone,
      // it may still list such a file, and whoever reads the listed ones must expect a throw.
      if (receipt.id !== id) throw new Error('Recovery receipt identity mismatch')
      return receipt
    },
  }
}

/**
 * Serves both writing and reading, so a file has to meet the same rules as a new receipt. The
 * source's identity may be null, the target's may not.
 */
function assertReceipt(receipt: unknown): asserts receipt is RecoveryReceipt {
  const isValid =
    isRecord(receipt) &&
    receipt.version === 1 &&
    receipt.verified === true &&
    [receipt.snapshotIdentity, receipt.sourceFingerprint, receipt.targetConnectionIdentity].every(isHash) &&
    (receipt.sourceConnectionIdentity === null || isHash(receipt.sourceConnectionIdentity)) &&
    [receipt.source, receipt.target].every(end => isRecord(end) && isFilledText(end.agentId))
  if (!isValid) throw new Error('Invalid recovery receipt')
  const { targetFingerprint: fingerprint, targetDataMark: dataMark, artifacts } = receipt
  // The evidence of the readback has a check of its own, with its own messages: an empty list of
  // artifacts fails here and not above.
  assertRecoveryReadback({ fingerprint, dataMark, artifacts })
}
