/*
 * Serves requests about a chat: its turns, approvals, context window, message search, unsent
 * words, helpers and export. What concerns a turn gets the road, while the context window and the
 * export work on the live state. Listing helpers and exporting take several steps here; the other
 * handlers pass their arguments on.
 */
import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Handlers } from '../../../bridge/request.ts'
import type { chatRequests } from '../../../bridge/requests/chat.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { renamePatiently } from '../../../ground/files/files-in-use.ts'
import { setConversationContextWindow } from '../../chat/context-window.ts'
import { conversationMarkdown } from '../../chat/history/chat-export.ts'
import { searchMessages } from '../../chat/history/message-search.ts'
import { sendMessageForIpc } from '../../chat/turn/send-message.ts'
import { stopTurn } from '../../chat/turn/stop-turn.ts'
import { respondApproval } from '../../chat/turn/turn-approvals.ts'
import { settleHelpers } from '../../execution/helpers/chat-helpers.ts'
import { chooseNewFile } from '../choose-files.ts'
import type { Services } from '../services.ts'

export const chatHandlers = (services: Services) =>
  ({
    sendMessage: input => sendMessageForIpc(services.road, input),
    stopTurn: chatId => stopTurn(services.road, chatId),
    respondApproval: (chatId, requestId, decision) => respondApproval(services.road, chatId, requestId, decision),
    setConversationContextWindow: (chatId, limit) => setConversationContextWindow(services.live, chatId, limit),
    searchMessages: (agentId, query) => searchMessages(services, agentId, query),

    readUnsentWords: () => services.unsentWords.read(),
    keepUnsentWords: text => services.unsentWords.keep(text),

    async listChatHelpers(chatId) {
      // A failure to settle is swallowed, so the window still gets the helpers that are known so
      // far.
      await settleHelpers(services.road.execution, chatId).catch(() => {})
      return services.live.helpers.helpersFor(chatId)
    },

    async exportConversation(chatId) {
      // Comes before the dialog, so a chat that can't be read fails before the person picks a
      // file. What is said while the dialog is open isn't in the export.
      const { markdown, title } = await conversationMarkdown(services.live, chatId)
      const path = await chooseNewFile({
        title: 'Save chat',
        defaultPath: `${fileName(title)}.md`,
        filters: [{ name: 'Markdown', extensions: ['md'] }],
      })
      // A cancelled dialog ends here, with nothing written.
      if (!path) return path
      await saveWhole(path, markdown).catch(cause => {
        throw new Error(`The chat couldn't be saved as ${path}. Choose another folder, or make room there.`, { cause })
      })
      return path
    },
  }) satisfies Handlers<typeof chatRequests>

/** An earlier file there may hold what the chat has summarised since, so it stays until the new one is written. */
async function saveWhole(path: string, text: string): Promise<void> {
  // Not named after the file, whose name may be as long as names can be.
  const temporary = join(dirname(path), `${randomUUID()}.tmp`)
  try {
    // The temporary file lies in the target's own folder because a rename can't cross file
    // systems. A disk that fills up here spoils that file and not the earlier export.
    await writeFile(temporary, text)
    await renamePatiently(temporary, path)
  } catch (error) {
    // Also runs when the write never created the file, which force allows for. A failed removal is
    // swallowed so that the first error is the one reported.
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

/** A title without what no file system takes. */
const fileName = (title: string) => cutText(title.replace(/[\\/:*?"<>|]+/g, '-'), 80) || 'chat'
