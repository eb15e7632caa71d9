import type { Live } from '../live/live.ts'
import { userDataPath } from '../system/user-data.ts'
import { HistoryRegistry } from './history-registry.ts'
import { MutationGate } from './mutation-gate.ts'
import { passingWork } from './passing-work.ts'
import { RecoveryFences } from './recovery-fences.ts'

/** What every other room asks before it changes something or lets a companion work. */
export function createRecoveryGuards({ live }: { live: Pick<Live, 'connection'> }) {
  const historyRegistry = new HistoryRegistry()
  return {
    recovery: new MutationGate(restoring => live.connection.setRecovering(restoring)),
    fences: new RecoveryFences(userDataPath('recovery-fences.json')),
    historyRegistry,
    forLowerRooms: { isRecordedHistoryVolume: (chatId: string) => historyRegistry.isRecordedHistoryVolume(chatId) },
    atQuit: passingWork.atQuit,
  }
}
