// A companion's memory: its folder on this computer, or its repositories on Ruror Oviva.
import { lstatSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { breathe } from '../../system/breathe.ts'
import { stampOf } from '../file-stamp.ts'
import { safePath } from '../safe-paths.ts'
import { backupSourceFailure } from '../source-error.ts'
import { withoutFields } from '../values.ts'
import type { CapturedRepository, CaptureSources } from './capture-sources.ts'
import { folded, type SnapshotDraft } from './snapshot-draft.ts'

/**
 * The root is depth 0 and a folder is refused above 12, so twelve folders nested under the root
 * are read and the thirteenth is reported.
 */
const WALK_MAX_DEPTH = 12
/**
 * Counts over the whole walk, not for each folder. Which files fall within it depends on the order
 * of `readdir`, as sorting comes later.
 */
const WALK_MAX_FILES = 20_000

/**
 * Turns the platform's separator into `/`, so that a file has the same name in a snapshot
 * whichever system wrote it.
 */
const nameIn = (folder: string, path: string) => relative(folder, path).split(sep).join('/')

/** Follows no link. What was left out stands in `skipped`, with the reason. */
async function walkFiles(root: string, skip: string[]): Promise<{ files: string[]; skipped: string[] }> {
  const files: string[] = []
  const skipped: string[] = []
  const report = (path: string, why: string) => void skipped.push(`${nameIn(root, path)} (${why})`)
  async function walk(folder: string, depth: number): Promise<void> {
    // Checked on entering, so a folder that is too deep gives one line in `skipped` and its
    // contents are not listed.
    if (depth > WALK_MAX_DEPTH) return report(folder, 'too deep')
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      // Compares bare names at every depth and reports nothing: with `.git` in the list,
      // `sub/.git` is left out as well.
      if (skip.includes(entry.name)) continue
      const path = join(folder, entry.name)
      // A link has to be caught by its own type; following one to a parent folder would walk in
      // circles. What is neither link, folder nor file, such as a socket, is passed over without a
      // report.
      if (entry.isSymbolicLink()) report(path, 'a link')
      else if (entry.isDirectory()) await walk(path, depth + 1)
      else if (entry.isFile() && files.length < WALK_MAX_FILES) files.push(path)
      else if (entry.isFile()) report(path, `over ${WALK_MAX_FILES} files`)
    }
  }
  await walk(root, 0)
  return { files: files.sort(), skipped }
}

/** Gives the number of files. */
export async function captureMemoryFolder(draft: SnapshotDraft, sources: CaptureSources): Promise<number> {
  const { memoryDir } = sources
  if (!memoryDir) {
    draft.note(
      'no-memory-here',
      "Memory files aren't on this computer; any available Cloud repository current files are listed separately in repositories.json. No local memory tree or Git history was captured.",
    )
    return 0
  }
  const { files, skipped } = await walkFiles(memoryDir, ['.git'])
  if (skipped.length > 0) {
    // With 7 left out, five are named and " and 2 more" follows.
    const more = skipped.length > 5 ? ` and ${skipped.length - 5} more` : ''
    draft.note('links-not-followed', `Not followed in the memory folder: ${skipped.slice(0, 5).join(', ')}${more}.`)
  }
  for (const file of files) {
    const pause = breathe()
    if (pause) await pause
    // The stamp is taken before the bytes are read. An edit in between leaves an old stamp beside
    // new bytes, never a new stamp beside old ones. A file deleted since the walk gets null.
    const status = lstatSync(file, { bigint: true, throwIfNoEntry: false })
    const read = () => readFile(file)
    const name = nameIn(memoryDir, file)
    await draft.putNamed('The memory file', 'memory', name, 'memory', read, status ? stampOf(status) : null)
  }
  // False stands for a missing bundle and for a failed one; a failure therefore leaves two notes,
  // its own and this one.
  if (!(await captureHistory(draft, sources))) {
    draft.note('memory-without-history', 'Local memory Git history is unavailable; only current files were captured.')
  }
  draft.note(
    'memory-read-in-two',
    'Local memory working tree and Git bundle were read separately; their consistency is not proven.',
  )
  return files.length
}

/** False when there is none. A bundle of thousands of commits is only made when there is a new one. */
async function captureHistory(draft: SnapshotDraft, sources: CaptureSources): Promise<boolean> {
  const [path, kind] = ['memory.git.bundle', 'memory-history']
  // A missing or failing mark becomes null and doesn't end the capture. It is asked for before the
  // bundle, so a commit made meanwhile can't be covered by a mark without being in the bundle.
  const stamp = (await sources.historyMark?.().catch(() => null)) ?? null
  if (await draft.carryKnown(path, kind, stamp)) return true
  // The handler gives undefined after its note, which then counts as no bundle below.
  const bundle = await sources.gitBundle().catch(error => {
    const { message } = backupSourceFailure(error, { operation: 'git.capture' })
    draft.note('memory-history-unread', `Memory history (git) couldn't be read: ${message}`)
  })
  if (bundle) await draft.putStamped(path, kind, stamp, bundle)
  return Boolean(bundle)
}

/** Gives the number of files; null when nobody lists repositories. */
export async function captureRepositories(draft: SnapshotDraft, sources: CaptureSources): Promise<number | null> {
  if (!sources.repositories) {
    draft.note('repositories-not-listed', 'Attached repository inventory was not supplied.')
    return null
  }
  // A failed listing goes on as an empty one: `repositories.json` is still written and the result
  // is 0, whereas null is kept for a source without a listing.
  const listed = await sources.repositories().catch(error => {
    const { message } = backupSourceFailure(error, { operation: 'repositories.list' })
    draft.note('repositories-unread', `Attached history (repositories on Ruror Oviva) couldn't be read: ${message}`)
    return []
  })
  const folders = new Set<string>()
  const repositories = []
  for (const repository of listed) {
    const folder = safePath(repository.id ?? repository.name)
    // Each repository needs a folder of its own, one level deep. Names are compared in folded
    // form, and a clash ends the capture, because two repositories would otherwise mix their files
    // under one root.
    if (folder.includes('/') || folders.has(folded(folder))) {
      throw new Error(`Repository namespace collision or invalid identity: ${folder}`)
    }
    folders.add(folded(folder))
    repositories.push(await captureRepository(draft, repository, folder))
  }
  await draft.putJson('repositories.json', 'repository-records', { version: 1, repositories })
  return repositories.reduce((sum, { files }) => sum + files.length, 0)
}

async function captureRepository(draft: SnapshotDraft, repository: CapturedRepository, folder: string) {
  const { id, name, isPrimary, permissions, revision, gitBundle, error } = repository
  const root = `repositories/${folder}`
  const what = `In the memory store "${name.slice(0, 80)}", the file`
  for (const file of repository.files) {
    // Bytes win over text, even when there are none of them; a file with neither is stored empty.
    await draft.putNamed(what, root, file.path, 'repository', async () => file.bytes ?? Buffer.from(file.content ?? ''))
  }
  const bundlePath = gitBundle && `repository-history/${folder}.git.bundle`
  if (bundlePath) await draft.put(bundlePath, 'repository-history', gitBundle)
  else
    draft.note(
      'repository-without-history',
      `Repository "${name}" Git history is unavailable; only current files were captured.`,
    )
  // For the first three only undefined counts as missing, so `isPrimary: false` is complete. A
  // revision of null is missing too.
  if ([isPrimary, id, permissions].includes(undefined) || revision == null) {
    draft.note(
      'repository-without-metadata',
      `Repository "${name}" identity/primary/permissions/revision metadata is incomplete.`,
    )
  }
  if (error) draft.note('repository-incomplete', `Part of repository "${name}" couldn't be read: ${error}`)
  const files = repository.files.map(({ path }) => `${root}/${path}`)
  // The record keeps the remaining fields, but paths take the place of file contents and of the
  // bundle. `bundlePath` is null without a bundle.
  return { ...withoutFields(repository, ['files', 'gitBundle']), root, files, bundlePath }
}
