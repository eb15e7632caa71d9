/*
 * Answers the request for the companions in the backups; the ten names in the type below are
 * declared as having no handler here.
 */
import type { Handlers } from '../../bridge/request.ts'
import type { recoveryRequests } from '../../bridge/requests/recovery.ts'
import type { Services } from './services.ts'

export const recoveryHandlers = ({ backupFolder }: Services) =>
  ({
    // The store is opened anew for each request, not once when the handlers are made.
    listBackupCompanions: () => backupFolder.openStore().listCompanions(),
  }) satisfies Handlers<
    typeof recoveryRequests,
    | 'previewBackupRestore'
    | 'restoreBackupCopy'
    | 'getRecoveryReceipt'
    | 'listRecoveryCopies'
    | 'previewRecoveryHandover'
    | 'confirmRecoveryHandover'
    | 'rollbackRecoveryHandover'
    | 'getRecoveryHandover'
    | 'previewManualRecoveryCopy'
    | 'confirmManualRecoveryCopy'
  >
