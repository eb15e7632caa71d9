import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { READ_ONLY_GIT_SETTINGS, readOnlyGitEnv } from '../../memory/read-only-git.ts'
import { runGit } from '../../system/programs/git.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { comparable, objectMarks, referencesIn } from './git-files.ts'

const LIMITS = { timeoutMs: 30_000, maxOutputBytes: 256 * 1024 * 1024, politeMs: 0 }

/** Where a git repository has its references in other files than these, they tell nothing. */
const ELSEWHERE = ['reftable', 'commondir']

/** As long as it's the same, so is the bundle. `withObjects`, it also tells that a history was damaged. */
export async function historyMark(memoryDir: string, withObjects: boolean): Promise<string | null> {
  const git = join(memoryDir, '.git')
  if (ELSEWHERE.some(name => existsSync(join(git, name)))) return null
  return jsonDigest([comparable(await referencesIn(git)), withObjects ? await objectMarks(git) : []])
}

/** The whole history of a memory on this computer, as one file; null when git gives nothing. */
export async function gitBundle(memoryDir: string, signal: AbortSignal): Promise<Buffer | null> {
  const command = [...READ_ONLY_GIT_SETTINGS, 'bundle', 'create', '-', '--all']
  const bundle = await runGit(command, { cwd: memoryDir, env: readOnlyGitEnv(), signal, ...LIMITS })
  return bundle.length > 0 ? bundle : null
}
