// Drives a handover from its journal, which is rewritten before and after every step. So after a failure or a kill it
// is known which steps were applied, which were not, and which are in doubt; nothing is ever tried again blindly.
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import type { HandoverAction, HandoverJournal, HandoverStep } from '../../../../bridge/records/handover.ts'
import type { RecoveryCapability } from '../../../../bridge/records/recovery.ts'
import { reasonOf } from '../../../../bridge/refusal.ts'
import { messageOf } from '../../../../ground/message-of.ts'
import { breathe } from '../../../system/breathe.ts'
import { recordIdsIn } from '../../copies/receipts.ts'
import { recordFolder } from '../record-folder.ts'
import { check, verifySingleWriter } from './guards.ts'
import { type HandoverAdapter, isMovedOn, refusalOf, same, stageOf } from './handover-adapter.ts'

const PREVIEW_VALID_MS = 15 * 60_000
const BLOCKED = 'Handover blocked. Inspect writer ownership, freshness and recorded operation outcomes before resuming.'

const PARTLY_ON =
  "The copy has taken over, but not all of its schedules and bots could be switched on. Switch them on there, or see why they don't start."

const OTHER_STANDS = 'Resolve the existing handover before starting another.'
const LEAVE_ACTIVE = 'To keep it, delete the companion that it put to rest, whose backups stay. Else roll it back.'
/** Nobody may have taken over yet, so nobody is to be deleted. */
const LEAVE_CUT_OFF = 'It was cut off: continue it, or roll it back.'

const ACTIONS: Record<HandoverJournal['direction'], HandoverAction[]> = {
  forward: ['fence-source', 'configure-target', 'select-target', 'enable-target'],
  rollback: ['fence-target', 'restore-source'],
}

/** The folders with an operation under way. Every request has a service of its own. */
const locks = new Set<string>()

const isOpen = ({ outcome }: HandoverStep) => outcome === 'intent' || outcome === 'unknown'
const isUnfinished = ({ state }: HandoverJournal) => state !== 'preview' && state !== 'rolled-back'

interface Options {
  now?(): number
  /** Once it is aborted, the journal stays as it is. */
  quitting?: AbortSignal
}

export function createCutoverService(directory: string, adapter: HandoverAdapter, options: Options = {}) {
  const { now = Date.now, quitting } = options
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  const journals = recordFolder<HandoverJournal>(directory, '.json', 'Invalid handover ID')

  function save(journal: HandoverJournal): void {
    quitting?.throwIfAborted()
    journals.write(journal.id, journal)
  }

  function get(id: string): HandoverJournal {
    const journal = journals.read(id)
    if (journal === undefined) throw new Error('There is no such handover on this computer.')
    if (journal?.version !== 1 || journal.id !== id) throw new Error('Invalid handover journal')
    return journal
  }

  async function list(): Promise<HandoverJournal[]> {
    const all: HandoverJournal[] = []
    for (const id of recordIdsIn(directory)) {
      all.push(get(id))
      await breathe()
    }
    return all
  }

  async function exclusive(operation: () => Promise<HandoverJournal>): Promise<HandoverJournal> {
    const folder = resolve(directory)
    if (locks.has(folder)) throw new Error('Another handover operation is running')
    locks.add(folder)
    try {
      return await operation()
    } finally {
      locks.delete(folder)
    }
  }

  async function preview(receiptId: string): Promise<HandoverJournal> {
    const receipt = adapter.receipt(receiptId)
    if (receipt.verified !== true || same(receipt.source, receipt.target)) {
      throw new Error('A verified recovery into a distinct target is required')
    }
    if (await adapter.isSourceGone(receipt)) {
      throw new Error(
        'The original companion no longer exists, so there is nothing to hand over. Open the copy by hand instead.',
      )
    }
    const journal: HandoverJournal = {
      version: 1,
      id: randomUUID(),
      token: randomUUID(),
      expiresAt: 0,
      receipt,
      approvedCapabilities: [],
      state: 'preview',
      direction: 'forward',
      steps: [],
      blockers: [],
    }
    await check(adapter, journal)
    // Only now: the inspection of a large companion would use up the person's time.
    journal.expiresAt = now() + PREVIEW_VALID_MS
    save(journal)
    return journal
  }

  async function confirm(token: string, approved: RecoveryCapability[]): Promise<HandoverJournal> {
    const all = await list()
    const journal = all.find(journal => journal.token === token)
    if (journal?.state !== 'preview' || journal.expiresAt < now()) {
      throw new Error('Handover preview expired or already consumed')
    }
    for (const { receipt, state } of all.filter(isUnfinished)) {
      if (await adapter.isSourceGone(receipt)) continue
      throw new Error(`${OTHER_STANDS} ${state === 'active' ? LEAVE_ACTIVE : LEAVE_CUT_OFF}`)
    }
    if (!approved.every(capability => journal.receipt.capabilities.includes(capability))) {
      throw new Error('Capability was not in the recovery preview')
    }
    journal.approvedCapabilities = [...new Set(approved)]
    journal.state = 'running'
    save(journal)
    return runForward(journal)
  }

  /**
   * When either companion has moved on since the backup, only a newer copy can take over. So the source takes everything
   * back at once: whoever writes to it shouldn't wait until somebody has read why.
   */
  async function runForward(journal: HandoverJournal): Promise<HandoverJournal> {
    try {
      return await run(journal)
    } catch (error) {
      if (isMovedOn(reasonOf(error)) && stageOf(journal, adapter.hasAttempted) === 'handover') {
        await rollback(journal.id).catch(failure => console.warn(`[recovery] way back: ${messageOf(failure)}`))
      }
      throw error
    }
  }

  async function rollback(id: string): Promise<HandoverJournal> {
    const journal = get(id)
    if (!isUnfinished(journal)) throw new Error('No confirmed handover to roll back')
    if (!journal.steps.some(adapter.hasAttempted)) {
      for (const step of journal.steps.filter(isOpen)) step.outcome = 'not-applied'
      journal.direction = 'rollback'
      return finish(journal)
    }
    await adapter.prepareToGoOn(journal.receipt)
    for (const step of journal.steps.filter(isOpen)) {
      // Read by the rules of a rollback, though the journal turns round only when nothing is in doubt.
      step.outcome = await adapter.reconcile(step.action, { ...journal, direction: 'rollback' }, step.operationId)
      save(journal)
      if (step.outcome === 'unknown') throw new Error('Resolve unknown operations before rollback')
    }
    const { direction, state, blockers } = journal
    journal.direction = 'rollback'
    journal.state = 'rolling-back'
    save(journal)
    try {
      return await run(journal)
    } catch (error) {
      // Refused before its first change: the handover stands as it did, and may still go on.
      const begun = journal.steps.filter(({ action }) => ACTIONS.rollback.includes(action))
      if (!begun.some(adapter.hasAttempted)) {
        for (const step of begun) step.outcome = 'not-applied'
        save(Object.assign(journal, { direction, state, blockers }))
      }
      throw error
    }
  }

  async function resume(id: string): Promise<HandoverJournal> {
    const journal = get(id)
    if (!isUnfinished(journal) || journal.state === 'active') throw new Error('No interrupted handover to resume')
    await adapter.prepareToGoOn(journal.receipt)
    const enabling = journal.steps.findLast(step => step.action === 'enable-target' && adapter.hasAttempted(step))
    if (journal.direction === 'rollback') return run(journal)
    return enabling ? settle(journal, enabling) : runForward(journal)
  }

  /**
   * The copy was switched on, and may have been used and changed since: it can't be taken back any more, so nothing but a
   * source that still works may hold up the end. What can't be switched on is the person's to see to.
   */
  async function settle(journal: HandoverJournal, enabling: HandoverStep): Promise<HandoverJournal> {
    if (!(await adapter.isSourceAtRest(journal.receipt))) {
      throw new Error('Source must be fenced and idle before target activation')
    }
    const isWhole = await adapter.finishEnabling(structuredClone(journal), enabling.operationId)
    enabling.outcome = isWhole ? 'applied' : 'not-applied'
    return finish(journal, isWhole ? [] : [PARTLY_ON])
  }

  async function run(journal: HandoverJournal): Promise<HandoverJournal> {
    try {
      const open = journal.steps.find(isOpen)
      if (open) {
        open.outcome = await adapter.reconcile(open.action, journal, open.operationId)
        save(journal)
        if (open.outcome !== 'applied') throw new Error('Mutation outcome unresolved; no automatic retry')
      }
      for (const action of ACTIONS[journal.direction]) {
        const earlier = journal.steps.findLast(step => step.action === action)?.outcome
        if (earlier === 'applied') continue
        const mayRepeat = earlier === 'not-applied' && journal.direction === 'rollback'
        if (earlier && !mayRepeat) throw new Error('Mutation was not applied; start no blind retry')
        await breathe()
        await check(adapter, journal, action)
        await takeStep(journal, action)
      }
      await verifySingleWriter(adapter, journal)
      return finish(journal)
    } catch (error) {
      journal.state = 'blocked'
      journal.blockers = [BLOCKED]
      save(journal)
      throw error
    }
  }

  async function takeStep(journal: HandoverJournal, action: HandoverAction): Promise<void> {
    const step: HandoverStep = { action, operationId: randomUUID(), outcome: 'intent' }
    // The journal holds the whole receipt, with a line for every message: the window gets its turn around its saving.
    await breathe()
    journal.steps.push(step)
    save(journal)
    await breathe()
    try {
      await adapter.apply(action, structuredClone(journal), step.operationId)
      step.outcome = await adapter.reconcile(action, journal, step.operationId)
      if (step.outcome !== 'applied') throw new Error(`It read back as ${step.outcome}.`)
    } catch (error) {
      console.warn(`[recovery] handover step ${action}: ${messageOf(error)}`)
      step.outcome = 'unknown'
      save(journal)
      const reason = reasonOf(error)
      if (isMovedOn(reason)) throw refusalOf(reason)
      throw new Error('Mutation response unknown; reconcile before continuing')
    }
    save(journal)
  }

  function finish(journal: HandoverJournal, blockers: string[] = []): HandoverJournal {
    journal.state = journal.direction === 'forward' ? 'active' : 'rolled-back'
    journal.blockers = blockers
    save(journal)
    return journal
  }

  return {
    get,
    list,
    preview: (receiptId: string) => exclusive(() => preview(receiptId)),
    confirm: (token: string, approved: RecoveryCapability[]) => exclusive(() => confirm(token, approved)),
    rollback: (id: string) => exclusive(() => rollback(id)),
    resume: (id: string) => exclusive(() => resume(id)),
  }
}
