/*
 * Turns a progress report into a status line and a bar. `restoreSteps` derives from the plan the
 * ordered steps a restore goes through, and the component finds the current step in that list.
 * Without a list, the bar shows the fraction of the current step alone.
 */
import type { RecoveryProgress, RecoveryStep, RestorePlan } from '../../../bridge/records/recovery.ts'
import { ProgressBar } from '../../ui/states/progress-bar.tsx'
import { grouped } from './wording.ts'

const STEP_LABELS: Record<RecoveryStep, string> = {
  check: 'Checking your backup…',
  memory: 'Setting up memory…',
  carry: 'Carrying chats over…',
  save: 'Saving chats…',
  verify: 'Checking the copy…',
}

export function restoreSteps({ conversion, contextCoverage }: RestorePlan): RecoveryStep[] {
  // The order counts, since a step's index becomes its place in the bar. Only converted chats have
  // a 'carry' step.
  if (conversion) return ['check', 'memory', 'carry', 'save', 'verify']
  return contextCoverage === 'native-all-conversations'
    ? ['check', 'memory', 'save', 'verify']
    : ['check', 'memory', 'verify']
}

interface RecoveryProgressLineProps {
  progress: Omit<RecoveryProgress, 'phase'>
  /**
   * Left out, the line has no "Step 2 of 5" and no hint about the duration.
   */
  steps?: RecoveryStep[]
}

export function RecoveryProgressLine({ progress, steps }: RecoveryProgressLineProps) {
  const { step, done = 0, total } = progress
  // A missing or zero total counts as no progress, which also avoids dividing by zero.
  const fraction = total ? done / total : 0
  // `indexOf` gives -1 for a step that is not in the list; it is then treated as the first.
  const before = Math.max(0, steps?.indexOf(step) ?? 0)
  // Steps have equal shares: 'carry' at 10 of 40 in a list of five gives (2 + 0.25) / 5 = 0.45, so
  // 45 percent.
  const share = steps ? (before + fraction) / steps.length : fraction
  const position = steps ? `Step ${before + 1} of ${steps.length} · ` : ''
  return (
    <div role="status" aria-label="Recovery progress" className="flex flex-col gap-1.5 text-sm">
      <p className="truncate tabular-nums">{`${position}${STEP_LABELS[step] ?? ''}${detailOf(progress)}`}</p>
      <ProgressBar label="Recovery" percent={Math.round(Math.min(1, share) * 100)} />
      {steps && <p className="text-quiet">This can take a few minutes for a big companion. Keep Tallowmere open.</p>}
    </div>
  )
}

/**
 * Starts with a space because it is appended to the step's label, and stays empty until a count
 * and a nonzero total are known.
 */
function detailOf({ step, done, total, what }: RecoveryProgressLineProps['progress']): string {
  if (done === undefined || !total) return ''
  const count = `${grouped(done)} of ${grouped(total)}`
  return step === 'carry' ? ` chat ${count}${what ? ` · ${what}` : ''}` : ` ${count} pieces`
}
