// Helpers go on after the reply that sent them off. What the record shows as running is compared with the runtime.
import { runtimeScope } from '../../live/runtime-scope.ts'
import { subagentSnapshot } from '../../runtime/control-probes.ts'
import { every } from '../../system/every.ts'
import type { Execution } from '../execution.ts'

const CHECK_MS = 10_000
const LONGEST_WATCH_MS = 60 * 60_000

/** Brings the record of the chat's helpers up to date. */
export async function settleHelpers(execution: Execution, chatId: string): Promise<void> {
  const { live, states } = execution
  const { control, helpers, settings, turns } = live
  if (settings.getConnectionConfig().backend === 'cloud') {
    await execution.getConversationExecution(chatId)
    return
  }
  const { observed, status } = states.getExecutionState(chatId)
  const runsHere =
    states.conversationTarget(chatId).kind === 'desktop' && observed?.kind !== 'cloud' && status !== 'blocked'
  const agentId = live.agentIdFor(chatId)
  if (!runsHere || !agentId || turns.has(chatId) || !helpers.hasRunningHelpers(chatId)) return
  const snapshot = await subagentSnapshot(control, runtimeScope(chatId, agentId))
  if (snapshot) helpers.settleFromSnapshot(chatId, snapshot)
}

/** Checks the helpers of a finished reply until none runs any more. */
export function watchHelpers(execution: Execution, chatId: string): void {
  const { clock, helpers, helperWatches, turns } = execution.live
  if (helperWatches.has(chatId) || !helpers.hasRunningHelpers(chatId)) return
  const end = clock.now() + LONGEST_WATCH_MS
  const stop = every(clock, CHECK_MS, () => {
    if (turns.has(chatId)) return
    if (clock.now() > end || !helpers.hasRunningHelpers(chatId)) {
      stop()
      helperWatches.delete(chatId)
    } else {
      settleHelpers(execution, chatId).catch(() => {})
    }
  })
  helperWatches.set(chatId, stop)
}
