import { setTimeout as wait } from 'node:timers/promises'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import { runtimeScope } from '../../live/runtime-scope.ts'
import type { Execution } from '../execution.ts'
import { isStoppedByPerson, stopReason } from '../stop-reason.ts'
import { AdmissionUnsettled, busyElsewhere, statusReadNeedsThePerson } from './ownership.ts'

const BUSY_CHECK_MS = 4000
const BUSY_ELSEWHERE_ACTIVITY =
  'Busy in this chat somewhere else (for example a Telegram or Discord bot on another computer). Your message goes as soon as that finishes.'
const STOPPED = "Not sent: you stopped it while this chat was busy somewhere else. It's back in the message box."
const NOT_CHECKED =
  "Couldn't check whether this chat is already running elsewhere. Nothing was sent to the selected computer; try again when Letta is reachable."

/** Holds a message back, for as long as it takes, while Ruror Oviva reports the chat busy at another place. */
export async function waitWhileBusyElsewhere(
  execution: Execution,
  { id: conversationId, agentId }: Pick<ConversationSummary, 'id' | 'agentId'>,
  signal: AbortSignal,
): Promise<void> {
  const { live, states } = execution
  if (!live.connection.cloudLink) return
  const scope = runtimeScope(conversationId, agentId)
  let waited = false
  const throwIfStopped = () => {
    if (signal.aborted) throw waited && isStoppedByPerson(signal) ? new Error(STOPPED) : stopReason(signal)
  }
  try {
    for (;;) {
      throwIfStopped()
      const busy = await unlessAborted(busyElsewhere(live, scope), signal).catch(failure => {
        throwIfStopped()
        // Without a chosen computer the reply runs here, and whoever has the chat is asked about again.
        if (!states.executionTarget()) return false
        throw statusReadNeedsThePerson(failure) ? new Error(NOT_CHECKED) : new AdmissionUnsettled(NOT_CHECKED)
      })
      throwIfStopped()
      if (!busy) break
      live.preparingActivity.set(conversationId, BUSY_ELSEWHERE_ACTIVITY)
      if (!waited) {
        console.log(`[turn] ${conversationId}: busy elsewhere, holding the message`)
        // Stop ends the wait.
        execution.announce(conversationId)
      }
      waited = true
      live.emit({ type: 'turn.activity', conversationId, activity: BUSY_ELSEWHERE_ACTIVITY })
      await wait(BUSY_CHECK_MS, undefined, { signal }).catch(throwIfStopped)
    }
    if (waited) live.emit({ type: 'turn.activity', conversationId, activity: 'Starting', phase: 'starting' })
  } finally {
    live.preparingActivity.delete(conversationId)
    if (waited) execution.announce(conversationId)
  }
}
