import { z } from 'zod'
import type { BackupFailureCode, BackupNote } from '../records/backup-notes.ts'
import type { CaptureDiagnosticReport } from '../records/connection-check.ts'
import { read, request } from '../request.ts'
import { agentId, bool, text, whole } from '../rules.ts'

export interface BackupFailure {
  at: string
  message: string
  /** Absent for a failure that only its message explains. */
  code?: BackupFailureCode
}

export interface BackupSettingsInfo {
  folder: string | null
  /** The folder holds a backup that this computer can open. */
  ready: boolean
  /** The folder was chosen and can't be found, as when its drive isn't connected. */
  missing?: boolean
  /** Only this computer still opens the folder: no recovery code does. */
  codeLost?: boolean
  includePictures: boolean
  daily: boolean
  dailyAt: string
  keepDays: number
  /** By companion. */
  lastRun: Record<string, string>
  lastError: Record<string, BackupFailure>
  /** Null also while a large folder is still being measured. */
  sizeOnDisk: number | null
}

export interface BackupInfo {
  id: string
  agentId: string
  agentName: string
  at: string
  counts: Record<string, number>
  objects: number
  bytes: number
  /** What the backup lacks or couldn't prove. */
  omissions: BackupNote[]
}

export interface BackupCheck {
  ok: boolean
  checked: number
  missing: string[]
  corrupt: string[]
  semanticErrors: string[]
  warnings: BackupNote[]
}

export interface AdoptedFolder {
  folder: string
  /** Shown once, for a new backup folder. */
  recoveryCode: string | null
  needsRecoveryCode: boolean
}

const settings = z
  .strictObject({
    includePictures: bool,
    daily: bool,
    dailyAt: z.string().regex(/^[0-9]{2}:[0-9]{2}$/),
    keepDays: whole(1, 3650),
  })
  .partial()

export type BackupSettingsUpdate = z.output<typeof settings>

const recoveryCode = text(200)
const snapshotId = text(100)
const full = bool

export const backupRequests = {
  getBackupSettings: read<BackupSettingsInfo>().with(),
  updateBackupSettings: request<BackupSettingsInfo>().with(settings),
  /** Null when the person chose no folder. */
  chooseBackupFolder: request<AdoptedFolder | null>().with(),
  unlockBackupFolder: request<BackupSettingsInfo>().with(recoveryCode),
  newBackupRecoveryCode: request<{ recoveryCode: string }>().with(),
  backUpNow: request<BackupInfo>().with(agentId).or(agentId, full),
  listBackups: read<BackupInfo[]>().with(agentId),
  verifyBackup: read<BackupCheck>().with(agentId, snapshotId),
  runCaptureDiagnostic: read<CaptureDiagnosticReport>().with(agentId),
  cancelCaptureDiagnostic: read<{ cancelled: boolean }>().with(),
}
