import type { LongWork } from '../../bridge/records/long-work.ts'
import type { RecoveryStep } from '../../bridge/records/recovery.ts'

export interface WorkProgress {
  done?: number
  total?: number
  what?: string
  step?: RecoveryStep
}

/** Work that takes minutes, as the window knows it. */
export interface ShownWork extends LongWork {
  progress: WorkProgress | null
  /** What the screen that began it needs to show it again. */
  shownFor?: unknown
  /** A screen has shown how it ended. */
  isSeen?: boolean
}

/** Of each kind one runs at a time for a companion. */
export const workKey = ({ request, agentId }: Pick<LongWork, 'request' | 'agentId'>) => `${request} ${agentId ?? ''}`
