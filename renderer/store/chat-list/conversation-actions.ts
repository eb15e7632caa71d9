/*
 * Renames, archives, forks and exports chats and sets their context window, each by a bridge
 * request whose answer is then worked into the store. Both ways of archiving go through one helper
 * that pauses the chat's queue before the request and may release it after a refusal. Where an
 * answer could arrive after the person has changed the companion, a check taken at the start
 * decides whether it may still be used.
 */
import { messageOf } from '../../../ground/message-of.ts'
import type { ConversationActions } from '../actions.ts'
import { upsertConversation } from '../conversation-list.ts'
import { type AppState, EMPTY_CHAT } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { without } from '../unread.ts'

/** Archived chats leave the store, but for what waits to be sent in them: a restored chat has it again. */
function withoutChats(state: AppState, ids: string[]): Partial<AppState> {
  // Each listed chat loses its record here, and the loop gives one back only where messages wait.
  // That record is otherwise empty, so "loaded" is false again and the history counts as unread
  // from the bridge.
  const chats = without(state.chats, ids)
  for (const id of ids) {
    const queue = state.chats[id]?.queue ?? []
    if (queue.length > 0) chats[id] = { ...EMPTY_CHAT, queue, queuePauseReason: 'stopped' }
  }
  const { finished, activeId } = state
  return {
    chats,
    unread: without(state.unread, ids),
    finished: finished && ids.includes(finished.conversationId) ? null : finished,
    conversations: state.conversations.filter(({ id }) => !ids.includes(id)),
    activeId: activeId && ids.includes(activeId) ? null : activeId,
  }
}

export function conversationActions(tools: StoreTools): ConversationActions {
  const { bridge, get, set, chat, changeChat, sameCompanion } = tools
  const notice = (error: unknown) => set({ notice: messageOf(error) })

  /** The chat's turn ends with this, and what waits behind it must not go out then. */
  async function archive(id: string) {
    // These are the values from before the pause, and the refusal below is judged by them.
    const { queue, queuePauseReason, running } = chat(id)
    if (queue.length > 0) changeChat(id, { queuePauseReason: 'stopped' })
    try {
      await bridge.archiveConversation(id)
    } catch (error) {
      // The queue is released only if the pause was made here: messages were waiting, no reason
      // stood before, no turn was running, and the reason is still "stopped". A different reason
      // that was set during the request stays in force.
      if (queue.length > 0 && !queuePauseReason && !running && chat(id).queuePauseReason === 'stopped') {
        changeChat(id, { queuePauseReason })
        get().flushQueue(id)
      }
      throw error
    }
  }

  return {
    async renameConversation(id, title) {
      const renamed = await bridge.renameConversation(id, title)
      // Only the title is taken from the reply, so the chat keeps its place and its other fields.
      set(({ conversations }) => ({
        conversations: conversations.map(known => (known.id === id ? { ...known, title: renamed.title } : known)),
      }))
    },

    async archiveConversation(id) {
      try {
        await archive(id)
        set(state => withoutChats(state, [id]))
      } catch (error) {
        notice(error)
      }
    },

    async archiveConversations(ids) {
      const current = sameCompanion()
      const mainChats = get().conversations.filter(({ main }) => main)
      // Repeated ids are reduced to one and main chats are left out: "c3", "main:anna", "c1",
      // "c2", "c1" becomes "c3", "c1", "c2".
      const wanted = [...new Set(ids)].filter(id => !mainChats.some(main => main.id === id))
      const archived: string[] = []
      const failed: string[] = []
      for (const id of wanted) {
        // The chats go one after another, so a change of companion stops those that haven't been
        // asked for yet.
        if (!current()) return
        // Both outcomes are handled here, so one refusal doesn't keep the later chats from their
        // turn.
        await archive(id).then(
          () => archived.push(id),
          () => failed.push(id),
        )
      }
      if (!current() || wanted.length === 0) return
      set(state => withoutChats(state, archived))
      if (failed.length === 0) return
      // A failed chat is still on the list and gives its title. If none of them is listed, their
      // ids are named instead.
      const titles = get()
        .conversations.filter(({ id }) => failed.includes(id))
        .map(({ title }) => title || 'Untitled chat')
      const names = (titles.length > 0 ? titles : failed).join(', ')
      const which = failed.length === 1 ? 'This one is' : 'These are'
      set({ notice: `${archived.length} of ${wanted.length} chats were archived. ${which} still here: ${names}.` })
    },

    async forkConversation(id) {
      const current = sameCompanion()
      try {
        const fork = await bridge.forkConversation(id)
        if (!current()) return
        set(({ conversations }) => ({ conversations: upsertConversation(conversations, fork) }))
        get().openChat(fork.id)
      } catch (error) {
        // An error is dropped like a late fork when the person has moved to another companion.
        if (current()) notice(error)
      }
    },

    async exportConversation(id) {
      try {
        const path = await bridge.exportConversation(id)
        // Without a path nothing was reported as saved, so no notice appears.
        if (path) set({ notice: { done: `Saved to ${path}` } })
      } catch (error) {
        notice(error)
      }
    },

    async setChatContextWindow(id, limit) {
      const current = sameCompanion()
      const changed = await bridge.setConversationContextWindow(id, limit)
      if (current()) set(({ conversations }) => ({ conversations: upsertConversation(conversations, changed) }))
    },
  }
}
