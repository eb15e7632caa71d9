// Tells a handover what has to move, and where the live system stands. Each inspection looks at everything anew. What they
// share while one request runs is what proves that a file is unchanged.
import type { BackupNoteCode } from '../../../../bridge/records/backup-notes.ts'
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { messageOf } from '../../../../ground/message-of.ts'
import type { SourceSnapshot } from '../../../backup/runs/backup-runs.ts'
import { listAgents } from '../../../companions/list-agents.ts'
import { pause } from '../../../system/clock.ts'
import { passingWork } from '../../passing-work.ts'
import { assertRecoveryReadback, type RecoveryReadback } from '../../readback.ts'
import type { HandoverInspection, Stage } from '../journal/handover-adapter.ts'
import { type LiveSystem, readLiveState } from '../live-system.ts'
import { botActivity } from '../planning/bot-activity.ts'
import { makePlan } from '../planning/handover-plan.ts'
import { keptBaseline } from '../planning/kept-baseline.ts'
import type { SnapshotView } from '../whole-fields.ts'
import { automationOff, type Census, censusBlockers, lockedCopyBlockers } from './census.ts'
import { sourceFingerprint } from './source-fingerprint.ts'

const NO_EXCLUSIVE_OWNERSHIP =
  'Exclusive writer ownership is unavailable for Cloud, shared homes, or externally overridden runtimes; only a private app-managed local runtime can hand over.'

/** An incremental snapshot says that it is one and counts only what is new: these notes differ though nothing has changed. */
const VARYING_NOTES: (BackupNoteCode | undefined)[] = ['incremental', 'pictures-left-out', 'attachments-unread']

const MOST_CAPTURES = 4
const BETWEEN_CAPTURES_MS = 500

/** Of a source that replies or dreams: a backup waits for the end of that, so it has begun since. */
const AT_WORK = { hasNewOmissions: false, fingerprint: 'at work' }

export interface HandoverSources {
  sourceSnapshot(receipt: RecoveryReceipt): Promise<SourceSnapshot>
  /** Once no further snapshot is needed. */
  forgetSource(): Promise<void>
  targetReadback(receipt: RecoveryReceipt): Promise<RecoveryReadback>
  idle(agentId: string): Promise<boolean>
}

export type HandoverHooks = ReturnType<typeof createAppCutoverHooks>

export function createAppCutoverHooks(system: LiveSystem, sources: HandoverSources, plansFolder: string) {
  const { live, program, fences } = system
  const { settings } = live

  const baselineOf = (receipt: RecoveryReceipt) => keptBaseline(system, plansFolder, receipt)

  const planFrom = (receipt: RecoveryReceipt, view: SnapshotView) =>
    makePlan(receipt, view, bots => botActivity(system, plansFolder, receipt, bots))

  async function whoIsGone({ source, target }: RecoveryReceipt) {
    const ids = (await listAgents(live)).map(({ id }) => id)
    return { isSourceGone: !ids.includes(source.agentId), isCopyDeleted: !ids.includes(target.agentId) }
  }

  /** Fails without the source. */
  async function whoRemains(receipt: RecoveryReceipt): Promise<{ isCopyDeleted: boolean }> {
    const { isSourceGone, isCopyDeleted } = await whoIsGone(receipt)
    if (isSourceGone)
      throw new Error('The original companion no longer exists, so this handover can only stay as it is.')
    return { isCopyDeleted }
  }

  function* ownershipBlockers({ source, target }: RecoveryReceipt) {
    const isPrivate = settings.getConnectionConfig().backend === 'local' && program.resolveRuntimeHome().sandbox
    if (!isPrivate || process.env.LETTA_LOCAL_BACKEND_DIR) yield NO_EXCLUSIVE_OWNERSHIP
    if ([source, target].some(({ connection }) => connection !== settings.connectionKey())) {
      yield 'Source and target must belong to this exact connection'
    }
  }

  async function readCopyBack(receipt: RecoveryReceipt): Promise<RecoveryReadback> {
    const readback = await sources.targetReadback(receipt)
    assertRecoveryReadback(readback)
    return readback
  }

  /**
   * A file that others replace just then is missing from one capture, and not from the next. A message that comes just
   * then makes one fail, and only the next tells that the source has changed.
   */
  async function captureSource(census: Census) {
    for (let attempt = 1; ; attempt += 1) {
      const isLast = attempt === MOST_CAPTURES
      const captured = await captureOnce(census).catch(async error => {
        if (isLast && (await isSourceIdle(census.receipt))) throw error
        console.warn(`[recovery] handover: ${messageOf(error)}`)
      })
      if (captured && !captured.hasNewOmissions) return captured
      if (isLast) return captured && (await isSourceIdle(census.receipt)) ? captured : AT_WORK
      await pause(live.clock, BETWEEN_CAPTURES_MS, passingWork.signal)
    }
  }

  const isSourceIdle = ({ source }: RecoveryReceipt) => sources.idle(source.agentId)

  async function captureOnce(census: Census) {
    const { receipt } = census
    const capture = await sources.sourceSnapshot(receipt)
    return {
      hasNewOmissions: capture.omissions.some(
        ({ text, code }) => !receipt.omissions.includes(text) && !VARYING_NOTES.includes(code),
      ),
      fingerprint: await sourceFingerprint(census, capture, fences.isAgentRecoveryFenced(receipt.source.agentId)),
    }
  }

  async function inspect(receipt: RecoveryReceipt, stage: Stage): Promise<HandoverInspection> {
    const { source, target } = receipt
    const isRollback = stage === 'rollback'
    const isCopyDeleted = isRollback && (await whoRemains(receipt)).isCopyDeleted
    const isCopyLocked = isCopyDeleted || fences.isAgentRecoveryFenced(target.agentId)
    const view = await baselineOf(receipt)
    const plan = await planFrom(receipt, view)
    const blockers: string[] = [...ownershipBlockers(receipt)]
    // Without ownership it doesn't matter whether the source has changed.
    const readsSource = !isRollback && blockers.length === 0

    const census = { system, receipt, plan, baseline: view, stage, ...(await readLiveState(system, plan.accounts)) }
    blockers.push(...(isRollback && isCopyLocked ? lockedCopyBlockers(census) : await censusBlockers(census)))
    const { sourceAutomationOff, targetAutomationOff } = automationOff(census)

    const readsCopy = isRollback ? !isCopyLocked : stage === 'handover'
    const [readback, sourceIdle, targetIdle] = await Promise.all([
      readsCopy ? readCopyBack(receipt) : null,
      isSourceIdle(receipt),
      isCopyDeleted || sources.idle(target.agentId),
    ])

    const selected = settings.getSettings().agentId
    const captured = readsSource ? await captureSource(census) : null
    if (captured?.hasNewOmissions) blockers.push('Fresh source capture has new omissions')

    return {
      source,
      target,
      // A capture that lacks something says nothing of a change.
      sourceFingerprint: captured && !captured.hasNewOmissions ? captured.fingerprint : null,
      targetFingerprint: readback?.fingerprint ?? null,
      targetDataMark: readback?.dataMark ?? null,
      sourceFenced: fences.isAgentRecoveryFenced(source.agentId) && sourceAutomationOff,
      targetFenced: isCopyLocked && targetAutomationOff,
      sourceIdle,
      targetIdle,
      // The person may be with a third companion: each way selects its own in the end.
      selected: selected === target.agentId ? 'target' : selected === source.agentId ? 'source' : 'other',
      blockers,
    }
  }

  /** Whatever has become of the copy meanwhile. */
  async function isSourceAtRest(receipt: RecoveryReceipt): Promise<boolean> {
    const { sourceAutomationOff } = automationOff({ receipt, ...(await readLiveState(system, [])) })
    return fences.isAgentRecoveryFenced(receipt.source.agentId) && sourceAutomationOff && (await isSourceIdle(receipt))
  }

  return {
    /** Lets go of what the inspections of one request share. */
    endRequest: () => sources.forgetSource(),
    isSourceAtRest,
    plan: async (receipt: RecoveryReceipt) => planFrom(receipt, await baselineOf(receipt)),
    inspect,
    isSourceGone: async (receipt: RecoveryReceipt) => (await whoIsGone(receipt)).isSourceGone,
    assertSourceExists: async (receipt: RecoveryReceipt) => void (await whoRemains(receipt)),
  }
}
