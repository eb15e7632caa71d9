/*
 * Serves the requests about updates. Installing hands over two callbacks: one prepares the
 * application to quit, the other cancels that.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { updateRequests } from '../../../bridge/requests/update.ts'
import { ReplyRunningError } from '../../update/self-update.ts'
import type { Services } from '../services.ts'

const REPLY_RUNNING =
  'A reply is still being written. Wait for it to finish, or stop it, then choose Restart to update again.'

export const updateHandlers = ({ updates, quit, live }: Services) =>
  ({
    getUpdateReady: updates.updateReady,
    checkForUpdates: updates.checkForUpdatesNow,
    installUpdate: () =>
      updates.installUpdate(async () => {
        // Asked when the callback runs, not when the request arrives, so a reply begun in between
        // still stops the quit from being prepared.
        if (await live.running.isAtWork()) throw new ReplyRunningError(REPLY_RUNNING)
        return quit.prepareUpdateQuit()
      }, quit.cancelUpdateQuit),
  }) satisfies Handlers<typeof updateRequests>
