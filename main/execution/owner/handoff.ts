// A reply on Ruror Oviva may go on at another runtime. It's then neither finished nor controlled from here.
import { describeError } from '../../../bridge/describe-error.ts'
import type { Turn } from '../../live/turn.ts'
import type { Execution } from '../execution.ts'
import { executionScope, readRuntimeStatus } from './ownership.ts'

const MOVED_ON =
  "Letta stopped taking this reply's results: the chat moved on without it. It may have carried on somewhere else your companion runs (for example Letta's Cloud sandbox). The chat now shows what Letta holds; send your message again if nothing more appears."

/** Holds the chat of a reply whose end nobody here will learn of. */
export function blockHandoffControls(execution: Execution, turn: Turn, detail: string): void {
  if (turn.handoffBlocked || turn.finished) return
  const { conversationId } = turn
  turn.handoffBlocked = true
  turn.executionObserver?.()
  turn.executionObserver = null
  try {
    execution.publish(conversationId, execution.states.blockExecution(conversationId, detail))
  } catch (error) {
    console.warn(`[turn] ${conversationId}: the hold could not be saved: ${describeError(error)}`)
  }
  turn.setActivity(detail, 'held')
  execution.held.follow(conversationId)
}

/** Whether the failure says that the conversation moved on. */
export const isHandoffError = (error: string) => /invalid tool call ids|conflicting listener/i.test(error)

export const explainTurnError = (error: string) => (isHandoffError(error) ? MOVED_ON : error)

/** Notes in the log who has the chat now. */
export async function logHandoff({ live }: Execution, chatId: string): Promise<void> {
  const link = live.connection.cloudLink
  if (!link) return
  const status = await executionScope(live, chatId)
    .then(scope => readRuntimeStatus(link, scope))
    .then(JSON.stringify, describeError)
  console.warn(`[turn] ${chatId}: handed elsewhere: ${status}`)
}
