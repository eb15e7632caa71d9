/*
 * Runs the desktop access check on invented chats and sorts its result into three words. Each row
 * of the table describes a situation, outcome() builds from it an execution with a live and a
 * states part, and the check's return or error message becomes "allowed", "cloud" or "not here".
 * By default the account is on the cloud, the target is the desktop and no reply is live, so a row
 * states just what differs.
 */
import { expect, test } from 'vitest'
import type { ExecutionState, ExecutionTarget } from '../../bridge/records/execution.ts'
import { assertConversationDesktopAccess } from './desktop-access.ts'
import type { Execution } from './execution.ts'
import { newExecutionState } from './execution-states.ts'

interface Situation {
  state?: Partial<ExecutionState>
  target?: ExecutionTarget['kind']
  /** What the live reply of the chat is; absent without one. */
  turn?: object
  onCloud?: boolean
}

function outcome({ state = {}, target = 'desktop', turn, onCloud = true }: Situation): string {
  const execution = {
    live: {
      connection: { cloudLink: onCloud ? {} : null },
      turns: new Map(turn && [['chat', turn]]),
      destinationTurns: new Map(),
    },
    states: {
      // The row's fields come last and so override those of a chat that nobody has chosen a place
      // for or seen.
      getExecutionState: () => ({ ...newExecutionState('chat', 1), ...state }),
      conversationTarget: () => ({ kind: target }),
      isHere: (connectionId: string | null) => connectionId?.startsWith('app-server') === true,
    },
  }
  try {
    assertConversationDesktopAccess(execution as unknown as Execution, 'chat')
    return 'allowed'
  } catch (error) {
    // The start of the message tells the two refusals apart; any other error counts as "not here".
    return (error as Error).message.startsWith('This file or command belongs to Cloud.') ? 'cloud' : 'not here'
  }
}

const seen = (kind: 'computer' | 'cloud') => ({ kind, connectionId: 'conn-1', observedAt: 0 })
/**
 * A moveFrom of conn-1 is neither null nor app-server-1, so it cancels this proof of a last reply
 * here.
 */
const desktop = { provenance: 'desktop', desktopConnectionId: 'app-server-1' } as const

test.each<[string, Situation, string]>([
  ['of this computer alone', { onCloud: false }, 'allowed'],
  ['that never ran here', {}, 'not here'],
  ['that ran here last', { state: desktop }, 'allowed'],
  ['that runs here now', { turn: {} }, 'allowed'],
  ['whose reply may have gone on elsewhere', { turn: { handoffBlocked: true } }, 'not here'],
  [
    'taken from another computer on purpose',
    { state: { ...desktop, moveFrom: { connectionId: 'conn-1' } } },
    'not here',
  ],
  ['that is blocked', { state: { ...desktop, status: 'blocked' } }, 'not here'],
  ['meant for another computer', { state: desktop, target: 'computer' }, 'not here'],
  ['meant for a sandbox', { state: desktop, target: 'cloud' }, 'cloud'],
  ['seen in a sandbox', { state: { ...desktop, observed: seen('cloud') } }, 'cloud'],
])('access to a chat %s', (_, situation, expected) => {
  expect(outcome(situation)).toBe(expected)
})
