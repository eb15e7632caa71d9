import type { SettingsFile } from './settings-file.ts'
import type { BackupConfig } from './stored-settings.ts'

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
