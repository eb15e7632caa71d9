// Carries out a plan. It never changes the source, never deletes what it has made, and never tries again by itself: a
// copy that failed stays where it is, and the result says what exists.

import { madeNothing, nothingRestored, type RestoreResult } from '../../../bridge/records/recovery.ts'
import { Refusal, reasonOf } from '../../../bridge/refusal.ts'
import { DISK_FULL, isDiskFull } from '../../../ground/error-code.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { BackupStore } from '../../backup/store/backup-store.ts'
import { FOLDER_GONE } from '../../backup/store/piece-store.ts'
import { temporaryFolders } from '../../system/temporary-folders.ts'
import { passingWork } from '../passing-work.ts'
import { carryChatsOver } from './carry-chats.ts'
import { CopyFailure, type NewCopy, type RestoreDestination, type SharedRepository } from './destination.ts'
import { offerAgain, type RestoreOffer, takeOffer } from './offers.ts'
import { prepareSteps } from './plan/prepare-restore.ts'
import type { PreparedRestore } from './plan/prepared-restore.ts'
import type { Progress } from './progress.ts'
import type { RestoreRun } from './restore-run.ts'

const NOT_CONFIRMED =
  'Publication/verification not confirmed; recovery failed. Allocated destinations and mappings may contain partial data and are retained, not rolled back.'

/** Never fails: every failure stands in the result. */
export async function executeRestore(
  store: BackupStore,
  token: string,
  destination: RestoreDestination,
  progress: Progress = () => {},
): Promise<RestoreResult> {
  // These three are declared outside the try because the catch and the cleanup need whatever was
  // reached before a failure.
  const result = nothingRestored()
  let run: RestoreRun | undefined
  let offer: RestoreOffer | undefined
  try {
    // Taking the offer uses up the token, so a second call with it can't run beside this one. The
    // catch puts it back if nothing was made.
    offer = takeOffer(token, store, destination)
    // The plan is worked out afresh from the store and the destination, because both may have
    // changed since the preview.
    const prepared = await prepareSteps(offer, 'execute', progress)
    const { plan } = prepared
    run = { destination, prepared, choices: offer.choices, progress, result }
    // A copy of the list, since recordFailure adds to it and would otherwise change the plan.
    result.unrestoredParts = [...plan.unrestoredParts]
    if (plan.snapshotIdentity !== offer.snapshotIdentity) {
      throw new Refusal('The snapshot changed after preview. Preview again.', { reason: 'preview-again' })
    }
    if (plan.blockers.length > 0) throw new Refusal(plan.blockers.join('; '), { reason: 'preview-again' })
    // A stop up to here leaves neither pin nor copy.
    passingWork.signal.throwIfAborted()

    // The pin has to exist before the copy is asked for. From then on the backup stays protected,
    // and recordFailure reads the pin as the sign that a copy may exist.
    result.pinId = store.pin(plan.sourceAgentId, plan.snapshotId, 'recovery').id
    await fillCopy(run, await createCopy(run, store, result.pinId))

    const { contextCoverage, gitAncestry, supportedParts: restoredParts } = plan
    const activeContextRehydrated = hasChats(prepared)
    // Set after publishing, so a restore that fails on the way reports neither success nor
    // restored parts.
    Object.assign(result, { ok: true, contextCoverage, gitAncestry, restoredParts, activeContextRehydrated })
  } catch (error) {
    recordFailure(result, error, run?.prepared)
    // A drive that was pulled out isn't a backup that lacks pieces.
    if (!store.isThere()) result.error = FOLDER_GONE
    // With a copy made, or possibly made, the pin stays and the token is spent: using it again
    // could make a second companion.
    if (madeNothing(result)) {
      releasePin(store, result)
      if (offer) offerAgain(token, offer)
    }
  }
  // Runs after success and failure alike, and after the error is recorded, so that a cleanup
  // failure is added to it and doesn't hide it.
  if (run) await removeStaging(run)
  return result
}

const hasChats = ({ nativeArchive, conversion }: PreparedRestore) => Boolean(nativeArchive ?? conversion)

async function createCopy({ destination, prepared, result }: RestoreRun, store: BackupStore, pinId: string) {
  const { storeId, sourceAgentId, snapshotId, snapshotIdentity } = prepared.plan
  const input: NewCopy = {
    ...prepared.config,
    provenance: { storeId, sourceAgentId, snapshotId, snapshotIdentity },
    ...(prepared.agentFile && { agentFile: prepared.agentFile }),
  }
  // The runtime refuses a model whose provider isn't connected, as on a new computer. The published record brings it.
  if (hasChats(prepared)) delete input.model

  const { id, mappings = [] } = await destination.createInactiveAgent(input)
  // Content written under the source's id would land in the source. The check stands before the id
  // is recorded, so the failure counts as an unknown allocation and the pin stays.
  if (!id || id === sourceAgentId) {
    throw new Error('Destination adapter did not allocate a new agent; no content was written.')
  }
  // Recorded before any further step can fail, so that a later failure names the copy.
  result.destinationAgentId = id
  store.updatePin(pinId, id)
  result.mappings = [{ kind: 'agent', originalId: sourceAgentId, destinationId: id }, ...mappings]
  return id
}

/** The plan holds only what the destination offers to take. */
async function fillCopy(run: RestoreRun, id: string): Promise<void> {
  const { destination, prepared, progress, result } = run
  progress('memory')
  // Files are read one at a time, right before they are written, so their bytes needn't all be in
  // memory together. A stop takes effect between two files.
  for (const file of prepared.files) {
    passingWork.signal.throwIfAborted()
    await destination.writeMemoryFile(id, file.path, await file.read())
  }
  for (const file of prepared.received) {
    passingWork.signal.throwIfAborted()
    await destination.writeReceivedFile!(id, file.path, await file.read())
  }

  // Said here for an archive from the backup alone, as carryChatsOver reports "carry" and then
  // "save" itself.
  if (prepared.nativeArchive) progress('save')
  const archive = prepared.nativeArchive ?? (await carryChatsOver(run, id))
  // Without an archive and without a conversion there are no chats to import, and the mappings
  // stay as they are.
  if (archive) result.mappings = result.mappings.concat((await destination.importNativeState!(id, archive)).mappings)

  for (const repository of prepared.shared) await restoreRepository(run, id, repository)
  for (const history of prepared.histories) await destination.importGitHistory!(id, await history.read())
  // The last chance to stop before the copy is published.
  passingWork.signal.throwIfAborted()
  await destination.finalizeRecovery?.(id)
}

async function restoreRepository({ destination, result }: RestoreRun, id: string, repository: SharedRepository) {
  const mapping = await destination.restoreSharedRepository!(id, repository)
  // A repository "r1" that comes back as "r1" is the shared one itself and not a copy, so it is
  // refused, as is a mapping without a name.
  const isNew = mapping.destinationId && mapping.destinationId !== repository.originalId && mapping.destinationName
  if (!isNew || mapping.originalId !== repository.originalId || mapping.permissions !== repository.permissions) {
    throw new Error('Invalid shared repository mapping')
  }
  // The kind is set behind the spread, so the destination can't give another one.
  result.mappings.push({ ...mapping, kind: 'repository' })
}

function recordFailure(result: RestoreResult, error: unknown, prepared: PreparedRestore | undefined): void {
  const marks = error instanceof CopyFailure ? error : undefined
  const named = marks?.destinationAgentId
  // Whatever a destination says, the source is never taken for a copy: it would be fenced.
  if (named && named !== prepared?.plan.sourceAgentId) result.destinationAgentId ??= named
  // The pin is made just before the copy is asked for.
  if (result.pinId && !result.destinationAgentId && marks?.allocation !== 'none') result.allocationUnknown = true
  result.error = isDiskFull(error) ? DISK_FULL : messageOf(error)
  result.reason = reasonOf(error)
  // Parts that were already written are listed too, because nothing has read them back.
  for (const { path } of prepared?.plan.supportedParts ?? [])
    result.unrestoredParts.push({ path, reason: NOT_CONFIRMED })
}

function releasePin(store: BackupStore, result: RestoreResult): void {
  if (!result.pinId) return
  try {
    // The id leaves the result after the store has let go of the pin, so a failed removal doesn't
    // hide a pin that still stands.
    store.unpin(result.pinId)
    delete result.pinId
  } catch {
    // The result goes on naming the pin.
  }
}

async function removeStaging({ destination, result, stagingFolder }: RestoreRun): Promise<void> {
  // A folder that can't be removed is passed over in silence, unlike a failure of the
  // destination's own cleanup below.
  if (stagingFolder) await temporaryFolders.remove(stagingFolder).catch(() => {})
  // The destination clears its staging by the copy's id, so without one there is nothing to ask
  // for.
  if (!result.destinationAgentId) return
  try {
    await destination.abortRecovery?.(result.destinationAgentId)
  } catch (error) {
    // filter drops a missing error: after a success the cleanup message stands alone, after a
    // failure "Full." it follows as "Full.; Temporary staging cleanup failed: …".
    result.error = [result.error, `Temporary staging cleanup failed: ${messageOf(error)}`].filter(Boolean).join('; ')
  }
}
