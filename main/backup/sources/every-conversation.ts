/*
 * Follows a paged listing to its end, using the id of a page's last chat to ask for the next, and
 * gathers the chats by id in the order first seen. A page shorter than 100 ends it. Each other way
 * out is an error that carries the page and the count so far.
 */
import { BackupSourceError, backupSourceFailure, type SourceContext } from '../source-error.ts'

export const CONVERSATION_PAGE = 100

/** A whole listing without repeats. One that can't be followed to its end fails: a backup must not miss a chat unsaid. */
export async function everyConversation<Chat extends { id: string }>(
  readPage: (after: string | undefined) => Promise<Chat[]>,
  maxPages = 500,
): Promise<Chat[]> {
  const chats = new Map<string, Chat>()
  let after: string | undefined
  for (let page = 0; ; page++) {
    const count = chats.size
    const context: SourceContext = { operation: 'conversations.list', page: page + 1, count, limit: CONVERSATION_PAGE }
    const listed = await readPage(after).catch(error => {
      throw backupSourceFailure(error, context)
    })
    if (!Array.isArray(listed)) throw new BackupSourceError(context, 'invalid_response')
    // With maxPages at 500, a 501st read may only confirm the end: an empty page passes, a single
    // chat fails.
    if (page === maxPages && listed.length > 0) throw new BackupSourceError(context, 'page_limit')
    if (!listed.every(chat => chat?.id)) throw new BackupSourceError(context, 'cursor_missing')
    for (const chat of listed) if (!chats.has(chat.id)) chats.set(chat.id, chat)
    // Pages may overlap in part, but one that brings nothing new means that the cursor leads in a
    // circle.
    if (listed.length > 0 && chats.size === count) throw new BackupSourceError(context, 'cursor_repeated')
    if (listed.length < CONVERSATION_PAGE) return [...chats.values()]
    // The same cursor would ask for the same page again.
    if (listed.at(-1)!.id === after) throw new BackupSourceError(context, 'cursor_stalled')
    after = listed.at(-1)!.id
  }
}
