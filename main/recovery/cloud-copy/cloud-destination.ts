// Restores onto Ruror Oviva. Nothing is tried twice and nothing is ever deleted there: a failure leaves what exists in
// its place, fenced, and says what to look at.
import { randomUUID } from 'node:crypto'
import type { Repository } from '#letta-client'
import { isHash, objectHash } from '../../backup/digests.ts'
import { breathe } from '../../system/breathe.ts'
import { LineBuffer } from '../line-buffer.ts'
import {
  beforeAllocation,
  type ConversationArchive,
  CopyFailure,
  type NewCopy,
  type RestoreDestination,
  type SharedRepository,
} from '../restore/destination.ts'
import { RECOVERY_ARCHIVES } from '../restore/reserved-paths.ts'
import { allocateCopy } from './allocate-copy.ts'
import { readCopy } from './cloud-readback.ts'
import { type CloudConnection, CloudService, isCloudAgentId, ONE_ATTEMPT } from './cloud-service.ts'
import { checkSharedMetadata, checkSharedPaths, recreateShared } from './shared-repository.ts'
import { StagedRepository } from './staged-repository.ts'

interface CloudDestinationOptions extends CloudConnection {
  /** Told of every companion that is known to have been made, at once. */
  onAllocated?(id: string): void
}

export const createCloudRestoreDestination = (options: CloudDestinationOptions) => new CloudDestination(options)

/**
 * The calls follow an order: one creation, which stages the copy's memory; then files, history,
 * shared repositories and archives in that staging; then finalizing, which publishes and drops it.
 * Reading back works from `#owned`, which outlives the staging.
 */
class CloudDestination implements RestoreDestination {
  readonly capabilities = { gitHistory: 'ancestry', agentFile: true } as const
  readonly #service: CloudService
  readonly #onAllocated: CloudDestinationOptions['onAllocated']
  /** Every companion that was made, with the repositories that were made for it. */
  readonly #owned = new Map<string, Repository[]>()
  /** A copy's memory, until it is published. */
  readonly #staged = new Map<string, StagedRepository>()
  /**
   * Pairs of copy and original repository, kept also when the attempt failed.
   */
  readonly #sharedAttempts = new Set<string>()
  #wasAskedToCreate = false

  constructor(options: CloudDestinationOptions) {
    this.#service = new CloudService(options)
    this.#onAllocated = options.onAllocated
  }

  async createInactiveAgent(input: NewCopy) {
    const service = this.#service
    // The flag is set after the connection check and before the allocation. A changed account does
    // not use up the attempt, while a lost answer does.
    if (this.#wasAskedToCreate) throw new Error(ONE_ATTEMPT)
    await beforeAllocation(() => service.assertConnection())
    this.#wasAskedToCreate = true
    // Goes into the request, the error for an unknown outcome and the provenance record, so a copy
    // can be matched to its attempt.
    const operationTag = `recovery-operation:${randomUUID()}`
    const { id, mappings } = await allocateCopy({ service, input, operationTag, fence: id => this.#fence(id) })
    const isSource = id === input.provenance.sourceAgentId
    try {
      // Stands before the fence, because fencing the source would stop the companion that was to
      // be recovered.
      if (!isCloudAgentId(id) || isSource) throw new Error('Cloud did not allocate a fresh recovery identity')
      this.#fence(id)
      // The record below is written into this staging, so it has to be open and registered first.
      this.#staged.set(id, await StagedRepository.open(service, id, null))
      await this.#writeRecord(id, 'provenance.json', {
        ...input.provenance,
        ...{ destinationAgentId: id, operationTag, connectionIdentity: service.connectionIdentity, inactive: true },
        activeContextRehydrated: mappings !== undefined,
        contextCoverage: mappings ? 'cloud-main-only' : 'archival-only',
        mappings,
      })
      return { id, ...(mappings && { mappings }) }
    } catch (error) {
      // Drops the local staging. A failure of this cleanup is swallowed so that the first error is
      // the one reported.
      await this.abortRecovery(id).catch(() => {})
      // The companion that a failure names is fenced. That may be the new copy, never the source.
      const marks = typeof id === 'string' && !isSource ? { destinationAgentId: id } : {}
      throw new CopyFailure(error instanceof Error ? error : 'Cloud recovery staging failed', marks)
    }
  }

  async writeMemoryFile(id: string, path: string, bytes: Uint8Array): Promise<void> {
    const memory = this.#memoryOf(id)
    // Compares the first folder in lower case, so `Recovery-Archives/x` is refused too. The
    // destination's own records go past this check through `#writeRecord`.
    if (path.toLowerCase().split('/')[0] === RECOVERY_ARCHIVES) throw new Error('Unsafe Cloud recovery path')
    await memory.stage(path, bytes)
  }

  async importGitHistory(id: string, bundle: Uint8Array): Promise<void> {
    await this.#memoryOf(id).history.importBundle(bundle)
  }

  /**
   * Bad metadata, bad paths or a changed connection are refused before the attempt is noted and
   * can be put right. From then on the same repository is refused, whatever came of it.
   */
  async restoreSharedRepository(id: string, repository: SharedRepository) {
    const memory = this.#memoryOf(id)
    checkSharedMetadata(repository)
    const attempt = `${id}:${repository.originalId}`
    if (this.#sharedAttempts.has(attempt)) throw new Error('Shared repository recovery cannot be retried automatically')
    checkSharedPaths(repository)
    await this.#service.assertConnection()
    this.#sharedAttempts.add(attempt)
    // A staged copy has been fenced before, so its entry in `#owned` exists. The array itself is
    // handed over, the one that `readbackRecovery` takes later.
    return recreateShared(this.#service, { id, memory, shared: this.#owned.get(id)! }, repository)
  }

  /**
   * Puts a chat into the memory as files: one message per line, the attachments under their
   * hashes, and an index last. The id is made up here and names the folder, not a conversation on
   * the service.
   */
  async importConversationArchive(id: string, archive: ConversationArchive): Promise<{ id: string }> {
    const memory = this.#memoryOf(id)
    const { originalId, metadata, provenance, messages, attachments } = archive
    const archiveId = `archive-${randomUUID()}`
    const folder = `${RECOVERY_ARCHIVES}/${archiveId}`
    const lines = new LineBuffer()
    for (const message of messages) {
      // Gives way between messages, so that a long chat does not hold up the window.
      await breathe()
      lines.add(JSON.stringify(message))
    }
    await memory.stage(`${folder}/messages.jsonl`, await lines.bytes())
    for (const { hash, bytes } of attachments) {
      // The hash becomes a file name, so its form is checked first and then whether it fits the
      // bytes.
      if (!isHash(hash) || hash !== (await objectHash(bytes))) throw new Error('Archive attachment integrity failure')
      await memory.stage(`${folder}/attachments/${hash}`, bytes)
    }
    const contents = { attachments: attachments.map(({ hash }) => hash), activeContextRehydrated: false }
    await this.#writeRecord(id, `${archiveId}/index.json`, {
      id: archiveId,
      originalId,
      metadata,
      provenance,
      ...contents,
    })
    return { id: archiveId }
  }

  async finalizeRecovery(id: string): Promise<void> {
    const memory = this.#memoryOf(id)
    // The staging is dropped on success and on failure, so a second call finds no memory and
    // throws.
    await memory.publish().finally(() => this.abortRecovery(id))
  }

  async readbackRecovery(id: string) {
    const shared = this.#owned.get(id)
    if (!shared) throw new Error('Recovery readback requires an owned destination')
    return readCopy(this.#service, id, shared)
  }

  async abortRecovery(id: string): Promise<void> {
    const memory = this.#staged.get(id)
    // Taken out before the discarding is awaited, so a second call has nothing to do. An unknown
    // id is no error.
    this.#staged.delete(id)
    await memory?.discard()
  }

  /**
   * May be called repeatedly for one id: later calls neither report again nor empty its list of
   * repositories. The entry is made before the callback runs.
   */
  #fence(id: string): void {
    if (this.#owned.has(id)) return
    this.#owned.set(id, [])
    this.#onAllocated?.(id)
  }

  /**
   * The gate for every change to a copy: it fails before creation, after finalizing and after an
   * abort.
   */
  #memoryOf(id: string): StagedRepository {
    const memory = this.#staged.get(id)
    if (!memory) throw new Error('Unknown or completed Cloud recovery destination')
    return memory
  }

  #writeRecord(id: string, name: string, record: object): Promise<void> {
    return this.#memoryOf(id).stage(`${RECOVERY_ARCHIVES}/${name}`, JSON.stringify(record))
  }
}
