// Makes a recovery copy on this computer. It writes only into places that it has just made or proved fresh, and removes
// nothing but its own staging: a copy that failed stays for the person to look at.
import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync } from 'node:fs'
import { statfs, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { RecoveryMapping } from '../../../bridge/records/recovery.ts'
import { isHash, objectHash } from '../../backup/digests.ts'
import { NATIVE_RUNTIME_VERSION, type NativeArchive } from '../../backup/native/native-archive.ts'
import { isSafeRestorePath } from '../../backup/safe-paths.ts'
import { receivedFilesFolder } from '../../channels/received-files.ts'
import { localStoreDir } from '../../memory/memory-folder.ts'
import { temporaryFolders } from '../../system/temporary-folders.ts'
import type { VerificationInput } from '../native/compare-observation.ts'
import { finalizeNativeRestore } from '../native/finalize-restore.ts'
import { createNativeRestorePlan, type NativeRestorePlan } from '../native/restore-plan.ts'
import { verifyNativeStateWithRuntime } from '../native/verify-with-runtime.ts'
import {
  beforeAllocation,
  type ConversationArchive,
  CopyFailure,
  type NewCopy,
  type RestoreDestination,
  type SharedRepository,
} from '../restore/destination.ts'
import { AGENT_FILE_ARCHIVES } from '../restore/reserved-paths.ts'
import { type CreatingClient, createAgent } from './create-agent.ts'
import { readLocalRecoveryCopy } from './local-readback.ts'
import { LocalTarget } from './local-target.ts'
import { appendLines, indentedList, jsonLines } from './long-lists.ts'
import { conversationMappings, messageMappings } from './native-mappings.ts'
import { directory, isCopyId, recordsFolderOf } from './real-folders.ts'

/** A larger archive is planned on the disk, and the pairs of its messages go into a file instead of the receipt. */
const LARGE_NATIVE_ARCHIVE = 16 * 1024 * 1024

/**
 * Covers three cases: the ID of the source, an ID that was there before, and one that isn't shaped
 * like a copy's.
 */
const NOT_FRESH = 'Runtime did not allocate a fresh local recovery agent'

export interface NativeRuntime {
  cliPath: string
  /** Runs `publish` while no runtime serves the store. */
  withStoppedRuntime(publish: () => Promise<void>): Promise<void>
  /** Fails while something may be working for the copy. What others do doesn't touch its files. */
  assertQuiescent(id: string): Promise<void>
}

export interface LocalDestinationOptions {
  runtimeHome: string
  /** For a runtime that doesn't have its store where the application's own has. */
  storageDir?: string
  getLocalClient(): Promise<CreatingClient>
  /** Told of the new companion at once, before it is looked at. */
  onAllocated?(id: string): void
  /** Without it, chats can't be restored. */
  nativeRuntime?: NativeRuntime
  largeArchiveBytes?: number
}

/**
 * What the destination remembers of a copy between calls. It lives only in memory, so another
 * destination can't go on with the same copy.
 */
interface Copy {
  id: string
  memory: LocalTarget
  /**
   * True once a file outside the agent file archives was written; it decides whether the starter
   * goes.
   */
  hasMemoryFiles: boolean
  /**
   * Also marks that native state was staged: a second import is refused while it is set.
   */
  plan?: NativeRestorePlan
  planFolder?: string
  /**
   * Set near the end of finalization and required for a readback.
   */
  isComplete: boolean
}

export const createLocalRestoreDestination = (options: LocalDestinationOptions) => new LocalDestination(options)

/**
 * Creation must come first, since the methods that write to a copy look it up by ID. Files,
 * history, archives and native state follow, then `finalizeRecovery`, and only then
 * `readbackRecovery`. `abortRecovery` removes the staging alone.
 */
class LocalDestination implements RestoreDestination {
  readonly capabilities: RestoreDestination['capabilities']
  readonly refusesFoldersAlikeButForCase = true
  readonly #options: LocalDestinationOptions
  readonly #storageDir: string
  readonly #copies = new Map<string, Copy>()

  constructor(options: LocalDestinationOptions) {
    this.#options = options
    this.#storageDir = options.storageDir ?? localStoreDir(options.runtimeHome)
    this.capabilities = { gitHistory: 'ancestry', nativeState: options.nativeRuntime !== undefined }
  }

  /**
   * Gives bytes, or null when the disk can't be asked. For example, 1,000 available blocks of
   * 4,096 bytes make 4,096,000.
   */
  async freeBytes(): Promise<number | null> {
    const { runtimeHome } = this.#options
    // The store may not exist yet, and `statfs` needs a path that does, so this falls back to the
    // nearest folder above it.
    const place = [this.#storageDir, join(runtimeHome, '.letta')].find(path => existsSync(path)) ?? runtimeHome
    const disk = await statfs(place).catch(() => null)
    return disk && disk.bavail * disk.bsize
  }

  async recoveryDataDirectory(id: string): Promise<string> {
    // Checked before the ID becomes part of a path.
    if (!isCopyId(id)) throw new Error('Invalid recovery agent ID')
    return directory(recordsFolderOf(this.#options.runtimeHome, id), true)
  }

  async createInactiveAgent(input: NewCopy): Promise<{ id: string }> {
    const { getLocalClient, onAllocated } = this.#options
    const client = await beforeAllocation(getLocalClient)
    const memfs = join(this.#storageDir, 'memfs')
    // Must be listed before the request: afterwards the new companion's own folder would be in the
    // list and look like an earlier one.
    const earlier = await beforeAllocation(() => readdirSync(directory(memfs, true)))
    const id = await createAgent(client, input)
    // A companion that was here before is somebody's own, and must not be fenced.
    if (id === input.provenance.sourceAgentId || earlier.includes(id)) throw new Error(NOT_FRESH)
    // From here on a companion exists, so a failure carries its ID for whoever has to find it.
    try {
      onAllocated?.(id)
      // Comes after the callback, so even a companion with an unusable ID has been reported.
      if (!isCopyId(id)) throw new Error(NOT_FRESH)
      const memory = new LocalTarget(join(memfs, id, 'memory'))
      // Registered before the starter is looked at, so the entry stays even if one of the next
      // steps fails.
      this.#copies.set(id, { id, memory, hasMemoryFiles: false, isComplete: false })
      await memory.noteStarter()
      await memory.writeRecord('provenance.json', {
        ...input.provenance,
        destinationAgentId: id,
        inactive: true,
        activeContextRehydrated: false,
      })
      return { id }
    } catch (error) {
      throw new CopyFailure(error, { destinationAgentId: id })
    }
  }

  async writeMemoryFile(id: string, path: string, bytes: Uint8Array): Promise<void> {
    const copy = this.#copy(id)
    await copy.memory.writeFile(path, bytes)
    // Set after the write, and never back to false: an archive file written after `MEMORY.md`
    // leaves it true.
    copy.hasMemoryFiles ||= !path.startsWith(`${AGENT_FILE_ARCHIVES}/`)
  }

  async writeReceivedFile(id: string, path: string, bytes: Uint8Array): Promise<void> {
    // Called only for its checks: the copy must be known and its memory folder unchanged.
    this.#copy(id)
    if (!isSafeRestorePath(path)) throw new Error(`Unsafe recovery path: ${path}`)
    const whole = join(receivedFilesFolder(this.#options.runtimeHome, id)!, path)
    directory(dirname(whole), true)
    // `wx` fails if the file exists, so nothing received is replaced. Only the owner can read it,
    // and `flush` puts the data on the disk before this returns.
    await writeFile(whole, bytes, { flag: 'wx', mode: 0o600, flush: true })
  }

  /**
   * Stages the chats without publishing them; `finalizeRecovery` does that. Small archives are
   * planned in memory, with all the mappings in the copy and in the result. Large ones use a
   * staging folder and a separate file for the message pairs.
   */
  async importNativeState(id: string, archive: NativeArchive): Promise<{ mappings: RecoveryMapping[] }> {
    const { nativeRuntime, largeArchiveBytes = LARGE_NATIVE_ARCHIVE } = this.#options
    if (!nativeRuntime) throw new Error('Native runtime lifecycle is unavailable')
    const copy = this.#copy(id)
    if (copy.plan) throw new Error('Native state already staged')
    // An entry either states its size or holds its bytes, so files that aren't loaded count too.
    const size = archive.files.reduce((sum, file) => sum + ('size' in file ? file.size : file.bytes.length), 0)
    // An archive of exactly the limit still counts as small. `records` being set is what marks a
    // large one from here on.
    const records = size > largeArchiveBytes ? await this.recoveryDataDirectory(id) : undefined
    // Kept on the copy before the planning starts, so `abortRecovery` can remove the folder even
    // if the planning fails.
    if (records) copy.planFolder = temporaryFolders.note(join(records, `plan-${randomUUID()}`))
    copy.plan = await createNativeRestorePlan({
      archive,
      destinationAgentId: id,
      storageDir: this.#storageDir,
      receivedFiles: receivedFilesFolder(this.#options.runtimeHome, id),
      // Lets the plan check again that the memory folder is still the one this operation was
      // given.
      assertOwnedFreshAgent: async () => copy.memory.assertUnchanged(),
      assertQuiescent: () => nativeRuntime.assertQuiescent(id),
      ...(copy.planFolder && { stagingDir: copy.planFolder }),
    })

    const mappings = conversationMappings(archive, copy.plan)
    // The pairs come in batches. For a large archive each batch goes to the file, so they never
    // gather in memory.
    for (const pairs of messageMappings(copy.plan)) {
      if (records) await appendLines(join(records, 'message-mappings.jsonl'), pairs)
      else for (const pair of pairs) mappings.push(pair)
    }
    if (!records) await copy.memory.writeOwnFile('native-mappings.json', indentedList(mappings))
    // For a large archive this holds conversations only; the message pairs are in
    // `message-mappings.jsonl`.
    return { mappings }
  }

  /** The repository is a copy apart: it is attached to nothing, and its permissions are only recorded. */
  async restoreSharedRepository(id: string, repository: SharedRepository): Promise<Omit<RecoveryMapping, 'kind'>> {
    // Looked up before any folder is made, so an unknown ID leaves nothing behind.
    const copy = this.#copy(id)
    const { originalId, name: originalName, permissions } = repository
    const destinationId = `local-copy-${randomUUID()}`
    // Beside the memory folder, not in it, so the repository's files and Git history don't mix
    // with the copy's own.
    const root = directory(join(this.#storageDir, 'memfs', id, 'recovered-repositories', destinationId), true)
    const target = new LocalTarget(root)
    for (const { path, bytes } of repository.files) await target.writeFile(path, bytes)
    if (repository.gitBundle) await target.git.importBundle(repository.gitBundle)

    const mapping = {
      originalId,
      originalName,
      destinationId,
      destinationName: `recovered-${destinationId}`,
      permissions,
      mode: 'isolated-local-copy',
      permissionsEnforced: false,
      attachedToRuntime: false,
    } as const
    // The relative path starts from the memory folder, where the second record of this provenance
    // is written.
    const provenance = {
      ...mapping,
      relativePath: `../recovered-repositories/${destinationId}`,
      originalPermissions: permissions,
      sourceUntouched: true,
    }
    await target.writeRecord('provenance.json', provenance)
    // Follows the provenance record, so that record is in place when the repository's history is
    // finalized.
    await target.git.finalize()
    await copy.memory.writeRecord(`shared-${destinationId}.json`, provenance)
    return mapping
  }

  async importGitHistory(id: string, bundle: Uint8Array): Promise<void> {
    await this.#copy(id).memory.git.importBundle(bundle)
  }

  async importConversationArchive(id: string, archive: ConversationArchive): Promise<{ id: string }> {
    const { memory } = this.#copy(id)
    const { originalId, metadata, provenance, messages, attachments } = archive
    const archiveId = `archive-${randomUUID()}`
    await memory.writeOwnFile(`${archiveId}/messages.jsonl`, jsonLines(messages))
    for (const { hash, bytes } of attachments) {
      // The form is checked first because the hash becomes a file name, then the bytes must really
      // have that digest.
      if (!isHash(hash) || hash !== (await objectHash(bytes))) throw new Error('Archive attachment integrity failure')
      await memory.writeOwnFile(`${archiveId}/attachments/${hash}`, bytes)
    }
    // Written last, so an archive that failed halfway has no index that claims it is whole.
    await memory.writeRecord(`${archiveId}/index.json`, {
      ...{ id: archiveId, originalId, metadata, provenance },
      messages: 'messages.jsonl',
      attachments: attachments.map(({ hash }) => hash),
      activeContextRehydrated: false,
    })
    return { id: archiveId }
  }

  /**
   * Order matters: the starter goes and the records are written, the chats are published and
   * verified, and Git is finalized. A failure before the end leaves the copy incomplete, so it
   * can't be read back.
   */
  async finalizeRecovery(id: string): Promise<void> {
    const copy = this.#copy(id)
    const { memory } = copy
    // With the starter in it, a memory of the older layout would be read as one of the newer.
    if (copy.hasMemoryFiles) await memory.removeStarter()
    await memory.writeRecord('git-history.json', {
      originalHead: memory.git.ancestry,
      ancestry: memory.git.ancestry ? 'preserved' : 'unavailable: no Git bundle',
      refsNamespace: 'refs/recovery/original/',
      sourceUntouched: true,
    })
    if (copy.plan) await this.#publish(copy, copy.plan)
    await memory.git.finalize()
    // Comes before the staging is removed, so a failure to tidy up doesn't make a finished copy
    // unreadable.
    copy.isComplete = true
    await removePlanFolder(copy)
  }

  async readbackRecovery(id: string) {
    if (!this.#copies.get(id)?.isComplete) throw new Error('Recovery publication is not complete')
    // The result isn't needed: this refuses a memory folder that was replaced since the copy was
    // finished.
    this.#copy(id)
    const { runtimeHome, nativeRuntime } = this.#options
    // Without a native runtime there is nothing to ask, and the check passes.
    const assertQuiescent = async () => nativeRuntime?.assertQuiescent(id)
    return readLocalRecoveryCopy({ agentId: id, runtimeHome, storageDir: this.#storageDir, assertQuiescent })
  }

  /**
   * An unknown ID is let through quietly, since a failure may come before any copy was registered.
   * The copy itself stays.
   */
  async abortRecovery(id: string): Promise<void> {
    const copy = this.#copies.get(id)
    if (copy) await removePlanFolder(copy)
  }

  async #publish({ id, memory }: Copy, plan: NativeRestorePlan): Promise<void> {
    // A plan exists only if `importNativeState` found a native runtime, so it can't be undefined
    // here.
    const { cliPath, withStoppedRuntime } = this.#options.nativeRuntime!
    const verify = (input: VerificationInput) => verifyNativeStateWithRuntime(input, { cliPath })
    // The same check through the runtime serves for both verifications that the restore asks for.
    await finalizeNativeRestore(plan, { withStoppedRuntime, verifyNative: verify, reloadAndVerify: verify })
    // Reached only if the restore didn't throw, so the record never claims a verification that
    // failed.
    await memory.writeRecord('native-verification.json', {
      verified: true,
      activeContextRehydrated: true,
      runtimeVersion: NATIVE_RUNTIME_VERSION,
      destinationAgentId: id,
      inactive: true,
      sourceUntouched: true,
    })
  }

  /**
   * The gate for work on a copy: it must come from this destination, and its memory folder must
   * still be the same one.
   */
  #copy(id: string): Copy {
    const copy = this.#copies.get(id)
    if (!copy) throw new Error('Destination was not created by this recovery operation')
    copy.memory.assertUnchanged()
    return copy
  }
}

/**
 * Does nothing for a copy that was planned in memory or has no native state.
 */
async function removePlanFolder({ planFolder }: Copy): Promise<void> {
  if (planFolder) await temporaryFolders.remove(planFolder)
}
