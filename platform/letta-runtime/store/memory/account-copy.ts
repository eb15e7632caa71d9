// How a clone stands to the account's copy of the memory as it was last fetched. Nothing here reaches the account.
import { git, gitBytes, gitSays } from './git.ts'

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
    const printed = await git(folder, ['merge-tree', base, 'HEAD', REMOTE_MAIN])
    for (const report of printed.split(/^(?=[a-z])/m)) if (await isConflict(folder, report)) return true
    return false
  }
}

/** Of one file: a line that says what happened, a line for each side that has it, and the difference that would result. */
async function isConflict(folder: string, report: string): Promise<boolean> {
  const versions = report.match(/(?<=^ {2}(?:base|our|their) +\d{6} )[0-9a-f]+/gm) ?? []
  // Deleted on one side, and changed on the other.
  if (report.startsWith('removed in')) return new Set(versions).size > 1
  if (!/^(?:changed|added) in both/.test(report)) return false
  // What is no text can't be merged, and gets no marks.
  return /^\+<{7} /m.test(report) || (await gitBytes(folder, ['cat-file', 'blob', versions.at(-1)!])).includes(0)
}
