/*
 * Lets a person act on one restored copy: open it for manual-only use, or preview a guarded
 * handover and then confirm, resume, refresh or roll it back. Each button's request goes through
 * perform, which marks the panel busy, clears the last message and turns a failure into text with
 * advice. Requests that change a handover pass through runHandover as well, which afterwards
 * refreshes the selection and tells the parent. The parent's answer comes back as the known
 * handover, and a change in it makes the panel read the journal again.
 */
import { useEffect, useState } from 'react'
import type { HandoverJournal } from '../../../bridge/records/handover.ts'
import type { ManualRecoveryPreview, RecoveryCapability, RecoveryReceipt } from '../../../bridge/records/recovery.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import type { RecoveryCopyInfo } from '../../../bridge/requests/recovery.ts'
import { refusalOf, requestFailure } from '../../store/request-failure.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { announceWords } from '../../ui/keyboard/announce.ts'
import { Failure } from '../../ui/states/failure.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { useLongWork } from '../../ui/use-long-work.ts'
import { useReading } from '../../ui/use-reading.ts'
import { Notes, Unrestored } from '../notes/notes.tsx'
import { handoverAdvice } from './handover-advice.ts'
import { JournalView } from './journal-view.tsx'
import { Heading, List } from './lists.tsx'
import { coverageText } from './wording.ts'

/** Of an unfinished handover to the copy. */
export type KnownHandover = Pick<RecoveryCopyInfo, 'handoverId' | 'handoverState'>

interface RecoveryActionsProps {
  /**
   * Names the receipt to read, and is what both previews are asked for.
   */
  receiptId: string
  /** As the list of copies has it: another panel may show the same copy. */
  known?: KnownHandover | undefined
  /** After a handover or a rollback, however it ended. */
  onHandover(): void
}

/** What a person can do with a verified copy, each by steps of their own. */
export function RecoveryActions({ receiptId, known, onHandover }: RecoveryActionsProps) {
  const bridge = useBridge()
  const followStoredSelection = useAppStore(state => state.followStoredSelection)
  // Until the receipt is there, both preview buttons stay disabled; a failed read is shown further
  // down.
  const { value: receipt, error: unread } = useReading(receiptId, () => bridge.getRecoveryReceipt(receiptId), {
    alsoOffline: true,
  })
  // Holds the token that the second step needs. Being null is what hides that step.
  const [manual, setManual] = useState<ManualRecoveryPreview | null>(null)
  const [journal, setJournal] = useState<HandoverJournal | null>(null)
  // Kept in the order of ticking and sent that way with the confirmation.
  const [approved, setApproved] = useState<RecoveryCapability[]>([])
  const handover = useLongWork('confirmRecoveryHandover', null)
  const resumed = useLongWork('resumeRecoveryHandover', null)
  const rollback = useLongWork('rollbackRecoveryHandover', null)
  const [isAsking, setAsking] = useState(false)
  // The three long works count even when this panel isn't asking anything itself, so a running one
  // blocks the buttons here too.
  const busy = isAsking || [handover, resumed, rollback].some(({ running }) => running)
  const [message, setMessage] = useState<{ text: string; isFailure?: boolean } | null>(null)

  // The effect below depends on these two values and not on the object, so a parent that passes an
  // equal object anew causes no further read.
  const { handoverId, handoverState } = known ?? { handoverId: null, handoverState: null }
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change elsewhere leads to a further look.
  useEffect(() => {
    // One that has ended isn't in the list any more.
    const id = handoverId ?? journal?.id
    // Without a known handover or a journal there is nothing to look up, as with a copy that was
    // never handed over.
    if (!id) return
    // Once the effect is cleaned up, a late answer is dropped; otherwise an older journal could
    // overwrite a newer one.
    let isCurrent = true
    bridge.getRecoveryHandover(id).then(
      answer => isCurrent && setJournal(answer),
      failure => isCurrent && setMessage({ text: requestFailure(failure), isFailure: true }),
    )
    return () => {
      isCurrent = false
    }
  }, [bridge, handoverId, handoverState])

  // Doesn't reject when the action does: the failure ends as a message. So code after an awaited
  // perform runs in both cases, which runHandover relies on.
  async function perform(action: () => Promise<void>): Promise<void> {
    setAsking(true)
    setMessage(null)
    await action().catch(async failure => {
      const { message, reason } = refusalOf(failure)
      // It tells how far the steps got. When it can't be read either, the first failure says more.
      const left = journal && (await bridge.getRecoveryHandover(journal.id).catch(() => journal))
      // With no journal beforehand, as when a first preview is refused, this stays null and the
      // advice is chosen for a handover that hasn't begun.
      if (left) setJournal(left)
      // The pattern adds a full stop where the message has no closing mark: "Source changed"
      // becomes "Source changed.", "It failed." stays. Advice may be an empty string and is then
      // filtered out before the joining.
      const text = [
        message.replace(/(?<![.!?])$/, '.'),
        handoverAdvice(reason, left),
        'No automatic retry. Inspect the journal for partial or unknown outcomes.',
      ]
      setMessage({ text: text.filter(Boolean).join(' '), isFailure: true })
    })
    // Comes after the journal has been read again, so the buttons don't return while the old state
    // is still on the screen.
    setAsking(false)
  }

  const previewManual = () => perform(async () => setManual(await bridge.previewManualRecoveryCopy(receiptId)))

  const confirmManual = (token: string) =>
    perform(async () => {
      // If this is refused, the lines below are skipped: the preview and its token stay, and the
      // person can confirm again.
      const { destinationAgentId } = await bridge.confirmManualRecoveryCopy(token)
      setManual(null)
      setMessage({ text: `Opened ${destinationAgentId} for manual-only use. Not an exclusive migration.` })
      // Not awaited: the panel needn't stay busy until the window has caught up with the
      // selection.
      void followStoredSelection()
    })

  const previewHandover = () =>
    perform(async () => {
      // The ticks are cleared after the new preview has arrived, so approvals given for an earlier
      // one don't carry over. If the preview fails, they stay.
      setJournal(await bridge.previewRecoveryHandover(receiptId))
      setApproved([])
    })

  /** Also one that fails may have moved the selection, and nothing else tells the window of it. */
  async function runHandover(
    work: typeof handover | typeof resumed | typeof rollback,
    request: () => Promise<HandoverJournal>,
  ) {
    await perform(async () => {
      // A failed work comes back as a value, not as a rejection. It is thrown here so that it
      // reaches the one place that handles failures.
      const end = await work.run(request)
      if (!end) throw new Error('Another handover is under way. Wait for that to finish.')
      // Wrapped as a Refusal to keep the reason; with the bare text the advice on what to do next
      // couldn't be chosen.
      if (!end.ok) throw new Refusal(end.error, { reason: end.reason })
      setJournal(end.value as HandoverJournal)
    })
    void followStoredSelection()
    // Comes after the work has settled, so the parent's fresh list already reflects it and other
    // panels of the copy can follow.
    onHandover()
  }

  // The message at the end is keyed by its text: a different text mounts a new element, and its
  // ref runs again to announce it.
  return (
    <section
      aria-label="Verified recovery actions"
      aria-busy={busy}
      className="wrap-anywhere flex flex-col gap-2 rounded-box border border-line bg-card p-3 text-sm leading-normal"
    >
      <header>
        <Heading>Verified recovery receipt</Heading>
        <p className="font-mono text-quiet text-xs">{receiptId}</p>
      </header>
      {receipt && (
        <>
          <p className="text-quiet">{`${placeOf(receipt.source)} → ${placeOf(receipt.target)}`}</p>
          <p>{coverageText(receipt.contextCoverage)}</p>
        </>
      )}
      <p className="text-quiet">
        Nothing opens or enables automatically. Choose standalone text-only use, or preview an exclusive guarded
        handover. Unavailable ownership checks block handover.
      </p>
      <div className="flex flex-wrap items-center gap-2">
        <Button small disabled={busy || !receipt} onClick={previewManual}>
          Preview manual-only opening
        </Button>
        <Button small disabled={busy || !receipt} onClick={previewHandover}>
          Preview guarded handover
        </Button>
        {busy && <Spinner />}
      </div>
      {manual && (
        <div className="flex flex-col items-start gap-2 border-line border-t pt-3">
          <p className="font-medium">{`${manual.warning} Text-only; tools, schedules and channels stay disabled.`}</p>
          <div className="text-quiet">
            <List>
              <Notes notes={manual.omissions} />
              <Unrestored parts={manual.unrestoredParts} />
            </List>
          </div>
          <Button small look="first" disabled={busy} onClick={() => confirmManual(manual.token)}>
            Confirm standalone manual-only opening
          </Button>
        </div>
      )}
      {journal && (
        <JournalView
          journal={journal}
          approved={approved}
          busy={busy}
          onApprove={setApproved}
          onConfirm={() => runHandover(handover, () => bridge.confirmRecoveryHandover(journal.token, approved))}
          onResume={() => runHandover(resumed, () => bridge.resumeRecoveryHandover(journal.id))}
          onRefresh={() => perform(async () => setJournal(await bridge.getRecoveryHandover(journal.id)))}
          onRollback={() => runHandover(rollback, () => bridge.rollbackRecoveryHandover(journal.id))}
        />
      )}
      <Failure>{unread}</Failure>
      {message && (
        <p
          key={message.text}
          role="status"
          ref={announceWords}
          className={message.isFailure ? 'text-bad' : 'font-medium text-good'}
        >
          {message.text}
        </p>
      )}
    </section>
  )
}

/**
 * Agent copy on the connection local reads "local / copy".
 */
const placeOf = ({ connection, agentId }: RecoveryReceipt['source']) => `${connection} / ${agentId}`
