// What the journal needs of the live system.
import type {
  HandoverAction,
  HandoverJournal,
  HandoverOutcome,
  HandoverStep,
} from '../../../../bridge/records/handover.ts'
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { Refusal } from '../../../../bridge/refusal.ts'

/**
 * How much an inspection can expect to be unchanged.
 * - "handover": everything.
 * - "enabling": the copy has been switched on, and may have begun to work.
 * - "rollback": either companion may have got a message before it was silenced, and nothing is deleted.
 */
export type Stage = 'handover' | 'enabling' | 'rollback'

type Companion = RecoveryReceipt['source']

export interface HandoverInspection {
  source: Companion
  target: Companion
  /** Each of these three is null where the stage doesn't read it. */
  sourceFingerprint: string | null
  targetFingerprint: string | null
  targetDataMark: string | null
  /** It has its fence, and none of its schedules or bots runs. */
  sourceFenced: boolean
  targetFenced: boolean
  sourceIdle: boolean
  targetIdle: boolean
  selected: 'source' | 'target' | 'other'
  blockers: string[]
}

export interface HandoverAdapter {
  receipt(id: string): RecoveryReceipt
  inspect(receipt: RecoveryReceipt, stage: Stage): Promise<HandoverInspection>
  /** Whether nothing is left to go back to: such a handover can only stay as it is. */
  isSourceGone(receipt: RecoveryReceipt): Promise<boolean>
  /** Before a rollback, or before one that was cut off goes on. Fails, with nothing changed, without the source or its bots. */
  prepareToGoOn(receipt: RecoveryReceipt): Promise<void>
  /** Whether the step got as far as the intent of a change. */
  hasAttempted(step: HandoverStep): boolean
  /** Fails when any of its changes can't be verified. */
  apply(action: HandoverAction, journal: HandoverJournal, operationId: string): Promise<void>
  isSourceAtRest(receipt: RecoveryReceipt): Promise<boolean>
  /** Switches on what "enable-target" hasn't got to. False when some of it stays off. */
  finishEnabling(journal: HandoverJournal, operationId: string): Promise<boolean>
  reconcile(action: HandoverAction, journal: HandoverJournal, operationId: string): Promise<HandoverOutcome>
}

export function stageOf({ direction, steps }: HandoverJournal, hasAttempted: HandoverAdapter['hasAttempted']): Stage {
  if (direction === 'rollback') return 'rollback'
  return steps.some(step => step.action === 'enable-target' && hasAttempted(step)) ? 'enabling' : 'handover'
}

export const same = (a: Companion, b: Companion) => a.connection === b.connection && a.agentId === b.agentId

const MOVED_ON = {
  'source-changed': 'Source changed since the recovered snapshot',
  'copy-was-used': 'Target contains new user data; retained without rollback',
}

type MovedOn = keyof typeof MOVED_ON

/** Which of the two companions isn't as the receipt has it any more. */
export function movedOn(seen: HandoverInspection, receipt: RecoveryReceipt): MovedOn | undefined {
  const { sourceFingerprint, targetDataMark } = seen
  if (sourceFingerprint !== null && sourceFingerprint !== receipt.sourceFingerprint) return 'source-changed'
  if (targetDataMark !== null && targetDataMark !== receipt.targetDataMark) return 'copy-was-used'
  return undefined
}

export const isMovedOn = (reason: unknown): reason is MovedOn => Object.hasOwn(MOVED_ON, String(reason))

/** Steps may have been taken before it. */
export const refusalOf = (reason: MovedOn) => new Refusal(MOVED_ON[reason], { outcome: 'unknown', reason })

export const sourceRests = (seen: HandoverInspection) => seen.sourceFenced && seen.sourceIdle

export const targetRests = (seen: HandoverInspection) => seen.targetFenced && seen.targetIdle

/** The steps that give the copy something, and so need the source at rest. */
export const activatesTarget = (action?: HandoverAction) =>
  action === 'configure-target' || action === 'select-target' || action === 'enable-target'
