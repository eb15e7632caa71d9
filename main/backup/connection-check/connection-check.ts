/*
 * Runs a connection check for one agent by handing the diagnostic a set of callbacks, with each
 * read going through `sourceRead` to the backup's own sources. The connection's reference is taken
 * once at the start, and `checkScope` compares the current one with it, so that a report can't mix
 * two accounts. A token object shared by the run and the cancel method carries the wish to stop.
 */
import type { CaptureDiagnosticReport } from '../../../bridge/records/connection-check.ts'
import { isBackend } from '../../settings/connection-settings.ts'
import type { Settings } from '../../settings/settings-store.ts'
import { BackupError, sourceRead } from '../backup-error.ts'
import type { ConnectionIdentity } from '../connection-identity.ts'
import type { BackupSources } from '../sources/backup-sources.ts'
import { runCaptureDiagnostic } from './capture-diagnostic.ts'

/** One check at a time, through the very readers that a backup uses. */
export function connectionCheck(settings: Settings, sources: BackupSources, identity: ConnectionIdentity) {
  // Holds the token of the check under way, and null between checks.
  let running: { cancel: boolean } | null = null

  async function check(agentId: string, token: { cancel: boolean }): Promise<CaptureDiagnosticReport> {
    const scope = identity.recoveryConnectionReference()
    const { backend } = settings.getConnectionConfig()
    return runCaptureDiagnostic({
      backend: isBackend(backend) ? backend : 'unknown',
      cancelled: () => token.cancel,
      checkScope() {
        if (!identity.isCurrent(scope))
          throw new BackupError('The source account or connection changed during the check.')
      },
      readMainChat: () => sourceRead(() => sources.backupMainConversation(agentId), 'agent.retrieve'),
      listChatPage: options => sourceRead(() => sources.backupConversationPage(agentId, options), 'conversations.list'),
      readChat: chatId => sourceRead(() => sources.backupConversationRecord(chatId), 'conversations.list'),
      listMessages: (chatId, query, read) =>
        sourceRead(() => sources.backupMessages(chatId, query, read), 'messages.list'),
    })
  }

  return {
    async runCaptureDiagnostic(agentId: string): Promise<CaptureDiagnosticReport> {
      if (running) throw new BackupError('A connection check is already running.')
      // Set before the first await, so a second call made meanwhile already finds it and is
      // refused.
      running = { cancel: false }
      try {
        return await check(agentId, running)
      } finally {
        running = null
      }
    },

    cancelCaptureDiagnostic(): { cancelled: boolean } {
      // This only asks for a stop. `running` stays set until the check has settled, and a new one
      // is refused until then.
      if (running) running.cancel = true
      return { cancelled: running !== null }
    },
  }
}
