/*
 * Opens chats, whether from the list, from a search or from a finished turn, and reads the list of
 * chats. Opening sets the active chat at once and starts loading history, commands and delivery
 * state without waiting for them. A finished turn is first traced to its companion, which is
 * selected if need be before the chat opens. Because each wait gives the person time to go
 * elsewhere, the methods check afterwards that their answer still fits.
 */
import { isMainChatId, mainChatAgent } from '../../../bridge/chat/main-chat.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { SelectionActions } from '../actions.ts'
import { wantsHistory } from '../history/history-page.ts'
import { rowOfMessage } from '../history/passage.ts'
import { keepSame } from '../rows/same-value.ts'
import { HISTORY_MAX } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'

export function selectionActions({
  bridge,
  get,
  set,
  chat,
  changeChat,
  sameEpoch,
  sameCompanion,
}: StoreTools): SelectionActions {
  /** A search also leads into archived chats, which no list has. */
  async function findArchived(conversationId: string) {
    const { agentId } = get()
    if (!agentId || isMainChatId(conversationId)) return
    const current = sameCompanion()
    const archived = await bridge.listArchivedConversations(agentId).catch(() => [])
    const found = archived.find(({ id }) => id === conversationId)
    // The chat must still be the open one, or the entry would describe a chat that the person has
    // already left.
    if (found && current() && get().activeId === conversationId) set({ archivedChat: found })
  }

  async function ownerOf(conversationId: string): Promise<string | null> {
    // The cheapest source comes first: a main chat's id is enough to tell its companion, then the
    // list is searched, and only then is the bridge asked. A failed request gives null, which
    // openFinished turns into a notice.
    if (isMainChatId(conversationId)) return mainChatAgent(conversationId)
    const listed = get().conversations.find(({ id }) => id === conversationId)
    return listed?.agentId ?? bridge.getConversationAgent(conversationId).catch(() => null)
  }

  return {
    openChat(conversationId, focusMessageId, found) {
      const focus = conversationId && focusMessageId ? { conversationId, messageId: focusMessageId, ...found } : null
      set({ activeId: conversationId, view: 'chat', focus, archivedChat: null })
      if (!conversationId) return
      get().markChatRead(conversationId)

      const { conversations, historyVolumes, connection } = get()
      const isVolume = historyVolumes.some(({ id }) => id === conversationId)
      const isListed = isVolume || conversations.some(({ id }) => id === conversationId)
      // A volume, or a chat reached by a search that no list has, is loaded with the largest page
      // instead of the default one.
      const isHistory = isVolume || (focus !== null && !isListed)
      const { passage } = chat(conversationId)
      // A passage stays only if it holds the message that is looked for. Opening the chat without
      // a focus therefore drops it and returns to the ordinary history.
      if (passage && !(focus && rowOfMessage(passage, focus.messageId))) changeChat(conversationId, { passage: null })
      // The record is read again because the line above may just have removed the passage.
      if (focus && !chat(conversationId).passage) void get().loadFound()
      else if (wantsHistory(chat(conversationId))) {
        void get().loadHistory(conversationId, isHistory ? { limit: HISTORY_MAX } : {})
      }
      // A volume needs no archive lookup, commands or delivery state, so opening it ends here.
      if (isVolume) return
      if (!isListed) void findArchived(conversationId)
      void get().loadChatCommands(conversationId)
      // A delivery that isn't settled holds the chat, also after a restart.
      if (!chat(conversationId).execution && connection?.status === 'ready') {
        void get().refreshExecution(conversationId, { background: true })
      }
    },

    async openChatOf(agentId, conversationId) {
      const current = sameEpoch()
      // A companion counts as gone only once the list has been loaded; before that its absence
      // proves nothing.
      const isGone = () => get().agentsLoaded && !get().agents.some(({ id }) => id === agentId)
      get().giveWay()
      // It may have been made elsewhere since the list was read.
      if (isGone()) await get().relistAgents()
      if (!current()) return
      if (isGone()) {
        return set({ finished: null, notice: "That chat belongs to a companion that isn't in the list any more." })
      }
      if (get().agentId !== agentId) {
        const selected = get().selectAgent(agentId)
        // Read after the selection has begun but before it is awaited, so a change it makes
        // straight away isn't mistaken for the person opening another chat.
        const { activeId } = get()
        await selected
        // Who has opened another chat meanwhile may be writing there.
        if (!current() || get().agentId !== agentId || get().activeId !== activeId) return
      }
      // The count rises even if this chat is already open, so that calling it again still changes
      // the state.
      changeChat(conversationId, { timesCalled: (chat(conversationId).timesCalled ?? 0) + 1 })
      get().openChat(conversationId)
    },

    async openFinished(conversationId) {
      const current = sameEpoch()
      const owner = await ownerOf(conversationId)
      if (!current()) return
      if (!owner) {
        return set({
          finished: null,
          notice:
            "Tallowmere couldn't tell which companion that chat belongs to. Open it from that companion's chat list.",
        })
      }
      await get().openChatOf(owner, conversationId)
    },

    async refreshConversations() {
      const { agentId } = get()
      if (!agentId) return
      const current = sameCompanion()
      try {
        const conversations = await bridge.listConversations(agentId)
        // The flag is set even for an empty list, which tells "no chats" from "not read yet".
        if (current()) set({ conversations: keepSame(get().conversations, conversations), conversationsLoaded: true })
      } catch (error) {
        // The list that stands is good enough; without one the person must know.
        if (current() && !get().conversationsLoaded) set({ conversationsLoaded: true, notice: messageOf(error) })
      }
    },
  }
}
