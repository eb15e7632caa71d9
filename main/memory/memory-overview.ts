import type { Frame } from '#letta-client'
import type { MemoryFile, MemoryOverview } from '../../bridge/requests/memory.ts'

interface MemoryEntry {
  relative_path: string
  kind?: string
  description?: string | null
  content?: string | null
  excerpt?: true
  size?: number
  references?: string[]
}

/** How the runtime is asked for it. The whole of a long imported history would take it minutes. */
export const overviewRequest = (agent_id: string) => ({ agent_id, include_references: true, history_excerpts: true })

/** What the runtime told of a memory, in however many parts. */
export function memoryOverview(parts: Frame[]): MemoryOverview {
  const entries = parts.flatMap(({ entries }) => (Array.isArray(entries) ? (entries as MemoryEntry[]) : []))
  const paths = entries.map(({ relative_path: path }) => withSlashes(path))
  // A memory with an index at its root keeps what is always in context beside it; an older one in a folder of its own.
  const system = paths.includes('MEMORY.md') ? /^[^/]+\.md$/ : /^system\/.*\.md$/s
  const files = entries.map((entry, index) => toMemoryFile(entry, paths[index]!, system))
  return {
    enabled: parts[0]?.memfs_enabled !== false,
    files: files.sort((a, b) => a.path.localeCompare(b.path)),
    ...(parts.some(part => part.local_overview === true) && { localSnapshot: true as const }),
    ...(parts.some(part => part.sync_paused === true) && { syncPaused: true as const }),
    ...(parts.some(part => part.sync_pending === true) && { syncPending: true as const }),
    ...(parts.some(part => part.sync_held === true) && { syncHeld: true as const }),
  }
}

function toMemoryFile(entry: MemoryEntry, path: string, system: RegExp): MemoryFile {
  const { kind = 'markdown', description, content, excerpt, size = 0, references = [] } = entry
  const isImage = kind === 'image'
  return {
    path,
    system: !isImage && system.test(path),
    ...(description && { description }),
    content: isImage ? '' : (content ?? ''),
    ...(excerpt && { excerpt }),
    size,
    kind,
    references: references.map(withSlashes),
  }
}

const withSlashes = (path: string) => path.replaceAll('\\', '/')
