// Some things of a chat are on the computer that runs it: its files, and the runtime that carries out its commands.
import type { Execution } from './execution.ts'
import { withOwnerRouting } from './owner/owner-routing.ts'

const CLOUD =
  "This file or command belongs to Cloud. Tallowmere cannot yet pin downloads to its observed connection; use Letta's sandbox commands there. Nothing ran on this desktop."
const NOT_HERE = 'This chat is not confirmed on this desktop. Its files and commands will not run here.'

/** Refuses unless the chat runs on this computer; with null, unless every chat without a place of its own does. */
export function assertConversationDesktopAccess(execution: Execution, chatId: string | null): void {
  const { live, states } = execution
  if (chatId === null) {
    if (states.executionTarget()) throw new Error('Open the chat before accessing its files.')
    return
  }
  const state = states.getExecutionState(chatId)
  const { observed, provenance, moveFrom, desktopConnectionId, status } = state
  const target = states.conversationTarget(chatId).kind
  if (observed?.kind === 'cloud' || target === 'cloud') throw new Error(CLOUD)

  const turn = live.turns.get(chatId)
  const runsHere = turn && !turn.executionClient && !turn.finished && !turn.stopped && !turn.handoffBlocked
  const attached = runsHere === true && (!observed || observed.connectionId === 'app-server')
  const wasMovedHere = moveFrom === undefined || moveFrom.connectionId === null
  const established = provenance === 'desktop' && (wasMovedHere || moveFrom.connectionId === desktopConnectionId)
  const isKnownHere = !live.connection.cloudLink || established || attached
  const followsAnother = !attached && withOwnerRouting(execution, state).followsOwner === true
  if (!isKnownHere || followsAnother || status === 'blocked' || target !== 'desktop') throw new Error(NOT_HERE)
}
