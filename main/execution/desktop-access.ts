// Guards what a chat can open or run on this computer: its files, and the runtime that carries out its commands. On Ruror
// Oviva a chat may run on another computer, and the paths in it are then that computer's. Here the same path would lead
// to another file, and the same command would change the wrong computer. So the chat must be known to run here; that it
// isn't known to run elsewhere is not enough.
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

  // A reply that runs here now is the best proof, unless the service has seen another connection since.
  const turn = live.turns.get(chatId)
  const hasTurnHere = turn && !turn.executionClient && !turn.finished && !turn.stopped && !turn.handoffBlocked
  const runsHereNow = hasTurnHere === true && (!observed || observed.connectionId === 'app-server')
  // The last reply ran here, and the person hasn't taken the chat over from another computer since: until the next reply
  // has begun, what the chat tells of is still over there.
  const wasTakenOver = moveFrom !== undefined && ![null, desktopConnectionId].includes(moveFrom.connectionId)
  const ranHereLast = provenance === 'desktop' && !wasTakenOver
  // Only Ruror Oviva lets a chat change its computer.
  const isKnownHere = !live.connection.cloudLink || ranHereLast || runsHereNow
  const runsElsewhere = !runsHereNow && withOwnerRouting(execution, state).followsOwner === true
  if (!isKnownHere || runsElsewhere || status === 'blocked' || target !== 'desktop') throw new Error(NOT_HERE)
}
