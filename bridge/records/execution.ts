/** Where a chat's turns are meant to run. */
export type ExecutionTarget =
  | { kind: 'follow-owner' | 'default' | 'desktop' | 'desktop-listener' | 'cloud' }
  | { kind: 'computer'; deviceId: string; name: string }

/** Who was last reported as running the chat. */
export interface ExecutionObservation {
  kind: 'desktop' | 'cloud' | 'computer'
  connectionId: string
  deviceId?: string
  name?: string
  observedAt: number
}

/** A message whose fate isn't settled: while it stands, nothing is sent again. */
export interface PendingDelivery {
  agentId: string
  conversationId: string
  clientMessageId: string
  superRunId?: string
  workflowId?: string
}

export interface ExecutionState {
  conversationId: string
  selected: ExecutionTarget
  provenance?: 'desktop' | 'selected' | 'owner'
  selectedConnectionId?: string
  desktopConnectionId?: string
  moveFrom?: { connectionId: string | null }
  observed: ExecutionObservation | null
  status: 'unknown' | 'confirmed' | 'blocked'
  detail?: string
  pendingDelivery?: PendingDelivery
  revision: number
}

export interface MoveControls {
  stop: 'available' | 'unavailable' | 'at-destination'
  reason?: string
}

export interface MoveState {
  conversationId: string
  moveId: string | null
  place: { id: string; name: string }
  phase: string
  location: 'source' | 'destination' | 'unknown'
  error?: string
  /** The chat was given a place, or has run elsewhere, since this move came to rest. */
  leftBehind?: true
  revision: number
}

/** What the window is told of a chat's execution; an absent flag means false. */
export interface ExecutionView extends ExecutionState {
  requiresDestination?: boolean
  followsOwner?: boolean
  canFollowCurrentOwner?: boolean
  canMoveExecution?: boolean
  controls?: MoveControls
  move?: MoveState
}
