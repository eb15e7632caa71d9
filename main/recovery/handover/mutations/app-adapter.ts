// Carries out a step of the journal as a row of small changes. Each is in the step's log before it is made, is read
// back afterwards, and is made only while the application alone commands both companions.
import { mkdirSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import type {
  HandoverAction,
  HandoverJournal,
  HandoverOutcome,
  HandoverStep,
} from '../../../../bridge/records/handover.ts'
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { Refusal } from '../../../../bridge/refusal.ts'
import { messageOf } from '../../../../ground/message-of.ts'
import type { HandoverHooks } from '../inspection/handover-hooks.ts'
import {
  activatesTarget,
  type HandoverAdapter,
  movedOn,
  refusalOf,
  sourceRests,
  stageOf,
  targetRests,
} from '../journal/handover-adapter.ts'
import { type LiveSystem, reviveGateway } from '../live-system.ts'
import { recordFolder } from '../record-folder.ts'
import { carryOut } from './carry-out.ts'
import type { HandoverMutation, StepContext } from './mutation.ts'
import { mutations, type SourceBefore, sourceBefore } from './mutation-list.ts'
import { verify } from './read-back.ts'

const ANSWER_MS = 60_000

export interface HandoverOperation {
  action: HandoverAction
  entries: { mutation: HandoverMutation; outcome: HandoverStep['outcome'] }[]
  /** Every change was made and read back. */
  complete: boolean
}

type Hooks = HandoverHooks & Pick<HandoverAdapter, 'receipt'>

/** Once `quitting` is aborted, no further change begins. */
export function createAppCutoverAdapter(
  directory: string,
  hooks: Hooks,
  system: LiveSystem,
  quitting: AbortSignal,
): HandoverAdapter {
  const { settings } = system.live
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  const logs = recordFolder<HandoverOperation>(directory, '.operation.json', 'Invalid operation ID')
  const sourcesBefore = recordFolder<SourceBefore>(directory, '.before.json', 'Invalid handover ID')

  const hasAttempted = ({ operationId }: HandoverStep) => Boolean(logs.read(operationId)?.entries.length)

  const isOnThisConnection = ({ source, target }: RecoveryReceipt) =>
    source.connection === target.connection && source.connection === settings.connectionKey()

  async function assertOwned(journal: HandoverJournal, action?: HandoverAction): Promise<void> {
    const { receipt } = journal
    quitting.throwIfAborted()
    if (!isOnThisConnection(receipt)) {
      throw new Error('Cross-connection handover ownership cannot be verified by this runtime')
    }
    const seen = await hooks.inspect(receipt, stageOf(journal, hasAttempted))
    const reason = movedOn(seen, receipt)
    if (seen.blockers.length > 0) {
      console.warn(`[recovery] handover: ${seen.blockers.join('; ')}`)
      throw new Refusal('Writer ownership is unknown or unavailable', { outcome: 'unknown', reason })
    }
    if (action && reason) throw refusalOf(reason)
    if (activatesTarget(action) && !sourceRests(seen)) throw new Error('Source is not fenced and idle')
    if (action === 'restore-source' && !targetRests(seen)) throw new Error('Target is not fenced and idle')
    const isAsExpected = (side: 'source' | 'target') =>
      seen[side].agentId === receipt[side].agentId && seen[side].connection === settings.connectionKey()
    if (!isAsExpected('source') || !isAsExpected('target')) throw new Error('Runtime identity changed')
    quitting.throwIfAborted()
  }

  async function contextOf(journal: HandoverJournal): Promise<StepContext> {
    const { receipt } = journal
    return { system, receipt, plan: await hooks.plan(receipt), stage: stageOf(journal, hasAttempted) }
  }

  async function attempt(mutation: HandoverMutation, context: StepContext, isRepeat: boolean) {
    const before = isRepeat ? await verify(mutation, context) : 'not-applied'
    // Also what is in doubt isn't made a second time.
    if (before !== 'not-applied') return before
    try {
      quitting.throwIfAborted()
      await carryOut(mutation, context)
    } catch (error) {
      console.warn(`[recovery] handover change ${mutation.kind}: ${messageOf(error)}`)
      return 'unknown'
    }
    return verify(mutation, context)
  }

  /**
   * A bot's stop cuts off an answer that has begun since the last look, and nobody would give another. On the way there the
   * old companion keeps the bot, and so the chat; on the way back the copy is locked already, and may finish.
   */
  async function letAnswer(action: HandoverAction, { source, target }: RecoveryReceipt): Promise<void> {
    const { running } = system.live
    if (action === 'fence-target') await running.restsWithin(ANSWER_MS, target.agentId, quitting)
    else if (await running.isAtWork(source.agentId)) throw refusalOf('source-changed')
  }

  async function apply(action: HandoverAction, journal: HandoverJournal, operationId: string): Promise<void> {
    if (logs.read(operationId)) throw new Error('Operation already attempted; reconcile rather than retry')
    const isRepeat =
      journal.direction === 'rollback' &&
      journal.steps.some(step => step.action === action && step.outcome === 'not-applied')
    const context = await contextOf(journal)
    await assertOwned(journal, action)
    const log: HandoverOperation = { action, entries: [], complete: false }
    logs.write(operationId, log)
    if (action === 'fence-source') sourcesBefore.write(journal.id, sourceBefore(context))
    const before = sourcesBefore.read(journal.id)

    for (const mutation of await mutations(action, context, journal.approvedCapabilities, before)) {
      // Before the first it was just looked at.
      if (log.entries.length > 0) await assertOwned(journal, action)
      if (mutation.kind === 'account' && !mutation.running) await letAnswer(action, journal.receipt)
      const entry: HandoverOperation['entries'][number] = { mutation, outcome: 'intent' }
      log.entries.push(entry)
      logs.write(operationId, log)
      entry.outcome = await attempt(mutation, context, isRepeat)
      logs.write(operationId, log)
      if (entry.outcome !== 'applied') throw new Error('App-managed mutation could not be verified')
    }
    logs.write(operationId, { ...log, complete: true })
  }

  async function finishEnabling(journal: HandoverJournal, operationId: string): Promise<boolean> {
    const log = logs.read(operationId)!
    if (log.complete) return true
    const context = await contextOf(journal)
    const list = await mutations('enable-target', context, journal.approvedCapabilities, undefined)
    // What was on once may have been switched off by the person.
    for (const mutation of list.slice(log.entries.findLastIndex(({ outcome }) => outcome === 'applied') + 1)) {
      let entry = log.entries.find(entry => isDeepStrictEqual(entry.mutation, mutation))
      if (!entry) log.entries.push((entry = { mutation, outcome: 'intent' }))
      logs.write(operationId, log)
      entry.outcome = await attempt(mutation, context, true)
      logs.write(operationId, log)
    }
    log.complete = log.entries.every(({ outcome }) => outcome === 'applied')
    logs.write(operationId, log)
    return log.complete
  }

  async function reconcile(
    action: HandoverAction,
    journal: HandoverJournal,
    operationId: string,
  ): Promise<HandoverOutcome> {
    const log = logs.read(operationId)
    if (!log) return 'not-applied'
    if (log.action !== action) return 'unknown'
    // From then on the copy works, and the person with it: what was read back after each change counts.
    if (log.complete && action === 'enable-target') return 'applied'
    await assertOwned(journal)
    const context = await contextOf(journal)
    for (const entry of log.entries) {
      entry.outcome = await verify(entry.mutation, context)
      logs.write(operationId, log)
      if (entry.outcome === 'unknown') return 'unknown'
    }
    return log.complete && log.entries.every(({ outcome }) => outcome === 'applied') ? 'applied' : 'not-applied'
  }

  return {
    receipt: hooks.receipt,
    async inspect(receipt, stage) {
      const seen = await hooks.inspect(receipt, stage)
      if (isOnThisConnection(receipt)) return seen
      const elsewhere = 'Cross-machine/connection writer ownership is unavailable; no handover is permitted.'
      return { ...seen, blockers: [...seen.blockers, elsewhere] }
    },
    // Of another connection, the list of companions here says nothing.
    isSourceGone: async receipt => isOnThisConnection(receipt) && hooks.isSourceGone(receipt),
    async prepareToGoOn(receipt) {
      // On another connection it would only seem to be gone.
      hooks.receipt(receipt.id)
      await hooks.assertSourceExists(receipt)
      await reviveGateway(system)
    },
    hasAttempted,
    apply,
    isSourceAtRest: hooks.isSourceAtRest,
    finishEnabling,
    reconcile,
  }
}
