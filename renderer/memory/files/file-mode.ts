// What the person is doing in the file pane.
import type { MemoryCommit, MemoryFile } from '../../../bridge/requests/memory.ts'
import { isIndexFile, newFilePath } from './memory-paths.ts'

/** Made anew whenever an edit or a history begins, so a late answer can tell whether it's still the one meant. */
export interface Target {
  agentId: string
  /** As it was listed then. */
  file: MemoryFile
}

export interface EditMode {
  name: 'edit'
  target: Target
  /** Null until it has been read. */
  original: string | null
  draft: string
}

export interface NewMode {
  name: 'new'
  path: string
  description: string
  draft: string
}

export interface HistoryMode {
  name: 'history'
  target: Target
  /** Null until they have been read. */
  commits: MemoryCommit[] | null
  current: string
  /** The chosen version, and its text once that has been read. */
  sha: string | null
  content: string | null
}

export type FileMode = { name: 'view' } | EditMode | NewMode | HistoryMode

export const VIEW: FileMode = { name: 'view' }

export const targetOf = (mode: FileMode) => ('target' in mode ? mode.target : null)

/** Whether the pane holds a text box. */
export const isWriting = (mode: FileMode) => mode.name === 'new' || (mode.name === 'edit' && mode.original !== null)

export function isUnsaved(mode: FileMode): boolean {
  if (mode.name === 'new') return mode.path !== '' || mode.description !== '' || mode.draft !== ''
  return mode.name === 'edit' && mode.original !== null && mode.draft !== mode.original
}

/** What a new file still needs before it can be saved. */
export function stillNeeded({ path, description }: NewMode): string | null {
  if (!newFilePath(path)) return 'Give the file a name.'
  if (isIndexFile(newFilePath(path)) || description.trim()) return null
  return 'Add a description: Letta needs one line saying when to read this file.'
}
