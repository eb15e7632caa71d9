// The second stage of a native restore: a runtime reads the rebuilt files apart, and only then do they enter the store.
import { readOwned } from '../../backup/native/capture-native-state.ts'
import { fingerprint } from '../../backup/native/native-archive.ts'
import { refuse } from '../../backup/native/native-rules.ts'
import { passingWork } from '../passing-work.ts'
import { compareObservation, type NativeObservation, type VerificationInput } from './compare-observation.ts'
import { nativeDiagnostics } from './diagnostics.ts'
import { Publication } from './publication.ts'
import { consumePlan, type NativeRestorePlan, type PlanRecord } from './restore-plan.ts'
import { identityFingerprint, writeExclusive } from './store-files.ts'

type Verify = (input: VerificationInput) => Promise<NativeObservation>

interface FinalizeOptions {
  /** Stops the runtime that serves the store, runs `publish` once, and brings the runtime back. */
  withStoppedRuntime(publish: () => Promise<void>): Promise<unknown>
  /**
   * Reads the copy in a temporary folder, before the store is touched.
   */
  verifyNative: Verify
  /**
   * Reads the store itself, once the new files are in place.
   */
  reloadAndVerify: Verify
}

export async function finalizeNativeRestore(plan: NativeRestorePlan, options: FinalizeOptions): Promise<void> {
  // A plan is good for one attempt. It is consumed before the first await, so a second call is
  // refused even while this one runs or after it has failed.
  const record = consumePlan(plan)
  if ((await fingerprint(plan.archive.files)) !== record.archiveFingerprint) refuse('restore plan was modified')
  await verifyApart(plan, record, options.verifyNative)

  let isPublished = false
  let failure: unknown
  async function publish(): Promise<void> {
    if (isPublished) refuse('publication callback invoked twice')
    await assertNothingChanged(plan, record)
    const publication = new Publication(plan.storageDir, record.before, plan.archive.files)
    try {
      await publication.install()
      // Set between the exchange and the read-back, because the catch below chooses by it: up to
      // here a failure moves the former files back, and from here on the new files stay and the
      // former ones are kept beside them.
      isPublished = true
      await readBack(plan, plan.storageDir, options.reloadAndVerify)
      // The observation covers what the runtime tells of the chats, not the bytes. This finds
      // files that changed while it was reading them.
      if (!(await holds(plan, plan.storageDir, record.archiveFingerprint)))
        refuse('destination mutated during read-back')
      await publication.removeRollbackFolder()
    } catch (cause) {
      if (isPublished) publication.keepRollbackFolder()
      else await publication.undo()
      const retained = isPublished ? `; original records retained at ${publication.rollbackFolder}` : ''
      const message = `Native recovery publication failed; destination must remain inactive${retained}`
      failure = new Error(`${message}. ${(cause as Error).message}`, { cause })
      throw failure
    }
  }
  await options.withStoppedRuntime(() => passingWork.hold(publish()))
  // Reached when the owner resolves without having called `publish`, or swallows a failure from
  // before the exchange was complete.
  if (!isPublished) refuse('runtime owner did not publish restore')
  // Also when the owner kept it to itself.
  if (failure) throw failure
}

/**
 * Writes the archive to a folder of its own, has a runtime read it there, and takes the
 * fingerprint again afterwards, since that runtime could have written to the files it was given.
 */
async function verifyApart(plan: NativeRestorePlan, record: PlanRecord, verify: Verify): Promise<void> {
  const staging = passingWork.makeFolder('tallowmere-native-')
  let isKept = false
  try {
    for (const file of plan.archive.files) await writeExclusive(staging, file)
    await readBack(plan, staging, verify).catch(cause => {
      // Only a failed read-back can keep the folder, and only when diagnostics ask for it. A
      // failed write or a changed fingerprint still removes it.
      isKept = nativeDiagnostics().retainFailedStaging === true
      throw isKept ? new Error(`${cause.message} [staged copy kept at ${staging}]`, { cause }) : cause
    })
    if (!(await holds(plan, staging, record.archiveFingerprint))) refuse('native validation mutated staged archive')
  } finally {
    if (isKept) passingWork.keepFolder(staging)
    else await passingWork.removeFolder(staging)
  }
}

async function readBack(plan: NativeRestorePlan, storageDir: string, verify: Verify): Promise<void> {
  const expected = { agentId: plan.destinationAgentId, expectedConversations: plan.expectedConversations }
  await compareObservation(expected, await verify({ storageDir, ...expected }))
}

/** Whether the destination's files in that store are these and no others. */
const holds = async (plan: NativeRestorePlan, storageDir: string, expected: string) =>
  (await fingerprint(await readOwned(storageDir, plan.destinationAgentId, passingWork.signal))) === expected

async function assertNothingChanged(plan: NativeRestorePlan, record: PlanRecord): Promise<void> {
  const { storageDir, archive } = plan
  await record.assertOwnedFreshAgent()
  await record.assertQuiescent()
  // The first check was before the staged verification, which takes a while, and the caller holds
  // the plan's file objects all that time.
  if ((await fingerprint(archive.files)) !== record.archiveFingerprint) {
    refuse('restore plan was modified during validation')
  }
  // The fingerprint tells other contents. The identity also tells a file that was replaced by
  // another with the same bytes.
  const isUntouched =
    (await holds(plan, storageDir, record.beforeFingerprint)) &&
    identityFingerprint(storageDir, record.before) === record.beforeIdentity
  if (!isUntouched) refuse('destination changed before publication')
  // Files with `read` aren't in memory. Reading each once, and dropping the result, lets an
  // unreadable one fail before the rollback folder is made or anything in the store moves.
  for (const file of archive.files) if ('read' in file) await file.read()
}
