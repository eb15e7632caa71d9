/*
 * Lets the person choose an export of earlier chats, previews it, and later runs the import by the
 * preview's token.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { historyImportRequests } from '../../../bridge/requests/history-import.ts'
import { chooseFiles } from '../choose-files.ts'
import type { Services } from '../services.ts'

export const historyImportHandlers = ({ historyImports, longWorks }: Services) =>
  ({
    async chooseHistoryImport(agentId) {
      const [file] = await chooseFiles({
        title: 'Choose your ChatGPT or Claude export',
        properties: ['openFile'],
        filters: [{ name: 'ChatGPT or Claude export', extensions: ['zip', 'json'] }],
      })
      // A dialog closed without a choice leaves no first file, which gives null.
      return file ? historyImports.previewHistoryImport(agentId, file) : null
    },
    // The companion is looked up before the long work starts, so a token that fails there starts
    // none.
    runHistoryImport: (token, options) =>
      longWorks.run({ request: 'runHistoryImport', agentId: historyImports.companionOf(token) }, () =>
        historyImports.runHistoryImport(token, options),
      ),
  }) satisfies Handlers<typeof historyImportRequests>
