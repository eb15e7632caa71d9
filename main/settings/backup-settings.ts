import type { SettingsFile } from './settings-file.ts'

/** The maps have an entry for each companion that was backed up; times are ISO 8601. */
export interface BackupConfig {
  folder: string | null
  includePictures: boolean
  daily: boolean
  /** Local time, "HH:MM". */
  dailyAt: string
  keepDays: number
  lastRun: Record<string, string>
  /** The last snapshot that was verified. */
  verified: Record<string, string>
  lastError: Record<string, { at: string; message: string }>
  lastAutoAttempt: Record<string, string>
  lastFull: Record<string, string>
}

export const DEFAULT_BACKUP_SETTINGS: Readonly<BackupConfig> = {
  folder: null,
  includePictures: true,
  daily: false,
  dailyAt: '03:00',
  keepDays: 30,
  lastRun: {},
  verified: {},
  lastError: {},
  lastAutoAttempt: {},
  lastFull: {},
}

export function backupSettings(file: SettingsFile) {
  /** A copy of its own: whoever changes its maps must store them. */
  const read = (): BackupConfig => structuredClone({ ...DEFAULT_BACKUP_SETTINGS, ...file.load().backup })
  return {
    backupSettings: read,
    updateBackupSettings(update: Partial<BackupConfig>): BackupConfig {
      const backup = { ...read(), ...update }
      file.change({ backup })
      return backup
    },
  }
}
