// The import of past conversations as the person meets it: a preview of the chosen export, then the import itself.
import { randomUUID } from 'node:crypto'
import type { HistoryImportPreview, HistoryImportResult } from '../../../bridge/requests/history-import.ts'
import type { Emit } from '../../live/live.ts'
import type { Clock } from '../../system/clock.ts'
import { cloudErrorInfo } from '../cloud-failures.ts'
import { type HistoryCloudAccess, ImportStopped } from './cloud/cloud-access.ts'
import { runCloudImport, uploadedPaths } from './cloud/cloud-import.ts'
import { ThreadEnded } from './export-thread.ts'
import { EXPIRED, HistoryImportJob } from './import-job.ts'
import type { ImportChoices } from './loaded-export.ts'
import { notFullyUndone } from './local/not-fully-undone.ts'

const PREVIEW_KEPT_MS = 30 * 60_000

interface Options {
  clock: Clock
  emit: Emit
  localMemoryDir(agentId: string): string | null
  isAtWork(agentId: string): Promise<boolean>
  gitEnv(): NodeJS.ProcessEnv
  cloudAccess(signal: AbortSignal): Promise<HistoryCloudAccess | null>
  checkpointFolder: string
}

export class HistoryImports {
  readonly #options: Options
  /** By the token of their preview. */
  readonly #pending = new Map<string, HistoryImportJob>()
  /** The companions for which an import runs; each has one memory and one history repository. */
  readonly #importing = new Set<string>()
  readonly #localWrites = new Set<Promise<unknown>>()
  #open = new AbortController()

  constructor(options: Options) {
    this.#options = options
  }

  async previewHistoryImport(agentId: string, file: string): Promise<HistoryImportPreview> {
    const { clock, localMemoryDir, cloudAccess } = this.#options
    // The person has turned to another file, which may need the room.
    for (const job of this.#pending.values()) job.unload()
    const job = new HistoryImportJob(agentId, file, clock)
    return job.use(async thread => {
      for (const [token, { at }] of this.#pending) if (clock.now() - at > PREVIEW_KEPT_MS) this.#pending.delete(token)
      const token = randomUUID()
      this.#pending.set(token, job)

      const memoryDir = localMemoryDir(agentId)
      const cloud = memoryDir ? null : await cloudAccess(this.#open.signal).catch(() => null)
      const uploaded = cloud && (await uploadedPaths(cloud, agentId).catch(() => null))
      const destination = memoryDir ? 'local' : cloud && 'cloud'
      return {
        token,
        ...(await thread.ask('summary')),
        ...(await thread.ask('countFiles', memoryDir, uploaded ?? new Set())),
        supported: destination !== null,
        destination,
      }
    })
  }

  companionOf(token: string): string | null {
    return this.#pending.get(token)?.agentId ?? null
  }

  /** After a failure the token stays good for another try. */
  async runHistoryImport(token: string, given: Partial<ImportChoices> = {}): Promise<HistoryImportResult> {
    const job = this.#pending.get(token)
    if (!job) throw new Error(EXPIRED)
    const { agentId } = job
    if (this.#importing.has(agentId))
      throw new Error('This history is already being imported. Wait for that to finish.')
    const choices = { personName: given.personName ?? '', includeArchived: given.includeArchived ?? true }
    const memoryDir = this.#options.localMemoryDir(agentId)
    this.#importing.add(agentId)
    try {
      const result = await (memoryDir ? this.#importLocally(job, choices, memoryDir) : this.#upload(job, choices))
      this.#pending.delete(token)
      job.unload()
      this.#options.emit({ type: 'memory.updated', paths: ['history'] })
      return result
    } finally {
      this.#importing.delete(agentId)
    }
  }

  /** For the quit: uploads stop, and no import begins to write. */
  stop(): void {
    this.#open.abort(new ImportStopped('Tallowmere is closing.'))
    for (const job of this.#pending.values()) job.unload()
  }

  /** Completes when what was writing to a memory on this computer is committed or undone. */
  async whenSettled(): Promise<void> {
    await Promise.allSettled(this.#localWrites)
  }

  reopen(): void {
    this.#open = new AbortController()
  }

  async #importLocally(job: HistoryImportJob, choices: ImportChoices, memoryDir: string): Promise<HistoryImportResult> {
    const { clock, isAtWork, gitEnv } = this.#options
    const { agentId } = job
    const checkWay = async () => {
      this.#open.signal.throwIfAborted()
      if (await isAtWork(agentId)) throw new Error('This agent is replying right now. Try again when it has finished.')
    }
    await checkWay()
    return job.use(async thread => {
      await thread.ask('planLocal', choices, { agentId, memoryDir, env: gitEnv() })
      // Planning took a while, in which a reply or another change may have begun.
      await checkWay()
      const writing = thread.ask('runLocal', clock.now())
      this.#localWrites.add(writing)
      try {
        return await writing
      } catch (error) {
        throw error instanceof ThreadEnded ? notFullyUndone(error.message) : error
      } finally {
        this.#localWrites.delete(writing)
      }
    })
  }

  async #upload(job: HistoryImportJob, choices: ImportChoices): Promise<HistoryImportResult> {
    const { clock, emit, cloudAccess, checkpointFolder } = this.#options
    const cloud = await cloudAccess(this.#open.signal)
    if (!cloud) {
      throw new Error(
        "Importing history into this agent isn't available: it works for agents on This computer and on Ruror Oviva.",
      )
    }
    const onProgress = (done: number, total: number) => emit({ type: 'history.progress', done, total })
    return job.use(thread =>
      runCloudImport({ agentId: job.agentId, thread, choices, cloud, checkpointFolder, clock, onProgress }).catch(
        error => Promise.reject(stoppedPartWay(error)),
      ),
    )
  }
}

function stoppedPartWay(cause: unknown): Error {
  const { message } = cause instanceof ImportStopped ? cause : cloudErrorInfo(cause)
  const reason = message.replace(/\.$/, '')
  return new Error(`The import stopped part-way: ${reason}. Try again: what's already uploaded won't be sent twice.`, {
    cause,
  })
}
