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
  withoutChats: {},
  lastFull: {},
}

export function backupSettings(file: SettingsFile) {
  /** A copy of its own: whoever changes its maps must store them. */
  const read = (): BackupConfig => structuredClone({ ...DEFAULT_BACKUP_SETTINGS, ...file.load().backup })
  return {
    backupSettings: read,
    updateBackupSettings(update: Partial<BackupConfig>): BackupConfig {
      const before = read()
      // Only a full backup reads the messages again whose pictures were left out.
      const bringsPictures = update.includePictures === true && !before.includePictures
      const backup = { ...before, ...update, ...(bringsPictures && { lastFull: {} }) }
      file.change({ backup })
      return backup
    },
  }
}
