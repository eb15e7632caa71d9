// A message leaves its queue when nothing holds it, and is tried at most once. When an attempt fails, the message
// is back at the front, and the queue waits for the person.
import type { QueueActions } from '../actions.ts'
import { composerKey, isNewChatKey } from '../composer/composer.ts'
import { sessionModel } from '../model-choice.ts'
import type { StoreTools } from '../store-tools.ts'
import { without } from '../unread.ts'
import { dispatcher } from './dispatcher.ts'
import { executionRechecks } from './execution-rechecks.ts'
import {
  hasUnconfirmed,
  isStaleHold,
  lacksDestination,
  maySendNext,
  takesMessages,
  waitsOnExecution,
} from './queue-holds.ts'
import { SendRetries } from './send-retries.ts'

export function queueActions(tools: StoreTools): QueueActions {
  const { get, set, chat, changeChat, clock } = tools
  const retries = new SendRetries(clock, key => get().flushQueue(key))

  /** New chats are made one at a time, each by its first message. */
  const isMakingChat = (key: string) => isNewChatKey(key) && get().pendingFirstMessage !== null

  /** Where nothing is written, a model was picked for what waits: the one before may have failed. */
  function giveQueuePickedModel(key: string) {
    const { modelOverrides, models, drafts, attachments } = get()
    const picked = modelOverrides[key]
    if (!picked || drafts[key]?.trim() || attachments[key]?.length) return
    changeChat(key, ({ queue: [first, ...others] }) => ({
      queue: [{ ...first!, reasoningEffort: undefined, ...sessionModel(picked, models) }, ...others],
    }))
    set({ modelOverrides: without(modelOverrides, [key]) })
  }

  return {
    dispatch: dispatcher(tools, retries),
    recheckExecutionGate: executionRechecks(tools),

    flushQueue(key) {
      const { agentId: selected } = get()
      const held = chat(key)
      if (retries.isWaiting(key) || isMakingChat(key) || !maySendNext(held, takesMessages(get()))) return
      const isNew = isNewChatKey(key)
      const next = held.queue.find(({ agentId }) => !isNew || !agentId || agentId === selected)
      const agentId = next?.agentId ?? selected
      if (!next || !agentId) return
      const queue = held.queue.filter(message => message !== next)
      // No turn's end will ever send on what waits for a new chat, so the person does.
      const waits = isNew && queue.length > 0
      changeChat(key, { queue, ...(waits && { queuePauseReason: 'failed-send' }) })
      void get().dispatch({ agentId, conversationId: isNew ? null : key }, next)
    },

    flushQueues() {
      for (const key of Object.keys(get().chats)) get().flushQueue(key)
    },

    removeQueued(messageId) {
      const key = composerKey(get())
      const { agentId: selected } = get()
      changeChat(key, ({ queue }) => {
        const left = queue.filter(({ id, agentId }) => id !== messageId || (agentId && agentId !== selected))
        return { queue: left, ...(left.length === 0 && { queuePauseReason: null }) }
      })
      retries.forget(key, messageId)
      get().flushQueue(key)
    },

    sendQueueNow() {
      const key = composerKey(get())
      const held = chat(key)
      if (held.queue.length === 0 || hasUnconfirmed(held) || waitsOnExecution(held) || held.stopRequested) return
      if (!takesMessages(get()) || isMakingChat(key)) return
      changeChat(key, { queuePauseReason: null })
      giveQueuePickedModel(key)
      retries.cancel(key)
      get().flushQueue(key)
    },

    dropStaleEmptyHold(key) {
      if (isStaleHold(chat(key))) changeChat(key, { queuePauseReason: null })
    },

    resumeAfterDestination(id, epoch, identity) {
      const { backendEpoch, backendIdentity } = get()
      const held = chat(id)
      if (backendEpoch !== epoch || backendIdentity !== identity || !lacksDestination(held) || !held.execution) return
      if (!maySendNext({ ...held, queuePauseReason: null }, takesMessages(get()))) return
      changeChat(id, { queuePauseReason: null })
      get().flushQueue(id)
    },
  }
}
