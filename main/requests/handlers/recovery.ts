import type { Handlers } from '../../../bridge/request.ts'
import type { recoveryRequests } from '../../../bridge/requests/recovery.ts'
import type { Services } from '../services.ts'

export const recoveryHandlers = ({ backupFolder, recoveryCopies }: Services) =>
  ({
    listBackupCompanions: () => backupFolder.openStore().listCompanions(),
    ...recoveryCopies,
  }) satisfies Handlers<typeof recoveryRequests>
