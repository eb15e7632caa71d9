// Unsaved text is kept for its companion in the window's storage. The screen can ask before its own ways out, but not before
// the sidebar, a notification, a new connection or the end of the application take it away.
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { draftKey, storeDraft, storedDraft } from '../../store/kept-drafts.ts'
import { type FileMode, isUnsaved, VIEW } from './file-mode.ts'

const keyOf = (agentId: string) => draftKey('memory', agentId)

/** Its name in earlier versions. */
const formerKeyOf = (agentId: string) => `tallowmere:memoryDraft:${agentId}`

/** The mode in which the person left off. An edit keeps the text that it began with, so a conflict is still noticed. */
export function keptDraft(agentId: string): FileMode {
  const { name, path, description, original, draft } = read(agentId)
  if (typeof path !== 'string' || typeof description !== 'string' || typeof draft !== 'string') return VIEW
  if (name === 'new') return { name, path, description, draft }
  if (typeof original !== 'string') return VIEW
  const file: MemoryFile = { path, description, kind: 'markdown', system: false, content: '', size: 0, references: [] }
  return { name: 'edit', target: { agentId, file }, original, draft }
}

/** A mode without unsaved text removes what was kept. */
export function keepDraft(agentId: string, mode: FileMode): void {
  storeDraft(formerKeyOf(agentId), null)
  storeDraft(keyOf(agentId), storedForm(mode))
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
    return Object(JSON.parse(storedDraft(keyOf(agentId)) ?? storedDraft(formerKeyOf(agentId)) ?? 'null'))
  } catch {
    return {}
  }
}
