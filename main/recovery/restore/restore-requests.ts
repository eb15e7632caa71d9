// The two requests that turn a backup into a recovery copy. A restore counts as done only when the copy was read back
// from where it lives, and has its receipt.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AppEvent } from '../../../bridge/events.ts'
import {
  type ContextCoverage,
  madeNothing,
  type RecoveryCapability,
  type RestorePlan,
  type RestoreResult,
} from '../../../bridge/records/recovery.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import type { RestoreOptions } from '../../../bridge/requests/recovery.ts'
import { DISK_FULL, isDiskFull } from '../../../ground/error-code.ts'
import type { RecoveryConnectionReference } from '../../backup/connection-identity.ts'
import type { BackupFolder } from '../../backup/folder/backup-folder.ts'
import type { BackupStore } from '../../backup/store/backup-store.ts'
import { recordedNotes } from '../../backup/store/snapshot-format.ts'
import { breathe } from '../../system/breathe.ts'
import { chooseDestination, type DestinationNeeds } from '../choose-destination.ts'
import type { ReceiptStore } from '../copies/receipts.ts'
import { type HistoryRegistry, historyVolumesFromMappings } from '../history-registry.ts'
import type { MutationGate } from '../mutation-gate.ts'
import { assertRecoveryReadback } from '../readback.ts'
import { Tickets } from '../tickets.ts'
import type { RestoreDestination } from './destination.ts'
import { executeRestore } from './execute-restore.ts'
import { previewRestoreAsync } from './offers.ts'
import type { ConversionChoices } from './plan/prepared-restore.ts'
import { progressFor } from './progress.ts'
import { describeSource, type RestoreSource } from './restore-source.ts'

const MAX_OPEN_PREVIEWS = 50

const CAPABILITIES: Record<ContextCoverage, RecoveryCapability[]> = {
  'native-all-conversations': ['manual', 'schedules', 'channels'],
  'translated-native': ['manual'],
  'cloud-main-only': [],
  'archive-only': [],
}

export interface RestoreNeeds extends DestinationNeeds {
  recovery: MutationGate
  backupFolder: Pick<BackupFolder, 'openStore'>
  historyRegistry: HistoryRegistry
}

interface Own {
  receipts: ReceiptStore
  diagnosticsFolder: string
  send(event: AppEvent): void
}

interface OpenPreview {
  store: BackupStore
  destination: RestoreDestination
  /** Of the connection, the runtime's home and the backup folder that it was made for. */
  binding: string
  reference: RecoveryConnectionReference
  plan: RestorePlan
}

export function restoreRequests(needs: RestoreNeeds, { receipts, diagnosticsFolder, send }: Own) {
  const { live, recovery: gate, fences, backupFolder, connectionIdentity: identity, historyRegistry } = needs
  const previews = new Tickets<OpenPreview>()
  const bindingNow = () => identity.target(backupFolder.openStore())

  async function previewBackupRestore(agentId: string, snapshotId: string, options: RestoreOptions = {}) {
    gate.assertRecoveryIdle()
    if (previews.count() >= MAX_OPEN_PREVIEWS) {
      throw new Error('Too many recovery previews are open. Wait for older previews to expire.')
    }
    const store = backupFolder.openStore()
    if (!['local', 'cloud'].includes(live.settings.getConnectionConfig().backend)) {
      throw new Error('Recovery supports This computer or Ruror Oviva only. No fallback destination was selected.')
    }
    const binding = identity.target(store)
    const reference = identity.recoveryConnectionReference()
    const destination = await chooseDestination(needs, () => {
      if (bindingNow() === binding) return
      throw new Refusal(
        'The recovery destination, account or backup folder changed. Preview again; no further writes were made.',
        { outcome: 'unknown', reason: 'preview-again' },
      )
    })
    const progress = progressFor('preview', send)
    const plan = await previewRestoreAsync(store, agentId, snapshotId, destination, progress, choicesOf(options))
    moveDiagnostics(plan, diagnosticsFolder)
    if (plan.blockers.length === 0) previews.keep(plan.token, { store, destination, binding, reference, plan })
    return plan
  }

  const restoreBackupCopy = (token: string): Promise<RestoreResult> =>
    gate.recoveryOperation(() => previews.use(token, preview => restoreFrom(preview, token), madeNothing))

  async function restoreFrom(preview: OpenPreview | undefined, token: string): Promise<RestoreResult> {
    if (!preview) {
      const message = 'Recovery preview expired or was already used. Preview this snapshot again.'
      throw new Refusal(message, { reason: 'preview-again' })
    }
    if (bindingNow() !== preview.binding) {
      throw new Refusal(
        'The recovery destination or backup folder changed. Preview this snapshot again; nothing was restored.',
        { reason: 'preview-again' },
      )
    }
    const source = await describeSource(preview.store, preview.plan)
    const progress = progressFor('restore', send)
    const result = await executeRestore(preview.store, token, preview.destination, progress)
    if (result.destinationAgentId) fences.fenceAgentForRecovery(result.destinationAgentId)
    if (!result.ok || !result.destinationAgentId) return result
    progress('verify')
    return readBackAndRecord(preview, source, result, result.destinationAgentId)
  }

  async function readBackAndRecord(
    preview: OpenPreview,
    source: RestoreSource,
    result: RestoreResult,
    agentId: string,
  ) {
    const { store, destination, reference, plan } = preview
    let stage = "The copy couldn't be read back from where it was restored to."
    try {
      if (!destination.readbackRecovery) throw new Error('Destination readback evidence is unavailable')
      const readback = await destination.readbackRecovery(agentId)

      stage = 'What was read back from the copy was incomplete.'
      assertRecoveryReadback(readback)

      // A receipt may list every message of the copy: the window has a turn before it is written, and one after.
      await breathe()
      stage = 'The connection or backup folder changed while the copy was being checked.'
      if (identity.target(store) !== preview.binding) throw new Error('Recovery connection changed during verification')

      stage = "The copy's read-only history couldn't be recorded on this computer."
      historyRegistry.recordHistoryVolumes(agentId, historyVolumesFromMappings(result.mappings))

      stage = "The copy's receipt couldn't be saved on this computer."
      const receipt = receipts.save({
        source: { connection: source.connection, agentId: plan.sourceAgentId },
        target: { connection: reference.connection, agentId },
        storeId: store.storeId,
        snapshotId: plan.snapshotId,
        snapshotIdentity: plan.snapshotIdentity,
        sourceConnectionIdentity: source.identity,
        targetConnectionIdentity: reference.identity,
        sourceFingerprint: source.fingerprint,
        targetFingerprint: readback.fingerprint,
        targetDataMark: readback.dataMark,
        capabilities: CAPABILITIES[result.contextCoverage],
        mappings: result.mappings,
        contextCoverage: result.contextCoverage,
        ...recordedNotes(plan.omissions),
        unrestoredParts: result.unrestoredParts,
        artifacts: readback.artifacts,
      })
      await breathe()
      return { ...result, receiptId: receipt.id }
    } catch (failure) {
      // Its own words may quote the copy.
      const kind = failure instanceof Error ? failure.constructor.name : 'error'
      console.warn(`[recovery] the restored copy stays locked: ${stage} (${kind})`)
      const error = `The recovery copy remains fenced: durable readback verification or receipt persistence failed. ${isDiskFull(failure) ? DISK_FULL : stage} No handover is permitted.`
      return { ...result, ok: false, error }
    }
  }

  return { previewBackupRestore, restoreBackupCopy }
}

/** Only what is lenient is passed on; for the rest the conversion has its own rules. */
function choicesOf({
  fallbacks,
  pictures,
  unansweredCalls,
  windowCalls,
  excludeChats,
}: RestoreOptions): ConversionChoices {
  return {
    ...(fallbacks && { fallbacks }),
    ...(pictures === 'placeholder' && { pictures }),
    ...(unansweredCalls === 'annotate' && { unansweredCalls }),
    ...(windowCalls === 'close' && { windowCalls }),
    ...(excludeChats?.length && { excludeChats }),
  }
}

/** They are for whoever looks into a conversion, not for the window. */
function moveDiagnostics({ conversion, snapshotId, sourceAgentId: agentId }: RestorePlan, folder: string): void {
  if (!conversion?.diagnostics.length) return
  const { unconvertedByReason, diagnostics } = conversion
  conversion.diagnostics = []
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const text = JSON.stringify({ snapshotId, agentId, unconvertedByReason, diagnostics }, null, 2)
    writeFileSync(join(folder, `${snapshotId}.json`), text, { mode: 0o600 })
  } catch {
    // The preview is whole without them.
  }
}
