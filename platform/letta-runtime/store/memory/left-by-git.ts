// Others run git in a memory too, and some of them are killed while they do.
import { glob, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { despiteGitLocks } from '../../../../ground/programs/git-locks.ts'

/** No git command holds its lock for so long: its process is gone. */
const STALE_LOCK_MS = 10 * 60_000

const MERGE_MARKS = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD', 'rebase-merge', 'rebase-apply']

const hasInRepository = (folder: string, name: string) =>
  stat(join(folder, '.git', name)).then(
    () => true,
    () => false,
  )

export const isLocked = (folder: string) => hasInRepository(folder, 'index.lock')

export async function isMerging(folder: string): Promise<boolean> {
  for (const mark of MERGE_MARKS) if (await hasInRepository(folder, mark)) return true
  return false
}

export async function removeStaleLocks(folder: string): Promise<void> {
  const repository = join(folder, '.git')
  for await (const lock of glob('{*.lock,refs/**/*.lock}', { cwd: repository })) {
    const found = await stat(join(repository, lock)).catch(() => null)
    if (found && Date.now() - found.mtimeMs > STALE_LOCK_MS) await rm(join(repository, lock), { force: true })
  }
}

/** Waits a moment for another git command, and for none that has died. */
export const despiteLocks = <T>(folder: string, work: () => Promise<T>): Promise<T> =>
  despiteGitLocks(work, () => removeStaleLocks(folder))
