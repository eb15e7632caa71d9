// The window's one store: what it knows, and what can be done with it.
//
// To add a group of actions: its interface goes into actions.ts and into AppStore there, its code into a file
// of its own as a factory that gets the store's tools, and a line into the list below. Groups call one another
// through the store (`get().flushQueue(id)`), never by import. New fields go into state.ts.
import { createStore, type StoreApi } from 'zustand/vanilla'
import type { Bridge } from '../../bridge/bridge.ts'
import type { Clock } from '../../bridge/clock.ts'
import type { AppStore } from './actions.ts'
import { companionActions } from './chat-list/companion-actions.ts'
import { conversationActions } from './chat-list/conversation-actions.ts'
import { organisationActions } from './chat-list/organisation-actions.ts'
import { selectionActions } from './chat-list/selection-actions.ts'
import { patchChat } from './chat-records.ts'
import { attachmentActions } from './composer/attachment-actions.ts'
import { composerActions } from './composer/composer-actions.ts'
import { keepUnsent, type WindowStorage } from './composer/unsent-storage.ts'
import { UnsentWords } from './composer/unsent-words.ts'
import { connectionActions } from './connection/connection-actions.ts'
import { startActions } from './connection/start-actions.ts'
import { eventActions } from './events/event-actions.ts'
import { executionActions } from './execution-actions.ts'
import { historyActions } from './history/history-actions.ts'
import { longWorkActions } from './long-work-actions.ts'
import { memoryActions } from './memory-actions.ts'
import { commandActions } from './sending/command-actions.ts'
import { questionActions } from './sending/question-actions.ts'
import { queueActions } from './sending/queue-actions.ts'
import { sendActions } from './sending/send-actions.ts'
import { DEFAULTS, EMPTY_CHAT, type QueuedMessage } from './state.ts'
import type { StoreTools } from './store-tools.ts'
import { turnActions } from './turn-actions.ts'
import { TurnCounts } from './turn-counts.ts'
import { viewActions } from './view-actions.ts'

/** With a storage, what wasn't sent is there again in the next window. */
export function createAppStore(bridge: Bridge, clock: Clock, storage?: WindowStorage): StoreApi<AppStore> {
  return createStore<AppStore>()((replace, get, { subscribe }) => {
    // A spread copies a record of this size many times faster than the store's own merging.
    const set: StoreTools['set'] = change => {
      const state = get()
      const fields = typeof change === 'function' ? change(state) : change
      if (Object.keys(fields).length > 0) replace({ ...state, ...fields }, true)
    }
    const changeChat: StoreTools['changeChat'] = (key, patch) => set(state => patchChat(state, key, patch))
    const tools: StoreTools = {
      bridge,
      clock,
      get,
      set,
      changeChat,
      chat: key => get().chats[key] ?? EMPTY_CHAT,
      sameEpoch() {
        const epoch = get().backendEpoch
        return () => get().backendEpoch === epoch
      },
      sameCompanion() {
        const { backendEpoch, agentId } = get()
        return () => get().backendEpoch === backendEpoch && get().agentId === agentId
      },
      onChange: subscribe,
      turns: new TurnCounts(),
      unsent: new UnsentWords((key, messageId) => {
        if (!get().chats[key]) return
        const isIt = ({ id }: QueuedMessage) => id === messageId
        changeChat(key, ({ queue }) => (queue.some(isIt) ? { queue: queue.filter(message => !isIt(message)) } : {}))
      }),
    }
    if (storage) keepUnsent(storage, clock, tools.unsent, get, subscribe)
    return {
      ...DEFAULTS,
      ...eventActions(tools),
      ...startActions(tools),
      ...selectionActions(tools),
      ...organisationActions(tools),
      ...companionActions(tools),
      ...connectionActions(tools),
      ...longWorkActions(tools),
      ...viewActions(tools),
      ...composerActions(tools),
      ...sendActions(tools),
      ...queueActions(tools),
      ...turnActions(tools),
      ...attachmentActions(tools),
      ...questionActions(tools),
      ...commandActions(tools),
      ...historyActions(tools),
      ...conversationActions(tools),
      ...executionActions(tools),
      ...memoryActions(tools),
    }
  })
}
