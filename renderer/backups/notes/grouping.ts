// A companion with hundreds of chats gets the same note for each: they are shown as one.
import type { BackupNote } from '../../../bridge/records/backup-notes.ts'

export interface GroupedNote {
  text: string
  /** The note whose explanation stands for the group. */
  source: BackupNote
  count: number
}

/** "conversations/…/meta.json: what is to say of it". A main chat's id has a colon of its own. */
const ITEM_NOTE = /^([\w.-]+)\/(?:main:)?[^\s:]+: (.+)$/s

const noun = (folder: string) => (folder === 'agent-files' || folder === 'conversations' ? 'chats' : 'files')

/** Each group stands where its first note did. */
export function groupBackupNotes(notes: readonly BackupNote[]): GroupedNote[] {
  const parsed = notes.map((note, index) => {
    const [, folder, message] = ITEM_NOTE.exec(note.text.trim()) ?? []
    return { note, folder, message, group: folder ? `${folder}/${message}` : index }
  })
  return [...Map.groupBy(parsed, ({ group }) => group).values()].map(group => {
    const { note, folder, message } = group[0]!
    const count = group.length
    return {
      text: count === 1 ? note.text : `${count.toLocaleString()} ${noun(folder!)}: ${message}`,
      source: note,
      count,
    }
  })
}

function groupParts<Part extends { path: string }>(
  parts: readonly Part[],
  by: (part: Part) => string,
  between: string,
) {
  return [...Map.groupBy(parts, by)].map(([shared, group]) => {
    const what = group.length === 1 ? group[0]!.path : `${group.length.toLocaleString()} pieces`
    return { text: `${what}${between}${shared}`, count: group.length }
  })
}

export const groupUnrestoredParts = (parts: readonly { path: string; reason: string }[]) =>
  groupParts(parts, part => part.reason, ': ')

export const groupPartsByKind = (parts: readonly { path: string; kind: string }[]) =>
  groupParts(parts, part => part.kind, ' · ')
