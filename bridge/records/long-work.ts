import type { RefusalReason } from '../refusal.ts'

/** These requests may take minutes, and go on when the dialog or the page that asked for them has gone. */
export type LongRequest =
  | 'runHistoryImport'
  | 'createAgent'
  | 'installSkill'
  | 'restoreBackupCopy'
  | 'confirmRecoveryHandover'
  | 'resumeRecoveryHandover'
  | 'rollbackRecoveryHandover'

/** Work that an earlier page asked for. */
export interface LongWork {
  request: LongRequest
  /** The companion that it is for; null where there can be only one such work. */
  agentId: string | null
  /** What it makes, in the person's words. */
  name?: string
  /** Absent while it goes on. */
  end?: WorkEnd
}

export type WorkEnd = { ok: true; value?: unknown } | { ok: false; error: string; reason?: RefusalReason | undefined }
