/*
 * Renders one handover journal and derives from its state, direction and steps which actions are
 * offered. It keeps no state of its own: ticks and clicks go to the caller, who passes back a new
 * journal or list of approvals. A preview has the approval boxes and the confirm button. A forward
 * handover that was cut off has either the button to continue or a notice that the rollback is
 * what remains.
 */
import type { HandoverJournal, HandoverStep } from '../../../bridge/records/handover.ts'
import type { RecoveryCapability } from '../../../bridge/records/recovery.ts'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { isCutOff } from './handover-advice.ts'
import { List } from './lists.tsx'

/**
 * The boxes appear in this order, whatever order the receipt lists them in or the person ticks
 * them.
 */
const CAPABILITIES: RecoveryCapability[] = ['manual', 'schedules', 'channels']

/** Steps of which a handover needn't have the whole. */
const GOES_ON: HandoverStep['action'][] = ['enable-target', 'fence-target', 'restore-source']

/**
 * The two outcomes that leave open what happened are set off as warnings. As a Record over the
 * outcome type, the table won't compile when an outcome has no tone.
 */
const TONES: Record<HandoverStep['outcome'], string> = {
  applied: 'text-quiet',
  'not-applied': 'text-quiet',
  intent: 'text-warn',
  unknown: 'text-warn',
}

interface JournalViewProps {
  journal: HandoverJournal
  /** In the order in which they were ticked. */
  approved: RecoveryCapability[]
  /**
   * Disables the boxes and buttons while a request is under way, so that a second one can't be
   * started from here.
   */
  busy: boolean
  /**
   * Gets the whole new list and not just the box that changed: a tick is appended, an untick
   * filtered out.
   */
  onApprove(approved: RecoveryCapability[]): void
  onConfirm(): void
  onResume(): void
  onRefresh(): void
  onRollback(): void
}

/** A handover from its preview to its rollback. */
export function JournalView({
  journal,
  approved,
  busy,
  onApprove,
  onConfirm,
  onResume,
  onRefresh,
  onRollback,
}: JournalViewProps) {
  const { id, state, direction, receipt, steps, blockers } = journal
  // What didn't happen is never tried again: such a handover can only be taken back. Once the copy was switched on, and may
  // have new words, it can always go on, also after a rollback that was refused before its first change.
  const mayGoOn = ({ action, outcome }: HandoverStep) => outcome !== 'not-applied' || GOES_ON.includes(action)
  // A cut-off rollback doesn't count as halfway: it gets neither the continue button nor the
  // notice, but its rollback can be requested again.
  const isHalfway = isCutOff(journal) && direction === 'forward'
  // One step can rule it out: fence-source with not-applied gives false, while enable-target with
  // not-applied still gives true. A journal without steps may go on.
  const canGoOn = isHalfway && steps.every(mayGoOn)
  return (
    <div className="flex flex-col items-start gap-2 border-line border-t pt-3">
      <p aria-live="polite" className="font-medium">{`Journal ${id}: ${state} · ${direction}`}</p>
      <p className="text-quiet">
        Only explicitly approved capabilities may be enabled. Source writers must be fenced first.
      </p>
      {state === 'preview' &&
        CAPABILITIES.map(capability => {
          // A capability that the receipt lacks is still listed, marked as unavailable and
          // disabled, so the person sees that it was considered.
          const isOffered = receipt.capabilities.includes(capability)
          return (
            <Checkbox
              key={capability}
              label={`Approve ${capability}${isOffered ? '' : ' (unavailable)'}`}
              checked={approved.includes(capability)}
              disabled={busy || !isOffered}
              onChange={on => onApprove(on ? [...approved, capability] : approved.filter(one => one !== capability))}
            />
          )
        })}
      {steps.length + blockers.length > 0 && (
        <List>
          {steps.map(({ operationId, action, outcome }) => (
            <li key={operationId} className={TONES[outcome]}>{`${action}: ${outcome}`}</li>
          ))}
          {blockers.map(blocker => (
            <li key={blocker} className="text-bad">
              {blocker}
            </li>
          ))}
        </List>
      )}
      {isHalfway && !canGoOn && (
        <p>This handover can't go on. Request the rollback: then all is as before, and it can begin anew.</p>
      )}
      <div className="flex flex-wrap gap-2">
        {state === 'preview' && (
          <Button small look="first" disabled={busy || approved.length === 0} onClick={onConfirm}>
            Confirm guarded handover
          </Button>
        )}
        {canGoOn && (
          <Button small look="first" disabled={busy} onClick={onResume}>
            Continue guarded handover
          </Button>
        )}
        <Button small disabled={busy} onClick={onRefresh}>
          Refresh journal
        </Button>
        {state !== 'preview' && state !== 'rolled-back' && (
          <Button small disabled={busy} onClick={onRollback}>
            Request guarded rollback
          </Button>
        )}
      </div>
      {state === 'active' && (
        <p className="text-quiet">
          The copy has taken over. Before another handover, roll this one back, or delete the old companion if you no
          longer need it.
        </p>
      )}
      <p className="text-quiet">
        Rollback preserves new target data and blocks on unresolved writer outcomes; it is not guaranteed to complete.
      </p>
    </div>
  )
}
