/*
 * Takes a person's approval of Markdown changes in a git memory from a listing to a single commit.
 * `inventory` gives a token that `propose` demands, `propose` remembers the committed, staged and
 * working texts of the chosen files under a second token, and `apply` commits those remembered
 * texts. Both kinds of token live in the instance, while the outcome of an apply goes to a JSON
 * file in the kept folder before HEAD moves. An apply that was cut short can therefore be settled
 * later, by `recover` or `outcome`, from the history alone.
 */
import { hash, randomUUID } from 'node:crypto'
import { lstat, mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { isMissing } from '../../../../ground/error-code.ts'
import { renamePatiently } from '../../../../ground/files/files-in-use.ts'
import type { MemoryStatus, ReviewInventory, ReviewOutcome, ReviewProposal } from '../store.ts'
import { writeDurably } from '../whole-files.ts'
import { git, gitBytes, gitSays } from './git.ts'
import { isLocked, isMerging, removeStaleLocks } from './left-by-git.ts'
import { isMemorys, textOf } from './memory-files.ts'

const MOST_FILES = 8
const LARGEST_FILE = 32 * 1024
/**
 * Counts the largest version of each file: two files of 32 KiB just fit, a third no longer does.
 */
const LARGEST_TOGETHER = 64 * 1024
/**
 * The form that `randomUUID` gives. `#read` puts a token into a file name, so anything with
 * slashes or dots is turned away before it becomes a path.
 */
const TOKEN = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

/**
 * It has no `g` flag, so `test` keeps no position between calls and this shared pattern can be
 * used again and again.
 */
const SECRETS =
  /-----BEGIN [A-Z ]*PRIVATE KEY-----|\b(sk|rk|pk)[-_](live[-_]|test[-_]|ant-|proj-|or-)?[A-Za-z0-9_-]{20,}|\bgh[pousr]_[A-Za-z0-9]{30,}|\bgithub_pat_\w{30,}|\bxox[abprs]-[\w-]{10,}|\bAKIA[0-9A-Z]{16}\b|\bAIza[\w-]{35}\b|\beyJ[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]{10,}/

export const holdsSecret = (text: string) => SECRETS.test(text)

type Proposal = ReviewProposal['files']

/** What is kept of an apply, from just before it changes the repository. */
interface KeptOutcome extends ReviewOutcome {
  /**
   * Kept on disk so that `recover` can reset just these index entries; `withoutPaths` strips it
   * from what callers get.
   */
  paths: string[]
}

interface Change {
  path: string
  status: string
  conflict: boolean
}

/**
 * Saves exactly the files that a person has seen and approved, in one commit, and leaves every other staged or working
 * change as it is. It never pulls, uploads or makes a repository.
 */
export class MemoryReview {
  readonly #folder: string
  readonly #kept: string
  readonly #remote: boolean
  readonly #identity: () => Promise<Record<string, string>>
  /**
   * `propose` doesn't use a token up, so one inventory can lead to several proposals.
   */
  readonly #inventories = new Set<string>()
  readonly #proposals = new Map<string, Proposal>()

  constructor(folder: string, kept: string, remote: boolean, identity: () => Promise<Record<string, string>>) {
    this.#folder = folder
    this.#kept = kept
    this.#remote = remote
    this.#identity = identity
  }

  async status(): Promise<MemoryStatus> {
    // The lock comes first: while another command works, neither an unfinished save nor the list
    // of changes is looked at.
    if (await isLocked(this.#folder)) return 'busy'
    if ((await this.#interrupted()).length > 0) return 'review_blocked'
    return this.#stateOfFiles()
  }

  /** Frees a memory that a killed process left locked or half saved. */
  async recover(): Promise<void> {
    // Only locks old enough to be stale go. One that remains may belong to a running command, so
    // everything else waits for a later recovery.
    await removeStaleLocks(this.#folder)
    if (await isLocked(this.#folder)) return
    for (const outcome of await this.#interrupted()) {
      const settled = await this.#settled(outcome)
      // HEAD has the commit, but the index may still hold the old versions, which would show as
      // staged changes that undo the save. Resetting by path leaves other staged files alone.
      if (settled.state === 'local_saved') await git(this.#folder, ['reset', '-q', '--', ...outcome.paths])
      // Overwrites the "uncertain" receipt, so it must come after the reset: if the process dies
      // before this, the next recovery does both again.
      await this.#keep({ ...settled, clean: (await this.#stateOfFiles()) === 'clean' })
    }
  }

  async inventory(): Promise<ReviewInventory> {
    const merging = await isMerging(this.#folder)
    const changes: ReviewInventory['changes'] = []
    for (const { path, status, conflict } of await this.#changes()) {
      // A blocked file stays in the list with its reason, and during a merge no file's content is
      // read at all.
      const blocker = merging || conflict ? 'A conflict must be solved first.' : (await this.#snapshot(path)).blocker
      changes.push({ path, status, ...(blocker && { blocker }) })
    }
    const token = randomUUID()
    this.#inventories.add(token)
    return { token, changes }
  }

  async propose(token: string, paths: string[]): Promise<ReviewProposal> {
    if (!this.#inventories.has(token)) throw new Error('This review has ended. Start a new one.')
    // Duplicates go before the count, so nine paths with one named twice pass as eight.
    const chosen = [...new Set(paths)]
    if (chosen.length < 1 || chosen.length > MOST_FILES) throw new Error(`Choose 1 to ${MOST_FILES} files.`)
    // Read afresh and not taken from the inventory, since a file may have been reverted or
    // committed in the meantime.
    const changed = new Map((await this.#changes()).map(change => [change.path, change]))
    const merging = await isMerging(this.#folder)
    const files: Proposal = []
    for (const path of chosen) {
      const change = changed.get(path)
      if (!change) throw new Error(`${path} has no outstanding change any more. Start a new review.`)
      if (merging || change.conflict) throw new Error('A conflict must be solved first.')
      const { blocker, ...snapshot } = await this.#snapshot(path)
      if (blocker) throw new Error(`${path} can't be saved here: ${blocker}`)
      files.push(snapshot)
    }
    if (files.reduce((sum, file) => sum + previewBytes(file), 0) > LARGEST_TOGETHER) {
      throw new Error('The chosen files are over 64 KiB together. Choose fewer.')
    }
    const proposal = { token: randomUUID(), files }
    this.#proposals.set(proposal.token, files)
    return proposal
  }

  /** Applies a proposal once; asked again, it tells what came of it. */
  async apply(token: string): Promise<ReviewOutcome> {
    const files = this.#proposals.get(token)
    // A receipt on disk means that this proposal was applied before, so it isn't run twice. After
    // a restart the proposals are gone, but a known receipt still gets its answer here.
    if (!files || (await this.#read(token))) return this.outcome(token)
    const paths = files.map(file => file.path)
    const refusal = await this.#refusal(files)
    // A refusal is kept too and uses the proposal up: asking again gives the same answer, even if
    // the obstacle has gone.
    if (refusal) return this.#keep({ ...notSaved(token, refusal), paths })
    // This one value is both the parent of the new commit and the HEAD that `#publish` expects, so
    // a commit made by somebody else in between can't be dropped from the branch.
    const head = (await git(this.#folder, ['rev-parse', 'HEAD'])).trim()
    const blobs = await this.#storeBlobs(files)
    const candidateSha = await this.#candidate(head, blobs)
    const kept: KeptOutcome = {
      token,
      state: 'uncertain',
      clean: false,
      sync: 'not_attempted',
      message: 'The save was interrupted. Check the status of this memory.',
      candidateSha,
      paths,
    }
    // Must be on disk before HEAD moves. Otherwise a crash right after the move would leave a
    // commit that no receipt knows of.
    await this.#keep(kept)
    return this.#publish(kept, head, blobs)
  }

  async outcome(token: string): Promise<ReviewOutcome> {
    const kept = await this.#read(token)
    if (!kept) throw new Error('No save with this receipt is known for this memory.')
    // Settles only the answer and leaves the file "uncertain"; `recover` is what also repairs the
    // index and writes the result.
    return withoutPaths(kept.state === 'uncertain' ? await this.#settled(kept).catch(() => kept) : kept)
  }

  /** Never fails: a failure would be taken for "nothing was saved". It gives as much as has become known. */
  async #publish(kept: KeptOutcome, head: string, blobs: string): Promise<ReviewOutcome> {
    // With `head` as the expected old value, git moves HEAD only if it still points there.
    const update = ['update-ref', '-m', 'commit: reviewed save', 'HEAD', kept.candidateSha!, head]
    // Whether this worked is read back from the repository, which is what counts.
    await git(this.#folder, update).catch(() => {})
    let known = kept
    try {
      known = await this.#settled(kept)
      // The index follows only once the commit is in the history; after a failed move it stays as
      // it was.
      if (known.state === 'local_saved')
        await git(this.#folder, ['update-index', '-z', '--index-info'], { input: blobs })
      return await this.#keep({ ...known, clean: (await this.#stateOfFiles()) === 'clean' })
    } catch {
      // On disk it stays "uncertain", so the next recovery finishes it.
      return withoutPaths(known)
    }
  }

  async #stateOfFiles(): Promise<'conflict' | 'dirty' | 'clean'> {
    const changes = await this.#changes()
    if (changes.some(change => change.conflict) || (await isMerging(this.#folder))) return 'conflict'
    return changes.length > 0 ? 'dirty' : 'clean'
  }

  /** Why the approved files can't be saved now; null when they are still what the person saw. */
  async #refusal(files: Proposal): Promise<string | null> {
    if (await isLocked(this.#folder)) return 'Another git command is working in this memory. Nothing was saved.'
    if (await isMerging(this.#folder)) return 'A conflict must be solved first. Nothing was saved.'
    for (const file of files) {
      const now = await this.#snapshot(file.path)
      // The staged text counts as well, because a successful save replaces that index entry and
      // would otherwise discard a version that the person never saw.
      if (now.after !== file.after || now.before !== file.before || now.staged !== file.staged) {
        return `${file.path} changed after the preview. Nothing was saved; start a new review.`
      }
    }
    return null
  }

  /** Stores the approved texts; gives the lines with which git enters them into an index. */
  async #storeBlobs(files: Proposal): Promise<string> {
    const lines: string[] = []
    for (const { path, after } of files) {
      if (after === null) {
        // Mode 0 tells git to remove the path from the index; this is how an approved deletion is
        // entered.
        lines.push(`0 ${'0'.repeat(40)}\t${path}\0`)
      } else {
        // `--no-filters` stores the text as it was shown, without line end conversion or other
        // filters from the repository's attributes.
        const sha = await git(this.#folder, ['hash-object', '-w', '--no-filters', '--stdin'], { input: after })
        lines.push(`100644 ${sha.trim()}\t${path}\0`)
      }
    }
    return lines.join('')
  }

  /** A commit of the head with the approved files, made in an index of its own. */
  async #candidate(head: string, blobs: string): Promise<string> {
    // An index of its own keeps whatever else is staged out of the commit.
    const index = join(this.#folder, '.git', `review-${randomUUID()}`)
    const env = { ...(await this.#identity()), GIT_INDEX_FILE: index }
    try {
      // Starts from all files of the head. Without it the tree would hold only the approved files,
      // and the commit would delete the rest.
      await git(this.#folder, ['read-tree', head], { env })
      await git(this.#folder, ['update-index', '-z', '--index-info'], { env, input: blobs })
      const tree = (await git(this.#folder, ['write-tree'], { env })).trim()
      const message = 'Save reviewed memory changes'
      // Only creates the commit object; no branch moves until `#publish`.
      return (await git(this.#folder, ['commit-tree', tree, '-p', head, '-m', message], { env })).trim()
    } finally {
      await rm(index, { force: true })
    }
  }

  async #snapshot(path: string): Promise<Proposal[number] & { blocker?: string }> {
    const before = await this.#blob(`HEAD:${path}`)
    const staged = await this.#blob(`:${path}`)
    const working = await this.#working(path)
    const bytes = working === 'special' || !working ? Buffer.alloc(0) : working
    // Null stands for a deleted file, which `#storeBlobs` relies on. Undecodable bytes give null
    // as well, but `blockerOf` keeps such a file out of a proposal.
    const after = working === null ? null : textOf(bytes)
    const snapshot = {
      path,
      before: before && textOf(before),
      staged: staged && textOf(staged),
      after,
      bytes: bytes.length,
      sha256: hash('sha256', bytes),
    }
    const blocker = blockerOf(path, working, [before, staged])
    return blocker ? { ...snapshot, blocker } : snapshot
  }

  async #blob(name: string): Promise<Buffer | null> {
    // A path that is absent from the commit or the index makes git fail, which is the normal case
    // for a new file.
    return gitBytes(this.#folder, ['cat-file', 'blob', name]).catch(() => null)
  }

  async #working(path: string): Promise<Buffer | 'special' | null> {
    try {
      // `lstat` doesn't follow links, so a symbolic link counts as special even when it leads to a
      // plain file.
      const found = await lstat(join(this.#folder, path))
      if (!found.isFile()) return 'special'
      return await readFile(join(this.#folder, path))
    } catch (error) {
      if (isMissing(error)) return null
      throw error
    }
  }

  async #changes(): Promise<Change[]> {
    // `-z` leaves paths unquoted and ends each with a zero byte. Without renames every entry has
    // exactly one path, and a moved file shows as a deletion and a new file.
    const args = ['status', '--porcelain=v1', '-z', '--no-renames', '--untracked-files=all']
    const listed = (await git(this.#folder, args)).split('\0').filter(Boolean)
    return listed
      .map(line => {
        // In ` M notes/a.md` the code is ` M` and the path starts at index 3, after the space.
        const code = line.slice(0, 2)
        return { path: line.slice(3), status: wordFor(code), conflict: /U|^AA$|^DD$/.test(code) }
      })
      .filter(({ path }) => isMemorys(posix.basename(path)))
  }

  /** What came of an interrupted apply shows in the history: its commit is there or it isn't. */
  async #settled(kept: KeptOutcome): Promise<KeptOutcome> {
    // Being an ancestor is enough, so the save is still recognised when later commits lie on top
    // of it.
    const published =
      (await gitSays(this.#folder, ['cat-file', '-e', kept.candidateSha!])) &&
      (await gitSays(this.#folder, ['merge-base', '--is-ancestor', kept.candidateSha!, 'HEAD']))
    return published
      ? this.#saved(kept)
      : { ...notSaved(kept.token, 'The save was interrupted. Nothing was saved.'), paths: kept.paths }
  }

  #saved({ token, clean, candidateSha, paths }: KeptOutcome): KeptOutcome {
    return {
      token,
      state: 'local_saved',
      clean,
      sync: this.#remote ? 'pending' : 'local_only',
      message: 'The approved snapshots were saved.',
      commitSha: candidateSha!,
      paths,
    }
  }

  async #interrupted(): Promise<KeptOutcome[]> {
    const names = await readdir(this.#kept).catch(() => [])
    // A leftover `.json.new` doesn't end in `.json`, fails `TOKEN` and so counts as no receipt.
    const outcomes = await Promise.all(names.map(name => this.#read(name.replace(/\.json$/, ''))))
    return outcomes.filter(outcome => outcome !== null).filter(outcome => outcome.state === 'uncertain')
  }

  async #read(token: string): Promise<KeptOutcome | null> {
    if (!TOKEN.test(token)) return null
    try {
      return JSON.parse(await readFile(join(this.#kept, `${token}.json`), 'utf8'))
    } catch (error) {
      if (isMissing(error)) return null
      throw error
    }
  }

  async #keep(outcome: KeptOutcome): Promise<ReviewOutcome> {
    await mkdir(this.#kept, { recursive: true, mode: 0o700 })
    const path = join(this.#kept, `${outcome.token}.json`)
    // Written beside and then renamed, so a crash while writing leaves the earlier receipt whole.
    await writeDurably(`${path}.new`, JSON.stringify(outcome))
    await renamePatiently(`${path}.new`, path)
    return withoutPaths(outcome)
  }
}

function notSaved(token: string, message: string): ReviewOutcome {
  return { token, state: 'not_saved', clean: false, sync: 'not_attempted', message }
}

function withoutPaths({ paths: _, ...outcome }: KeptOutcome): ReviewOutcome {
  return outcome
}

function blockerOf(path: string, working: Buffer | 'special' | null, kept: (Buffer | null)[]): string | null {
  if (!/\.md$/i.test(path)) return 'Only Markdown files can be reviewed.'
  if (working === 'special') return 'Only plain files can be reviewed.'
  // Each version must be showable, not just the new one. Missing versions are skipped, so
  // additions and deletions pass.
  for (const bytes of [working, ...kept]) {
    if (!bytes) continue
    const text = textOf(bytes)
    if (text === null) return 'It is not UTF-8 text.'
    if (bytes.length > LARGEST_FILE) return 'It is over 32 KiB.'
    if (text.includes('\r\n')) return 'It has CRLF line ends.'
  }
  // Only the working text is searched, as it is what gets committed; a deletion or a change that
  // takes a secret out isn't held up.
  return working && holdsSecret(working.toString()) ? 'It seems to hold a secret.' : null
}

function previewBytes({ before, staged, after }: Proposal[number]): number {
  // With 10 KiB committed, 30 KiB staged and the file deleted, this gives 30 KiB, as a missing
  // text counts as 0.
  return Math.max(...[before, staged, after].map(text => Buffer.byteLength(text ?? '')))
}

function wordFor(code: string): string {
  // Tested before the others, so `AM`, a file added and then edited, is "new" and not "modified".
  if (code === '??' || code.includes('A')) return 'new'
  if (code.includes('D')) return 'deleted'
  return 'modified'
}
