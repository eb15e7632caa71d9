// Plans who the copy is and what it has in mind: its record, its native state or Agent File, and its memory.

import { isRecord } from '../../../../ground/is-record.ts'
import { agentOfFile } from '../../../backup/cloud/agent-file.ts'
import { inThreadWhenLarge } from '../../../backup/cloud/agent-file-thread.ts'
import { objectHash } from '../../../backup/digests.ts'
import { enc } from '../../../backup/native/native-archive.ts'
import { readStoredArchive } from '../../../backup/native/stored-archive.ts'
import type { PortableView } from '../../../backup/store/portable-view.ts'
import { NATIVE_MANIFEST } from '../../../backup/store/snapshot-format.ts'
import type { RestoreDestination } from '../destination.ts'
import { AGENT_FILE_ARCHIVES } from '../reserved-paths.ts'
import type { PlanDraft } from './plan-draft.ts'

/**
 * Plans the parts of a snapshot that carry the companion's identity and memory, writing results
 * into the shared draft. Order matters: `planNativeState` has to run before `planAgentFiles`,
 * because an accepted native archive keeps the main Agent File from being imported.
 * `planReceivedFiles` has to follow both the native state and the chats, since it looks for the
 * results of either. Sources are checked before the destination's abilities are, so a damaged one
 * blocks the plan even where it couldn't be imported.
 */
const MAIN_FILE = 'agent-files/main.af'
const MAIN_PROVENANCE = 'agent-files/main.provenance.json'

const checkAgentFile = (bytes: Buffer) => inThreadWhenLarge('agentOfFile', agentOfFile, bytes)

/**
 * The declared capability isn't enough: both methods must exist too. `planChats` uses the same
 * test to decide whether chats are converted.
 */
export const takesNativeState = ({ capabilities, importNativeState, finalizeRecovery }: RestoreDestination) =>
  capabilities.nativeState === true && importNativeState !== undefined && finalizeRecovery !== undefined

/** The archive has to pass its rules whether or not the destination can take it. */
export function planNativeState(draft: PlanDraft, view: PortableView): Promise<void> {
  return draft.attempt('Native state: ', async () => {
    const stored = await readStoredArchive(view)
    // Returning here marks nothing as handled and leaves `nativeArchive` unset, which keeps the
    // Agent File and the conversion open as other ways.
    if (!stored || !takesNativeState(draft.destination)) return
    draft.prepared.nativeArchive = stored.archive
    draft.plan.contextCoverage = 'native-all-conversations'
    draft.support(NATIVE_MANIFEST, 'native-state')
    // The archive lists plain paths, while the snapshot's entries are named by their encoded form.
    for (const { path } of stored.archive.files) draft.support(`native-state/files/${enc(path)}`, 'native-state-file')
  })
}

/** Those that the destination doesn't import travel as inert files in the copy's memory. */
export async function planAgentFiles(draft: PlanDraft): Promise<void> {
  // The main file goes first. If it is taken, `support` marks it and its provenance as handled and
  // the loops below skip them; if not, they are treated like the other Agent Files.
  if (draft.has(MAIN_FILE)) await draft.attempt('Agent file: ', () => planMainAgentFile(draft))
  for (const entry of draft.ofKind('agent-file')) {
    if (draft.isHandled(entry.path)) continue
    await draft.attempt('Agent file: ', async () => {
      // The parsed result isn't needed: a file that fails to parse throws here and is never
      // planned.
      await checkAgentFile(await draft.read(entry.path))
      draft.planMemoryFile(entry, `${AGENT_FILE_ARCHIVES}/${entry.path}`)
    })
  }
  for (const entry of draft.ofKind('agent-file-provenance')) {
    if (!draft.isHandled(entry.path)) draft.planMemoryFile(entry, `${AGENT_FILE_ARCHIVES}/${entry.path}`)
  }
}

async function planMainAgentFile(draft: PlanDraft): Promise<void> {
  const { snapshot, destination, prepared } = draft
  if (draft.kindOf(MAIN_FILE) !== 'agent-file') throw new Error('Invalid main agent-file kind')
  const bytes = await draft.read(MAIN_FILE)
  // The file must name the very agent that the snapshot was taken of.
  if ((await checkAgentFile(bytes)).agentId !== snapshot.agentId) {
    throw new Error('Main agent-file source identity mismatch')
  }
  const provenance = await draft.readJson(MAIN_PROVENANCE)
  // `conversationId` has to be exactly null; a missing field doesn't count as the main chat. A
  // missing provenance file has already thrown in `readJson`.
  const isOfMainChat =
    isRecord(provenance) && provenance.sourceAgentId === snapshot.agentId && provenance.conversationId === null
  // Ties the provenance to these exact bytes, so one written for another export is refused.
  if (!isOfMainChat || provenance.sha256 !== (await objectHash(bytes))) {
    throw new Error('Invalid main agent-file provenance')
  }
  // Native state covers all conversations and this file only the main one, so the archive wins.
  // Leaving without `support` lets `planAgentFiles` store the file as an inert one.
  if (prepared.nativeArchive || !destination.capabilities.agentFile || !destination.finalizeRecovery) return
  prepared.agentFile = bytes
  draft.plan.contextCoverage = 'cloud-main-only'
  draft.support(MAIN_FILE, 'agent-file')
  draft.support(MAIN_PROVENANCE, 'agent-file-provenance')
}

const isModelHandle = (model: unknown): model is string =>
  typeof model === 'string' && /^[A-Za-z0-9][\w.:/-]{0,199}$/.test(model) && !model.includes('://')

/** Gives the companion's captured record, when it was accepted. */
export async function planAgentRecord(draft: PlanDraft): Promise<Record<string, unknown> | undefined> {
  if (!draft.has('agent.json')) return undefined
  const { config } = draft.prepared
  // The `#field` suffix makes a path of its own for each field, so one file can be partly applied
  // and partly left.
  const applied = (field: string) => draft.support(`agent.json#${field}`, 'safe-configuration')
  let accepted: Record<string, unknown> | undefined
  await draft.attempt('', async () => {
    const record = await draft.readJson('agent.json')
    if (!isRecord(record)) throw new Error('Invalid agent metadata')
    applied('name')
    if (typeof record.description === 'string') {
      config.description = record.description
      applied('description')
    }
    // Null, not undefined, records that the backup has no system prompt in text form.
    config.systemPrompt = typeof record.system === 'string' ? record.system : null
    if (config.systemPrompt !== null) applied('system')
    // A missing or null model is skipped without a blocker; one that is present but malformed
    // fails the record.
    if (record.model) {
      if (!isModelHandle(record.model)) {
        throw new Error('Model handle is unsafe; provider URLs and credentials are not restored.')
      }
      config.model = record.model
      applied('model')
    }
    draft.leave(
      'agent.json#other-fields',
      'Only name, description, system prompt and model handle are applied when present. Context-window limits, provider credentials, reasoning/compaction settings, permissions and capabilities are not restored.',
    )
    // Set last, so any throw above makes the function return undefined, even though fields applied
    // before it stay in `config`.
    accepted = record
  })
  return accepted
}

export function planMemory(draft: PlanDraft): void {
  for (const entry of draft.snapshot.entries) {
    if (entry.kind === 'memory' && entry.path.startsWith('memory/')) {
      // `memory/notes/a.md` becomes `notes/a.md`, relative to the copy's memory.
      draft.planMemoryFile(entry, entry.path.slice('memory/'.length))
    } else if (entry.kind === 'memory-history') {
      draft.planHistory(
        entry.path,
        entry.kind,
        'This destination does not support inert Git history import; only available current files can be recovered.',
      )
    }
  }
}

/** Without the chats nobody would find them. */
export function planReceivedFiles(draft: PlanDraft): void {
  const { prepared, destination } = draft
  if (!destination.writeReceivedFile || !(prepared.nativeArchive ?? prepared.conversion)) return
  for (const { path, kind } of draft.ofKind('received-file')) {
    // Only a reader is stored; the bytes are fetched when the restore calls it.
    prepared.received.push({ path: path.slice('received-files/'.length), read: () => draft.read(path) })
    draft.support(path, kind)
  }
}
