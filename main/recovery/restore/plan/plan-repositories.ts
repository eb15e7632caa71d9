// A companion of Ruror Oviva keeps its memory in repositories: the primary one becomes the copy's memory, and each
// shared one is made anew.

import { isRecord } from '../../../../ground/is-record.ts'
import { isSafeRestorePath } from '../../../backup/safe-paths.ts'
import { isFilledText } from '../../../backup/values.ts'
import type { SharedRepository } from '../destination.ts'
import { inertFile } from '../reserved-paths.ts'
import { FileTree, type PlanDraft } from './plan-draft.ts'

/**
 * Reads the repository manifest of a snapshot and sorts its repositories into the copy's own
 * memory and separate shared ones. `planRepositories` checks the manifest as a whole and hands the
 * primary to `planPrimary` first, then each other record to `planShared` once its ID and prefix
 * are accepted. `prefixOf` ties a record to its files in the snapshot, and both planners refuse
 * listed files outside that prefix. One `attempt` surrounds it all: the first error becomes a
 * single blocker and ends the walk, while what was planned before it stays in the draft.
 */
type Fields = Record<string, unknown>

const MANIFEST = 'repositories.json'

export async function planRepositories(draft: PlanDraft): Promise<void> {
  if (!draft.has(MANIFEST)) return
  await draft.attempt('', async () => {
    const manifest = await draft.readJson(MANIFEST)
    // The manifest may be an object with a `repositories` list or the bare list itself.
    const records = isRecord(manifest) ? manifest.repositories : manifest
    if (!Array.isArray(records)) throw new Error('Invalid repository manifest')
    const primaries = records.filter(record => isRecord(record) && record.isPrimary === true)
    if (primaries.length > 1) throw new Error('Multiple primary repositories cannot be restored safely')
    if (primaries[0]) planPrimary(draft, primaries[0])

    // A primary may lack an ID and then adds undefined; that can't clash, since there is at most
    // one primary and the others need a filled ID.
    const ids = new Set<unknown>()
    // Prefixes must not nest or differ only by case, or one stored file could belong to two
    // repositories: `repositories/a` and `repositories/a/b` clash.
    const prefixes = new FileTree()
    for (const record of records) {
      if (!isRecord(record)) throw new Error('Invalid repository record')
      if (record.isPrimary !== true && !isFilledText(record.id)) throw new Error('Invalid repository ID')
      if (ids.has(record.id)) throw new Error('Duplicate repository ID')
      ids.add(record.id)
      const prefix = prefixOf(record)
      if (!prefix) throw new Error('Repository has no safe file prefix')
      // The final slash is cut because `FileTree` splits at slashes and would see an empty last
      // part.
      if (!prefixes.add(prefix.slice(0, -1))) throw new Error('Overlapping repository prefixes')
      if (record.isPrimary !== true) await planShared(draft, record, prefix)
    }

    // The manifest counts as restored only if at least one shared repository was accepted;
    // otherwise it is listed as left behind.
    if (draft.prepared.shared.length > 0) return draft.support(MANIFEST, 'repository-mappings')
    draft.leave(
      MANIFEST,
      'Repository identity, revisions and permissions are provenance only; current primary files are restored where identified.',
    )
  })
}

/** Where a repository's files lie in the snapshot, with a final "/"; null when that is no safe place. */
function prefixOf({ root, prefix, folder }: Fields): string | null {
  // `root` wins over `prefix`, and `folder` serves only when neither is text: the folder `team`
  // gives `repositories/team/`, while a root of `other/x` gives null.
  const named = [root, prefix].find(value => typeof value === 'string')
  const place = (named ?? `repositories/${typeof folder === 'string' ? folder : ''}/`).replace(/\/$/, '')
  return place.startsWith('repositories/') && isSafeRestorePath(place) ? `${place}/` : null
}

/**
 * `prefix` ends in a slash, so `repositories/ab/x` isn't under `repositories/a/`. The path must
 * also be a stored piece of kind `repository`.
 */
const isFileUnder = (draft: PlanDraft, prefix: string, path: unknown): path is string =>
  typeof path === 'string' && path.startsWith(prefix) && draft.kindOf(path) === 'repository'

function planPrimary(draft: PlanDraft, record: Fields): void {
  const prefix = prefixOf(record)
  if (!prefix) throw new Error('Primary repository has no safe file prefix')
  const { files, bundlePath } = record
  // The list serves only as a check that nothing is missing. What gets planned is each stored
  // `repository` piece under the prefix, listed or not.
  if (Array.isArray(files) && !files.every(path => isFileUnder(draft, prefix, path))) {
    throw new Error('Primary repository references an unavailable file')
  }
  for (const entry of draft.ofKind('repository')) {
    // Goes into the same memory tree as the files of `planMemory`, so a path that both bring
    // becomes a blocker.
    if (entry.path.startsWith(prefix)) draft.planMemoryFile(entry, entry.path.slice(prefix.length))
  }
  if (typeof bundlePath !== 'string') return
  if (draft.kindOf(bundlePath) !== 'repository-history') throw new Error('Primary repository history is unavailable')
  draft.planHistory(
    bundlePath,
    'repository-history',
    'This destination does not support inert Git history import; only the primary current tree is recovered.',
  )
}

async function planShared(draft: PlanDraft, record: Fields, prefix: string): Promise<void> {
  const { id, name, permissions, files: listed, bundlePath } = record
  // Reached by any record whose `isPrimary` isn't true; a missing or odd value is refused and not
  // taken for shared.
  if (record.isPrimary !== false) throw new Error('Repository relationship must be explicit')
  if (!isFilledText(name) || (permissions !== 'read' && permissions !== 'read_write')) {
    throw new Error('Shared repository requires name and permissions')
  }
  if (!Array.isArray(listed)) throw new Error('Shared repository requires explicit files')

  // The cast rests on the caller's check that a record that isn't primary has a filled ID.
  const repository: SharedRepository = { originalId: id as string, name, permissions, files: [] }
  // A new tree for each repository: two of them may hold the same path, but within one the
  // destination's rule on case applies.
  const tree = new FileTree(draft.destination)
  for (const stored of listed) {
    if (!isFileUnder(draft, prefix, stored)) throw new Error('Shared repository references unavailable file')
    const path = stored.slice(prefix.length)
    if (!isSafeRestorePath(path)) throw new Error('Unsafe shared repository path')
    if (!inertFile(path)) {
      // `leave` marks the piece as handled, so the `support` loop at the end passes over it and it
      // isn't listed as both left and restored.
      draft.leave(
        stored,
        'Repository control files, scripts and reserved paths are not applied; they stay in your backup.',
      )
      continue
    }
    if (!tree.add(path)) throw new Error('Unsafe or conflicting shared repository path')
    // The bytes are read now, unlike those of memory files, so a missing or damaged piece shows
    // while planning.
    repository.files.push({ path, bytes: await draft.read(stored) })
  }
  // Null and undefined both mean no history; any other value has to name a stored bundle.
  if (bundlePath != null) {
    const isStored = typeof bundlePath === 'string' && draft.kindOf(bundlePath) === 'repository-history'
    if (!isStored || !isSafeRestorePath(bundlePath)) throw new Error('Shared repository history unavailable')
    repository.gitBundle = await draft.read(bundlePath)
  }

  // Comes after all the checks, so a faulty repository blocks the plan whatever the destination
  // can do. Pieces not left above stay unhandled here.
  if (!draft.destination.restoreSharedRepository || !draft.destination.finalizeRecovery) return
  draft.prepared.shared.push(repository)
  for (const stored of listed) draft.support(stored, 'shared-repository-file')
  if (typeof bundlePath === 'string') draft.support(bundlePath, 'shared-repository-history')
}
