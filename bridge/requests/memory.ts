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
  /** `content` is only the beginning: so imported conversations reach the window. */
  excerpt?: true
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
  /** Something that is saved here hasn't reached the account yet. */
  syncPending?: true
  /** Nothing goes to the account or comes from it until a change that was made in the folder itself is saved. */
  syncHeld?: true
}

/** For whoever only names their number. */
export type MemoryCount = Pick<MemoryOverview, 'enabled'> & { files: number }

/** The last line of a commit's changes of which only the beginning was read. Git itself begins no such line. */
export const CHANGES_CUT = '\\ Cut by Tallowmere'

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

/** What lies in the memory's folder and isn't committed. */
export interface MemoryInventory {
  token: string
  /** `blocker` says why a change can't be saved. */
  changes: { path: string; status: string; blocker?: string }[]
}

export interface MemorySnapshot {
  path: string
  /** As committed, as staged, and as it would be saved; null where there is no such file. */
  before: string | null
  staged: string | null
  after: string | null
  /** Both of `after`. */
  bytes: number
  sha256: string
}

export interface MemoryProposal {
  token: string
  files: MemorySnapshot[]
}

export interface MemorySaveOutcome {
  /** The save's receipt. */
  token: string
  /** "local_saved", "not_saved", "uncertain" or what else the runtime calls it. */
  state: string
  /** Nothing else is outstanding. */
  clean?: boolean
  sync: 'local_only' | 'pending' | 'not_attempted'
  message: string
  commitSha?: string
  /** A commit that was made, but may not have become part of the memory. */
  candidateSha?: string
  /** Only after a clean save. */
  overview?: MemoryOverview
}

/** Before the part of a review's failure that is meant for the person. */
export const REVIEW_MARKER = '[Memory review] '
export const MOST_REVIEWED_FILES = 8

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
  countMemory: read<MemoryCount>().with(agentId),
  readMemoryFile: read<string>().with(agentId, path),
  writeMemoryFile: request().with(agentId, path, content, expected),
  deleteMemoryFile: request().with(agentId, path),

  checkMemoryStatus: read<MemoryStatus>().with(agentId),
  inspectMemoryChanges: read<MemoryInventory>().with(agentId),
  previewMemorySave: read<MemoryProposal>().with(agentId, reviewToken, listOf(path, MOST_REVIEWED_FILES, 1)),
  applyMemorySave: request<MemorySaveOutcome>().with(agentId, reviewToken),
  memorySaveOutcome: read<MemorySaveOutcome>().with(agentId, reviewToken),

  listMemoryHistory: read<MemoryCommit[]>().with(agentId, path),
  listMemoryActivity: read<MemoryCommit[]>().with(agentId, whole(1, 5000)),
  readMemoryFileAt: read<string>().with(agentId, path, commit),
  readMemoryCommitDiff: read<string>().with(agentId, commit),
}
