import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { appendFile, glob, lstat, mkdir, readFile, realpath, rm, rmdir, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { isMissing, nullWhenMissing } from '../../../../ground/error-code.ts'
import { onceFree } from '../../../../ground/files/files-in-use.ts'
import { memoryLimits } from '../../../../ground/notes/memory-limits.ts'
import { OneAtATime } from '../../../../ground/one-at-a-time.ts'
import {
  ChangedMeanwhile,
  type Memory,
  type MemoryCommit,
  type MemoryEntry,
  type MemoryStatus,
  type NewAgent,
  type Note,
  type NoteFile,
  type ReviewInventory,
  type ReviewOutcome,
  type ReviewProposal,
} from '../store.ts'
import { writeDurably } from '../whole-files.ts'
import { isBroken, mendRepository } from './broken-repository.ts'
import { git, gitBytes } from './git.ts'
import { KnownFiles } from './known-files.ts'
import { despiteLocks, isMerging } from './left-by-git.ts'
import { memoryPaths, wordsOf } from './memory-files.ts'
import { holdsSecret, MemoryReview } from './memory-review.ts'
import { missingIndexes, problemsOfDelete, problemsOfWrite } from './memory-rules.ts'

/** In characters. A film would weigh on every copy of the memory from then on. */
const LARGE = 20_000_000

export interface GitMemoryOptions {
  agentId: string
  /** The work tree. */
  folder: string
  /** Where the outcomes of reviewed saves are kept. */
  reviews: string
  /** Whose name stands on the commits. */
  authorName: () => Promise<string>
  /** Whether a copy elsewhere takes over what is committed here. */
  remote: boolean
  /** Told after a change of files, before the operation completes. */
  changed?: (paths: string[]) => void | Promise<void>
}

/** An agent's memory in a git repository. Others work in the same folder, so it is looked at afresh each time. */
export class GitMemory implements Memory {
  readonly folder: string
  readonly #options: GitMemoryOptions
  readonly #work = new OneAtATime()
  readonly #review: MemoryReview
  readonly #files: KnownFiles

  constructor(options: GitMemoryOptions) {
    this.folder = options.folder
    this.#options = options
    this.#files = new KnownFiles(options.folder)
    this.#review = new MemoryReview(options.folder, options.reviews, options.remote, () => this.#identity())
  }

  async list(excerpts?: boolean): Promise<{ entries: MemoryEntry[]; sync_paused: boolean }> {
    return { entries: await this.#files.list(excerpts), sync_paused: this.syncPaused }
  }

  listLocal = (excerpts?: boolean) => this.list(excerpts)

  notes(choose?: (files: NoteFile[]) => NoteFile[]): Promise<Note[]> {
    return this.#files.notes(choose)
  }

  async read(path: string): Promise<string> {
    try {
      return saidIn(await readFile(await this.#inside(path)))
    } catch (error) {
      if (isMissing(error)) throw new Error(`File not found: ${path}`)
      throw error
    }
  }

  write(
    path: string,
    content: string,
    commitMessage?: string,
    known?: string | null,
    makesIndexes = false,
  ): Promise<void> {
    return this.#atWork(async () => {
      if (!(await isRepository(this.folder))) await this.create([])
      const before = await readFile(await this.#inside(path)).catch(nullWhenMissing)
      refuseUnexpected(path, before, known)
      try {
        if (commitMessage === undefined) return void (await this.#put(path, content, known))
        const config = await readFile(join(this.folder, '.memfs.config.json'), 'utf8').catch(() => null)
        const kept = await this.#keptPaths()
        const indexes = makesIndexes ? missingIndexes(path, kept) : []
        const paths = new Set([...kept, ...indexes])
        const problems = problemsOfWrite(path, content, paths, memoryLimits(config), before && saidIn(before))
        if (problems.length > 0) await this.#put(path, content, known)
        refuse(problems)
        await this.#refuseBothVersions(path, content)
        for (const index of indexes) await this.#makeIndex(index, commitMessage)
        await this.#commit(path, commitMessage, content, known)
      } finally {
        await this.#options.changed?.([path])
      }
    })
  }

  delete(path: string, commitMessage?: string, known?: string | null): Promise<void> {
    return this.#atWork(async () => {
      const before = await readFile(await this.#inside(path)).catch(nullWhenMissing)
      refuseUnexpected(path, before, known)
      const kept = await this.#keptPaths()
      if (!kept.has(path) && before === null) throw new Error(`pathspec '${path}' did not match any files`)
      if (commitMessage !== undefined) refuse(problemsOfDelete(path, kept))
      try {
        if (commitMessage === undefined || !(kept.has(path) || known)) await this.#put(path, null, known)
        else await this.#commit(path, commitMessage, null, known)
      } finally {
        await this.#options.changed?.([path])
      }
    })
  }

  async history({ limit, path }: { limit: number; path?: string }): Promise<MemoryCommit[]> {
    if (!(await this.#hasCommits())) return []
    const only = path === undefined ? [] : [path]
    const read = () => git(this.folder, ['log', `-n${limit}`, '-z', '--format=%H%n%aI%n%an%n%B', '--', ...only])
    const log = await read().catch(error => (isBroken(error) ? this.#atWork(read) : Promise.reject(error)))
    return log
      .split('\0')
      .filter(Boolean)
      .map(commit => {
        const [sha, timestamp, author_name, ...message] = commit.split('\n')
        return { sha: sha!, message: message.join('\n').trimEnd(), timestamp: timestamp!, author_name: author_name! }
      })
  }

  async fileAt(path: string, ref: string): Promise<string | null> {
    const blob = await git(this.folder, ['rev-parse', '--verify', '-q', '--end-of-options', `${ref}:${path}`]).catch(
      () => null,
    )
    return blob && wordsOf(await gitBytes(this.folder, ['cat-file', 'blob', blob.trim()]))
  }

  diff(sha: string): Promise<string> {
    if (!/^[0-9a-f]{4,64}$/i.test(sha)) return Promise.reject(new Error('A commit is named by its hexadecimal digits.'))
    const plain = ['--no-color', '--no-ext-diff', '--no-textconv', '--src-prefix=a/', '--dst-prefix=b/']
    return git(this.folder, ['show', '--patch', '--format=', '--diff-merges=first-parent', ...plain, sha, '--'])
  }

  status(): Promise<MemoryStatus> {
    return this.#atWork(async () => ((await isRepository(this.folder)) ? this.#resumeWhenClean() : 'clean'))
  }

  recoverReview(): Promise<void> {
    return this.#work.run(() => this.#review.recover())
  }

  reviewInventory(): Promise<ReviewInventory> {
    return this.#work.run(() => this.#review.inventory())
  }

  reviewPropose(token: string, paths: string[]): Promise<ReviewProposal> {
    return this.#work.run(() => this.#review.propose(token, paths))
  }

  reviewApply(token: string): Promise<ReviewOutcome> {
    return this.#work.run(async () => {
      const outcome = await this.#review.apply(token)
      // The save stands either way; a pause that couldn't be ended shows in the next listing.
      if (outcome.clean) await this.#resumeWhenClean().catch(() => {})
      return outcome
    })
  }

  reviewOutcome(token: string): Promise<ReviewOutcome> {
    return this.#work.run(() => this.#review.outcome(token))
  }

  /** Then the application treats the memory as read-only, until it has been looked at and is clean. */
  get syncPaused(): boolean {
    return existsSync(this.#pauseMark)
  }

  /** Makes the repository of an agent, with its first blocks as files. Files that are there already are taken in. */
  async create(blocks: NonNullable<NewAgent['memory']>): Promise<void> {
    // Fails for an agent that doesn't exist, before anything is made.
    await this.#options.authorName()
    const isNew = (await memoryPaths(this.folder)).length === 0
    await mkdir(this.folder, { recursive: true, mode: 0o700 })
    const makes = !(await isRepository(this.folder))
    await git(this.folder, ['init', '-q', '-b', 'main'], { makes })
    if (makes) await this.#nameFirstAuthor()
    else await this.nameAuthor()
    const lines = ['# Memory\n']
    const names = new Set(['memory'])
    for (const { label, value, description } of blocks) {
      const about = oneLine(description ?? '') || `Core memory: ${oneLine(label)}`
      const path = `${freeName(fileName(label), names)}.md`
      lines.push(`${lines.length === 1 ? '\n' : ''}- [${oneLine(label)}](${path}): ${about}\n`)
      await writeFile(join(this.folder, path), `---\nname: ${oneLine(label)}\ndescription: ${about}\n---\n\n${value}\n`)
    }
    if (isNew) await writeFile(join(this.folder, 'MEMORY.md'), lines.join(''))
    // By force: some people have git leave out every MEMORY.md, as other programs put it among their code.
    await git(this.folder, ['add', '-A', '-f'])
    await git(this.folder, ['commit', '-q', '-m', 'Create memory'], { env: await this.#identity() })
  }

  /** Finishes the commit in which a former process was killed. */
  mend(): Promise<void> {
    return this.#work.run(async () => {
      const note = await readFile(this.#unfinished, 'utf8').catch(nullWhenMissing)
      if (note === null) return
      const repository = join(this.folder, '.git')
      // The git command that ended with it may have left its locks.
      for await (const lock of glob('{*.lock,refs/**/*.lock}', { cwd: repository })) await rm(join(repository, lock))
      const { path, message } = commitIn(note)
      // Killed before it had written: then a merge's two versions may still lie there.
      const text = path && (await readFile(join(this.folder, path), 'utf8').catch(nullWhenMissing))
      if (path && !(await this.#holdsBothVersions(path, text || ''))) await this.#commitFile(path, message)
      await rm(this.#unfinished)
    })
  }

  /** Lets the agent's own git commands, and everyone else's in this folder, carry its name. */
  async nameAuthor(): Promise<void> {
    const { GIT_AUTHOR_NAME, GIT_AUTHOR_EMAIL } = await this.#identity()
    await git(this.folder, ['config', 'user.name', GIT_AUTHOR_NAME])
    await git(this.folder, ['config', 'user.email', GIT_AUTHOR_EMAIL])
  }

  /** The same for a repository that nobody else knows yet: one line more costs less there than four runs of git. */
  async #nameFirstAuthor(): Promise<void> {
    const { GIT_AUTHOR_NAME: name, GIT_AUTHOR_EMAIL: email } = await this.#identity()
    // Git would want these in quotes.
    if (/["\\#;\p{Cc}]/u.test(name + email)) return this.nameAuthor()
    await appendFile(join(this.folder, '.git', 'config'), `[user]\n\tname = ${name}\n\temail = ${email}\n`)
  }

  /** What makes a clone carry it from its beginning. */
  async authorOfClone(): Promise<string[]> {
    const { GIT_AUTHOR_NAME, GIT_AUTHOR_EMAIL } = await this.#identity()
    return ['-c', `user.name=${GIT_AUTHOR_NAME}`, '-c', `user.email=${GIT_AUTHOR_EMAIL}`]
  }

  ensureAuthor(): Promise<void> {
    return this.#work.run(async () => {
      // Read without git, since every turn asks.
      const config = await readFile(join(this.folder, '.git', 'config'), 'utf8').catch(nullWhenMissing)
      if (config !== null && !/^\s*\[user\][^[]*^\s*name\s*=/im.test(config)) await this.nameAuthor()
    })
  }

  /** Completes when no operation is under way. */
  idle(): Promise<void> {
    return this.#work.idle()
  }

  /** One after another, and once more when the repository was broken and could be mended. */
  #atWork<T>(work: () => Promise<T>): Promise<T> {
    return this.#work.run(() =>
      work().catch(async error => {
        if (isBroken(error) && (await mendRepository(this.folder, await this.#identity()))) return work()
        throw error
      }),
    )
  }

  async #resumeWhenClean(): Promise<MemoryStatus> {
    const status = await this.#review.status()
    if (status === 'clean') await rm(this.#pauseMark, { force: true })
    return status
  }

  get #pauseMark(): string {
    return join(this.folder, '.git', 'sync-paused')
  }

  /** Names the commit that is being made, for the next process should this one be killed. */
  get #unfinished(): string {
    return join(this.folder, '.git', 'unfinished-commit')
  }

  /** Replaces a file as a whole, or removes it, if it still says what is `known` of it. Gives what was there. */
  async #put(path: string, content: string | Uint8Array | null, known?: string | null): Promise<Buffer | null> {
    const target = join(this.folder, path)
    // The disk takes its time, and an editor may have saved the file. Nothing comes between the last look and the change.
    const replaceBy = (change: () => void) =>
      onceFree(() => {
        const latest = existsSync(target) ? readFileSync(target) : null
        refuseUnexpected(path, latest, known)
        change()
        return latest
      })
    if (content === null) {
      const removed = await replaceBy(() => rmSync(target, { force: true }))
      await this.#removeEmptyFolders(path)
      return removed
    }
    const temporary = join(this.folder, '.git', `writing-${randomUUID()}`)
    try {
      await mkdir(dirname(target), { recursive: true })
      await writeDurably(temporary, content)
      return await replaceBy(() => renameSync(temporary, target))
    } finally {
      await rm(temporary, { force: true })
    }
  }

  /** Nobody sees them, and "people" would take what is meant for a "People" that somebody makes later. */
  async #removeEmptyFolders(path: string): Promise<void> {
    for (let folder = dirname(path); folder !== '.'; folder = dirname(folder))
      await rmdir(join(this.folder, folder)).catch(() => {})
  }

  /** Changes a file and commits the change. When git fails, the file is put back, unless somebody has changed it since. */
  async #commit(path: string, message: string, content: string | null, known?: string | null): Promise<void> {
    await writeFile(this.#unfinished, JSON.stringify({ path, message }))
    try {
      // A key that somebody has taken out again must not lie in the history, nor get to an account.
      if (known && known.length < LARGE && !holdsSecret(known)) await this.#keepByHand(path)
      const replaced = await this.#put(path, content, known)
      await this.#commitFile(path, message).catch(async error => {
        // Where even this fails, git or the disk is in trouble, and the first failure tells of it.
        await this.#put(path, replaced, content).catch(() => {})
        await git(this.folder, ['reset', '-q', '--', path]).catch(() => {})
        throw error
      })
    } finally {
      await rm(this.#unfinished, { force: true })
    }
  }

  /** What somebody has written or put there by hand stands in no commit yet, and would be gone for good. */
  async #keepByHand(path: string): Promise<void> {
    if (await isMerging(this.folder)) return
    const changed = await git(this.folder, ['status', '--porcelain', '--untracked-files=all', '--ignored', '--', path])
    if (changed) await this.#commitFile(path, `Keep ${path} as it was`)
  }

  /** Commits the index of a new folder. Where somebody has begun to write one, it is taken as it is. */
  async #makeIndex(path: string, message: string): Promise<void> {
    const before = await readFile(await this.#inside(path)).catch(nullWhenMissing)
    const after = before ? saidIn(before) : `# ${basename(dirname(path))}\n`
    await this.#commit(path, message, after, before && saidIn(before))
    await this.#options.changed?.([path])
  }

  /** Commits this one file as it lies there, or is gone, whatever else is staged or changed. */
  async #commitFile(path: string, message: string): Promise<void> {
    await despiteLocks(this.folder, async () => {
      await this.#stage(path)
      const isCommitted = async () => (await git(this.folder, ['diff', '--cached', '--name-only', '--', path])) === ''
      if (await isCommitted()) return
      const plain = ['-q', '--allow-empty-message', '--cleanup=verbatim', '-m', message]
      const env = await this.#identity()
      if (!(await isMerging(this.folder))) {
        await git(this.folder, ['commit', ...plain, '--only', '--', path], { env }).catch(async error => {
          // Somebody else's commit may have taken it along in this moment.
          if (!(await isCommitted())) throw error
        })
      } else if ((await git(this.folder, ['ls-files', '-u'])) === '') {
        // Somebody's merge wanted nothing more than this.
        await git(this.folder, ['commit', ...plain], { env })
      } else await this.#commitBeside(path, message, env)
    })
    // Only packs what has become too many files. It may take long, so nobody waits for it.
    git(this.folder, ['gc', '--auto', '-q']).catch(() => {})
  }

  /** Also where somebody else's commit has taken its removal along: then git knows no such file any more. */
  async #stage(path: string, env?: Record<string, string>): Promise<void> {
    const isThere = existsSync(join(this.folder, path))
    const how = isThere ? ['add', '-f'] : ['rm', '-q', '-f', '--cached', '--ignore-unmatch']
    await git(this.folder, [...how, '--', path], { env })
  }

  /** While others wait for a merge to be settled, git itself commits no single file. */
  async #commitBeside(path: string, message: string, identity: Record<string, string>): Promise<void> {
    const index = join(this.folder, '.git', `beside-${randomUUID()}`)
    const env = { ...identity, GIT_INDEX_FILE: index }
    const run = async (...args: string[]) => (await git(this.folder, args, { env })).trim()
    try {
      const head = await run('rev-parse', 'HEAD')
      await run('read-tree', head)
      await this.#stage(path, env)
      const commit = await run('commit-tree', await run('write-tree'), '-p', head, '-m', message)
      await run('update-ref', '-m', `commit: ${message.split('\n')[0]}`, 'HEAD', commit, head)
    } finally {
      await rm(index, { force: true })
    }
  }

  async #holdsBothVersions(path: string, content: string): Promise<boolean> {
    const holdsMarks = /^<{7} /m.test(content) && /^>{7} /m.test(content)
    return holdsMarks && (await git(this.folder, ['ls-files', '-u', '--', path])) !== ''
  }

  /** Else a change beside them would settle the merge with its marks in the text. */
  async #refuseBothVersions(path: string, content: string): Promise<void> {
    if (!(await this.#holdsBothVersions(path, content))) return
    throw new Error(
      `${path} holds two versions that a merge left, between lines that begin with <<<<<<< and >>>>>>>. Make one text of them first.`,
    )
  }

  async #keptPaths(): Promise<Set<string>> {
    return new Set((await git(this.folder, ['ls-files', '-z'])).split('\0').filter(Boolean))
  }

  async #hasCommits(): Promise<boolean> {
    return git(this.folder, ['rev-parse', '--verify', '-q', 'HEAD']).then(
      () => true,
      () => false,
    )
  }

  async #identity() {
    const name = oneLine(await this.#options.authorName()) || this.#options.agentId
    const email = `${this.#options.agentId}@localhost`
    return { GIT_AUTHOR_NAME: name, GIT_AUTHOR_EMAIL: email, GIT_COMMITTER_NAME: name, GIT_COMMITTER_EMAIL: email }
  }

  /** The file's place on disk. A link is refused: it may lead out of the memory, or into its repository. */
  async #inside(path: string): Promise<string> {
    const parts = path.split('/')
    const unsafe = parts.some(part => part === '' || part === '.' || part === '..' || /^\.git$/i.test(part))
    if (unsafe || /[\\\0]|^[a-z]:/i.test(path)) throw new Error(`Not a path in memory: ${path}`)
    const root = await realpath(this.folder)
    const file = join(root, path)
    for (let folder = dirname(file); folder !== root; folder = dirname(folder)) {
      const real = await realpath(folder).catch(() => folder)
      if (relative(folder, real) !== '') throw new Error(`Not a path in memory: ${path}`)
    }
    const stats = await lstat(file).catch(nullWhenMissing)
    if (stats?.isSymbolicLink()) throw new Error(`Not a path in memory: ${path}`)
    return file
  }
}

const saidIn = (bytes: Buffer) => wordsOf(bytes) ?? bytes.toString()

function refuseUnexpected(path: string, before: Buffer | null, known: string | null | undefined): void {
  if (known !== undefined && (before && saidIn(before)) !== known)
    throw new ChangedMeanwhile(`${path} was changed by somebody else at this moment. Nothing was done.`)
}

/** Empty when the process was killed while it wrote this: then it had changed nothing yet. */
function commitIn(note: string): { path?: string; message: string } {
  try {
    return JSON.parse(note)
  } catch {
    return { message: '' }
  }
}

function refuse(problems: string[]): void {
  if (problems.length === 0) return
  const list = problems.map(problem => `- ${problem}`).join('\n')
  throw new Error(
    `Memory validation failed: the change was not committed. Fix these problems:\n${list}\n\nThe text stays in the memory folder until the next change of this file.`,
  )
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

function fileName(label: string): string {
  return label.replace(/[^\p{L}\p{N}_-]+/gu, '-').replace(/^-+|(?<!-)-+$/g, '') || 'notes'
}

/** Names that differ in their case alone are one file on many disks. */
function freeName(wanted: string, taken: Set<string>): string {
  let name = wanted
  for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${wanted}-${number}`
  taken.add(name.toLowerCase())
  return name
}

export async function isRepository(folder: string): Promise<boolean> {
  return stat(join(folder, '.git')).then(
    () => true,
    () => false,
  )
}
