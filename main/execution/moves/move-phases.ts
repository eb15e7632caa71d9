// The phases of a move, and where each leaves the conversation.
import type { MoveState } from '../../../bridge/records/execution.ts'

type Location = MoveState['location']

export const PHASES = [
  'requested',
  /** The answer to the request never came: the move may have begun. */
  'unconfirmed',
  'waiting-source',
  'starting',
  /** It has moved, and the application is attaching to the destination. */
  'connecting',
  'attached',
  /** It has moved, and the destination isn't watched. */
  'unobserved',
  'failed',
] as const

export type MovePhase = (typeof PHASES)[number]

export const moveInFlight = (phase: MovePhase) =>
  ['requested', 'unconfirmed', 'waiting-source', 'starting'].includes(phase)

export const moveSettled = (phase: MovePhase) => ['attached', 'unobserved', 'failed'].includes(phase)

export function assumedLocation(phase: MovePhase): Location {
  if (phase === 'waiting-source' || phase === 'failed') return 'source'
  return moveInFlight(phase) ? 'unknown' : 'destination'
}
