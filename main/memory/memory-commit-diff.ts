// What one commit changed in a memory: from git where the repository lies on this computer, else from the server.
import { CHANGES_CUT } from '../../bridge/requests/memory.ts'
import type { ControlConnection } from '../runtime/control-connection.ts'
import { GitFailure, runGit } from '../system/programs/git.ts'
import { clonedMemoryDir, isAgentId, localMemoryDir } from './memory-folder.ts'
import { READ_ONLY_GIT_SETTINGS, readOnlyGitEnv } from './read-only-git.ts'

const DIFF_TIMEOUT_MS = 10_000
/**
 * Past this the output is cut to SHORTENED_BYTES; a patch of 5 MiB is still returned whole.
 */
const MAX_DIFF_BYTES = 10 * 1024 * 1024
/** How much is shown of one that is longer, as that of a large import. */
const SHORTENED_BYTES = 1024 * 1024

/** The patch alone, without other programs; a merge against its first parent, the first commit as its files. */
const SHOW_PATCH = [
  'show',
  '--patch',
  '--format=',
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '--no-relative',
  '--diff-merges=first-parent',
  '--root',
]

export interface DiffSource {
  control: ControlConnection
  backend(): 'local' | 'cloud' | 'remote'
  runtimeHome(): string
}

/**
 * The connection's generation is noted before anything is awaited and compared once the diff is
 * there, so an answer from before a reconnection is dropped.
 */
export async function readOwnedMemoryCommitDiff(source: DiffSource, agentId: string, sha: string): Promise<string> {
  const { control } = source
  const generation = control.controlGeneration()
  function checkConnection(): void {
    if (generation === control.controlGeneration()) return
    throw new Error('Tallowmere reconnected while reading memory changes. Try again.')
  }
  if (!isAgentId(agentId)) throw new Error('Invalid memory agent ID.')
  checkSha(sha)

  const backend = source.backend()
  if (backend === 'remote') {
    // It runs on failure too, so after a reconnection its message replaces the request's own
    // error.
    const { diff } = await control.request('memory_commit_diff', { agent_id: agentId, sha }).finally(checkConnection)
    // A merge may come as a combined diff and an empty commit as no diff at all, so the text needs
    // an ordinary file header and no combined one.
    if (typeof diff === 'string' && /^diff --git /m.test(diff) && !/^diff --(?:cc|combined) /m.test(diff)) return diff
    throw new Error('This remote runtime cannot reliably show merge or empty memory changes yet.')
  }
  const directory = (backend === 'local' ? localMemoryDir : clonedMemoryDir)(agentId, source.runtimeHome())
  if (!directory) {
    throw new Error('This memory repository is not available on this computer. Refresh Memory and try again.')
  }
  const diff = await readGitMemoryCommitDiff(directory, sha)
  checkConnection()
  return diff
}

async function readGitMemoryCommitDiff(directory: string, sha: string): Promise<string> {
  checkSha(sha)
  const options = { cwd: directory, env: readOnlyGitEnv(), timeoutMs: DIFF_TIMEOUT_MS, maxOutputBytes: MAX_DIFF_BYTES }
  try {
    // The closing -- makes git take the SHA as a revision, not as a path.
    return (await runGit([...READ_ONLY_GIT_SETTINGS, ...SHOW_PATCH, sha, '--'], options)).toString()
  } catch (error) {
    // Without a beginning there is nothing to show, so a bad object, for one, is reported as it
    // is.
    if (!(error instanceof GitFailure && error.beginning)) throw error
    const shown = error.beginning.subarray(0, SHORTENED_BYTES)
    // Cuts after the last line break, dropping a half line or half character. With no line break
    // the index is -1 + 1 = 0, and the marker stands alone.
    return `${shown.subarray(0, shown.lastIndexOf('\n') + 1)}${CHANGES_CUT}\n`
  }
}

/**
 * Hexadecimal digits alone can't start with a dash, so git can't read the value as an option.
 */
function checkSha(sha: string): void {
  if (!/^[0-9a-f]{7,64}$/i.test(sha)) throw new Error('Invalid memory commit SHA.')
}
