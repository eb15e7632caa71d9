// Builds a recovery copy's git repository apart, and puts it in place only at the end. The backup's bundle becomes its
// past and nothing more: no file of it is checked out, no hook of it runs, and the person's own git setup has no say.
import { randomUUID } from 'node:crypto'
import { type BigIntStats, lstatSync, mkdirSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { renamePatientlySync } from '../../ground/files/files-in-use.ts'
import { storeTree } from './git-tree.ts'
import { passingWork } from './passing-work.ts'

const MAX_BUNDLE = 256 * 1024 * 1024
const MAX_HEADER = 1024 * 1024
const LIMITS = { timeoutMs: 30_000, maxOutputBytes: 2 * 1024 * 1024 }
const BRANCH = 'refs/heads/recovered'
const ORIGINAL = 'refs/recovery/original/'
const SETTINGS = [
  'core.fsmonitor=false',
  'gc.auto=0',
  'maintenance.auto=false',
  'protocol.allow=never',
  'commit.gpgSign=false',
]

export const RECOVERY_AUTHOR = {
  GIT_AUTHOR_NAME: 'Tallowmere Recovery',
  GIT_AUTHOR_EMAIL: 'recovery@localhost',
  GIT_COMMITTER_NAME: 'Tallowmere Recovery',
  GIT_COMMITTER_EMAIL: 'recovery@localhost',
}

/**
 * `lstat` doesn't follow a link, so a linked `.git` isn't taken for a folder. Bigint keeps large
 * inode numbers exact for the comparison in `#putInPlace`, and a missing path gives undefined.
 */
const statusOf = (path: string) => lstatSync(path, { bigint: true, throwIfNoEntry: false })

/**
 * Serves one recovery: `importBundle` at most once, then `finalize`. Without an import, `finalize`
 * makes a SHA-1 repository whose single commit has no parent. Until the rename in `#putInPlace`,
 * the git commands work on the repository in the temporary folder.
 */
export class RecoveryGitHistory {
  readonly #root: string
  readonly #temporary: string
  /** The repository that the runtime made with the new companion. */
  readonly #scaffold: BigIntStats | undefined
  #isInitialized = false
  #isFinished = false
  #originalHead: string | null = null

  constructor(root: string) {
    this.#root = root
    this.#scaffold = statusOf(join(root, '.git'))
    if (this.#scaffold && !this.#scaffold.isDirectory()) throw new Error('Unsafe recovery Git scaffold')
    // Beside the root, since a rename can't cross file systems, and outside it, so that
    // `storeTree` doesn't pick it up.
    this.#temporary = passingWork.makeFolder('tallowmere-recovery-git-', dirname(root))
    mkdirSync(this.#own('hooks'))
    writeFileSync(this.#own('config'), '')
  }

  /** The imported bundle's HEAD. */
  get ancestry(): string | null {
    return this.#originalHead
  }

  async importBundle(bytes: Uint8Array): Promise<void> {
    if (this.#isInitialized) throw new Error('Git recovery already imported or finalized')
    // A repository keeps the object format it was made with, so the bundle's header has to tell it
    // before `git init`.
    await this.#init(objectFormatOf(bytes))
    const bundle = this.#own('history.bundle')
    await writeFile(bundle, bytes, { flag: 'wx', mode: 0o600 })
    await this.#git(['bundle', 'verify', bundle])
    // `unbundle` stores the objects and prints the references, but writes none of them;
    // `update-ref` does that below.
    const references = (await this.#git(['bundle', 'unbundle', bundle])).split('\n').map(referenceOf)
    const head = references.find(({ name }) => name === 'HEAD')?.id
    if (!head || (await this.#git(['cat-file', '-t', head])) !== 'commit') {
      throw new Error('Git bundle does not identify its original HEAD commit')
    }
    await this.#git(['fsck', '--full', '--no-reflogs', '--no-dangling'])
    // One process for all of them. It checks every name, and writes none when one is malformed.
    const kept = new Map(references.map(({ id, name }) => [`${ORIGINAL}${name.replace(/^refs\//, '')}`, id]))
    // `refs/heads/main` becomes `refs/recovery/original/heads/main`, and HEAD becomes
    // `refs/recovery/original/HEAD`. The map leaves one update for each name, as git refuses two
    // for the same one in a single run.
    const updates = [...kept.set(BRANCH, head)].map(([name, id]) => `update ${name} ${id}\n`)
    await this.#git(['update-ref', '--stdin'], updates.join(''))
    this.#originalHead = head
  }

  /** Commits everything in the root folder as one commit, and makes the repository that folder's own. */
  async finalize(): Promise<void> {
    if (this.#isFinished) throw new Error('Git recovery already finalized')
    if (!this.#isInitialized) await this.#init('sha1')
    // The index that this leaves belongs to the temporary repository and moves along with it, so
    // in its new place it matches the commit.
    const tree = await storeTree(this.#root, (args, input) => this.#git(args, input))
    const head = this.#originalHead
    const message = [
      'Recover validated memory and archival data',
      '',
      `Original ancestry: ${head ?? 'unavailable (no Git bundle)'}`,
      'See recovery-archives/provenance.json for snapshot identity.',
    ]
    const commit = await this.#git(['commit-tree', tree, ...(head ? ['-p', head] : [])], `${message.join('\n')}\n`)
    await this.#git(['update-ref', BRANCH, commit])
    // `init` ran with the repository folder itself as git directory, which makes it bare. This has
    // to change before the move, after which `#git` finds no repository at its path.
    await this.#git(['config', 'core.bare', 'false'])
    this.#putInPlace()
    this.#isFinished = true
    await passingWork.removeFolder(this.#temporary)
  }

  /**
   * Runs without an await, so nothing else in this process gets between the check and the renames.
   * A `.git` found now must be the folder that the constructor saw, by device and inode: one that
   * was swapped or has newly appeared stops the move before anything is renamed.
   */
  #putInPlace(): void {
    const place = join(this.#root, '.git')
    const aside = join(dirname(this.#root), `recovery-bootstrap-git-${randomUUID()}`)
    const [scaffold, found] = [this.#scaffold, statusOf(place)]
    if (scaffold) {
      const isSame = found?.isDirectory() && found.dev === scaffold.dev && found.ino === scaffold.ino
      if (!isSame) throw new Error('Recovery Git scaffold was replaced')
      renamePatientlySync(place, aside)
    } else if (found) {
      throw new Error('Recovery Git destination already exists')
    }
    try {
      renamePatientlySync(this.#own('repo'), place)
    } catch (error) {
      // Puts the scaffold back only while the place is empty, so that a failed move leaves the
      // folder with the `.git` it had.
      if (scaffold && !statusOf(place)) renamePatientlySync(aside, place)
      throw error
    }
  }

  async #init(format: string): Promise<void> {
    this.#isInitialized = true
    await this.#git(['init', `--object-format=${format}`, '--template=', this.#own('repo')])
    await this.#git(['symbolic-ref', 'HEAD', BRANCH])
  }

  #own(name: string): string {
    return join(this.#temporary, name)
  }

  async #git(args: string[], input: string | Uint8Array = ''): Promise<string> {
    const home = this.#temporary
    const { PATH, SystemRoot, WINDIR } = process.env
    const env = {
      ...{ PATH, SystemRoot, WINDIR, HOME: home, USERPROFILE: home, XDG_CONFIG_HOME: home },
      GIT_CONFIG_NOSYSTEM: '1',
      GIT_CONFIG_GLOBAL: this.#own('config'),
      GIT_TERMINAL_PROMPT: '0',
      GIT_ATTR_NOSYSTEM: '1',
      GIT_NO_REPLACE_OBJECTS: '1',
      ...RECOVERY_AUTHOR,
      LC_ALL: 'C',
    }
    // Each becomes a `-c` pair ahead of the subcommand, where it outranks the config files, the
    // repository's own too.
    const settings = [`core.hooksPath=${this.#own('hooks')}`, ...SETTINGS].flatMap(setting => ['-c', setting])
    const command = ['--git-dir', this.#own('repo'), ...settings, ...args]
    return (await passingWork.git(command, { cwd: home, env, input, ...LIMITS })).toString().trim()
  }
}

/** Fails for a bundle that doesn't hold its whole history. */
function objectFormatOf(bytes: Uint8Array): string {
  if (bytes.length > MAX_BUNDLE) throw new Error('Recovery Git bundle exceeds 256 MiB limit')
  // Two bytes more than the limit, so that a header of exactly 1 MiB is still found with the two
  // newlines that end it.
  const beginning = Buffer.from(bytes.subarray(0, MAX_HEADER + 2))
  const end = beginning.indexOf('\n\n')
  if (end < 0) throw new Error('Invalid Git bundle header')
  const [first, ...lines] = beginning.toString('utf8', 0, end).split('\n')
  // A line that begins with `-` names a commit that the receiver must already have, and the new
  // repository has none.
  if (!/^# v[23] git bundle$/.test(first!) || lines.some(line => line.startsWith('-'))) {
    throw new Error('Recovery requires a complete Git bundle without prerequisites')
  }
  return lines.includes('@object-format=sha256') ? 'sha256' : 'sha1'
}

function referenceOf(line: string): { id: string; name: string } {
  // No name can hold a space or a line break, so each fits one line of `update-ref --stdin`.
  const [, id, name] = /^([0-9a-f]{40}|[0-9a-f]{64}) (HEAD|refs\/\S+)$/.exec(line) ?? []
  if (!id || !name) throw new Error('Invalid Git bundle reference')
  return { id, name }
}
