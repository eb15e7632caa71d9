// In a folder, pieces are named under its key. The portable view names them by their plain SHA-256, also inside the
// pieces that refer to pictures, so that a snapshot can be compared and proven without the folder.

import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { breathe, stepByStep } from '../../system/breathe.ts'
import { BackupError } from '../backup-error.ts'
import { isHash, objectHash } from '../digests.ts'
import { linesOf } from '../lines.ts'
import { isCount } from '../values.ts'
import { asChunkMessage, type ChunkMessage, eachReference } from './chat-chunks.ts'
import type { PieceStore } from './piece-store.ts'
import type { CheckOptions } from './snapshot-check.ts'
import {
  type Snapshot,
  type SnapshotEntry,
  TOTALS_DIFFER,
  totalsMatch,
  totalsOf,
  validateEntries,
} from './snapshot-format.ts'

/**
 * A piece with exactly this many lines, or an inventory with exactly this many records, still
 * passes; one more is refused before any reference in it is resolved.
 */
const MAX_MESSAGES_PER_CHUNK = 1_000_000
const MAX_ATTACHMENT_RECORDS = 100_000

export interface PortableView {
  /** Its digest is the identity by which a restore and a handover know the snapshot again. */
  snapshot: Snapshot
  /** Reads the folder anew each time, and proves what it gives. */
  readObject(hash: string): Promise<Buffer>
}

/** A picture's portable name for its stored one. */
type Resolve = (stored: string, declaredSize?: number) => Promise<string | undefined> | string | undefined
/**
 * Keyed by the name under which the folder stores the picture. `name` is the plain SHA-256 of its
 * bytes and `size` their length.
 */
type Pictures = Map<string, { name: string; size: number }>

/**
 * `hash` and `size` describe the converted bytes, not the stored ones. `pictures` is kept with
 * them because the same conversion has to be repeated when the piece is read later.
 */
export interface PortablePiece {
  hash: string
  size: number
  pictures: Pictures
}

interface ViewOptions extends CheckOptions {
  /** Pieces that an earlier view has read and proven, for a store that nobody else can reach. */
  known?: Map<string, PortablePiece>
}

/**
 * Reads and converts the pieces that `known` lacks, but keeps just their names and sizes. The
 * bytes are let go, so `readObject` must fetch and convert them again.
 */
export async function canonicalSnapshotView(
  store: PieceStore,
  snapshot: Snapshot,
  { onProgress, signal, known = new Map() }: ViewOptions = {},
): Promise<PortableView> {
  await stepByStep(validateEntries(snapshot.entries))
  if (!totalsMatch(snapshot)) throw new BackupError(TOTALS_DIFFER)
  // Leads from a portable hash back to the stored piece. A picture known merely through a
  // reference has no `kind`, so its bytes are given unconverted.
  const sources = new Map<string, { stored: string; kind?: string; pictures?: Pictures }>()
  const entries: SnapshotEntry[] = []

  // Remembers the pictures of one piece, so that a picture named twice in it is read once. The
  // size is compared outside that shortcut: a second record for the same picture still fails if it
  // declares another size.
  const resolveInto = (pictures: Pictures) => async (stored: string, declaredSize?: number) => {
    let picture = pictures.get(stored)
    if (!picture) {
      const bytes = await store.getObject(stored)
      picture = { name: await objectHash(bytes), size: bytes.length }
      pictures.set(stored, picture)
    }
    if (declaredSize !== undefined && declaredSize !== picture.size) {
      throw new BackupError("A captured attachment's declared size differs from its bytes.")
    }
    return picture.name
  }

  async function portablePiece(entry: SnapshotEntry): Promise<PortablePiece> {
    const stored = await store.getObject(entry.hash)
    // The declared size belongs to the stored bytes, so it has to be compared before the
    // conversion, which may change the length.
    if (stored.length !== entry.size) throw new BackupError("A snapshot entry's declared size differs from its bytes.")
    const pictures: Pictures = new Map()
    const bytes = await portableBytes(entry.kind, stored, resolveInto(pictures))
    return { hash: await objectHash(bytes), size: bytes.length, pictures }
  }

  for (const entry of snapshot.entries) {
    signal?.throwIfAborted()
    onProgress?.(entries.length + 1, snapshot.entries.length)
    // The kind belongs in the key because equal bytes convert differently under another kind. With
    // the size in it, an entry that declares a wrong size misses the proven piece and meets the
    // size check. The path is left out, as it is worked out per entry below.
    const key = `${entry.kind} ${entry.size} ${entry.hash}`
    const piece = known.get(key) ?? (await portablePiece(entry))
    known.set(key, piece)
    const { hash, size, pictures } = piece
    // The first source for a name stays. An attachment entry with the same bytes as a referenced
    // picture changes nothing, since neither is converted.
    for (const [stored, { name }] of pictures) if (!sources.has(name)) sources.set(name, { stored })
    if (!sources.has(hash)) sources.set(hash, { stored: entry.hash, kind: entry.kind, pictures })
    entries.push({ ...entry, path: portablePath(entry, hash), hash, size })
  }

  // The totals are counted anew from the portable entries, whose sizes can differ from the stored
  // ones.
  return {
    snapshot: { ...snapshot, entries, ...totalsOf(entries) },
    async readObject(hash) {
      const source = sources.get(hash)
      if (!source) throw new BackupError('A portable backup refers to an unknown piece.')
      const stored = await store.getObject(source.stored)
      // Pictures are looked up in what the first reading found. If the chunk has come to name
      // another one, the lookup gives undefined and the converter refuses it.
      const bytes = await portableBytes(source.kind, stored, id => source.pictures?.get(id)?.name)
      if ((await objectHash(bytes)) !== hash) {
        throw new BackupError('The backup changed while its portable view was being written.')
      }
      return bytes
    },
  }
}

/**
 * Only an attachment path made of a hash is renamed: `attachments/<stored hash>` becomes
 * `attachments/<portable hash>`. Other paths stay, so entries can be found by them in both views.
 */
function portablePath({ kind, path, hash: stored }: SnapshotEntry, portable: string): string {
  if (kind !== 'attachment' || !/^attachments\/[0-9a-f]{64}$/.test(path)) return path
  if (path !== `attachments/${stored}`) throw new BackupError('A generated attachment entry has an inconsistent path.')
  return `attachments/${portable}`
}

function portableBytes(kind: string | undefined, bytes: Buffer, resolve: Resolve): Promise<Buffer> | Buffer {
  if (kind === 'conversation') return convertConversationObjectReferences(bytes, resolve)
  return kind === 'attachment-inventory' ? convertAttachmentInventoryReferences(bytes, resolve) : bytes
}

/**
 * Works in two passes: it parses and resolves all lines first, and writes them anew only if a name
 * has changed. Otherwise the caller gets the same buffer back, with its spacing intact.
 */
export async function convertConversationObjectReferences(bytes: Buffer, resolve: Resolve): Promise<Buffer> {
  const lines = [...linesOf(bytes)]
  // Covers an empty piece too. Beside a real message, a blank line isn't excused and fails below
  // as malformed JSON.
  if (lines.every(line => line.trim() === '')) return bytes
  if (lines.length > MAX_MESSAGES_PER_CHUNK) throw new BackupError('A conversation piece contains too many messages.')
  const messages: ChunkMessage[] = []
  let isChanged = false
  for (const line of lines) {
    await breathe()
    const value = parseJson(line)
    if (value === undefined) throw new BackupError('A conversation contains malformed JSON.')
    messages.push(asChunkMessage(value))
    // The callback just gathers, because `resolve` may have to wait for a picture from the folder.
    // Setting `holder[key]` afterwards alters the parsed message in place, and that is what the
    // second pass writes.
    const references: [id: string, holder: Record<string, unknown>, key: string][] = []
    eachReference(value, (...reference) => references.push(reference))
    for (const [stored, holder, key] of references) {
      const portable = await resolve(stored)
      if (!isHash(portable)) throw new BackupError('A conversation refers to an unknown backup picture.')
      holder[key] = portable
      isChanged ||= portable !== stored
    }
  }
  if (!isChanged) return bytes
  const written: Buffer[] = []
  for (const message of messages) {
    await breathe()
    written.push(Buffer.from(`${JSON.stringify(message)}\n`))
  }
  // Each message was written with a newline after it. If the piece didn't end in one, the last
  // byte is cut off again.
  return Buffer.concat(written).subarray(0, bytes.at(-1) === 0x0a ? undefined : -1)
}

export async function convertAttachmentInventoryReferences(bytes: Buffer, resolve: Resolve): Promise<Buffer> {
  const inventory = parseJson(bytes.toString())
  if (inventory === undefined) throw new BackupError('An attachment inventory contains malformed JSON.')
  const records = isRecord(inventory) && inventory.version === 1 ? inventory.attachments : null
  if (!Array.isArray(records) || records.length > MAX_ATTACHMENT_RECORDS) {
    throw new BackupError('An attachment inventory has an unsupported shape.')
  }
  // The `?.` lets a null record fail here with the proper error instead of a TypeError.
  if (!records.every(record => ['captured', 'omitted', 'unresolved-external'].includes(record?.status))) {
    throw new BackupError('An attachment inventory has an invalid record.')
  }
  let isChanged = false
  // Records with the other two statuses pass through unchanged, whatever hash or size they hold.
  for (const record of records.filter(({ status }) => status === 'captured')) {
    if (!isHash(record.hash) || !isCount(record.size)) {
      throw new BackupError('A captured attachment has an invalid hash or size.')
    }
    // Unlike a chat, an inventory declares the size, so it is handed over for comparison with the
    // picture's bytes.
    const portable = await resolve(record.hash, record.size)
    if (!isHash(portable)) throw new BackupError('An attachment inventory refers to an unknown backup object.')
    isChanged ||= portable !== record.hash
    record.hash = portable
  }
  return isChanged ? Buffer.from(JSON.stringify(inventory)) : bytes
}
