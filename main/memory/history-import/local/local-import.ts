// An import into a memory on this computer: straight into its git repository, as one commit, or not at all.
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { HistoryImportResult } from '../../../../bridge/requests/history-import.ts'
import { DISK_FULL, isDiskFull } from '../../../../ground/error-code.ts'
import { EXCEPT_OS_JUNK } from '../../../../ground/files/os-junk.ts'
import { despiteGitLocks } from '../../../../ground/programs/git-locks.ts'
import { againstPrograms, asEnvironment, MEMORY_GIT } from '../../../../ground/programs/memory-git.ts'
import { runGit } from '../../../system/programs/git.ts'
import { SOURCE_LABEL } from '../export/parsed-export.ts'
import { type RenderedHistoryFile, renderAll } from '../files/conversation-files.ts'
import { withSignpost } from '../files/history-indexes.ts'
import { HISTORY } from '../files/history-text.ts'
import { type ChosenExport, importRecord, recordPath } from '../files/import-record.ts'
import { limitsOf, partBudget } from '../files/memory-limits.ts'
import { staleImportFiles } from '../files/stale-files.ts'
import { FileChanges } from './file-changes.ts'
import { localHistoryFiles, rebuildIndexes } from './history-on-disk.ts'
import { notFullyUndone } from './not-fully-undone.ts'
import { isImportsOwn, UNFINISHED_MARK } from './unfinished-import.ts'

const ROOT_INDEX = 'MEMORY.md'
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024

export interface LocalTarget {
  agentId: string
  memoryDir: string
  /** For git. */
  env: NodeJS.ProcessEnv
}

/** An import that has passed its checks and written nothing yet. */
export interface LocalPlan extends LocalTarget {
  chosen: ChosenExport
  files: RenderedHistoryFile[]
  maxFileCharacters: number
  /** All that goes into the commit, and what stays out of it. */
  ownPaths: string[]
  mark: string
  /** Whether files of an import that was cut off lie there. */
  takesOver: boolean
}

/** Thousands of files reach the disk together. */
const SETTINGS = [...MEMORY_GIT, '-c', 'core.fsyncMethod=batch']

const git = async ({ memoryDir: cwd, env }: LocalTarget, args: string[]) => {
  // That the repository is locked, or the disk full, is known by git's English words.
  const english = { ...env, LC_ALL: 'C' }
  const overruled = asEnvironment(await againstPrograms(cwd, english), english)
  const options = { cwd, env: { ...english, ...overruled }, maxOutputBytes: MAX_OUTPUT_BYTES }
  return (await despiteGitLocks(() => runGit([...SETTINGS, ...args], options))).toString()
}

export async function planLocalImport(
  chosen: ChosenExport,
  personName: string,
  target: LocalTarget,
): Promise<LocalPlan> {
  const has = (name: string) => existsSync(join(target.memoryDir, name))
  // In the older layout a root index would take the files under system/ out of the companion's context.
  const ownPaths = ['history', ...(has(ROOT_INDEX) || !has('system') ? [ROOT_INDEX] : []), ...EXCEPT_OS_JUNK]
  const mark = resolve(target.memoryDir, (await git(target, ['rev-parse', '--git-path', UNFINISHED_MARK])).trim())
  const unsaved = await unsavedPaths(target)
  const takesOver = unsaved.length > 0
  if (takesOver && !(existsSync(mark) && unsaved.every(path => isImportsOwn(target.memoryDir, path)))) {
    throw new Error(
      "This agent's memory has unsaved changes in history/ or MEMORY.md. Let it finish (or save them) and try again.",
    )
  }
  const limits = limitsOf(target.memoryDir)
  if (limits.maxDepth < 2) {
    throw new Error(
      "This agent's memory allows only one folder level (.memfs.config.json), so history can't be imported into it.",
    )
  }
  const files = renderAll(chosen.parsed, personName, partBudget(limits))
  return { ...target, chosen, files, ownPaths, mark, takesOver, maxFileCharacters: limits.maxFileCharacters }
}

async function unsavedPaths(target: LocalTarget): Promise<string[]> {
  const eachByItself = ['-z', '--untracked-files=all', '--no-renames']
  const status = await git(target, [
    'status',
    '--porcelain',
    ...eachByItself,
    '--',
    'history',
    ROOT_INDEX,
    ...EXCEPT_OS_JUNK,
  ])
  // Each stands behind two letters and a space.
  const paths = status.split('\0').flatMap(entry => entry.slice(3) || [])
  // An earlier import is removed as files, hundreds at once. There is nothing in them that this one could overwrite.
  return paths.filter(path => path === ROOT_INDEX || existsSync(join(target.memoryDir, path)))
}

export async function runLocalImport(plan: LocalPlan, now: number): Promise<HistoryImportResult> {
  const changes = new FileChanges(plan.memoryDir)
  try {
    writeFileSync(plan.mark, '')
    const result = writeHistory(plan, changes, now)
    await commit(plan)
    removeMark(plan)
    return result
  } catch (error) {
    const message = isDiskFull(error) ? DISK_FULL : (error as Error).message
    const isUnstaged = await unstage(plan)
    const isUndone = changes.putBack() && isUnstaged
    // What lies there still is the import's own: the next one may take it over.
    if (isUndone && !plan.takesOver) removeMark(plan)
    throw isUndone ? new Error(`The import was undone: ${message}`) : notFullyUndone(message)
  }
}

function removeMark({ mark }: LocalPlan): void {
  try {
    rmSync(mark, { force: true })
  } catch {
    // The import has ended as it has; the next one removes it.
  }
}

function writeHistory(plan: LocalPlan, changes: FileChanges, now: number): HistoryImportResult {
  const { memoryDir, chosen, files } = plan
  const { source, conversations } = chosen.parsed
  const stale = staleImportFiles(localHistoryFiles(memoryDir), files, source)
  for (const path of stale) changes.remove(path)

  const result = { written: stale.length, unchanged: 0, conversations: conversations.length, files: files.length }
  const writeCounted = (path: string, content: () => string) => {
    result[changes.write(path, content) ? 'written' : 'unchanged']++
  }
  for (const { path, content } of files) writeCounted(path, content)

  const recordFile = `${HISTORY}${recordPath(source)}`
  const record = importRecord(changes.read(recordFile), chosen, files.length, now)
  changes.write(recordFile, () => record)
  for (const { path, content } of rebuildIndexes(memoryDir, plan.maxFileCharacters)) writeCounted(path, () => content)

  const signposted = plan.ownPaths.includes(ROOT_INDEX) ? withSignpost(changes.read(ROOT_INDEX)) : null
  if (signposted) changes.write(ROOT_INDEX, () => signposted)
  return result
}

const STAGED_AT_ONCE = 500
/** Time for whoever waits to save a note to begin. */
const OTHERS_MS = 250

/** Git keeps all others out while it stages. With years of conversations nobody could save a note for too long. */
function monthsToStage({ files }: LocalPlan): string[][] {
  const groups: string[][] = []
  let room = 0
  for (const [month, its] of Map.groupBy(files, ({ path }) => dirname(path))) {
    if (room <= 0) groups.push([])
    room = (room > 0 ? room : STAGED_AT_ONCE) - its.length
    groups.at(-1)!.push(month)
  }
  return groups.slice(0, -1)
}

/** Whatever else is staged stays staged, and out of this commit. */
async function commit(plan: LocalPlan): Promise<void> {
  const { agentId, ownPaths } = plan
  const { source, conversations } = plan.chosen.parsed
  for (const months of monthsToStage(plan)) {
    // Git tells below what can't be staged.
    await git(plan, ['add', '-f', '--', ...months, ...EXCEPT_OS_JUNK]).catch(() => {})
    await wait(OTHERS_MS)
  }
  // By force: people have git leave out names like these in all their repositories.
  await git(plan, ['add', '-f', '--', ...ownPaths])
  if (!(await isStaged(plan))) return
  const settings = ['user.name=Tallowmere', `user.email=${agentId}@tallowmere.invalid`]
  const message = `Import ${conversations.length} conversations from ${SOURCE_LABEL[source]}`
  await git(plan, [
    ...settings.flatMap(setting => ['-c', setting]),
    'commit',
    '-m',
    message,
    '--only',
    '--',
    ...ownPaths,
  ])
}

const isStaged = async (plan: LocalPlan) =>
  (await git(plan, ['diff', '--cached', '--name-only', '--', ...plan.ownPaths])) !== ''

/** Leaves the files themselves alone. What kept git from staging may also keep it from this, and does no harm then. */
async function unstage(plan: LocalPlan): Promise<boolean> {
  await git(plan, ['reset', '-q', '--', ...plan.ownPaths]).catch(() => {})
  return !(await isStaged(plan).catch(() => true))
}
