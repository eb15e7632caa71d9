import { userDataPath } from '../system/user-data.ts'
import { MutationGate } from './mutation-gate.ts'
import { RecoveryFences } from './recovery-fences.ts'

/** What every other room asks before it changes something or lets a companion work. */
export function createRecoveryGuards() {
  return { recovery: new MutationGate(), fences: new RecoveryFences(userDataPath('recovery-fences.json')) }
}
