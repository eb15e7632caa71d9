/*
 * Builds the guards around one live connection: the gate for changes, the fences, the marked
 * copies and the history registry. The fences ask the marked copies about agents restored
 * elsewhere, so these two must be built in that order. The registry starts out unconfigured here.
 */
import type { Live } from '../live/live.ts'
import { userDataPath } from '../system/user-data.ts'
import { MarkedCopies } from './copies/marked-copies.ts'
import { createRecoveryReceiptStore } from './copies/receipts.ts'
import { HistoryRegistry } from './history-registry.ts'
import { MutationGate } from './mutation-gate.ts'
import { passingWork } from './passing-work.ts'
import { RecoveryFences } from './recovery-fences.ts'

/** What every other room asks before it changes something or lets a companion work. */
export function createRecoveryGuards({ live }: { live: Live }) {
  // Its isForeign is an arrow function, so it keeps its instance when the fences get it as a bare
  // function.
  const markedCopies = new MarkedCopies(live, createRecoveryReceiptStore(userDataPath('recovery-receipts')))
  const historyRegistry = new HistoryRegistry()
  return {
    recovery: new MutationGate(restoring => live.connection.setRecovering(restoring)),
    fences: new RecoveryFences(userDataPath('recovery-fences.json'), markedCopies.isForeign),
    markedCopies,
    historyRegistry,
    forLowerRooms: { isRecordedHistoryVolume: (chatId: string) => historyRegistry.isRecordedHistoryVolume(chatId) },
    atQuit: passingWork.atQuit,
  }
}
