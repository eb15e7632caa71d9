/*
 * Runs withOwnerRouting over a table of chat states. Each row lays a few fields over a fresh
 * execution state, and the result must say whether the chat has to ask for a place and whether its
 * message follows the owner. The facts passed in are built by hand and hold no turns, so the state
 * and the conversation's target decide each row.
 */
import { expect, test } from 'vitest'
import type { ExecutionState } from '../../../bridge/records/execution.ts'
import type { ExecutionFacts } from '../execution-base.ts'
import { newExecutionState } from '../execution-states.ts'
import { IDLE } from './owner-evidence.ts'
import { withOwnerRouting } from './owner-routing.ts'

/**
 * With empty turns, hasAcceptedDesktopTurn returns before it needs control or settings, which are
 * absent here.
 */
const places = (cloudLink: object | null, target = 'desktop') =>
  ({
    live: { connection: { cloudLink }, turns: new Map(), destinationTurns: new Map() },
    states: { conversationTarget: () => ({ kind: target }), isHere: (id: string | null) => id === 'app-server-0' },
  }) as unknown as ExecutionFacts

const seen = (connectionId: string) => ({
  status: 'confirmed' as const,
  observed: { kind: 'computer' as const, connectionId, observedAt: 0 },
})
/**
 * Differs from app-server-0, the one id that isHere accepts.
 */
const desktop = { provenance: 'desktop' as const, desktopConnectionId: 'app-server-1' }
const pendingDelivery = { agentId: 'wren', conversationId: 'chat', clientMessageId: 'mine' }

// The booleans are requiresDestination and followsOwner. For an unplaced chat, 'conn-1' passes the
// prefix test in followsUnplaced, while 'other' fails it and leaves the chat unsettled.
test.each<[string, Partial<ExecutionState>, boolean, boolean]>([
  ['is new', {}, false, false],
  ['was never placed and runs on a registered computer', seen('conn-1'), false, true],
  ['runs at something unknown', seen('other'), true, false],
  ['ran here last and is idle', { ...desktop, detail: IDLE }, false, false],
  ['ran here last, but the evidence is stale', { ...desktop, detail: 'Stale.' }, true, false],
  ['runs here', { ...desktop, ...seen('app-server-1') }, false, false],
  ['runs here, where nobody wrote before', seen('app-server-0'), false, false],
  ['has just run in another application', { ...desktop, ...seen('app-server-2') }, false, false],
  ['ran here last, under another name', { ...desktop, ...seen('app-server-0') }, false, false],
  ['ran here last and was taken over', { ...desktop, ...seen('other') }, true, false],
  ['was taken from its owner on purpose', { moveFrom: { connectionId: 'other' }, ...seen('other') }, false, false],
  ['has a message on its way', { status: 'blocked', pendingDelivery }, false, true],
  ['is blocked', { status: 'blocked', detail: 'Held.' }, true, false],
  ['follows its owner', { selected: { kind: 'follow-owner' }, provenance: 'owner', ...seen('conn-1') }, false, true],
])('a chat that %s', (_, changes, requiresDestination, followsOwner) => {
  const state = { ...newExecutionState('chat', 1), ...changes }
  expect(withOwnerRouting(places({}), state)).toEqual({ ...state, requiresDestination, followsOwner })
  // Without a cloud link no row may ask for a place, however unsettled its state.
  expect(withOwnerRouting(places(null), state).requiresDestination).toBe(false)
})
