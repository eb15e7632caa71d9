import type { MoveState } from '../../bridge/records/execution.ts'

const MOVING = ['requested', 'unconfirmed', 'waiting-source', 'starting', 'connecting']
const MAY_BE_RETRIED = ['unconfirmed', 'failed', 'unobserved']

export const isMoving = (move: MoveState | undefined) => move !== undefined && MOVING.includes(move.phase)

/** The same place may be chosen again when its last move didn't end well, or can't be told to have ended. */
export const isRetryOfSamePlace = (move: MoveState | undefined, placeId: string) =>
  move !== undefined && move.place.id === placeId && MAY_BE_RETRIED.includes(move.phase)
