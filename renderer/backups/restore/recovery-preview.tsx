/*
 * Renders the panel that shows what a planned restore would do and, once it has run, how it ended.
 * `RecoveryPreview` owns neither the plan nor the result: both come in as props and the buttons
 * only call back, so one panel passes through preview, running and outcome as those props change.
 * The flags derived at its top decide which sections appear and what the confirm button says and
 * allows. `PlanDetails` fills the fold with the longer lists of the same plan.
 */
import { useEffect, useRef } from 'react'
import type { BackupNote } from '../../../bridge/records/backup-notes.ts'
import {
  type GitAncestry,
  madeNothing,
  type RecoveryProgress,
  type RestorePlan,
  type RestoreResult,
} from '../../../bridge/records/recovery.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { useInnerPart } from '../../ui/keyboard/use-inner-part.ts'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { groupPartsByKind } from '../notes/grouping.ts'
import { lacksChats, NoChats } from '../notes/no-chats.tsx'
import { Notes, Unrestored } from '../notes/notes.tsx'
import { ConversionReport } from './conversion-report.tsx'
import { Fold, Heading, Lines, List } from './lists.tsx'
import { type KnownHandover, RecoveryActions } from './recovery-actions.tsx'
import { RecoveryProgressLine, restoreSteps } from './recovery-progress-line.tsx'
import { RestoreOutcome } from './restore-outcome.tsx'
import { needsNewPreview } from './use-restore.ts'
import { compromises, coverageText, INERT_ANCESTRY } from './wording.ts'

/**
 * Looked up with the store's backend. A backend without an entry, or missing settings, falls
 * through to the "Unavailable / unsupported" text where this is used.
 */
const DESTINATIONS: Record<string, string> = { cloud: 'Ruror Oviva', local: 'This computer' }

/**
 * Worded as a condition, because nothing has been verified at this point. The outcome has its own
 * table for what really happened.
 */
const PLANNED_ANCESTRY: Record<GitAncestry, string> = {
  restored: 'will be restored only if recovery and verification succeed',
  inert: INERT_ANCESTRY,
  unavailable: 'unavailable',
}

interface RecoveryPreviewProps {
  plan: RestorePlan
  /**
   * Null until a run has ended. A refused or failed run gives a result too, with the error and its
   * reason inside.
   */
  result: RestoreResult | null
  /** While any action of the tab runs. */
  busy: boolean
  /**
   * May hold a report of another phase; only one of the restore phase is drawn.
   */
  progress: RecoveryProgress | null
  /** Of the copy that was made. */
  handover?: KnownHandover | undefined
  /**
   * Also called by "Preview again": `confirm` in `useRestore` decides from the result whether to
   * restore or to plan anew.
   */
  onConfirm(): void
  onClose(): void
  onHandover(): void
}

/**
 * The confirm button is disabled while busy, when the plan has blockers, and once a result is
 * there that is not `madeNothing`. A result that made nothing leaves it enabled: with the reason
 * 'preview-again' it reads "Preview again", otherwise it keeps the restore label and the same plan
 * can be confirmed once more.
 */
export function RecoveryPreview({
  plan,
  result,
  busy,
  progress,
  handover,
  onConfirm,
  onClose,
  onHandover,
}: RecoveryPreviewProps) {
  // Read live from the store, so the destination line and the confirm label follow a change of the
  // setting while the preview is open.
  const backend = useAppStore(state => state.settings?.backend)
  const { contextCoverage, conversion, blockers } = plan
  // What was blocked before it was planned has no coverage yet.
  const isPlanned = blockers.length === 0 || contextCoverage !== 'archive-only'
  // A plan without a conversion yields an empty list, which leaves the whole box of changes out.
  const changes = conversion ? compromises(conversion) : []
  const onCloud = backend === 'cloud'
  const confirmLabel = onCloud ? 'Restore copy on Ruror Oviva' : 'Restore local copy'
  // Must agree with the guard in `confirm`, or the button would look usable and do nothing.
  const isSpent = result !== null && !madeNothing(result)
  const isOutdated = result !== null && !isSpent && needsNewPreview(result)
  // The test of the phase also narrows `progress` to a value, which the progress line below
  // requires.
  const isRestoring = busy && !result && progress?.phase === 'restore'
  // It appears below a list that may be long, and then grows at its end.
  const section = useRef<HTMLElement>(null)
  // Runs once, on mount. It scrolls no further than needed and then focuses the section, so that
  // Escape is heard here at once; `preventScroll` keeps the focus from moving the page a second
  // time.
  useEffect(() => {
    section.current?.scrollIntoView?.({ block: 'nearest' })
    section.current?.focus({ preventScroll: true })
  }, [])
  // Attached below only while nothing is running, so Escape cannot close the preview in the middle
  // of a restore, just as the close button is disabled then.
  const onEscape = useInnerPart(onClose)
  const buttons = useRef<HTMLDivElement>(null)
  // The progress line and the outcome push the buttons down as they appear. Only the flag and the
  // result are dependencies, so single progress reports do not pull back a person who has scrolled
  // away.
  useEffect(() => {
    if (isRestoring || result) buttons.current?.scrollIntoView?.({ block: 'nearest' })
  }, [isRestoring, result])

  return (
    <section
      ref={section}
      tabIndex={-1}
      onKeyDown={busy ? undefined : onEscape}
      aria-label="Recovery preview"
      className="wrap-anywhere flex flex-col gap-2.5 rounded-box bg-panel p-4 text-sm leading-normal"
    >
      <h4 className="font-semibold text-base">Inactive recovery copy</h4>
      <p className="text-quiet">
        The source stays untouched. No bots, schedules, tools or listeners are enabled. Archived conversations do not
        become active context. Nothing is sent, and the copy is not selected automatically.
      </p>
      <p>{`Currently selected destination: ${DESTINATIONS[backend ?? ''] ?? 'Unavailable / unsupported'}. No fallback destination or automatic switch.`}</p>
      {lacksChats(plan) && <NoChats />}
      {isPlanned && <p className="font-medium">{coverageText(contextCoverage)}</p>}
      {(contextCoverage === 'native-all-conversations' || contextCoverage === 'translated-native') && (
        <p>Confirming briefly stops and restarts the owned local runtime. Active turns block recovery.</p>
      )}
      {conversion && <ConversionReport summary={conversion} />}
      <p className="text-quiet">
        Anything not restored stays in your backup, which is kept safe from automatic cleanup while this copy depends on
        it. Only supported pieces are applied, with capabilities disabled.
      </p>
      {blockers.length > 0 && (
        <InlineNotice kind="failure">
          <p className="mb-1 font-semibold">Recovery blocked</p>
          <Lines lines={blockers} />
        </InlineNotice>
      )}
      {changes.length > 0 && (
        <div className="flex flex-col gap-1.5 rounded-box border border-line-strong p-3">
          <Heading>What will be changed to make this restore possible</Heading>
          <Lines lines={changes} />
          <p className="text-quiet">
            Everything else is restored as it is. Nothing is changed in your backup or in Cloud. These changes are
            listed in the copy's receipt.
          </p>
        </div>
      )}
      <Fold title="Details">{() => <PlanDetails {...plan} />}</Fold>
      {isRestoring && <RecoveryProgressLine progress={progress} steps={restoreSteps(plan)} />}
      {result && <RestoreOutcome result={result} onCloud={onCloud} withoutChats={lacksChats(plan)} />}
      {result?.ok && result.receiptId && (
        <RecoveryActions receiptId={result.receiptId} known={handover} onHandover={onHandover} />
      )}
      <div ref={buttons} className="mt-1 flex scroll-mb-8 flex-wrap gap-2">
        <Button small look="first" disabled={busy || isSpent || blockers.length > 0} onClick={onConfirm}>
          {busy ? 'Working…' : isOutdated ? 'Preview again' : confirmLabel}
        </Button>
        <Button small disabled={busy} onClick={onClose}>
          Close preview
        </Button>
      </div>
    </section>
  )
}

/** A check repeats what the backup says of itself. */
const eachOnce = (notes: BackupNote[]) => [...new Map(notes.map(note => [note.text, note])).values()]

/**
 * `eachOnce` merges notes of equal text: omissions A, B and warnings B, C become A, B, C. B keeps
 * its first place but is the warning's object, since setting a Map key again replaces the value
 * and not the position.
 */
function PlanDetails(plan: RestorePlan) {
  const { conversion, supportedParts, omissions, warnings } = plan
  // Empty without a conversion, and then the heading goes as well as the list.
  const method = conversion ? [...conversion.synthesized, ...conversion.notes] : []
  return (
    <>
      {method.length > 0 && (
        <>
          <Heading>How the chats are converted</Heading>
          <Lines lines={method} />
        </>
      )}
      <p>{`Planned Git ancestry: ${PLANNED_ANCESTRY[plan.gitAncestry]}.`}</p>
      <p>{`Snapshot: ${plan.snapshotId}`}</p>
      <Heading>Recoverable pieces</Heading>
      {supportedParts.length > 0 ? (
        <Lines lines={groupPartsByKind(supportedParts).map(({ text }) => text)} />
      ) : (
        <p>None</p>
      )}
      <Heading>Not restored</Heading>
      <List>
        <Unrestored parts={plan.unrestoredParts} />
      </List>
      <Heading>Omissions and warnings</Heading>
      <List>
        <Notes notes={eachOnce([...omissions, ...warnings])} />
      </List>
      <div className="border-line border-t pt-2">
        <Lines lines={plan.guarantees} />
      </div>
    </>
  )
}
