import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { RecoveryReceipt } from '../../../bridge/records/recovery.ts'
import type { RecoveryCopyInfo } from '../../../bridge/requests/recovery.ts'
import { byCodeUnits } from '../../backup/digests.ts'
import { breathe } from '../../system/breathe.ts'
import { type HistoryEvidence, historyVolumesFromMappings } from '../history-registry.ts'
import { type ReceiptStore, recordIdsIn } from './receipts.ts'

type Handover = Pick<RecoveryCopyInfo, 'handoverId' | 'handoverState'>

/** What remains of a copy's receipt: the copy, the companion that it was made from, both, or neither. */
export interface Remains {
  source: boolean
  target: boolean
}

export interface KnownCopy {
  info: RecoveryCopyInfo
  /** Not one that was deleted: unless it had taken over, and there is a companion to give its duties back to. */
  isListed: boolean
  /** Once a copy has taken over for good, since the other companion is gone, nothing leads back to its backup. */
  needsBackup: boolean
}

const UNFINISHED = ['running', 'blocked', 'active', 'rolling-back']
const NO_HANDOVER: Handover = { handoverId: null, handoverState: null }
const BOTH: Remains = { source: true, target: true }

/** Newest first. What is damaged is left out. */
export async function knownCopies(
  receipts: ReceiptStore,
  handoverFolder: string,
  remains: (receipt: RecoveryReceipt) => Remains = () => BOTH,
): Promise<KnownCopy[]> {
  const handovers = unfinishedHandovers(handoverFolder)
  const copies: KnownCopy[] = []
  for (const receiptId of receipts.ids()) {
    await breathe()
    const receipt = ifReadable(() => receipts.get(receiptId))
    if (!receipt) continue
    const { createdAt, source, target, snapshotId } = receipt
    const exists = remains(receipt)
    const unfinished = handovers.get(receiptId) ?? NO_HANDOVER
    const handover = exists.source ? unfinished : NO_HANDOVER
    const isListed = exists.target || handover.handoverId !== null
    const ends = { sourceAgentId: source.agentId, targetAgentId: target.agentId }
    copies.push({
      info: { receiptId, createdAt, ...ends, snapshotId, ...handover },
      isListed,
      needsBackup: isListed && (exists.source || unfinished.handoverState !== 'active'),
    })
  }
  return copies.sort((a, b) => byCodeUnits(b.info.createdAt, a.info.createdAt))
}

/** By the id of their receipt. */
function unfinishedHandovers(folder: string): Map<string, Handover> {
  const handovers = new Map<string, Handover>()
  for (const id of ifReadable(() => recordIdsIn(folder)) ?? []) {
    const journal = ifReadable(() => JSON.parse(readFileSync(join(folder, `${id}.json`), 'utf8')))
    const isJournal = journal?.version === 1 && journal.id === id && typeof journal.receipt?.id === 'string'
    if (isJournal && UNFINISHED.includes(journal.state)) {
      handovers.set(journal.receipt.id, { handoverId: id, handoverState: journal.state })
    }
  }
  return handovers
}

function ifReadable<Value>(read: () => Value): Value | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

/** Fails for one damaged receipt: without it, a person could write into that copy's history. */
export const historyEvidence = (receipts: ReceiptStore): HistoryEvidence[] =>
  receipts.ids().map(id => {
    const { target, mappings = [] } = receipts.get(id)
    return { agentId: target.agentId, conversationIds: historyVolumesFromMappings(mappings) }
  })
