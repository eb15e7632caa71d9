/*
 * Serves the backup settings, the backup folder, the backups themselves and the diagnostic of a
 * capture. Requests that change the settings, the folder or its recovery code first assert that no
 * recovery is under way; the rest pass straight to their service.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { backupRequests } from '../../../bridge/requests/backups.ts'
import { chooseFiles } from '../choose-files.ts'
import type { Services } from '../services.ts'

export const backupHandlers = ({ settings, recovery, backupFolder, backupRuns, connectionCheck }: Services) =>
  ({
    getBackupSettings: () => backupFolder.getBackupSettingsInfo(),
    updateBackupSettings(update) {
      recovery.assertRecoveryIdle()
      // Fields sent as undefined count as not given and are left out, while null, false and 0 are
      // passed on as real values.
      const given = Object.entries(update).filter(([, value]) => value !== undefined)
      settings.updateBackupSettings(Object.fromEntries(given))
      return backupFolder.getBackupSettingsInfo()
    },
    async chooseBackupFolder() {
      recovery.assertRecoveryIdle()
      const [folder] = await chooseFiles({
        title: 'Where should backups go?',
        properties: ['openDirectory', 'createDirectory'],
      })
      if (!folder) return null
      // Asked again because the dialog may stay open for long, and a recovery can begin in the
      // meantime. The first check only spares the person a pointless choice.
      recovery.assertRecoveryIdle()
      return { folder, ...backupFolder.adoptBackupFolder(folder) }
    },
    unlockBackupFolder: recoveryCode => backupFolder.unlockBackupFolder(recoveryCode),
    newBackupRecoveryCode() {
      recovery.assertRecoveryIdle()
      return backupFolder.newBackupRecoveryCode()
    },
    backUpNow: (agentId: string, full?: boolean) => backupRuns.backUpNow(agentId, full),
    listBackups: agentId => backupRuns.listBackups(agentId),
    verifyBackup: (agentId, snapshotId) => backupRuns.verifyBackup(agentId, snapshotId),
    runCaptureDiagnostic: agentId => connectionCheck.runCaptureDiagnostic(agentId),
    cancelCaptureDiagnostic: () => connectionCheck.cancelCaptureDiagnostic(),
  }) satisfies Handlers<typeof backupRequests>
