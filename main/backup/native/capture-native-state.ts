// Takes one companion's files out of the store of a runtime that may be running. Nothing is written there.
import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { isOsJunkFile } from '../../../ground/files/os-junk.ts'
import { byCodeUnits } from '../digests.ts'
import { indexArchive, readConversation } from './archive-rules.ts'
import {
  agentPath,
  CONVERSATION_FILES,
  conversationPrefix,
  localId,
  MAX_NATIVE_FILES,
  NATIVE_RUNTIME_VERSION,
  type NativeArchive,
} from './native-archive.ts'
import { changedMeanwhile, filledText, parseRecord, refuse } from './native-rules.ts'
import { type DiskFile, directory, diskFile, isStillThere, readSafe } from './safe-read.ts'

export interface NativeCaptureOptions {
  storageDir: string
  agentId: string
  /** Of the installed runtime. */
  runtimeVersion: string | null
  /** Fails while the companion may be writing. */
  assertQuiescent(): Promise<void> | void
  signal?: AbortSignal | undefined
  /** The files of an earlier capture that passed: what hasn't changed since isn't read again. */
  earlier?: DiskFile[] | undefined
}

interface CapturedArchive extends NativeArchive {
  files: DiskFile[]
}

/** The files are looked at twice, and count only when nothing has changed in between. */
export async function captureNativeState(options: NativeCaptureOptions): Promise<CapturedArchive> {
  const { storageDir, runtimeVersion, assertQuiescent, signal } = options
  if (runtimeVersion !== NATIVE_RUNTIME_VERSION) refuse(`unsupported runtime ${runtimeVersion}`)
  const sourceAgentId = localId(options.agentId)
  await assertQuiescent()
  const files = await readOwned(storageDir, sourceAgentId, signal, options.earlier)
  const archive: CapturedArchive = { version: 1, runtimeVersion, sourceAgentId, files }
  const index = await indexArchive(archive)
  const changed = changedChats(files, options.earlier ?? [])
  for (const prefix of index.prefixes.filter(prefix => changed.has(prefix))) {
    signal?.throwIfAborted()
    await readConversation(index, prefix)
  }
  await assertQuiescent()
  const again = await readOwned(storageDir, sourceAgentId, signal, files)
  if (!areSame(files, again)) changedMeanwhile('source changed during capture')
  return archive
}

/** Both looks have the order of the names. */
const areSame = (files: DiskFile[], again: DiskFile[]) =>
  files.length === again.length &&
  files.every(({ path, sha256 }, index) => path === again[index]!.path && sha256 === again[index]!.sha256)

/** The folders of the chats of which any file is new, different or gone. */
function changedChats(files: DiskFile[], earlier: DiskFile[]): Set<string> {
  const [now, before] = [new Set(files), new Set(earlier)]
  const changed = [...files.filter(file => !before.has(file)), ...earlier.filter(file => !now.has(file))]
  return new Set(changed.map(({ path }) => dirname(path)))
}

/** The companion's record, then the files of each of its chats. Those of an `earlier` look are read again if they changed. */
export async function readOwned(
  storageDir: string,
  agentId: string,
  signal?: AbortSignal,
  earlier: DiskFile[] = [],
): Promise<DiskFile[]> {
  const known = new Map(earlier.map(file => [file.path, file]))
  const onDisk = (path: string) => diskFile(path, join(storageDir, path), known.get(path))
  directory(storageDir)
  const files = [await onDisk(agentPath(agentId))]
  const chats = join(storageDir, 'conversations')
  if (!lstatSync(chats, { throwIfNoEntry: false })) return files
  directory(chats)
  const entries = readdirSync(chats, { withFileTypes: true })
  for (const entry of entries.sort((a, b) => byCodeUnits(a.name, b.name))) {
    signal?.throwIfAborted()
    if (entry.isFile() && isOsJunkFile(entry.name)) continue
    if (!entry.isDirectory()) refuse('unsafe conversation directory entry')
    const prefix = `conversations/${entry.name}`
    const recordPath = `${prefix}/conversation.json`
    if (!isStillThere(join(storageDir, recordPath), known.get(recordPath))) {
      const record = await recordIn(join(chats, entry.name))
      if (record?.agent_id !== agentId) continue
      const ownPrefix = conversationPrefix(agentId, filledText(record.id, 'conversation ID'))
      if (prefix !== ownPrefix) refuse('conversation path does not match identity')
    }
    // There may be thousands of chats, and a look that is awaited costs several times as much.
    for (const name of readdirSync(join(chats, entry.name)).sort()) {
      if (!CONVERSATION_FILES.includes(name)) refuse(`unknown native file ${name}`)
      if (files.length >= MAX_NATIVE_FILES) refuse('native archive capture limit exceeded')
      files.push(await onDisk(`${prefix}/${name}`))
    }
  }
  return files
}

/** Null for a chat that has just been removed. */
async function recordIn(folder: string) {
  try {
    return parseRecord(await readSafe(join(folder, 'conversation.json')), 'conversation')
  } catch (error) {
    if (isMissing(error) && !existsSync(folder)) return null
    throw error
  }
}
