// Copies of the repositories that are attached to an agent beside its memory. They are only read, and fetched only when
// the agent looks into them: a turn that doesn't waits for nothing.
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { OneAtATime } from '../../../../ground/one-at-a-time.ts'
import { type AccountAccess, callService } from '../account-service.ts'
import type { AttachedCopy } from '../store.ts'
import { accountGit } from './account-git.ts'
import { git } from './git.ts'

interface Options {
  agentId: string
  access: AccountAccess
  freshForMs: number
}

type Listed = { repositories: { id: string; name: string; isPrimary: boolean }[] }

export class AttachedRepositories {
  readonly #folder: string
  readonly #options: Options
  readonly #work = new OneAtATime()
  /**
   * Set only once every repository has been fetched. When a fetch fails this keeps its former
   * value, so the next call tries again instead of answering with half a list.
   */
  #known: { copies: AttachedCopy[]; at: number } | undefined

  constructor(folder: string, options: Options) {
    this.#folder = folder
    this.#options = options
  }

  copies(): Promise<AttachedCopy[]> {
    return this.#work.run(async () => {
      // The time is taken after the fetch, so its length doesn't count. With `freshForMs` at
      // 60000, a call 59999 ms later gets the known copies, and one at 60000 fetches again.
      if (!this.#known || Date.now() - this.#known.at >= this.#options.freshForMs) {
        this.#known = { copies: await this.#fetchAll(), at: Date.now() }
      }
      return this.#known.copies
    })
  }

  idle(): Promise<void> {
    return this.#work.idle()
  }

  async #fetchAll(): Promise<AttachedCopy[]> {
    const { agentId, access } = this.#options
    const { repositories } = await callService<Listed>(access, `GET /v1/agents/${agentId}/repositories`)
    // The id becomes the name of a folder that is later removed with all it holds, so one such as
    // `..` or `a/b` must not pass.
    const attached = repositories.filter(({ id, isPrimary }) => !isPrimary && /^[\w-]+$/.test(id))
    // Before the first fetch there is no folder to read, which counts as an empty one. What is no
    // longer attached goes before anything is fetched.
    for (const id of await readdir(this.#folder).catch(() => [])) {
      if (!attached.some(kept => kept.id === id)) await rm(join(this.#folder, id), { recursive: true, force: true })
    }
    const copies = attached.map(({ id, name }) => ({ name, folder: join(this.#folder, id) }))
    for (const copy of copies) await this.#fetch(copy)
    return copies
  }

  async #fetch({ name, folder }: AttachedCopy): Promise<void> {
    const { agentId, access } = this.#options
    const url = `${access.baseUrl}/v1/git/${agentId}/repositories/${encodeURIComponent(name)}.git`
    await mkdir(folder, { recursive: true, mode: 0o700 })
    // Does no harm to a repository that is there already, so first and later fetches take the same
    // way.
    await git(folder, ['init', '-q'])
    // No remote is set up: the branch is named by its URL, and what came lies in `FETCH_HEAD`
    // alone, from which the reset fills the folder.
    await accountGit(access, url, folder, ['fetch', '-q', url, 'refs/heads/main'])
    try {
      await git(folder, ['reset', '-q', '--hard', 'FETCH_HEAD'])
    } catch (error) {
      // A process that was killed here has left its lock. The next look begins afresh.
      await rm(folder, { recursive: true, force: true })
      throw error
    }
  }
}
