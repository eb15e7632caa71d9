import type { Handlers } from '../../../bridge/request.ts'
import type { updateRequests } from '../../../bridge/requests/update.ts'
import { assertNoReplyRunning } from '../../chat/busy-checks.ts'
import { ReplyRunningError } from '../../update/self-update.ts'
import type { Services } from '../services.ts'

export const updateHandlers = ({ updates, quit, live }: Services) =>
  ({
    getUpdateReady: updates.updateReady,
    checkForUpdates: updates.checkForUpdatesNow,
    installUpdate: () =>
      updates.installUpdate(() => {
        assertMayRestart(live)
        return quit.prepareUpdateQuit()
      }, quit.cancelUpdateQuit),
  }) satisfies Handlers<typeof updateRequests>

function assertMayRestart(live: Services['live']): void {
  try {
    assertNoReplyRunning(live, 'installing the update')
  } catch {
    throw new ReplyRunningError(
      'A reply is still being written. Wait for it to finish, or stop it, then choose Restart to update again.',
    )
  }
}
