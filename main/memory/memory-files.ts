// A companion's memory is a folder of files in a git repository that the runtime keeps. Here they are read and changed by
// asking the runtime, and each change is a commit of its own.
import { memoryPathProblem } from '../../bridge/memory-path.ts'
import { Refusal } from '../../bridge/refusal.ts'
import type { MemoryCommit, MemoryOverview } from '../../bridge/requests/memory.ts'
import { textOf } from '../../ground/is-record.ts'
import { handCommit } from '../../ground/marks/hand-commit.ts'
import type { ControlConnection } from '../runtime/control-connection.ts'
import { memoryOverview, overviewRequest } from './memory-overview.ts'
import { describeMemoryError, isMissed, isRefused } from './memory-refusal.ts'

const MEMORY_COMMIT_TIMEOUT_MS = 120_000
const LISTED_COMMITS = 50

const GONE = 'This memory file no longer exists. Your edit has not been saved.'
const CHANGED =
  'This memory file changed while you were editing it (your companion or a dream updated it), so your edit has not been saved. Copy your changes, reopen the file to see the new version, and add them again.'

interface RuntimeCommit {
  sha: string
  message: string
  timestamp: string
  author_name: string
}

export class MemoryFiles {
  readonly #control: ControlConnection

  constructor(control: ControlConnection) {
    this.#control = control
  }

  async listMemory(agent_id: string): Promise<MemoryOverview> {
    return memoryOverview(await this.#control.requestChunks('list_memory', overviewRequest(agent_id)))
  }

  async readMemoryFile(agent_id: string, path: string): Promise<string> {
    return textOf((await this.#control.request('read_memory_file', { agent_id, path })).content)
  }

  /** `expected` is what the file must still hold, or null when it must not exist yet; without it anything is replaced. */
  async writeMemoryFile(agent_id: string, givenPath: string, content: string, expected?: string | null): Promise<void> {
    const path = checkedPath(givenPath)
    const before = await this.#readCurrent(agent_id, path)
    // An earlier try may have been written and not been told of.
    if (expected !== undefined && before === content) return
    if (expected === null && before !== null) throw new Refusal(`${path} already exists. Choose another name.`)
    if (typeof expected === 'string' && before !== expected) throw new Refusal(before === null ? GONE : CHANGED)

    const began = performance.now()
    const body = { agent_id, path, content, expected, commit_message: handCommit('Edit', path) }
    try {
      await this.#control.request('write_memory_file', body, MEMORY_COMMIT_TIMEOUT_MS)
    } catch (error) {
      // The companion wrote there since the look above.
      if (isMissed(error)) return this.writeMemoryFile(agent_id, givenPath, content, expected)
      const failure = describeMemoryError(error)
      if (isRefused(error)) await this.#putBack(agent_id, path, before, failure)
      throw failure
    }
    console.log(`[tallowmere] wrote ${path} in ${Math.round(performance.now() - began)} ms`)
  }

  /** A file that has gone already counts as deleted. */
  async deleteMemoryFile(agent_id: string, givenPath: string): Promise<void> {
    const path = checkedPath(givenPath)
    const before = await this.#readCurrent(agent_id, path)
    const body = { agent_id, path, commit_message: handCommit('Delete', path) }
    try {
      await this.#control.request('delete_memory_file', body)
    } catch (error) {
      const failure = describeMemoryError(error)
      if (failure.message.includes('did not match any files')) return
      if (before !== null && isRefused(error) && (await this.#hasGone(agent_id, path))) {
        await this.#putBack(agent_id, path, before, failure)
      }
      throw failure
    }
  }

  listMemoryHistory(agentId: string, path: string): Promise<MemoryCommit[]> {
    return this.#history(agentId, { limit: LISTED_COMMITS, file_path: path })
  }

  /** The history of the whole memory. */
  listMemoryActivity(agentId: string, limit: number): Promise<MemoryCommit[]> {
    return this.#history(agentId, { limit })
  }

  async readMemoryFileAt(agent_id: string, file_path: string, ref: string): Promise<string> {
    return textOf((await this.#control.request('memory_file_at_ref', { agent_id, file_path, ref })).content)
  }

  async #history(agent_id: string, query: { limit: number; file_path?: string }): Promise<MemoryCommit[]> {
    const { commits } = await this.#control.request('memory_history', { agent_id, ...query })
    return (commits as RuntimeCommit[]).map(({ sha, message, timestamp, author_name }) => ({
      sha,
      message,
      timestamp: Date.parse(timestamp) || 0,
      author: author_name,
    }))
  }

  /** Null when there is no such file. */
  async #readCurrent(agent_id: string, path: string): Promise<string | null> {
    let content: unknown
    try {
      content = (await this.#control.request('read_memory_file', { agent_id, path })).content
    } catch (error) {
      if (/^(?:ENOENT: no such file or directory, open|File not found(?::|$))/i.test((error as Error).message))
        return null
      throw error
    }
    if (typeof content === 'string' || content === null) return content
    throw new Error("The runtime did not return the memory file's original content.")
  }

  /** A picture isn't read as it is, so what is still there must not be written again. */
  async #hasGone(agentId: string, path: string): Promise<boolean> {
    return this.#readCurrent(agentId, path).then(
      content => content === null,
      () => false,
    )
  }

  /** What the runtime refuses to commit it leaves in the folder, where the companion would read it. */
  async #putBack(agent_id: string, path: string, before: string | null, failure: Error): Promise<void> {
    const undone =
      before === null
        ? this.#control.request('delete_memory_file', { agent_id, path })
        : this.#control.request('write_memory_file', { agent_id, path, content: before })
    await undone.catch(error => {
      console.warn(`[tallowmere] a refused change of ${path} couldn't be undone: ${error.message}`)
      failure.message += `\n\nIt couldn't be undone, so it may still be in ${path}.`
    })
  }
}

function checkedPath(path: string): string {
  const trimmed = path.trim()
  const problem = memoryPathProblem(trimmed)
  if (problem) throw new Error(problem)
  return trimmed
}
