// Opens a copy by hand: it then takes turns that the person starts, without tools, and nothing else. Nothing moves over
// from the source, which may go on running elsewhere.
import { randomUUID } from 'node:crypto'
import type { ManualRecoveryOpening, ManualRecoveryPreview, RecoveryReceipt } from '../../../bridge/records/recovery.ts'
import type { ConnectionIdentity } from '../../backup/connection-identity.ts'
import { notesOf } from '../../backup/store/snapshot-format.ts'
import type { Settings } from '../../settings/settings-store.ts'
import { jsonDigest } from '../../system/sha256.ts'
import type { MutationGate } from '../mutation-gate.ts'
import { assertRecoveryReadback } from '../readback.ts'
import type { RecoveryFences } from '../recovery-fences.ts'
import { Tickets } from '../tickets.ts'
import type { CopyObserver } from './observe-copy.ts'
import type { ReceiptStore } from './receipts.ts'

/**
 * Opening takes two steps: the preview inspects the copy and keeps a ticket under a random token,
 * and the confirmation uses up that ticket and opens the copy. The ticket remembers a digest of
 * the receipt and the connection's identity, so a change of either between the steps is noticed.
 * On the way inspectManual runs three times: for the preview, before the opening, and once more
 * when the copy is admitted and selected.
 */
const MAX_OPEN_PREVIEWS = 50

interface OpenPreview {
  receiptId: string
  receiptDigest: string
  identity: string
}

interface Needs {
  gate: MutationGate
  fences: RecoveryFences
  settings: Settings
  identity: ConnectionIdentity
  receipts: ReceiptStore
  observer: CopyObserver
}

export function manualRecovery({ gate, fences, settings, identity, receipts, observer }: Needs) {
  const manualPending = new Tickets<OpenPreview>()

  /** Fails unless the copy is fenced, rests, and is what it was when its receipt was made. */
  async function inspectManual(receipt: RecoveryReceipt): Promise<void> {
    const { agentId } = receipt.target
    if (!observer.isOnThisConnection(receipt)) {
      throw new Error("Select the recovery copy's original account and connection first.")
    }
    // Called only for its failure when the copy has no fence; `open` is where the fence itself is
    // needed.
    fences.fenceOfCopy(agentId)
    const isIdle = await observer.targetIdle(agentId)
    const isAutomationOff = await observer.automationOff(agentId)
    // A readback that fails its own assertion throws that error first, ahead of the general one
    // below.
    const readback = await observer.readRecoveryTarget(receipt)
    assertRecoveryReadback(readback)
    // Both marks have to match: a difference in one is enough to refuse the copy.
    const isUnchanged =
      readback.fingerprint === receipt.targetFingerprint && readback.dataMark === receipt.targetDataMark
    if (!isIdle || !isAutomationOff || !isUnchanged) {
      throw new Error('Recovery copy changed, is busy, or its automation cannot be proven off.')
    }
  }

  async function previewManualRecoveryCopy(receiptId: string): Promise<ManualRecoveryPreview> {
    gate.assertRecoveryIdle()
    const receipt = receipts.get(receiptId)
    await inspectManual(receipt)
    // With 50 previews open, the next one fails. Nothing is awaited between this check and keeping
    // the ticket, so previews that run at the same time can't pass the limit together.
    if (manualPending.count() >= MAX_OPEN_PREVIEWS) throw new Error('Too many manual recovery previews are open.')
    const token = randomUUID()
    manualPending.keep(token, {
      receiptId,
      receiptDigest: jsonDigest(receipt),
      identity: receipt.targetConnectionIdentity,
    })
    const { target, contextCoverage, unrestoredParts } = receipt
    const omissions = notesOf(receipt)
    return {
      ...{ token, receiptId, destinationAgentId: target.agentId, contextCoverage, omissions, unrestoredParts },
      warning:
        'Open a standalone MANUAL-ONLY copy. This is not an exclusive migration; the source may still run elsewhere. Bots and schedules remain off.',
    }
  }

  // Runs as a recovery operation of the gate, while the preview only asks that none is going on.
  const confirmManualRecoveryCopy = (token: string): Promise<ManualRecoveryOpening> =>
    gate.recoveryOperation(() => manualPending.use(token, confirmOpening))

  async function confirmOpening(previewed: OpenPreview | undefined): Promise<ManualRecoveryOpening> {
    if (!previewed) throw new Error('Manual recovery preview expired or was already used.')
    const receipt = receipts.get(previewed.receiptId)
    if (
      identity.recoveryConnectionIdentity() !== previewed.identity ||
      jsonDigest(receipt) !== previewed.receiptDigest
    ) {
      throw new Error('Recovery receipt or account changed; preview again.')
    }
    // Inspecting before `open` means that a copy which changed since the preview is refused while
    // fence and selection are still untouched.
    await inspectManual(receipt)
    await open(receipt)
    const destinationAgentId = receipt.target.agentId
    return { receiptId: receipt.id, destinationAgentId, manualOnly: true, exclusiveMigration: false }
  }

  /** A failure leaves fence and selection as they were: a copy that is in use already must not be locked by it. */
  async function open(receipt: RecoveryReceipt): Promise<void> {
    const { agentId } = receipt.target
    // Fence and selection are read before the try block: the catch needs both, and if reading
    // fails there is nothing to undo yet.
    const fence = fences.fenceOfCopy(agentId)
    const selected = settings.getSettings().agentId
    try {
      fences.allowManualRecovery(agentId)
      settings.setAgentId(agentId)
      // Looks again after the fence and the selection have changed, since the copy could have
      // changed since the last inspection. A failure here undoes both.
      await inspectManual(receipt)
      if (!fences.isManualOnlyRecovery(agentId)) throw new Error('Manual-only admission could not be verified.')
    } catch (error) {
      fences.putFenceBack(agentId, fence)
      settings.setAgentId(selected)
      // Passed on after the undoing, so that confirmOpening never reports a copy as opened when it
      // isn't.
      throw error
    }
  }

  return { previewManualRecoveryCopy, confirmManualRecoveryCopy }
}
