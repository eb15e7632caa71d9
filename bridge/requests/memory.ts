import { z } from 'zod'
import { memoryPathProblem } from '../memory-path.ts'
import { read, request } from '../request.ts'
import { agentId, listOf, text, trimmed, whole } from '../rules.ts'

export interface MemoryFile {
  path: string
  /** Always in the companion's context. */
  system: boolean
  description?: string
  /** Without its front matter; empty for a picture. */
  content: string
  size: number
  /** "markdown", "image" or what else the runtime calls it. */
  kind: string
  /** The memory paths that this file links to. */
  references: string[]
}

export interface MemoryOverview {
  /** Whether this companion has memory files at all. */
  enabled: boolean
  /** Ordered by path. */
  files: MemoryFile[]
  /** Read from the verified copy on this computer. */
  localSnapshot?: true
  /** Nothing may be written until the copies agree again. */
  syncPaused?: true
}

export interface MemoryStatus {
  status: 'clean' | 'dirty' | 'conflict' | 'busy' | 'review_blocked'
  /** Only when clean. */
  overview?: MemoryOverview
}

export interface MemoryCommit {
  sha: string
  message: string
  /** Milliseconds since the epoch; 0 when unknown. */
  timestamp: number
  author: string
}

const path = trimmed(1, 500).check(({ value: input, issues }) => {
  const message = memoryPathProblem(input)
  if (message) issues.push({ code: 'custom', input, message })
})
const reviewToken = z.guid()
const commit = z.string().regex(/^[0-9A-Fa-f]{4,64}$/)
const content = text(1_000_000)
/** What the file must still hold; null: it must not exist yet; absent: anything. */
const expected = content.nullable().optional()

export const memoryRequests = {
  listMemory: read<MemoryOverview>().with(agentId),
  readMemoryFile: read<string>().with(agentId, path),
  writeMemoryFile: request().with(agentId, path, content, expected),
  deleteMemoryFile: request().with(agentId, path),

  checkMemoryStatus: read<MemoryStatus>().with(agentId),
  inspectMemoryChanges: read<unknown>().with(agentId),
  previewMemorySave: read<unknown>().with(agentId, reviewToken, listOf(path, 8, 1)),
  applyMemorySave: request<unknown>().with(agentId, reviewToken),
  memorySaveOutcome: read<unknown>().with(agentId, reviewToken),

  listMemoryHistory: read<MemoryCommit[]>().with(agentId, path),
  listMemoryActivity: read<MemoryCommit[]>().with(agentId, whole(1, 5000)),
  readMemoryFileAt: read<string>().with(agentId, path, commit),
  readMemoryCommitDiff: read<string>().with(agentId, commit),
}
