// How a clone stands to the account's copy of the memory as it was last fetched. Nothing here reaches the account.
import { git, gitSays } from './git.ts'

export const REMOTE_MAIN = 'refs/remotes/origin/main'

/** Whether both have changed the same lines. The work tree and the index are left alone. */
export async function conflictsWithAccount(folder: string): Promise<boolean> {
  if (!(await gitSays(folder, ['rev-parse', '--verify', '-q', REMOTE_MAIN]))) return false
  if (await gitSays(folder, ['merge-base', '--is-ancestor', REMOTE_MAIN, 'HEAD'])) return false
  try {
    return !(await gitSays(folder, ['merge-tree', '--write-tree', '--no-messages', 'HEAD', REMOTE_MAIN]))
  } catch {
    // Before 2.38, git can only print what such a merge would give.
    const base = (await git(folder, ['merge-base', 'HEAD', REMOTE_MAIN])).trim()
    return /^\+<{7} /m.test(await git(folder, ['merge-tree', base, 'HEAD', REMOTE_MAIN]))
  }
}
