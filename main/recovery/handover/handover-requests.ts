// The requests with which a person hands a companion's duties over to a recovery copy, and takes them back.
import { join } from 'node:path'
import type { HandoverJournal } from '../../../bridge/records/handover.ts'
import type { RecoveryCapability, RecoveryReceipt } from '../../../bridge/records/recovery.ts'
import type { ConnectionIdentity } from '../../backup/connection-identity.ts'
import type { ReceiptStore } from '../copies/receipts.ts'
import type { MutationGate } from '../mutation-gate.ts'
import { passingWork } from '../passing-work.ts'
import type { HandoverHooks } from './inspection/handover-hooks.ts'
import { createCutoverService } from './journal/handover-service.ts'
import type { LiveSystem } from './live-system.ts'
import { createAppCutoverAdapter } from './mutations/app-adapter.ts'

export interface HandoverNeeds extends LiveSystem {
  recovery: MutationGate
  connectionIdentity: ConnectionIdentity
}

/**
 * No service is kept between requests: each one is built anew over the same folders under
 * `userData`, so what a later request needs of an earlier one must be found there. Here only
 * `hooks` lasts.
 */
export function handoverRequests(needs: HandoverNeeds, receipts: ReceiptStore, userData: string) {
  const { recovery: gate, connectionIdentity } = needs
  let hooks: HandoverHooks | undefined

  // The adapter gets this in place of the plain store. A receipt counts only while both its
  // identities equal the present one, so the lookup throws once the app is connected to something
  // else, also for a handover that was begun before.
  function receipt(id: string): RecoveryReceipt {
    const found = receipts.get(id)
    const current = connectionIdentity.recoveryConnectionIdentity()
    if (found.sourceConnectionIdentity === current && found.targetConnectionIdentity === current) return found
    throw new Error('Exclusive handover requires proven control of the same source and target connection/account.')
  }

  // Throws until `configureRecoveryHandover` has supplied the hooks, even for
  // `getRecoveryHandover`.
  function service() {
    if (!hooks) throw new Error('Recovery handover writer ownership inspection is unavailable; copies remain inactive.')
    const quitting = passingWork.signal
    const logFolder = join(userData, 'recovery-handover-operations')
    const adapter = createAppCutoverAdapter(logFolder, { ...hooks, receipt }, needs, quitting)
    return createCutoverService(join(userData, 'recovery-handovers'), adapter, { quitting })
  }

  const operation = (run: (handovers: ReturnType<typeof service>) => Promise<HandoverJournal>) =>
    gate.recoveryOperation(async () => {
      try {
        // The await matters: without it `endRequest` would run while the handover is still going
        // on.
        return forWindow(await run(service()))
      } finally {
        // Runs after a failure too, and still within the gate. Without hooks `service` has already
        // thrown, and the `?.` lets that error through.
        await hooks?.endRequest()
      }
    })

  return {
    configureRecoveryHandover(given: HandoverHooks): void {
      hooks = given
    },
    previewRecoveryHandover: (receiptId: string) => operation(handovers => handovers.preview(receiptId)),
    confirmRecoveryHandover: (token: string, capabilities: RecoveryCapability[]) =>
      operation(handovers => handovers.confirm(token, capabilities)),
    resumeRecoveryHandover: (id: string) => operation(handovers => handovers.resume(id)),
    rollbackRecoveryHandover: (id: string) => operation(handovers => handovers.rollback(id)),
    // Not run in the gate, and with no `endRequest`: it gives the journal without awaiting
    // anything.
    getRecoveryHandover: (id: string) => forWindow(service().get(id)),
  }
}

/** The receipt's line for every message stays on the disk: thousands of them would hold up the window's other answers. */
function forWindow(journal: HandoverJournal): HandoverJournal {
  // Makes new objects, so the journal that the service gave keeps its message lines.
  const mappings = journal.receipt.mappings.filter(({ kind }) => kind !== 'message')
  return { ...journal, receipt: { ...journal.receipt, mappings } }
}
