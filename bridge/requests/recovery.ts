/*
 * Declares the requests that restore a companion from a backup and let the copy take over. Work
 * goes in steps: a preview names what is meant, and the confirming request takes a token in place
 * of the preview's arguments. A receipt id leads to a handover, and the handover's own id is what
 * reading, resuming and rolling back take.
 */
import { z } from 'zod'
import type { HandoverJournal } from '../records/handover.ts'
import type {
  ManualRecoveryOpening,
  ManualRecoveryPreview,
  RecoveryReceipt,
  RestorePlan,
  RestoreResult,
} from '../records/recovery.ts'
import { read, request } from '../request.ts'
import { agentId, bool, id, listOf, text } from '../rules.ts'

/** A companion that has backups in the backup folder. */
export interface BackupCompanion {
  agentId: string
  agentName: string
  snapshots: number
  latest: string
}

export interface RecoveryCopyInfo {
  receiptId: string
  createdAt: string
  sourceAgentId: string
  targetAgentId: string
  snapshotId: string
  /** Of an unfinished handover. */
  handoverId: string | null
  handoverState: 'running' | 'blocked' | 'active' | 'rolling-back' | null
}

/**
 * These go with the preview alone. Restoring takes nothing but a token, so there is no way to hand
 * it other options at that point.
 */
const options = z.strictObject({
  pictures: z.enum(['block', 'placeholder']).optional(),
  unansweredCalls: z.enum(['block', 'annotate']).optional(),
  windowCalls: z.enum(['block', 'close']).optional(),
  excludeChats: listOf(text(300), 1000).optional(),
  fallbacks: bool.optional(),
})

export type RestoreOptions = z.output<typeof options>

const snapshotId = text(100)
/**
 * Needs at least one character, whereas the snapshot id above may be empty.
 */
const token = z.string().min(1).max(200)
const receiptId = id
const handoverId = id
/**
 * The limit is the number of names there are. A name given twice isn't refused: ['manual',
 * 'manual'] passes.
 */
const capabilities = listOf(z.enum(['manual', 'schedules', 'channels']), 3)

export const recoveryRequests = {
  listBackupCompanions: read<BackupCompanion[]>().with(),
  previewBackupRestore: read<RestorePlan>().with(agentId, snapshotId, options.optional()),
  restoreBackupCopy: request<RestoreResult>().with(token),
  getRecoveryReceipt: read<RecoveryReceipt>().with(receiptId),
  listRecoveryCopies: read<RecoveryCopyInfo[]>().with(),

  previewRecoveryHandover: request<HandoverJournal>().with(receiptId),
  confirmRecoveryHandover: request<HandoverJournal>().with(token, capabilities),
  /** Goes on with one that was cut off or blocked, after what was done already. */
  resumeRecoveryHandover: request<HandoverJournal>().with(handoverId),
  rollbackRecoveryHandover: request<HandoverJournal>().with(handoverId),
  getRecoveryHandover: read<HandoverJournal>().with(handoverId),

  previewManualRecoveryCopy: read<ManualRecoveryPreview>().with(receiptId),
  confirmManualRecoveryCopy: request<ManualRecoveryOpening>().with(token),
}
