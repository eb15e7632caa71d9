// The record of a handover: the move of a companion's duties to a recovery copy of it, and back.
import type { RecoveryCapability, RecoveryReceipt } from './recovery.ts'

export type HandoverAction =
  'fence-source' | 'configure-target' | 'select-target' | 'enable-target' | 'fence-target' | 'restore-source'

/** What the live system says of a change. */
export type HandoverOutcome = 'applied' | 'not-applied' | 'unknown'

export interface HandoverStep {
  action: HandoverAction
  /** Names the log of its changes; new for every attempt. */
  operationId: string
  /** "intent" is written before anything is attempted. */
  outcome: 'intent' | HandoverOutcome
}

export interface HandoverJournal {
  version: 1
  id: string
  /** Confirms the preview, once. */
  token: string
  expiresAt: number
  receipt: RecoveryReceipt
  approvedCapabilities: RecoveryCapability[]
  state: 'preview' | 'running' | 'active' | 'blocked' | 'rolling-back' | 'rolled-back'
  direction: 'forward' | 'rollback'
  steps: HandoverStep[]
  blockers: string[]
}
