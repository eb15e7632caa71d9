// The account's git repositories: each agent's primary memory, and shared ones that are attached to agents.
import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { readJson, writeJson } from '../files.ts'
import { HttpError } from '../http/router.ts'
import { commit, createRepository, type FileChange, listFiles, mainOf, readFile } from './git.ts'

export type Permission = 'read' | 'read_write'
export type Repository = { id: string; name: string }
export type Attachment = Repository & { isPrimary: boolean; permissions: Permission }

type State = {
  repositories: Repository[]
  /** Agent → its primary memory. */
  primary: Record<string, string>
  /** Agent → repository → what the agent may do with it. */
  attached: Record<string, Record<string, Permission>>
}

export class Repositories {
  #folder: string
  #path: string
  #state: State
  /**
   * Makes `create` and `write` take turns, because both check something first and then wait on git
   * before the change is done.
   */
  #changes = new OneAtATime()

  constructor(folder: string) {
    this.#folder = join(folder, 'git')
    this.#path = join(folder, 'repositories.json')
    this.#state = readJson<State>(this.#path, { repositories: [], primary: {}, attached: {} })
  }

  list(): readonly Repository[] {
    return this.#state.repositories
  }

  get(id: string): Repository {
    const repository = this.#state.repositories.find(known => known.id === id)
    if (!repository) throw new HttpError(404, `Repository ${id} not found.`)
    return repository
  }

  folderOf(id: string): string {
    // Going through `get` turns an unknown id into a 404 before it can become part of a path.
    return join(this.#folder, `${this.get(id).id}.git`)
  }

  create(name: string): Promise<Repository> {
    // Check and adding belong in one turn: two calls with the same name could otherwise both find
    // it free.
    return this.#changes.run(async () => {
      if (this.#state.repositories.some(known => known.name === name))
        throw new HttpError(409, `A repository named ${name} already exists.`)
      return this.#add(name, [{ path: 'MEMORY.md', content: `# ${name}\n` }])
    })
  }

  async createPrimary(agentId: string, files: FileChange[]): Promise<void> {
    const { id } = await this.#add(`memory-${agentId}`, files)
    this.#state.primary[agentId] = id
    this.#save()
  }

  async #add(name: string, files: FileChange[]): Promise<Repository> {
    const repository = { id: `repo-${randomUUID()}`, name }
    // The folder is made before the entry is. If git fails, the state doesn't list a repository
    // that can't be opened.
    await createRepository(join(this.#folder, `${repository.id}.git`), files)
    this.#state.repositories.push(repository)
    this.#save()
    return repository
  }

  /** What the agent can reach, its primary memory first. */
  attachedTo(agentId: string): Attachment[] {
    const primary = this.#state.primary[agentId]
    const others = Object.entries(this.#state.attached[agentId] ?? {})
    return [
      ...(primary ? [{ ...this.get(primary), isPrimary: true, permissions: 'read_write' as const }] : []),
      ...others.map(([id, permissions]) => ({ ...this.get(id), isPrimary: false, permissions })),
    ]
  }

  attach(agentId: string, id: string, permissions: Permission): void {
    // Called only for its 404, so that no unknown id gets attached.
    this.get(id)
    if (this.#state.primary[agentId] === id) throw new HttpError(409, 'This is the primary memory of the agent.')
    // Attaching again replaces the permission, so "read" can become "read_write" without detaching
    // first.
    this.#state.attached[agentId] = { ...this.#state.attached[agentId], [id]: permissions }
    this.#save()
  }

  detach(agentId: string, id: string): void {
    if (!this.#state.attached[agentId]?.[id]) throw new HttpError(404, `Repository ${id} is not attached.`)
    delete this.#state.attached[agentId][id]
    this.#save()
  }

  /** With its agent goes the primary memory; shared repositories stay. */
  removeAgent(agentId: string): void {
    const primary = this.#state.primary[agentId]
    // This must come before the entry is filtered out, as `folderOf` finds only repositories that
    // are still listed. For an agent without a primary memory, the filter below removes nothing.
    if (primary) rmSync(this.folderOf(primary), { recursive: true, force: true })
    this.#state.repositories = this.#state.repositories.filter(({ id }) => id !== primary)
    delete this.#state.primary[agentId]
    delete this.#state.attached[agentId]
    this.#save()
  }

  async files(id: string, depth: number): Promise<{ path: string; type: 'file' }[]> {
    const paths = await listFiles(this.folderOf(id))
    // Depth counts the parts of a path: "a/b.md" has two, so a depth of 1 leaves it out.
    return paths.filter(path => path.split('/').length <= depth).map(path => ({ path, type: 'file' }))
  }

  async read(id: string, path: string): Promise<Buffer> {
    const content = await readFile(this.folderOf(id), checkedPath(path))
    // An empty file is an empty buffer, which is still truthy, so only a missing file ends here.
    if (!content) throw new HttpError(404, `File not found: ${path}`)
    return content
  }

  /** One commit on main; `create` refuses a path that is there already, every other change one that isn't. */
  async write(id: string, path: string, content: string | null, create = false): Promise<void> {
    const folder = this.folderOf(id)
    checkedPath(path)
    await this.#changes.run(async () => {
      // Looked up within the turn, so an earlier write in the queue has already landed.
      const exists = (await readFile(folder, path)) !== undefined
      if (create && exists) throw new HttpError(409, `${path} already exists.`)
      if (!create && !exists) throw new HttpError(404, `File not found: ${path}`)
      const verb = create ? 'Create' : content === null ? 'Delete' : 'Update'
      // A push through git's own service doesn't wait in this queue and can move main during the
      // commit. If the commit fails and main is no longer where it was, the caller gets a 409 and
      // may retry; if it hasn't moved, the failure has another cause and is passed on as it is.
      const before = await mainOf(folder)
      await commit(folder, `${verb} ${path}`, [{ path, content }]).catch(async error => {
        if ((await mainOf(folder)) === before) throw error
        throw new HttpError(409, 'The repository changed at the same moment. Try again.')
      })
    })
  }

  #save(): void {
    writeJson(this.#path, this.#state)
  }
}

function checkedPath(path: string): string {
  // An empty part covers the empty path, a slash at either end and a doubled one: "a//b" splits
  // into "a", "" and "b". ".git" is refused in any case, since some file systems don't tell ".GIT"
  // from it.
  const bad = path.split('/').some(part => ['', '.', '..'].includes(part) || part.toLowerCase() === '.git')
  // A backslash separates folders on Windows, and a NUL ends a path.
  if (bad || /[\0\\]/.test(path)) throw new HttpError(422, 'This is no path of a file in the repository.')
  return path
}
