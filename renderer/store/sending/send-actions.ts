/*
 * Takes what the person wrote from the composer and hands it on as a message. A message is built
 * and checked against the limits and the request's schema before the composer is cleared, so a
 * refused one stays where it was written. For an open chat, or during a recovery, it then joins a
 * queue that is flushed at once; the first message of a new chat is dispatched directly. Both ways
 * work on the shared store, which is read anew after steps that may change it.
 */
import { messageOf } from '../../../ground/message-of.ts'
import '../rules-without-eval.ts'
import { MAX_MESSAGE } from '../../../bridge/records/chat.ts'
import { chatRequests } from '../../../bridge/requests/chat.ts'
import type { SendActions } from '../actions.ts'
import { MAX_ATTACHMENTS, MAX_TEXT_LENGTH } from '../composer/attachment-files.ts'
import { clearComposer, composerKey, composerMatches } from '../composer/composer.ts'
import { sessionModel } from '../model-choice.ts'
import type { AppState, QueuedMessage } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { sendInput } from './delivery.ts'
import { isReady, isRecovering } from './queue-holds.ts'
import { readSlash } from './slash-commands.ts'

/**
 * The model that was picked for a message. Without one it goes with the chat's own, which may be changed while it waits; only
 * where a message before it brings another model, it keeps the one that its composer shows.
 */
function chosenModel({ modelOverrides, models, conversations, chats }: AppState, key: string) {
  const picked = modelOverrides[key]
  if (picked) return sessionModel(picked, models)
  // Say a queued message brings model B: one written after it without a pick then names the chat's
  // listed model itself, instead of leaving it open. A key with no listed chat gives nothing.
  if (!chats[key]?.queue.some(({ model }) => model)) return {}
  const chat = conversations.find(({ id }) => id === key)
  return { ...(chat?.model && { model: chat.model }), ...(chat?.effort && { reasoningEffort: chat.effort }) }
}

export function sendActions({ get, set, changeChat }: StoreTools): SendActions {
  /** Every message to a chat goes through its queue, if only for a moment. */
  function enqueue(id: string, message: QueuedMessage) {
    // A recovery doesn't count as offline: the message is queued without a pause.
    const offline = !isReady(get()) && !isRecovering(get())
    // The later spread wins, so a stopped chat without a connection is paused as 'offline'. With
    // neither, an existing reason stays.
    changeChat(id, ({ queue, stopRequested }) => ({
      queue: [...queue, message],
      ...(stopRequested && { queuePauseReason: 'stopped' }),
      ...(offline && { queuePauseReason: 'offline' }),
    }))
    // Flushing comes after the change, so that it finds the message and its pause in the queue.
    get().flushQueue(id)
    get().recheckExecutionGate(id)
  }

  /** A message for the open chat; null, with a notice, when the main process would refuse it. */
  function checkedMessage(
    agentId: string,
    text: string,
    attachments: QueuedMessage['attachments'],
    id: string = crypto.randomUUID(),
  ) {
    const state = get()
    const key = composerKey(state)
    const cwd = state.cwdOverrides[key]
    // An empty folder is a choice of its own and is kept; only undefined leaves the field out.
    const message: QueuedMessage = {
      id,
      agentId,
      text,
      attachments,
      ...(cwd !== undefined && { cwd }),
      ...chosenModel(state, key),
    }
    // Checked ahead of the schema, so that the notice can give both numbers and a way out.
    if (text.length > MAX_MESSAGE) {
      const [most, length] = [MAX_MESSAGE, text.length].map(count => count.toLocaleString())
      // In many scripts a character has two bytes or three, and a file is measured by them.
      const isTooBig = new Blob([text]).size > MAX_TEXT_LENGTH
      const way = isTooBig ? 'Save it as a file and choose its folder below' : 'Attach the text as a file'
      set({ notice: `A message can have ${most} characters, and this one has ${length}. ${way}.` })
      return null
    }
    try {
      // Run only for what it throws: the parsed result is dropped, and the message is returned as
      // it was built.
      chatRequests.sendMessage.parse('sendMessage', [
        sendInput(state, { agentId, conversationId: state.activeId }, message),
      ])
      return message
    } catch (error) {
      set({ notice: messageOf(error) })
      return null
    }
  }

  return {
    async send(typed, extra = [], snapshot) {
      const notice = (text: string) => set({ notice: text })
      const before = get()
      if (snapshot && !composerMatches(before, snapshot)) {
        return notice(
          "The chat or draft changed while the GIF loaded. Nothing was sent. Choose the GIF again when you're ready.",
        )
      }
      // Without a ready connection only an open chat with a known agent and backend goes on, as
      // its queue can hold the message. A new chat returns silently and keeps its draft.
      if (!isReady(before) && !(before.activeId && before.agentId && before.backendIdentity)) return
      if (before.attachmentReads > 0) return notice('Attachments are still being prepared. Wait before sending.')
      const own = before.attachments[composerKey(before)] ?? []
      const attachments = [...own, ...extra]
      if (attachments.length > MAX_ATTACHMENTS) {
        return notice(
          `Up to ${MAX_ATTACHMENTS} attachments per message, including GIF frames. Remove an attachment and try again.`,
        )
      }
      let text = typed.trim()
      if (!text && attachments.length === 0) return
      // This has to come before the message is queued, since a hold counts as stale only while the
      // queue is empty.
      get().dropStaleEmptyHold(composerKey(before))
      // With attachments in the composer, a line like '/new' is an ordinary message.
      const command = own.length === 0 ? readSlash(text) : undefined
      if (command) {
        const entered = get().enterCommand(command, text)
        // A string is the text to send in the command's place; with anything else the command ends
        // here.
        if (typeof entered !== 'string') return entered
        text = entered
      }

      const state = get()
      const { activeId, agentId, pendingFirstMessage } = state
      // While a first message is pending there is no chat yet for a second one, which stays in the
      // composer.
      if (!agentId || (!activeId && pendingFirstMessage)) return
      // A draft without an id passes undefined, and checkedMessage then makes a new one.
      const message = checkedMessage(agentId, text, attachments, state.draftIds[composerKey(state)])
      if (!message) return
      set(clearComposer(state, composerKey(state)))
      // During a recovery even a new chat's message is queued, under its composer key.
      if (activeId || isRecovering(state)) enqueue(composerKey(state), message)
      else await get().dispatch({ agentId, conversationId: null }, message)
    },

    sendAlone(text) {
      const { activeId, agentId } = get()
      // The composer's folder and model go along, but its text and attachments are neither sent
      // nor cleared.
      const message = activeId && agentId && checkedMessage(agentId, text, [])
      if (!message) return
      get().dropStaleEmptyHold(activeId)
      enqueue(activeId, message)
    },
  }
}
