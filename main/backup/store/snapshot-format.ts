// A snapshot is a header and a list of entries, each naming a piece.
import type { BackupNote, BackupNoteCode } from '../../../bridge/records/backup-notes.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { BackupError } from '../backup-error.ts'
import { isHash } from '../digests.ts'
import { isCount, isFilledText } from '../values.ts'

export interface SnapshotEntry {
  path: string
  hash: string
  /** Of the plain bytes. */
  size: number
  kind: string
}

/** What a capture says of itself. */
export interface CapturedHeader {
  agentId: string
  agentName: string
  at: string
  counts: Record<string, number>
  omissions: string[]
  /** What each omission is about. Older versions wrote none. */
  omissionCodes?: (BackupNoteCode | null)[]
  app: string
}

export interface SnapshotHeader extends CapturedHeader {
  id: string
  /** Distinct pieces among the entries. */
  objects: number
  bytes: number
}

export interface Snapshot extends SnapshotHeader {
  entries: SnapshotEntry[]
  /** False for a snapshot of an older version, whose header wasn't sealed. */
  authenticatedHeader: boolean
}

/** The notes as a record keeps them, whose sentences older versions read too. */
export const recordedNotes = (notes: BackupNote[]) => ({
  omissions: notes.map(({ text }) => text),
  omissionCodes: notes.map(({ code = null }) => code),
})

/** The notes of a record that anybody could have changed. */
export function notesOf({ omissions, omissionCodes }: Partial<CapturedHeader>): BackupNote[] {
  const codes = Array.isArray(omissionCodes) ? omissionCodes : []
  const notes = Array.isArray(omissions)
    ? omissions.map((text, index) => ({ text, code: codes[index] ?? undefined }))
    : []
  return notes.filter(({ text }) => typeof text === 'string')
}

/** The entry from which a companion of this computer can get its chats back as they were. */
export const NATIVE_MANIFEST = 'native-state/manifest.json'

export const isSnapshotId = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}$/.test(value)

export const isSnapshotFileName = (name: string) => name.endsWith('.json') && isSnapshotId(name.slice(0, -5))

export const companionFolderName = (agentId: string) => agentId.replace(/[^\w-]/g, '_').slice(0, 120)

export const totalsOf = (entries: SnapshotEntry[]) => ({
  objects: new Set(entries.map(entry => entry.hash)).size,
  bytes: entries.reduce((sum, entry) => sum + entry.size, 0),
})

export const TOTALS_DIFFER = 'Snapshot object or byte totals do not match its entries.'

export function totalsMatch(snapshot: Snapshot): boolean {
  const { objects, bytes } = totalsOf(snapshot.entries)
  return snapshot.objects === objects && snapshot.bytes === bytes
}

export function validEntryPath(path: unknown): path is string {
  if (!isFilledText(path) || /[\\\x00-\x1f]/.test(path)) return false
  const parts = path.split('/')
  const isMainChat = (index: number) => index === 1 && parts[0] === 'conversations' && /^main:[\w-]+$/.test(parts[1]!)
  return parts.every((part, index) => !['', '.', '..'].includes(part) && (!part.includes(':') || isMainChat(index)))
}

/** Thousands of chats make tens of thousands of entries. */
const ENTRIES_AT_ONCE = 1000

export function* validateEntries(entries: unknown): Generator<void, SnapshotEntry[]> {
  if (!Array.isArray(entries)) throw new BackupError('This backup has no valid entry list.')
  const paths = new Set<string>()
  for (const [index, entry] of entries.entries()) {
    if (index % ENTRIES_AT_ONCE === ENTRIES_AT_ONCE - 1) yield
    if (!isRecord(entry) || !validEntryPath(entry.path) || paths.has(entry.path)) {
      throw new BackupError('This backup has an unsafe or duplicate entry path.')
    }
    paths.add(entry.path)
    if (!isHash(entry.hash) || !isCount(entry.size) || !isFilledText(entry.kind)) {
      throw new BackupError('This backup has an invalid piece description.')
    }
  }
  return entries
}
