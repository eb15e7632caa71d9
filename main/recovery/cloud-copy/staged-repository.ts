// What a restore writes into a repository of Ruror Oviva is gathered on this computer, and published by one push. That
// is never forced, and made only onto the commit with which the service created the repository.
import { lstatSync, mkdirSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isSafeRestorePath } from '../../backup/safe-paths.ts'
import { RecoveryGitHistory } from '../git-history.ts'
import { passingWork } from '../passing-work.ts'
import type { CloudService } from './cloud-service.ts'
import { MAIN, type RemoteRepository } from './remote-repository.ts'

/**
 * Collects files below a temporary root, makes them one commit on top of the commit found in the
 * remote repository, pushes it and reads the result back. The order is open, stage for each file,
 * publish, and discard in any case, since publish leaves the folder in place. The history object
 * works in the same root, and what stands under this prefix goes out with the same push.
 */
const HISTORY = 'refs/recovery/original/'
const CHANGED = 'Cloud recovery destination changed; refusing to overwrite it'

/**
 * Refused at any depth and in any case, such as notes/.GIT/config, because the staging root has
 * its own .git.
 */
export const isStageable = (path: string) => isSafeRestorePath(path) && !path.toLowerCase().split('/').includes('.git')

export class StagedRepository {
  readonly history: RecoveryGitHistory
  readonly #service: CloudService
  readonly #remote: RemoteRepository
  readonly #temporary: string
  /** Where the main branch stood when it was first seen. */
  #seed = ''
  readonly #paths = new Set<string>()

  /** `name` is null for the companion's memory. */
  static async open(service: CloudService, agentId: string, name: string | null): Promise<StagedRepository> {
    const prefix = name === null ? 'tallowmere-cloud-recovery-' : 'tallowmere-cloud-shared-recovery-'
    const temporary = passingWork.makeFolder(prefix)
    try {
      const remote = service.repository(agentId, name, temporary)
      const staged = new StagedRepository(service, remote, temporary)
      await remote.createBare()
      staged.#seed = await remote.remoteHead()
      // The bare repository served only to ask for the seed. By the time publish fetches, finalize
      // must have left a repository in its place.
      await rm(join(remote.root, '.git'), { recursive: true, maxRetries: 5 })
      return staged
    } catch (error) {
      // The caller gets no object to discard when opening fails, so the folder is removed here.
      await passingWork.removeFolder(temporary)
      throw error
    }
  }

  private constructor(service: CloudService, remote: RemoteRepository, temporary: string) {
    this.#service = service
    this.#remote = remote
    this.#temporary = temporary
    this.history = new RecoveryGitHistory(remote.root)
  }

  async stage(path: string, content: Uint8Array | string): Promise<void> {
    passingWork.signal.throwIfAborted()
    if (!isStageable(path)) throw new Error('Unsafe Cloud recovery path')
    if (this.#paths.has(path.toLowerCase())) throw new Error('Duplicate Cloud recovery path')
    let folder = this.#remote.root
    // The empty first name makes the root itself be checked as well: for a/b/c.md the loop visits
    // the root, a and a/b. lstat doesn't follow links, so a link in place of a folder is refused.
    for (const name of ['', ...path.split('/').slice(0, -1)]) {
      folder = join(folder, name)
      const status = lstatSync(folder, { throwIfNoEntry: false })
      if (!status) mkdirSync(folder, { mode: 0o700 })
      else if (!status.isDirectory()) throw new Error('Unsafe Cloud staging directory')
    }
    // An exclusive creation follows no link.
    await writeFile(join(this.#remote.root, path), content, { flag: 'wx', mode: 0o600 })
    this.#paths.add(path.toLowerCase())
  }

  async publish(): Promise<void> {
    const [remote, seed] = [this.#remote, this.#seed]
    await this.#service.assertConnection()
    await this.history.finalize()
    const fetched = await remote.fetch(MAIN, 'refs/recovery/cloud-seed')
    if (fetched !== seed || (await remote.remoteHead()) !== seed) throw new Error(CHANGED)
    // A count of 1 means that the seed has no parents; any larger number means that the branch
    // already has a history.
    if ((await remote.git(['rev-list', '--count', seed])) !== '1') {
      throw new Error('Cloud recovery destination is not a fresh root commit')
    }
    const tree = await remote.resolve('HEAD^{tree}')
    // The seed is a parent so that the push is a fast-forward. An imported ancestry becomes the
    // second parent; without one the commit has the seed alone.
    const parents = [seed, this.history.ancestry].flatMap(id => (id ? ['-p', id] : []))
    const commit = await remote.git(['commit-tree', tree, ...parents], 'Recover validated memory and inert archives\n')
    await this.#service.assertConnection()
    // Asked once more right before the push. If main moves even after this, the remote side turns
    // the push down as no fast-forward, because nothing here forces it.
    if ((await remote.remoteHead()) !== seed) throw new Error(CHANGED)
    await remote.git(['push', remote.url, `${commit}:${MAIN}`, `${HISTORY}*:${HISTORY}*`])
    await this.#verify(commit, tree)
  }

  discard(): Promise<void> {
    return passingWork.removeFolder(this.#temporary)
  }

  async #verify(commit: string, tree: string): Promise<void> {
    const remote = this.#remote
    const pushed = await remote.git(['for-each-ref', '--format=%(objectname)%09%(refname)', HISTORY])
    // Without historical references the output is empty, and splitting it would give one empty
    // line that no listing contains. Otherwise both commands print id, tab and name, so whole
    // lines can be compared.
    if (pushed !== '') {
      const listed = new Set((await remote.listing(`${HISTORY}*`)).split('\n'))
      if (!pushed.split('\n').every(line => listed.has(line))) {
        throw new Error('Cloud recovery historical reference verification failed')
      }
    }
    // The fetch has to come first, since it creates the reference whose tree the last condition
    // resolves.
    const isPublished =
      (await remote.fetch(MAIN, 'refs/recovery/readback')) === commit &&
      (await remote.remoteHead()) === commit &&
      (await remote.resolve('refs/recovery/readback^{tree}')) === tree
    if (!isPublished) throw new Error('Cloud recovery publication could not be verified; inspect retained destination')
  }
}
