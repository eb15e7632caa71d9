import { READ_ONLY_GIT_SETTINGS, readOnlyGitEnv } from '../../memory/read-only-git.ts'
import { runGit } from '../../system/programs/git.ts'

const LIMITS = { timeoutMs: 30_000, maxOutputBytes: 256 * 1024 * 1024, politeMs: 0 }

/** What the history's names lead to: as long as it's the same, so is the bundle. */
export async function gitRefs(memoryDir: string, signal: AbortSignal): Promise<string> {
  const command = [...READ_ONLY_GIT_SETTINGS, 'show-ref', '--head']
  return (await runGit(command, { cwd: memoryDir, env: readOnlyGitEnv(), signal, ...LIMITS })).toString()
}

/** The whole history of a memory on this computer, as one file; null when git gives nothing. */
export async function gitBundle(memoryDir: string, signal: AbortSignal): Promise<Buffer | null> {
  const command = [...READ_ONLY_GIT_SETTINGS, 'bundle', 'create', '-', '--all']
  const bundle = await runGit(command, { cwd: memoryDir, env: readOnlyGitEnv(), signal, ...LIMITS })
  return bundle.length > 0 ? bundle : null
}
