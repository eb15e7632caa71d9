import { randomUUID } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { renamePatiently } from '../../../ground/files/files-in-use.ts'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import type { AccountAccess } from './account-service.ts'
import { dateAsChanged, mergeAccountCopy, REMOTE_MAIN } from './memory/account-copy.ts'
import { accountGit } from './memory/account-git.ts'
import { AttachedRepositories } from './memory/attached-repositories.ts'
import { git } from './memory/git.ts'
import { type GitMemory, isRepository } from './memory/git-memory.ts'
import type { Memory } from './store.ts'

const MAIN = 'refs/heads/main'

export interface CloudMemoryOptions {
  agentId: string
  access: AccountAccess
  /** How long what was fetched counts as fresh. */
  freshForMs: number
  /** Told once the clone is there. */
  cloned(): void | Promise<void>
  /** Told when commits that a list called waiting have reached the account. */
  caughtUp(): void
  warn(message: string): void
}

/**
 * An agent's memory on Ruror Oviva, worked on in a clone on this computer. What others changed is fetched before it is
 * read, what is committed here is pushed at once. Without a connection the clone serves, and its commits wait for the
 * next contact, whatever it is for.
 */
export class CloudMemory implements Memory {
  readonly folder: string
  readonly #local: GitMemory
  readonly #options: CloudMemoryOptions
  readonly #attached: AttachedRepositories
  readonly #work = new OneAtATime()
  #fetchedAt = Number.NEGATIVE_INFINITY
  /** Whether the last list said that commits wait here. */
  #toldPending = false
  /** What others have changed waits for a change that was made here and not committed. */
  #isHeld = false

  constructor(local: GitMemory, options: CloudMemoryOptions) {
    this.folder = local.folder
    this.#local = local
    this.#options = options
    this.#attached = new AttachedRepositories(join(dirname(local.folder), 'attached'), options)
  }

  list = (excerpts?: boolean) =>
    this.#read(async () => {
      this.#toldPending = !(await this.#contains(REMOTE_MAIN, 'HEAD'))
      return { ...(await this.#local.list(excerpts)), sync_pending: this.#toldPending, sync_held: this.#isHeld }
    })
  notes: Memory['notes'] = choose => this.#read(() => this.#local.notes(choose))
  attached = () => this.#attached.copies()
  read = (path: string) => this.#read(() => this.#local.read(path))
  history: Memory['history'] = query => this.#read(() => this.#local.history(query))
  fileAt = (path: string, ref: string) => this.#read(() => this.#local.fileAt(path, ref))
  diff = (sha: string) => this.#read(() => this.#local.diff(sha))
  write: Memory['write'] = (...args) => this.#change(() => this.#local.write(...args))
  delete: Memory['delete'] = (...args) => this.#change(() => this.#local.delete(...args))

  // A review works on what lies here: it neither fetches nor pushes.
  listLocal = (excerpts?: boolean) =>
    this.#work.run(async () => {
      if (await isRepository(this.folder)) return this.#local.list(excerpts)
      throw new Error(`There is no copy of the memory of ${this.#options.agentId} on this computer.`)
    })
  status = () => this.#work.run(() => this.#local.status())
  recoverReview = () => this.#work.run(() => this.#local.recoverReview())
  reviewInventory = () => this.#work.run(() => this.#local.reviewInventory())
  reviewPropose: Memory['reviewPropose'] = (...args) => this.#work.run(() => this.#local.reviewPropose(...args))
  reviewApply = (token: string) => this.#work.run(() => this.#local.reviewApply(token))
  reviewOutcome = (token: string) => this.#work.run(() => this.#local.reviewOutcome(token))

  /** Brings both sides together, after commits that were made in the folder itself. */
  async synchronise(): Promise<void> {
    await this.#change(async () => {})
  }

  async idle(): Promise<void> {
    await Promise.all([this.#work.idle(), this.#attached.idle()])
  }

  #read<T>(work: () => Promise<T>): Promise<T> {
    return this.#work.run(async () => {
      await this.#refresh()
      return work()
    })
  }

  #change<T>(work: () => Promise<T>): Promise<T> {
    return this.#work.run(async () => {
      await this.#refresh()
      try {
        return await work()
      } finally {
        if (!this.#paused) await this.#push()
      }
    })
  }

  /** The exchange was stopped: everything here stays as it is. */
  get #paused(): boolean {
    return this.#local.syncPaused
  }

  async #refresh(): Promise<void> {
    if (!(await isRepository(this.folder))) await this.#clone()
    if (this.#paused || Date.now() - this.#fetchedAt < this.#options.freshForMs) return
    if (await this.#fetch()) await this.#push()
  }

  async #clone(): Promise<void> {
    const parent = dirname(this.folder)
    const temporary = `${this.folder}-${randomUUID()}`
    await mkdir(parent, { recursive: true, mode: 0o700 })
    try {
      const author = await this.#local.authorOfClone()
      await this.#remote(parent, url => ['clone', '-q', '-b', 'main', ...author, url, temporary])
      await dateAsChanged(temporary)
      await renamePatiently(temporary, this.folder)
    } catch (error) {
      await rm(temporary, { recursive: true, force: true })
      throw new Error(`The memory of ${this.#options.agentId} couldn't be fetched from Ruror Oviva.`, { cause: error })
    }
    this.#fetchedAt = Date.now()
    await this.#options.cloned()
  }

  /** Whether all that the account has is here now. */
  async #fetch(): Promise<boolean> {
    try {
      await this.#remote(this.folder, url => ['fetch', '-q', '--no-write-fetch-head', url, `+${MAIN}:${REMOTE_MAIN}`])
      this.#fetchedAt = Date.now()
    } catch (error) {
      this.#warn('fetched', error)
      return false
    }
    this.#isHeld = false
    if (await this.#contains('HEAD', REMOTE_MAIN)) return true
    try {
      await mergeAccountCopy(this.folder)
    } catch (error) {
      this.#isHeld = /would be overwritten by merge/.test(String(error))
      this.#warn('brought together', error)
      return false
    }
    return true
  }

  async #push(): Promise<void> {
    if (await this.#contains(REMOTE_MAIN, 'HEAD')) return
    const push = () => this.#remote(this.folder, url => ['push', '-q', url, `HEAD:${MAIN}`])
    try {
      await push().catch(async () => {
        // Somebody else was faster.
        await this.#fetch()
        await push()
      })
      await git(this.folder, ['update-ref', REMOTE_MAIN, 'HEAD'])
      if (this.#toldPending) this.#options.caughtUp()
      this.#toldPending = false
    } catch (error) {
      this.#warn('sent', error)
    }
  }

  /** Whether everything that leads to `part` is in `whole` too. */
  #contains(whole: string, part: string): Promise<boolean> {
    return git(this.folder, ['merge-base', '--is-ancestor', part, whole]).then(
      () => true,
      () => false,
    )
  }

  async #remote(folder: string, args: (url: string) => string[]): Promise<void> {
    const { agentId, access } = this.#options
    const url = `${access.baseUrl}/v1/git/${agentId}/state.git`
    await accountGit(access, url, folder, args(url))
  }

  #warn(what: string, error: unknown): void {
    const reason = error instanceof Error ? error.message.split('\n')[0] : String(error)
    this.#options.warn(`The memory of ${this.#options.agentId} couldn't be ${what}: ${reason}`)
  }
}
