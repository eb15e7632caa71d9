import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import { runtimeScope } from '../../live/runtime-scope.ts'
import type { Execution } from '../execution.ts'
import { isStoppedByPerson, stopReason } from '../stop-reason.ts'
import { MessageWait } from './message-wait.ts'
import type { RuntimeStatusReply } from './owner-evidence.ts'
import { AdmissionUnsettled, isBusyElsewhere, readRuntimeStatus, statusReadNeedsThePerson } from './ownership.ts'

const BUSY_CHECK_MS = 4000
const BUSY_ELSEWHERE_ACTIVITY =
  'Busy in this chat somewhere else (for example a Telegram or Discord bot on another computer). Your message goes as soon as that finishes.'
const STOPPED = "Not sent: you stopped it while this chat was busy somewhere else. It's back in the message box."
const NOT_CHECKED =
  "Couldn't check whether this chat is already running elsewhere. Nothing was sent to the selected computer; try again when Letta is reachable."

/**
 * Holds a message back, for as long as it takes, while Ruror Oviva reports the chat busy at another place. Gives the
 * status by which it's free, so that whoever asks next for its owner needn't read it again. `leaves`: the message is for
 * another computer, which can't take it while a schedule has a reply written here.
 */
export async function waitWhileBusyElsewhere(
  execution: Execution,
  { id: conversationId, agentId }: Pick<ConversationSummary, 'id' | 'agentId'>,
  signal: AbortSignal,
  leaves = false,
): Promise<RuntimeStatusReply | undefined> {
  const { live, states, destinations } = execution
  const link = live.connection.cloudLink
  if (!link) return undefined
  const scope = runtimeScope(conversationId, agentId)
  const waiting = new MessageWait(execution, conversationId)
  const throwIfStopped = () => {
    if (signal.aborted) throw waiting.hasBegun && isStoppedByPerson(signal) ? new Error(STOPPED) : stopReason(signal)
  }
  try {
    for (;;) {
      throwIfStopped()
      const reply = await unlessAborted(readRuntimeStatus(link, scope), signal).catch(failure => {
        throwIfStopped()
        // Without a chosen computer the reply runs here, and whoever has the chat is asked about again.
        if (!states.executionTarget()) return undefined
        throw statusReadNeedsThePerson(failure) ? new Error(NOT_CHECKED) : new AdmissionUnsettled(NOT_CHECKED)
      })
      throwIfStopped()
      const takenFrom = states.getExecutionState(conversationId).moveFrom?.connectionId
      if (!reply || !(await isBusyElsewhere(live, reply, scope, { takenFrom, leaves }))) {
        waiting.goOn()
        return reply
      }
      // It may be busy with a question that only this application can ask.
      destinations.follow(conversationId, reply, scope)
      if (!waiting.hasBegun) console.log(`[turn] ${conversationId}: busy elsewhere, holding the message`)
      await waiting.pause(BUSY_ELSEWHERE_ACTIVITY, BUSY_CHECK_MS, signal).catch(throwIfStopped)
    }
  } finally {
    waiting.end()
  }
}
