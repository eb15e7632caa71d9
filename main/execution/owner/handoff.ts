// A reply on Ruror Oviva may go on at another runtime. It's then neither finished nor controlled from here.

import { describeError } from '../../../bridge/describe-error.ts'
import type { ActivityPhase } from '../../../bridge/records/chat.ts'
import type { Turn } from '../../live/turn.ts'
import { every } from '../../system/every.ts'
import { currentAccount } from '../account.ts'
import type { Execution } from '../execution.ts'
import { executionScope, readRuntimeStatus } from './ownership.ts'

const OBSERVE_MS = 3000
const NO_IDENTITY =
  'The hosted source did not provide a unique connection identity; automatic handoff observation is unavailable.'
const NOT_CONFIRMED =
  'Execution ownership cannot be confirmed. The native turn may still be running; queued messages and source controls are held until it can be checked in Letta.'
const ELSEWHERE =
  'This conversation moved to another runtime. Native continuation may still be running; Tallowmere cannot safely own its approvals or Stop control. Use that runtime to continue or stop it. Queued messages are held.'
const MOVED_ON =
  "Letta stopped taking this reply's results: the chat moved on without it. It may have carried on somewhere else your companion runs (for example Letta's Cloud sandbox). The chat now shows what Letta holds; send your message again if nothing more appears."

/** Holds the chat of a reply whose end nobody here will learn of. */
export function blockHandoffControls(
  execution: Execution,
  turn: Turn,
  detail: string,
  phase: ActivityPhase = 'held',
): void {
  if (turn.handoffBlocked || turn.finished) return
  const { conversationId } = turn
  turn.handoffBlocked = true
  turn.executionObserver?.()
  turn.executionObserver = null
  // No answer gets there from here any more. Whoever follows the reply where it goes on asks anew.
  for (const requestId of turn.approvals.keys()) {
    execution.live.emit({ type: 'approval.resolved', conversationId, requestId })
  }
  turn.approvals.clear()
  try {
    execution.publish(conversationId, execution.states.blockExecution(conversationId, detail))
  } catch (error) {
    console.warn(`[turn] ${conversationId}: the hold could not be saved: ${describeError(error)}`)
  }
  turn.setActivity(detail, phase)
  execution.held.follow(conversationId)
}

/** While a reply runs at another place, makes sure again and again that the conversation is still that place's. */
export function observeTurnExecution(execution: Execution, turn: Turn): void {
  const { live, states } = execution
  const { conversationId: chatId, executionConnectionId } = turn
  if (!turn.executionClient || !live.connection.cloudLink || turn.finished) return
  if (!executionConnectionId) {
    execution.publish(chatId, states.markExecutionUnknown(chatId, NO_IDENTITY))
    return
  }
  const account = currentAccount(live)
  let isChecking = false

  async function check(): Promise<void> {
    const { view, isFresh } = await execution.readExecution(chatId)
    if (!isFresh || turn.stopped || currentAccount(live) !== account) return
    if (view.status !== 'confirmed' || !view.observed) {
      if (!turn.nativeTeleportPending) blockHandoffControls(execution, turn, NOT_CONFIRMED)
    } else if (view.observed.connectionId !== executionConnectionId) {
      blockHandoffControls(execution, turn, ELSEWHERE)
    }
  }

  turn.executionObserver = every(live.clock, OBSERVE_MS, async () => {
    if (currentAccount(live) !== account) return turn.executionObserver?.()
    if (isChecking) return
    isChecking = true
    await check().catch(() => {})
    isChecking = false
  })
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
