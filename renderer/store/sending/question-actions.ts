/*
 * Puts the person's answers into the open chat's queue as a message, ahead of what waits there,
 * and then asks the queue to send. Without an open chat nothing happens.
 */
import type { QuestionActions } from '../actions.ts'
import type { StoreTools } from '../store-tools.ts'
import { prepareAskUserQuestionNotif } from './question-answers.ts'
import { isReady } from './queue-holds.ts'

export const questionActions = ({ get, set, chat, changeChat }: StoreTools): QuestionActions => ({
  answerQuestion(toolCallId, questions, answers) {
    const { activeId, agentId } = get()
    if (!activeId) return
    const message = {
      id: crypto.randomUUID(),
      ...(agentId && { agentId }),
      text: prepareAskUserQuestionNotif(toolCallId, questions, answers),
      attachments: [],
    }
    // This comes before the message is added, because a hold is dropped here while the queue is
    // still empty.
    get().dropStaleEmptyHold(activeId)
    // The companion waits for it, so it goes ahead of what is queued.
    changeChat(activeId, ({ queue }) => ({ queue: [message, ...queue] }))
    if (!isReady(get()) && !chat(activeId).queuePauseReason) {
      set({
        notice: "You're offline, so your answer is waiting in the queue. It goes as soon as you're connected again.",
      })
    }
    get().flushQueue(activeId)
    get().recheckExecutionGate(activeId)
  },
})
