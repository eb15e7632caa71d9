// The first stage of a native restore: the archive is rebuilt for a fresh companion. The store isn't touched yet.
import { mkdirSync, realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import { indexArchive } from '../../backup/native/archive-rules.ts'
import { readOwned } from '../../backup/native/capture-native-state.ts'
import { type ExpectedConversation, validateNativeArchive } from '../../backup/native/inspect-archive.ts'
import {
  agentPath,
  fileBytes,
  fingerprint,
  localId,
  NATIVE_RUNTIME_VERSION,
  type NativeArchive,
  type NativeFile,
} from '../../backup/native/native-archive.ts'
import { parseRecord, refuse } from '../../backup/native/native-rules.ts'
import { directory } from '../../backup/native/safe-read.ts'
import { breathe } from '../../system/breathe.ts'
import { passingWork } from '../passing-work.ts'
import { type IdPair, rebuildConversation, recordBytes } from './rebuild-conversation.ts'
import { identityFingerprint, stageFile } from './store-files.ts'

export interface NativeRestorePlan {
  readonly destinationAgentId: string
  readonly storageDir: string
  readonly archive: NativeArchive
  readonly expectedConversations: ExpectedConversation[]
  /** Each chat's new id by its old one. */
  readonly conversationIds: ReadonlyMap<string, string>
  /** A list for each chat, with a pair for each entry of its transcript. */
  readonly messageIds: readonly IdPair[][]
}

/** Each fails when its condition isn't met. */
interface DestinationChecks {
  assertOwnedFreshAgent(): unknown
  assertQuiescent(): unknown
}

interface PlanOptions extends DestinationChecks {
  archive: NativeArchive
  destinationAgentId: string
  storageDir: string
  /** Where the copy's files from bots lie. */
  receivedFiles?: string | null
  /** With one, the rebuilt files lie there and aren't held in memory. */
  stagingDir?: string | undefined
}

/** What no caller can reach or change. */
export interface PlanRecord extends DestinationChecks {
  /** The destination's files when the plan was made. */
  before: NativeFile[]
  beforeFingerprint: string
  beforeIdentity: string
  archiveFingerprint: string
}

const unused = new WeakMap<NativeRestorePlan, PlanRecord>()

/** A plan is finalised once, whatever comes of it. */
export function consumePlan(plan: NativeRestorePlan): PlanRecord {
  const record = unused.get(plan) ?? refuse('unknown or consumed restore plan')
  unused.delete(plan)
  return record
}

const archiveOf = (sourceAgentId: string, files: NativeFile[]): NativeArchive => ({
  version: 1,
  runtimeVersion: NATIVE_RUNTIME_VERSION,
  sourceAgentId,
  files,
})

export async function createNativeRestorePlan(options: PlanOptions): Promise<NativeRestorePlan> {
  const { assertOwnedFreshAgent, assertQuiescent } = options
  const source = await indexArchive(options.archive)
  const destinationAgentId = localId(options.destinationAgentId)
  if (destinationAgentId === source.agentId) refuse('destination must be fresh')
  await assertOwnedFreshAgent()
  await assertQuiescent()
  const storageDir = resolve(options.storageDir)
  const before = await readOwned(storageDir, destinationAgentId)
  const present = await validateNativeArchive(archiveOf(destinationAgentId, before))
  if (present.some(chat => chat.messageIds.length > 0)) refuse('destination is not an empty fresh agent')
  const beforeIdentity = identityFingerprint(storageDir, before)

  const staging = options.stagingDir === undefined ? null : stagingFolder(options.stagingDir)
  const files: NativeFile[] = []
  async function keep(path: string, bytes: Buffer): Promise<void> {
    files.push(staging === null ? { path, bytes } : await stageFile(staging, path, bytes))
  }
  const own = parseRecord(await fileBytes(before[0]!), 'agent record')
  const { name, tags, hidden } = own
  // From Ruror Oviva comes no prompt for a companion that goes by the standard one; its copy was made with that.
  const system = source.agent.system || own.system
  const agent = { ...source.agent, id: destinationAgentId, name, tags, hidden: hidden ?? false, system }
  await keep(agentPath(destinationAgentId), recordBytes(agent))
  const conversationIds = new Map<string, string>()
  const messageIds: IdPair[][] = []
  for (const prefix of source.prefixes) {
    await breathe()
    passingWork.signal.throwIfAborted()
    const pairs: IdPair[] = []
    const chat = await rebuildConversation(source, prefix, destinationAgentId, pairs, options.receivedFiles)
    messageIds.push(pairs)
    conversationIds.set(chat.originalId, chat.id)
    for (const { path, bytes } of chat.files) await keep(path, bytes)
  }

  const archive = archiveOf(destinationAgentId, files)
  if (options.archive.visibility === 'source') archive.visibility = 'source'
  const expectedConversations = frozen(await validateNativeArchive(archive))
  const plan = {
    destinationAgentId,
    storageDir,
    archive: Object.freeze(archive),
    expectedConversations,
    conversationIds,
    messageIds,
  }
  unused.set(plan, {
    before,
    beforeFingerprint: await fingerprint(before),
    beforeIdentity,
    archiveFingerprint: await fingerprint(files),
    assertOwnedFreshAgent,
    assertQuiescent,
  })
  return Object.freeze(plan)
}

function stagingFolder(path: string): string {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  const folder = realpathSync(path)
  directory(folder)
  return folder
}

/** So they hold for as long as the files have their fingerprint, and no transcript has to be read for them again. */
function frozen(expected: ExpectedConversation[]): ExpectedConversation[] {
  for (const chat of expected) {
    const { inContextMessageIds, messageIds, compactions } = chat
    for (const part of [chat, inContextMessageIds, messageIds, compactions, ...compactions]) Object.freeze(part)
  }
  Object.freeze(expected)
  return expected
}
