// Decides what a copy would receive from a snapshot, what stays behind and why, and whether anything forbids it. It only
// reads. It runs for the preview and again, from scratch, when the person confirms.

import type { ContextCoverage, RestorePlan } from '../../../../bridge/records/recovery.ts'
import { messageOf } from '../../../../ground/message-of.ts'
import { isSafeRestorePath } from '../../../backup/safe-paths.ts'
import type { BackupStore } from '../../../backup/store/backup-store.ts'
import { canonicalSnapshotView, type PortableView } from '../../../backup/store/portable-view.ts'
import { notesOf, type Snapshot, type SnapshotEntry } from '../../../backup/store/snapshot-format.ts'
import { jsonDigest } from '../../../system/sha256.ts'
import { passingWork } from '../../passing-work.ts'
import type { RestoreDestination } from '../destination.ts'
import type { Progress } from '../progress.ts'
import { RESTORE_LIMITS, restoreInventory } from '../snapshot-inventory.ts'
import { planChats, rehearseConversion } from './plan-chats.ts'
import { planAgentFiles, planAgentRecord, planMemory, planNativeState, planReceivedFiles } from './plan-companion.ts'
import { KEPT_IN_BACKUP, PlanDraft } from './plan-draft.ts'
import { planRepositories } from './plan-repositories.ts'
import type { ConversionChoices, PreparedRestore } from './prepared-restore.ts'

const MIB = 1024 * 1024
const GIB = 1024 * MIB
const DISK_HEADROOM = 256 * MIB
/** What is restored lies on the disk as a plan, as a copy that is verified, and as the copy itself. */
const DISK_COPIES = 3

export interface RestoreSubject {
  store: BackupStore
  sourceAgentId: string
  snapshotId: string
  destination: RestoreDestination
  choices: ConversionChoices
}

/** Fails only when the snapshot can't be read at all; every other problem becomes a blocker. */
export async function prepareSteps(
  subject: RestoreSubject,
  stage: 'preview' | 'execute',
  progress?: Progress,
): Promise<PreparedRestore> {
  const { store, sourceAgentId, snapshotId, destination } = subject
  const snapshot = store.readSnapshot(sourceAgentId, snapshotId)
  const plan = emptyPlan(store, snapshot)
  const config = { name: `${snapshot.agentName} (recovery copy)` }
  const prepared: PreparedRestore = { plan, config, files: [], received: [], histories: [], shared: [] }
  if (snapshot.agentId !== sourceAgentId || snapshot.id !== snapshotId) {
    plan.blockers.push('The snapshot does not match the requested source and snapshot identity.')
  }

  const unwritable = await store.writeProblem()
  if (unwritable) plan.blockers.push(unwritable)

  let view: PortableView
  try {
    view = await viewWithinLimits(store, snapshot)
  } catch (error) {
    plan.blockers.push(messageOf(error))
    return prepared
  }
  plan.snapshotIdentity = jsonDigest(view.snapshot)
  plan.guarantees.push(
    "The backup this copy comes from is protected from automatic cleanup while any recovery depends on it. Pieces that aren't applied stay there, inert; nothing is copied into the companion's memory just to keep it.",
  )

  const onProgress = (done: number, total: number) => progress?.('check', done, total)
  const check = await store.verify(sourceAgentId, snapshotId, { onProgress, signal: passingWork.signal })
  plan.warnings.push(...check.warnings)
  if (!check.ok) {
    const faults = [...check.missing, ...check.corrupt, ...check.semanticErrors]
    plan.blockers.push(`Integrity check failed: ${faults.join(', ')}`)
  }
  for (const entry of snapshot.entries) if (!hasSafePath(entry)) plan.blockers.push(`Unsafe backup path: ${entry.path}`)
  if (plan.blockers.length > 0) return prepared

  const draft = new PlanDraft(store, snapshot, destination, prepared)
  await planNativeState(draft, view)
  await planAgentFiles(draft)
  const agent = await planAgentRecord(draft)
  planMemory(draft)
  await planRepositories(draft)
  await planChats(draft, agent)
  planReceivedFiles(draft)
  if (stage === 'preview') await rehearseConversion(draft, subject.choices)
  for (const { path } of snapshot.entries) if (!draft.isHandled(path)) draft.leave(path, KEPT_IN_BACKUP)
  stateAncestry(draft)
  stateCoverage(draft)
  await checkFreeSpace(draft)
  return prepared
}

function emptyPlan({ storeId }: BackupStore, snapshot: Snapshot): RestorePlan {
  return {
    storeId,
    sourceAgentId: snapshot.agentId,
    snapshotId: snapshot.id,
    snapshotIdentity: jsonDigest(snapshot),
    token: '',
    contextCoverage: 'archive-only',
    gitAncestry: 'unavailable',
    supportedParts: [],
    unrestoredParts: [],
    omissions: notesOf(snapshot),
    warnings: [],
    blockers: [],
    guarantees: [
      'New inactive recovery copy only; the source is never modified.',
      'Conversations are archived data, not active context; no continuation-state rehydration is guaranteed.',
      'Tools, routes, schedules, listeners and executable imports remain off. No inference or message replay.',
      'Failed destinations are retained and known allocated IDs are reported; there is no automatic deletion or claimed rollback. If the creation response fails, allocation may be unknown: inspect local agents before retrying. There is no automatic retry.',
    ],
  }
}

function viewWithinLimits(store: BackupStore, snapshot: Snapshot): Promise<PortableView> {
  if (Buffer.byteLength(JSON.stringify(snapshot)) > RESTORE_LIMITS.manifestBytes) {
    throw new Error('Snapshot manifest size limit exceeded')
  }
  restoreInventory(snapshot)
  return canonicalSnapshotView(store, snapshot, { signal: passingWork.signal })
}

/** A main chat's folder has a colon in its name, which never reaches a disk. */
function hasSafePath({ path, kind }: SnapshotEntry): boolean {
  const isOfChat = kind === 'conversation' || kind === 'conversation-record'
  return isSafeRestorePath(isOfChat ? path.replace(/^conversations\/[^/]*/, chat => chat.replaceAll(':', '_')) : path)
}

function stateAncestry(draft: PlanDraft): void {
  const { plan, prepared, destination, snapshot } = draft
  if (prepared.histories.length > 0 && destination.capabilities.gitHistory && destination.finalizeRecovery) {
    plan.gitAncestry = 'restored'
  } else if (snapshot.entries.some(({ kind }) => kind === 'memory-history' || kind === 'repository-history')) {
    const warning =
      'Git bundles stay in your backup as inert data; Git ancestry is not installed into the destination memory repository.'
    plan.gitAncestry = 'inert'
    plan.warnings.push({ text: warning })
    draft.leave('git-ancestry', warning)
  }
}

const scopeOf = (coverage: ContextCoverage) =>
  `Context recovery scope: ${coverage}; success requires destination finalization and verification.`

const COVERAGE_WORDS: Record<ContextCoverage, { guarantee?: string; leftOut?: string }> = {
  'native-all-conversations': { guarantee: scopeOf('native-all-conversations') },
  'translated-native': {
    guarantee:
      'Each chat continues from the window your companion had in mind, carried into a local conversation; older messages are kept as read-only history. This is a translation of the Cloud chats, not their exact Cloud context.',
  },
  'cloud-main-only': {
    guarantee: scopeOf('cloud-main-only'),
    leftOut:
      'Only the Cloud main Agent File context is validated; other conversations and complete historical context are not rehydrated.',
  },
  'archive-only': {
    leftOut:
      'Active context, compaction state and live conversation IDs are not rehydrated. Chats stay in your backup.',
  },
}

function stateCoverage(draft: PlanDraft): void {
  const { guarantee, leftOut } = COVERAGE_WORDS[draft.plan.contextCoverage]
  if (guarantee) draft.plan.guarantees[1] = guarantee
  if (leftOut) draft.leave('active-context', leftOut)
}

async function checkFreeSpace({ plan, snapshot, destination }: PlanDraft): Promise<void> {
  const free = await destination.freeBytes?.()
  if (free == null) return
  const supported = new Set(plan.supportedParts.map(part => part.path))
  const bytes = snapshot.entries.reduce((sum, { path, size }) => sum + (supported.has(path) ? size : 0), 0)
  const needed = DISK_HEADROOM + DISK_COPIES * bytes
  if (free >= needed) return
  plan.blockers.push(
    `There isn't enough free space on this computer for this restore: it needs about ${sizeText(needed)} and ${sizeText(free)} is free. Free up some space and preview again. Nothing was written.`,
  )
}

const sizeText = (bytes: number) =>
  bytes >= GIB ? `${(bytes / GIB).toFixed(1)} GB` : `${Math.max(1, Math.round(bytes / MIB))} MB`
