import type { AppEvent } from '../../../bridge/events.ts'
import type { RecoveryProgress, RecoveryStep } from '../../../bridge/records/recovery.ts'

const QUIET_MS = 150

export type Progress = (step: RecoveryStep, done?: number, total?: number, what?: string) => void

/** Lets through the first and the last word of each step, and a few a second in between. */
export function progressFor(
  phase: RecoveryProgress['phase'],
  send: (event: AppEvent) => void,
  now = Date.now,
): Progress {
  let last: { step: RecoveryStep; at: number } | undefined
  return (step, done, total, what) => {
    const at = now()
    if (step === last?.step && at - last.at < QUIET_MS && done !== total) return
    last = { step, at }
    const counts = done !== undefined && total !== undefined && { done, total }
    send({ type: 'recovery.progress', phase, step, ...counts, ...(what && { what }) })
  }
}
