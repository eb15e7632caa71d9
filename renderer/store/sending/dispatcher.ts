// One attempt at sending a message, and what follows from how it ended.

import { rowIdentity } from '../../../bridge/chat/row-identity.ts'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import type { RequestFailure } from '../../../bridge/reply.ts'
import { backToComposer, carryNewChatComposer, newChatKey } from '../composer/composer.ts'
import { upsertConversation } from '../conversation-list.ts'
import { refusalOf } from '../request-failure.ts'
import { upsertRows } from '../rows/row-merging.ts'
import type { ShownRow, ShownUserRow } from '../rows/rows.ts'
import type { ChatState, QueuedMessage, QueuePauseReason } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { IDLE } from '../turn-end.ts'
import { type Address, followsOwner, isPending, readReply, sendInput, shownMessage } from './delivery.ts'
import { parseAskUserQuestionNotif } from './question-answers.ts'
import type { SendRetries } from './send-retries.ts'
import { doubtLastMessage } from './unreceived-message.ts'

interface Attempt {
  to: Address
  /** The chat's id, or the new chat's composer key. */
  key: string
  message: QueuedMessage
  /**
   * Compared by identity with `pendingFirstMessage`, so one attempt must keep this same object
   * from start to end.
   */
  row: ShownUserRow
}

/**
 * Returns the function that makes an attempt. It shows the message before sending it, then passes
 * the outcome to `accepted` or `failed`, and in the end checks whether the turn has failed
 * already.
 */
export function dispatcher(tools: StoreTools, retries: SendRetries) {
  const { bridge, clock, get, set, chat, changeChat, sameEpoch, turns, unsent } = tools

  function show({ to, row, message }: Attempt) {
    // A new chat has no id to keep rows under, so its first message waits outside the chats until
    // the reply names one.
    if (!to.conversationId) return set({ pendingFirstMessage: row })
    turns.noteTurnChange(to.conversationId)
    changeChat(to.conversationId, ({ rows }) => ({
      ...IDLE,
      rows: upsertRows(rows, [row]),
      running: true,
      ...beginning(message),
      error: null,
    }))
  }

  // Clears only this attempt's row: if another first message has been written since, that one
  // stays.
  const dropFirstMessage = (row: ShownUserRow) =>
    set(({ pendingFirstMessage }) => (pendingFirstMessage === row ? { pendingFirstMessage: null } : {}))

  function accepted({ to, message, row }: Attempt, reply: ConversationSummary) {
    const hasModel = message.model && !followsOwner(get(), to.conversationId)
    const conversation = hasModel ? { ...reply, model: message.model ?? null } : reply
    // The list shows the selected companion's chats, so a reply for another companion is not put
    // into it.
    if (get().agentId === to.agentId) {
      set(({ conversations }) => ({ conversations: upsertConversation(conversations, conversation) }))
    }
    if (hasModel && conversation.main) {
      // The main chat's model is the companion's, with which new chats begin.
      const { model, effort } = conversation
      set(({ agents }) => ({ agents: agents.map(one => (one.id === to.agentId ? { ...one, model, effort } : one)) }))
    }
    if (!to.conversationId) created(to.agentId, conversation.id, row)
  }

  /** A new chat opens when the person is still where they wrote its first message. */
  function created(agentId: string, id: string, row: ShownUserRow) {
    const state = get()
    const opens = state.agentId === agentId && state.pendingFirstMessage === row && !state.activeId
    // Merged the other way round than in `show`: the sent row is the base and rows the chat
    // already has are laid over it, as events may have come before this reply.
    changeChat(id, ({ rows }) => ({ rows: upsertRows([row], rows), loaded: true }))
    if (!opens) return dropFirstMessage(row)
    set({ activeId: id, pendingFirstMessage: null, ...carryNewChatComposer(state, newChatKey(agentId), id) })
    if (state.view === 'chat') get().openChat(id)
  }

  // An undelivered message ends in one of three ways. If the main process still has it pending,
  // its row stays and the queue pauses. With an unreadable attachment it goes back to the
  // composer. Otherwise it returns to the queue, to be retried later or held with a reason.
  function failed({ to, key, message, row }: Attempt, refusal: RequestFailure, sameOne: boolean) {
    const { execution, stopRequested } = chat(key)
    const { message: notice, outcome, reason } = refusal
    if (to.conversationId && isPending(execution?.pendingDelivery, to, message.id)) {
      // The main process follows it from here.
      set({ notice })
      return changeChat(key, { queuePauseReason: 'delivery' })
    }
    const heldReason = reason === 'destination-required' ? reason : undefined
    // A chat without a record was archived meanwhile.
    const mayRetry = sameOne && !stopRequested && to.conversationId !== null && key in get().chats
    const again = reason === 'retry-later' && mayRetry

    dropFirstMessage(row)
    // False only for the optimistic row of this message. A confirmed row with the same `otid`
    // stays.
    const stands = (shown: ShownRow) => shown.kind !== 'user' || !shown.optimistic || shown.otid !== message.id
    if (reason === 'unreadable-attachment') {
      // In the queue it could only fail again, or be thrown away with all that is good in it.
      changeChat(key, ({ rows, queue }) => ({
        ...(sameOne && IDLE),
        rows: rows.filter(stands),
        ...(queue.length > 0 && { queuePauseReason: 'failed-send' }),
      }))
      retries.forget(key, message.id)
      return set(state => ({ ...backToComposer(state, key, message), notice }))
    }
    // The message goes back to the front, so the order written is kept: `one` failing before a
    // queued `two` gives `one`, `two`. If it is already queued, the queue is left alone, so it
    // can't be sent twice from there.
    changeChat(key, ({ rows, queue }) => ({
      ...(sameOne && IDLE),
      rows: rows.filter(stands),
      queue: queue.some(({ id }) => id === message.id)
        ? queue
        : [{ ...message, deliveryUnconfirmed: outcome === 'unknown', heldReason, refusal: notice }, ...queue],
      ...(!again && { queuePauseReason: pauseReason(message, heldReason) }),
    }))
    if (again) retries.wait(key, message.id)
    else retries.forget(key, message.id)
    // A retry that comes soon passes without a notice; one that takes long is told like a final
    // failure.
    if (!again || retries.takesLong(message.id)) set({ notice })
  }

  /** Its turn may have failed before the attempt's own reply came. */
  function doubtIfFailed(id: string) {
    // Has to follow `unsent.ended`, because the doubt is judged with `isUnderway`, and this
    // message should no longer count as underway.
    const doubt = doubtLastMessage(chat(id), unsent.isUnderway)
    if (!doubt.rows) return
    changeChat(id, doubt)
    if (chat(id).loaded) void get().loadHistory(id, { quiet: true })
  }

  return async (to: Address, queued: QueuedMessage): Promise<void> => {
    const { backendIdentity } = get()
    const sameOne = sameEpoch()
    const key = to.conversationId ?? newChatKey(to.agentId)
    // The last row that is not merely an optimistic user message. Its identity goes along as
    // `triedAfter`, marking where the transcript stood before this attempt.
    const last = chat(key).rows.findLast(row => row.kind !== 'user' || !row.optimistic)
    const message = { ...queued, ...(last && { triedAfter: rowIdentity(last) }) }
    const attempt = { to, key, message, row: shownMessage(message, clock.now()) }
    const input = sendInput(get(), to, message)
    unsent.began(key, message)
    show(attempt)
    let conversation: ConversationSummary
    try {
      conversation = readReply(await bridge.sendMessage(input), to.conversationId, message.id)
    } catch (error) {
      const refusal = refusalOf(error)
      // An error can still mean that the message was taken. Then `failed` is skipped: the row
      // stays and nothing returns to the queue.
      const isTaken = refusal.outcome === 'done'
      unsent.ended(message.id, isTaken)
      // With another account or connection the chat is gone, and the message with it.
      if (!isTaken && get().backendIdentity === backendIdentity) failed(attempt, refusal, sameOne())
      return doubtIfFailed(key)
    }
    unsent.ended(message.id, true)
    retries.forget(key, message.id)
    // A reply from before a change of epoch is not written into the lists; only the waiting first
    // row is removed.
    if (sameOne()) accepted(attempt, conversation)
    else dropFirstMessage(attempt.row)
    doubtIfFailed(conversation.id)
  }
}

/** What is tried again says why it has to be. */
const beginning = ({ refusal }: QueuedMessage): Pick<ChatState, 'activity' | 'activityPhase'> =>
  refusal
    ? { activity: `Trying again: ${refusal.replace(/\.$/, '')}`, activityPhase: 'retry' }
    : { activity: 'Starting' }

/**
 * An answer to a question pauses as `error` whatever the refusal was: even `destination-required`
 * gives way to it. Other messages keep their held reason, or get `failed-send`.
 */
const pauseReason = ({ text }: QueuedMessage, heldReason: QueuedMessage['heldReason']): QueuePauseReason =>
  parseAskUserQuestionNotif(text).length > 0 ? 'error' : (heldReason ?? 'failed-send')
