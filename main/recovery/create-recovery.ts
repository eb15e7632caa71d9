/*
 * Wires the parts of recovery into one set of requests. Restore, manual opening, handover and the
 * list of copies share one receipt store, and one observer serves both manual opening and
 * handover. Most requests are held as passing work, so that a quit waits for them. Building it
 * starts nothing: handover hooks, history registry and event sender are set afterwards, by calls
 * of their own.
 */
import { join } from 'node:path'
import type { AppEvent } from '../../bridge/events.ts'
import type { BackupFolder } from '../backup/folder/backup-folder.ts'
import type { BackupRuns } from '../backup/runs/backup-runs.ts'
import { userDataPath } from '../system/user-data.ts'
import { historyEvidence } from './copies/list-copies.ts'
import { manualRecovery } from './copies/manual-recovery.ts'
import { copyObserver, type ObserverNeeds } from './copies/observe-copy.ts'
import { createRecoveryReceiptStore } from './copies/receipts.ts'
import { remainingCopies } from './copies/remaining-copies.ts'
import { type HandoverNeeds, handoverRequests } from './handover/handover-requests.ts'
import { createAppCutoverHooks, type HandoverSources } from './handover/inspection/handover-hooks.ts'
import { passingWork } from './passing-work.ts'
import { runChatReplayFromArgv } from './replay/chat-replay.ts'
import { type RestoreNeeds, restoreRequests } from './restore/restore-requests.ts'

type Needs = RestoreNeeds &
  ObserverNeeds &
  HandoverNeeds & {
    backupRuns: Pick<BackupRuns, 'captureSourceSnapshot' | 'forgetSource'>
    backupFolder: Pick<BackupFolder, 'isThere'>
  }

/** Brings a companion back from its backup, as a copy. Its records lie in `userData`. */
export function createRecovery(needs: Needs, userData = userDataPath()) {
  const { live, recovery: gate, fences, connectionIdentity: identity, historyRegistry } = needs
  // The store keeps no cache, so another one on the same folder, such as that of the guards, sees
  // what is saved here.
  const receipts = createRecoveryReceiptStore(join(userData, 'recovery-receipts'))
  const diagnosticsFolder = join(userData, 'recovery-diagnostics')
  const observer = copyObserver(needs)
  // Until a sender is configured, events are dropped.
  let send: (event: AppEvent) => void = () => {}
  // The wrapper looks up the sender at each event. Passing it directly would tie the restores to
  // the empty function for good.
  const restore = restoreRequests(needs, { receipts, diagnosticsFolder, send: event => send(event) })
  const manual = manualRecovery({ gate, fences, settings: live.settings, identity, receipts, observer })
  const replayNeeds = {
    diagnosticsFolder,
    // Resolved only when a replay asks for it, as is the store below, so building recovery needs
    // neither.
    resolveLettaCli: () => needs.program.resolveLettaCli(),
    openStore: () => needs.backupFolder.openStore(),
  }
  const handover = handoverRequests(needs, receipts, userData)
  const remaining = remainingCopies(needs, receipts, join(userData, 'recovery-handovers'))
  // The handover's view of both sides: the source comes from a fresh backup run, the target from
  // the same observer that serves manual opening.
  const handoverSources: HandoverSources = {
    sourceSnapshot: ({ source }) => needs.backupRuns.captureSourceSnapshot(source.agentId),
    forgetSource: () => needs.backupRuns.forgetSource(),
    targetReadback: observer.readRecoveryTarget,
    idle: observer.targetIdle,
  }

  // What goes through awaitedAtQuit is held until it settles. The last three requests are passed
  // on as they are.
  return {
    recoveryCopies: {
      previewBackupRestore: awaitedAtQuit(restore.previewBackupRestore),
      restoreBackupCopy: awaitedAtQuit(restore.restoreBackupCopy),
      previewManualRecoveryCopy: awaitedAtQuit(manual.previewManualRecoveryCopy),
      confirmManualRecoveryCopy: awaitedAtQuit(manual.confirmManualRecoveryCopy),
      previewRecoveryHandover: awaitedAtQuit(handover.previewRecoveryHandover),
      confirmRecoveryHandover: awaitedAtQuit(handover.confirmRecoveryHandover),
      resumeRecoveryHandover: awaitedAtQuit(handover.resumeRecoveryHandover),
      rollbackRecoveryHandover: awaitedAtQuit(async (id: string) => {
        // The order matters: if the rollback fails, no backup is freed. Once it has succeeded, the
        // target's backup loses its protection only if no known copy still needs it.
        const journal = await handover.rollbackRecoveryHandover(id)
        await remaining.freeBackupsAfter(journal.receipt.target.agentId)
        return journal
      }),
      getRecoveryHandover: handover.getRecoveryHandover,
      getRecoveryReceipt: receipts.get,
      listRecoveryCopies: remaining.list,
    },
    freeBackupOfDeleted: remaining.freeBackupsAfter,
    /** Begins a replay when the arguments ask for one. Nobody waits for it, so its failure goes to the log. */
    replayChatIfAsked(argv: readonly string[]): void {
      passingWork
        .hold(runChatReplayFromArgv(replayNeeds, argv))
        .catch(error => console.error('[tallowmere] replay', error))
    },
    initRecovery(): void {
      const plansFolder = join(userData, 'recovery-handover-plans')
      // The handover requests exist before this, but get their hooks only here.
      handover.configureRecoveryHandover(createAppCutoverHooks(needs, handoverSources, plansFolder))
      // The evidence is passed as a function, so the receipts are read when the registry asks and
      // not at this moment. A damaged receipt then makes that call throw.
      historyRegistry.configureHistoryRegistry(join(userData, 'recovery-history.json'), () => historyEvidence(receipts))
    },
    configureRecoveryEvents(sender: typeof send): void {
      // Takes effect for restores already under way too, since they look up the sender at each
      // event.
      send = sender
    },
  }
}

/** A quit stops the work, and then lets it put back what it has begun. */
const awaitedAtQuit =
  <Args extends unknown[], Result>(work: (...args: Args) => Promise<Result>) =>
  (...args: Args) =>
    passingWork.hold(work(...args))
