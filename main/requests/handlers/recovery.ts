/*
 * Serves the requests about backups and recovery copies. The members of recoveryCopies are spread
 * in first, and the four entries after them run the same calls as long works. That order matters:
 * a spread placed last would put the plain calls back.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { recoveryRequests } from '../../../bridge/requests/recovery.ts'
import type { Services } from '../services.ts'

export const recoveryHandlers = ({ backupFolder, recoveryCopies, longWorks }: Services) =>
  ({
    listBackupCompanions: () => backupFolder.openStore().listCompanions(),
    ...recoveryCopies,
    // The record of the work holds the request's name and no companion; the token goes to the call
    // alone.
    restoreBackupCopy: token =>
      longWorks.run({ request: 'restoreBackupCopy', agentId: null }, () => recoveryCopies.restoreBackupCopy(token)),
    confirmRecoveryHandover: (token, capabilities) =>
      longWorks.run({ request: 'confirmRecoveryHandover', agentId: null }, () =>
        recoveryCopies.confirmRecoveryHandover(token, capabilities),
      ),
    resumeRecoveryHandover: handoverId =>
      longWorks.run({ request: 'resumeRecoveryHandover', agentId: null }, () =>
        recoveryCopies.resumeRecoveryHandover(handoverId),
      ),
    rollbackRecoveryHandover: handoverId =>
      longWorks.run({ request: 'rollbackRecoveryHandover', agentId: null }, () =>
        recoveryCopies.rollbackRecoveryHandover(handoverId),
      ),
  }) satisfies Handlers<typeof recoveryRequests>
