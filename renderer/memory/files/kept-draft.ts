// Unsaved text is kept for its companion in the window's storage. The screen can ask before its own ways out, but not before
// the sidebar, a notification, a new connection or the end of the application take it away.
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { type FileMode, isUnsaved, VIEW } from './file-mode.ts'

const keyOf = (agentId: string) => `tallowmere:memoryDraft:${agentId}`

/** What a full storage refused: it lasts as long as the window. */
const refused = new Map<string, string>()

/** The mode in which the person left off. An edit keeps the text that it began with, so a conflict is still noticed. */
export function keptDraft(agentId: string, epoch: number): FileMode {
  const { name, path, description, original, draft } = read(agentId)
  if (typeof path !== 'string' || typeof description !== 'string' || typeof draft !== 'string') return VIEW
  if (name === 'new') return { name, path, description, draft }
  if (typeof original !== 'string') return VIEW
  const file: MemoryFile = { path, description, kind: 'markdown', system: false, content: '', size: 0, references: [] }
  return { name: 'edit', target: { agentId, epoch, file }, original, draft }
}

/** A mode without unsaved text removes what was kept. */
export function keepDraft(agentId: string, mode: FileMode): void {
  const text = storedForm(mode)
  refused.delete(agentId)
  try {
    // First, so that an older draft doesn't come back in place of one that didn't fit.
    localStorage.removeItem(keyOf(agentId))
    if (text !== null) localStorage.setItem(keyOf(agentId), text)
  } catch {
    if (text !== null) refused.set(agentId, text)
  }
}

/** For a save that may end after the person has left, or has come back and typed on. */
export function forgetSavedDraft(agentId: string, saved: FileMode): void {
  if (JSON.stringify(read(agentId)) === storedForm(saved)) keepDraft(agentId, VIEW)
}

function storedForm(mode: FileMode): string | null {
  if (!isUnsaved(mode)) return null
  if (mode.name !== 'edit') return JSON.stringify(mode)
  const { name, target, original, draft } = mode
  return JSON.stringify({ name, path: target.file.path, description: target.file.description ?? '', original, draft })
}

function read(agentId: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(refused.get(agentId) ?? localStorage.getItem(keyOf(agentId)) ?? 'null'))
  } catch {
    return {}
  }
}
