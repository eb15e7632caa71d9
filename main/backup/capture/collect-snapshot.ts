// Turns one companion into one snapshot. Pieces are stored as they come; the snapshot exists only once its file is
// written, last of all, so a capture that fails or is killed leaves every earlier one as it was.

import type { BackupNote, BackupNoteCode } from '../../../bridge/records/backup-notes.ts'
import { breathe } from '../../system/breathe.ts'
import type { CaptureArtifact, ExtrasSection } from '../captured-parts.ts'
import { ChangedMeanwhile } from '../native/native-rules.ts'
import { safePath } from '../safe-paths.ts'
import { someAhead } from '../some-ahead.ts'
import { backupSourceFailure } from '../source-error.ts'
import type { BackupConversation } from '../sources/backup-sources.ts'
import { notesOf, recordedNotes, type SnapshotEntry, type SnapshotHeader } from '../store/snapshot-format.ts'
import { entriesByPath, type SnapshotStore } from '../store/snapshot-store.ts'
import { AttachmentCollector } from './attachment-collector.ts'
import { baselineChats } from './baseline-chats.ts'
import { beginChat, captureChat } from './capture-chat.ts'
import { captureMemoryFolder, captureRepositories } from './capture-memory.ts'
import { captureReceivedFiles } from './capture-received-files.ts'
import type { CaptureOptions, CaptureSources } from './capture-sources.ts'
import { SnapshotDraft } from './snapshot-draft.ts'

/** While one is stored, the backend looks for the next. Each may bring the ids of a long chat into memory. */
const CHATS_AT_ONCE = 4

const NO_MEMORY_NOTE =
  'This backup holds no memory files: none could be read from a memory folder on this computer, and none were downloaded from Ruror Oviva. Chats and settings were saved.'

/**
 * Runs the captures one after another into a single draft, whose entries and notes writeSnapshot
 * takes at the end. The order matters: the attachment collector fills while the chats are read, so
 * the attachment entries, the picture count and the inventory have to come after captureChats, and
 * the two checkpoints have to enclose the reading between them.
 */
export async function collectSnapshot(
  store: SnapshotStore,
  sources: CaptureSources,
  options: CaptureOptions,
): Promise<SnapshotHeader> {
  const { agent } = sources
  const before = (await sources.checkpoint?.()) ?? null
  const draft = new SnapshotDraft(store, options.signal)
  // Bytes that come twice have one hash and so one key here. That keeps the loop below from
  // entering the same attachment path twice, which the draft would refuse as a collision.
  const attachmentSizes = new Map<string, number>()
  const attachments = new AttachmentCollector({
    includePictures: options.includePictures,
    resolver: sources.attachmentResolver,
    transport: options.transport,
    signal: options.signal,
    async put(bytes) {
      const { hash } = await store.putObject(bytes)
      attachmentSizes.set(hash, bytes.length)
      return hash
    },
    isSound: hash =>
      store.checkObject(hash).then(
        () => true,
        () => false,
      ),
  })

  await draft.putJson('agent.json', 'agent', agent)
  const memoryFiles = await captureMemoryFolder(draft, sources)
  const { carried, carriedNotes, ...chatCounts } = await captureChats(store, draft, attachments, sources, options)
  // Two steps beyond the chats: with 10 chats the schedules show as 10 of 12, artifacts and
  // received files as 11 of 12, and the end as 12 of 12.
  const steps = chatCounts.conversations + 2
  for (const [hash, size] of attachmentSizes) {
    draft.entries.push({ path: `attachments/${hash}`, hash, size, kind: 'attachment' })
  }
  const pictures = countPictures(draft, attachments, carriedNotes)

  options.onProgress?.(chatCounts.conversations, steps, 'schedules')
  // A failed list costs only the schedules. An empty list is then stored and the count is 0, so
  // the note is what tells this from a companion that has none.
  const schedules = await sources.schedules().catch(error => {
    const { message } = backupSourceFailure(error, { operation: 'schedules.list' })
    draft.note('schedules-unread', `Schedules couldn't be read: ${message}`)
    return []
  })
  await draft.putJson('schedules.json', 'schedules', schedules)
  await draft.putJson('tallowmere.json', 'tallowmere', await sources.tallowmere())
  const repositoryFiles = await captureRepositories(draft, sources)
  // Null and 0 repository files both lead to the note. In the counts below they differ: null
  // leaves the field out, 0 is recorded.
  if (!sources.memoryDir && !repositoryFiles) draft.note('no-memory', NO_MEMORY_NOTE)
  const sectionCounts = sources.extras ? await captureExtras(draft, await sources.extras()) : {}
  if (sources.artifacts) {
    options.onProgress?.(chatCounts.conversations + 1, steps, 'what brings the chats back, once no reply runs')
    for (const artifact of await sources.artifacts()) await captureArtifact(draft, artifact)
  }
  // After the chats, which may have got another one since the backup began.
  if (sources.receivedFiles) {
    options.onProgress?.(chatCounts.conversations + 1, steps, 'photos and files from Telegram and Discord')
    await captureReceivedFiles(draft, sources.receivedFiles, options.includePictures)
  }
  if (carried > 0) {
    draft.note(
      'incremental',
      `Incremental backup: ${carried} chat(s) were carried over from the previous backup and only new messages were read. Messages edited or deleted since then aren't reflected until the next full backup.`,
    )
  }
  await captureInventory(draft, attachments, carriedNotes)
  // A change found here throws before writeSnapshot is reached. Otherwise this still adds an
  // entry, so it has to run before the entries are handed over.
  await captureConsistency(draft, before, (await sources.checkpoint?.()) ?? null)

  options.onProgress?.(steps, steps, 'done')
  await sources.validateBeforeCommit?.()
  const counts = {
    ...chatCounts,
    memoryFiles,
    pictures,
    schedules: schedules.length,
    ...(repositoryFiles !== null && { repositoryFiles }),
    ...sectionCounts,
  }
  const header = { agentId: agent.id, agentName: agent.name ?? '', at: new Date().toISOString(), counts }
  return store.writeSnapshot({ ...header, ...recordedNotes(draft.notes), app: options.app }, draft.entries)
}

/** The entries of the snapshots before the one that a capture builds on, the newest first. */
async function* earlierEntries(store: SnapshotStore, agentId: string, baselineId: string | null | undefined) {
  // With null nothing is yielded. Undefined drops the last id as the baseline, which needs
  // listSnapshots to give the newest last: a, b, c yields b, then a. With b named as the baseline,
  // it yields c, then a.
  if (baselineId === null) return
  const ids = (await store.listSnapshots(agentId)).map(({ id }) => id)
  const before = baselineId === undefined ? ids.slice(0, -1) : ids.filter(id => id !== baselineId)
  for (const id of before.reverse()) yield store.latestEntries(agentId, id)
}

/**
 * Begins chats ahead through someAhead but awaits captureChat for one at a time, so the totals
 * grow chat by chat. `carried` and `carriedNotes` come back beside the counts for the notes that
 * collectSnapshot adds later.
 */
async function captureChats(
  store: SnapshotStore,
  draft: SnapshotDraft,
  attachments: AttachmentCollector,
  sources: CaptureSources,
  { mode, baselineId, onProgress, ...paging }: CaptureOptions,
) {
  const latest = await store.latestSnapshot(sources.agent.id, baselineId)
  const entries = entriesByPath(latest)
  const baselineOf = baselineChats(store, entries, earlierEntries(store, sources.agent.id, baselineId))
  // An incremental run that finds no earlier entries gets undefined, just as a full one does. An
  // id of null stands for a baseline that wasn't named.
  const buildsOn = mode === 'incremental' && entries.size > 0 ? { id: baselineId ?? null } : undefined
  const chats = await sources.listConversations()
  const counts = { conversations: chats.length, messages: 0, newMessages: 0, carried: 0 }
  const begin = (chat: BackupConversation) =>
    beginChat(chat, {
      ...paging,
      draft,
      attachments,
      buildsOn,
      baseline: baselineOf(chat.id),
      recordsTellOfMessages: sources.recordsTellOfMessages === true,
      listMessages: (id, query) => sources.listMessages(id, query),
      onProgress: what => onProgress?.(done, chats.length + 2, what),
    })
  // Read by the progress callback when it's called, not when a chat begins, so it tells how many
  // chats are finished even while later ones are being started.
  let done = 0
  for await (const chat of someAhead(chats, CHATS_AT_ONCE, begin)) {
    const { count, newMessages, isCarried } = await captureChat(chat)
    done++
    counts.messages += count
    counts.newMessages += newMessages
    counts.carried += Number(isCarried)
  }
  return { ...counts, carriedNotes: latest && counts.carried > 0 ? notesOf(latest) : [] }
}

/** How many attachments a note of the snapshot before counts: the chats that are carried over lack them still. */
const countedIn = (notes: BackupNote[], code: BackupNoteCode) =>
  Number.parseInt(notes.find(note => note.code === code)?.text ?? '', 10) || 0

function countPictures(draft: SnapshotDraft, { inventory }: AttachmentCollector, carried: BackupNote[]): number {
  // countedIn reads the number at the start of the note's text back in a later incremental backup,
  // so the text has to go on beginning with it. With 2 pictures omitted now and a carried note of
  // "3 pictures left out", the new note says 5. Without such a note, 0 is added.
  const leftOut =
    inventory.filter(({ status }) => status === 'omitted').length + countedIn(carried, 'pictures-left-out')
  if (leftOut > 0) {
    draft.note(
      'pictures-left-out',
      `${leftOut} ${leftOut === 1 ? 'picture' : 'pictures'} left out (pictures are switched off for backups).`,
    )
  }
  const pictures = inventory.filter(({ status, mediaType }) => status === 'captured' && /^image\//i.test(mediaType!))
  // Distinct by hash: a picture that was captured from three messages counts once.
  return new Set(pictures.map(({ hash }) => hash)).size
}

/** Gives the number of items of each section. */
async function captureExtras(draft: SnapshotDraft, sections: Record<string, ExtrasSection>) {
  const extras: Record<string, unknown[]> = {}
  for (const [name, { items, error, limitation }] of Object.entries(sections)) {
    // Observations go to a file of their own, and so appear neither in `extras.json` nor in the
    // counts.
    if (name === 'captureObservations') {
      await draft.putJson('capture-observation.json', 'capture-observation', items)
      if (error) draft.note('changed-meanwhile', `Capture observations: ${error}`)
      continue
    }
    // Items are kept even beside an error, so a section that was read in part is saved and
    // counted, with a note.
    extras[name] = items
    if (error) draft.note('part-left-out', `${name} couldn't be read: ${error}`)
    const subject = name === 'configurationCoverage' ? 'Configuration coverage' : name
    if (limitation) draft.note('configuration-coverage', `${subject}: ${limitation}`)
  }
  await draft.putJson('extras.json', 'extras', extras)
  return Object.fromEntries(Object.entries(extras).map(([name, items]) => [name, items.length]))
}

/**
 * Parts are stored as pieces first and their entries held back in `stored`. They enter the draft
 * only once each part has been read, so a failure halfway leaves a note and no entry.
 */
async function captureArtifact(draft: SnapshotDraft, artifact: CaptureArtifact): Promise<void> {
  const { path, kind, bytes, error, code = 'part-left-out', parts = [] } = artifact
  if (error) return draft.note(code, `${path}: ${error}`)
  if (!bytes) return draft.note('nothing-returned', `${path}: no artifact data was returned.`)
  const stored: SnapshotEntry[] = []
  for (const part of parts) {
    const partPath = safePath(part.path)
    const entry = part.file && (await draft.storedBefore(partPath, part.kind, part.file))
    if (entry) {
      stored.push(entry)
      continue
    }
    // Only a failure to read is turned into a note. An error from safePath or from draft.store,
    // which also throws on an abort, still ends the whole backup.
    const content = await part.read().catch((failure: Error) => failure)
    // Begins again with a fresh artifact and an empty `stored`. This is tested first, since the
    // next line would settle for a note. Parts whose `file` is still the same object needn't be
    // read again.
    if (content instanceof ChangedMeanwhile && artifact.again) return captureArtifact(draft, await artifact.again())
    if (content instanceof Error) return draft.note(code, `${path}: ${content.message}`)
    stored.push(await draft.store(partPath, part.kind, content, part.file))
    part.release?.(content)
  }
  await draft.put(safePath(path), kind, bytes)
  for (const entry of stored) {
    const pause = breathe()
    if (pause) await pause
    draft.carry(entry)
  }
}

async function captureInventory(draft: SnapshotDraft, { inventory }: AttachmentCollector, carried: BackupNote[]) {
  await draft.putJson('attachments.json', 'attachment-inventory', { version: 1, attachments: inventory })
  // As in countPictures, the note's leading number is read back later. It includes what a carried
  // note counted, so it can be higher than the number of unresolved items in `attachments.json`.
  const unresolved =
    inventory.filter(({ status }) => status === 'unresolved-external').length + countedIn(carried, 'attachments-unread')
  if (unresolved === 0) return
  draft.note(
    'attachments-unread',
    `${unresolved} attachments could not be captured; see attachments.json for bounded, sanitized omission reasons.`,
  )
}

async function captureConsistency(draft: SnapshotDraft, before: unknown, after: unknown): Promise<void> {
  const isChecked = before !== null && after !== null
  // Compared as JSON text, so the same values in another key order count as a change too. If
  // either checkpoint is missing, nothing is compared.
  if (isChecked && JSON.stringify(before) !== JSON.stringify(after)) {
    throw new Error('Source changed during backup; retry capture (previous snapshots are unchanged).')
  }
  if (!isChecked) {
    draft.note(
      'not-atomic',
      'Capture is non-atomic: no authoritative source-wide checkpoint was available; concurrent changes cannot be ruled out.',
    )
  }
  const status = isChecked ? 'revision-checked' : 'non-atomic'
  await draft.putJson('consistency.json', 'consistency', { version: 1, status, before, after })
}
