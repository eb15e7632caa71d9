// Reads a snapshot back: every piece, every picture that its chats name, and whether its parts agree. Changes nothing.
import type { BackupNote } from '../../../bridge/records/backup-notes.ts'
import type { BackupCheck } from '../../../bridge/requests/backups.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { breathe } from '../../system/breathe.ts'
import { freeNow } from '../free-now.ts'
import { IdSet } from '../id-set.ts'
import { isCount, isFilledText } from '../values.ts'
import { COMPONENT_IDENTITY, chatRecordPath, chunkIds, chunkPath, chunkReferences } from './chat-chunks.ts'
import { notesOf, type Snapshot, type SnapshotEntry, TOTALS_DIFFER, totalsMatch } from './snapshot-format.ts'
import type { SnapshotStore } from './snapshot-store.ts'
import type { SoundChat } from './store-memory.ts'

/**
 * Added when authenticatedHeader is false. As a warning it doesn't make the check fail.
 */
const NOT_SEALED: BackupNote = {
  text: 'Legacy snapshot header is not authenticated; its provenance and totals cannot be trusted.',
  code: 'header-not-sealed',
}
const NO_CHAT_RECORDS: BackupNote = {
  text: 'No conversation metadata is available to establish transcript completeness or freshness.',
  code: 'no-chat-records',
}
const INTEGRITY_ONLY: BackupNote = {
  text: 'Integrity checks do not prove live-source completeness, durable attachment recovery, or continuation-ready restore.',
  code: 'integrity-only',
}

export interface CheckOptions {
  onProgress?(done: number, total: number): void
  signal?: AbortSignal | undefined
}

/**
 * Walks the entries once, in their order. The message ids of chunks are kept until the next record
 * is checked, which compares them with what it says; finish then judges the chats as a whole.
 * Missing pieces, damaged ones and disagreements are gathered rather than thrown, so that one run
 * reports them together. An abort does throw, and leaves store.memory.sound as it was.
 */
export async function checkSnapshot(
  store: SnapshotStore,
  snapshot: Snapshot,
  { onProgress, signal }: CheckOptions = {},
): Promise<BackupCheck> {
  const { entries, counts } = snapshot
  const pieces = new ExaminedPieces(store)
  const chats = new ChatRecords(store, entries)
  const errors: string[] = []
  // Entries of a chat known from the last sound snapshot get the kind 'known': their pieces are
  // still checked in the store, but not parsed. These objects are also the keys of readings begun
  // early, so the one passed as `next` must be the very object that is passed as `piece` a turn
  // later.
  const looks = entries.map((entry): Piece => (chats.isKnown(entry.path) ? { ...entry, kind: 'known' } : entry))
  const examinePicture = (path: string, id: string) =>
    pieces.examine({ hash: id, kind: 'attachment' }, `${path} → picture ${id.slice(0, 12)}…`)

  for (const [index, entry] of entries.entries()) {
    signal?.throwIfAborted()
    onProgress?.(index + 1, entries.length)
    const { path, hash, kind } = entry
    const bytes = await pieces.examine(looks[index]!, path, looks[index + 1])
    const length = pieces.lengths.get(hash)
    // Null: the piece is already listed as missing or corrupt. A record that ends here claims no
    // chunks, so finish reports those too.
    if (typeof length !== 'number') continue
    // This runs for a repeated piece as well, because its length is remembered. If two entries
    // name a piece of 100 bytes and declare 100 and 90, only the second gives an error.
    if (length !== entry.size) errors.push(`${path}: declared size differs from its bytes.`)
    // The record stands for its whole known chat. The remembered pictures are examined again,
    // since their pieces can have gone since the last check.
    if (kind === 'conversation-record' && chats.isKnown(path)) {
      for (const picture of chats.takeKnown(path)) await examinePicture(...picture)
    }
    if (!bytes) continue
    if (kind === 'conversation-record') {
      await chats.check(entry, bytes)
      continue
    }
    // A chunk that fails here has no ids kept, so its record has to read it again through
    // #readIds.
    try {
      const ids = await chunkIds(bytes)
      const pictures = (await chunkReferences(bytes)).map((id): Picture => [path, id])
      chats.keepIds(path, ids, pictures)
      for (const picture of pictures) await examinePicture(...picture)
    } catch {
      errors.push(`${path}: malformed conversation messages or picture references.`)
    }
    // The ids are a JSON copy by now, and nothing below uses the bytes.
    freeNow(bytes)
  }

  // An empty object passes here, but if there are records, finish then finds undefined where it
  // needs their totals.
  if (!isRecord(counts) || !Object.values(counts).every(isCount)) {
    errors.push('Snapshot counts must be non-negative safe integers.')
  }
  if (!totalsMatch(snapshot)) errors.push(TOTALS_DIFFER)
  chats.finish(isRecord(counts) ? counts : {})

  const { missing, corrupt } = pieces
  const semanticErrors = [...errors, ...chats.errors]
  const warnings = [
    ...notesOf(snapshot),
    ...(snapshot.authenticatedHeader ? [] : [NOT_SEALED]),
    ...chats.warnings,
    INTEGRITY_ONLY,
  ]
  const ok = missing.length + corrupt.length + semanticErrors.length === 0
  if (ok) {
    const { agentId, id } = snapshot
    // Set only after a check without errors, so a failed one leaves the earlier finding in place.
    // No length can be null here, as a null would have put a label into missing or corrupt.
    store.memory.sound = { agentId, id, pieces: [...pieces.lengths.keys()], chats: chats.sound }
  }
  return { ok, checked: pieces.lengths.size, missing, corrupt, semanticErrors, warnings }
}

type Piece = Pick<SnapshotEntry, 'hash' | 'kind'>
type Picture = SoundChat['pictures'][number]
type Reading = { length: number; bytes?: Buffer } | null

const isParsed = ({ kind }: Piece) => kind === 'conversation' || kind === 'conversation-record'

/** Each piece is examined once, however many entries and pictures name it. */
class ExaminedPieces {
  /** Null for a piece that is absent or unreadable. */
  readonly lengths = new Map<string, number | null>()
  readonly missing: string[] = []
  readonly corrupt: string[] = []
  readonly #store: SnapshotStore
  /**
   * By the object, not by its hash: two entries that share a piece don't share a reading.
   */
  readonly #begun = new Map<Piece, Promise<Reading>>()

  constructor(store: SnapshotStore) {
    this.#store = store
  }

  /** Gives the bytes of a piece that is to be parsed. The disk is asked for `next` meanwhile, so that neither waits. */
  async examine(piece: Piece, label: string, next?: Piece): Promise<Buffer | undefined> {
    const begun = this.#begun.get(piece) ?? (this.#needsReading(piece) ? this.#read(piece) : undefined)
    this.#begun.delete(piece)
    // A `next` with the same hash is left for its own turn: the length of this piece isn't known
    // yet, so the piece would be read twice at once.
    if (next && next.hash !== piece.hash && this.#needsReading(next)) this.#begun.set(next, this.#read(next))
    const reading = await begun
    // Asked again after the wait, because a picture of the chunk before may have led to the same
    // piece while this reading was under way. Its result is then dropped, and a missing piece
    // isn't reported twice.
    if (reading === undefined || !this.#needsReading(piece)) return undefined
    this.lengths.set(piece.hash, reading?.length ?? null)
    if (!reading) (this.#store.hasObject(piece.hash) ? this.corrupt : this.missing).push(label)
    return reading?.bytes
  }

  /**
   * A piece not met before is read. One that failed isn't tried again. One that was read is read
   * again only if it's to be parsed, because its bytes weren't kept.
   */
  #needsReading(piece: Piece): boolean {
    const known = this.lengths.get(piece.hash)
    return known === undefined || (known !== null && isParsed(piece))
  }

  /**
   * Turns a failure into null instead of rejecting. A reading begun early may never be awaited,
   * for instance after an abort, and would otherwise end as an unhandled rejection.
   */
  async #read(piece: Piece): Promise<Reading> {
    try {
      if (!isParsed(piece)) return { length: await this.#store.checkObject(piece.hash) }
      const bytes = await this.#store.getObject(piece.hash)
      return { length: bytes.length, bytes }
    } catch {
      return null
    }
  }
}

/** A chat's record is checked as soon as it's met, so that only one chat's message ids are held at a time. */
class ChatRecords {
  readonly errors: string[] = []
  readonly warnings: BackupNote[] = []
  readonly #store: SnapshotStore
  readonly #chunks: Map<string, SnapshotEntry>
  readonly #records: number
  readonly #chatIds = new Set<string>()
  /**
   * Keeps two records from claiming the same chunk, and tells finish which chunks no record has
   * claimed.
   */
  readonly #namedChunks = new Set<string>()
  /** Each list as JSON in bytes, which the garbage collector needn't carry along. */
  readonly #idsByChunk = new Map<string, Buffer>()
  /** The pictures of the chunks before the next record. */
  #pictures: Picture[] = []
  #messages = 0
  /** By the pieces of their records. */
  readonly sound = new Map<string, SoundChat>()
  /** By the paths of their records and chunks: chats that the last sound snapshot has just so. */
  readonly #known = new Map<string, [hash: string, SoundChat]>()

  constructor(store: SnapshotStore, entries: SnapshotEntry[]) {
    this.#store = store
    this.#chunks = new Map(entries.filter(({ kind }) => kind === 'conversation').map(entry => [entry.path, entry]))
    const records = entries.filter(({ kind }) => kind === 'conversation-record')
    this.#records = records.length
    for (const { path, hash } of records) {
      const chat = store.memory.sound?.chats.get(hash)
      // The record's own hash isn't enough: the chunks at its paths must also be the same pieces
      // as before.
      const isSame = chat?.chunks.every(chunk => this.#chunks.get(chunk.path)?.hash === chunk.hash)
      // A known record under another path isn't accepted here and goes through the full check,
      // which refuses it.
      if (!chat || !isSame || path !== chatRecordPath(chat.id)) continue
      for (const place of [path, ...chat.chunks.map(chunk => chunk.path)]) this.#known.set(place, [hash, chat])
    }
  }

  isKnown(path: string): boolean {
    return this.#known.has(path)
  }

  /** Counts a chat whose pieces are those of the last sound snapshot, and gives its pictures. */
  takeKnown(path: string): Picture[] {
    const [hash, chat] = this.#known.get(path)!
    this.sound.set(hash, chat)
    this.#chatIds.add(chat.id)
    for (const chunk of chat.chunks) this.#namedChunks.add(chunk.path)
    this.#messages += chat.count
    this.warnings.push(...chat.warnings)
    return chat.pictures
  }

  keepIds(path: string, ids: string[], pictures: Picture[]): void {
    this.#idsByChunk.set(path, Buffer.from(JSON.stringify(ids)))
    this.#pictures.push(...pictures)
  }

  async check({ path, hash }: SnapshotEntry, bytes: Buffer): Promise<void> {
    const warningsBefore = this.warnings.length
    try {
      const { id, count, chunks } = await this.#checkRecord(path, JSON.parse(bytes.toString()))
      // If a chunk had to be read apart from the others, its pictures aren't in #pictures. Such a
      // chat can pass, but isn't remembered, so the next check goes through it in full.
      const isWhole = chunks.every(chunk => this.#idsByChunk.has(chunk.path))
      const warnings = this.warnings.slice(warningsBefore)
      if (isWhole) this.sound.set(hash, { id, count, chunks, pictures: this.#pictures, warnings })
    } catch (error) {
      this.errors.push(`${path}: ${(error as Error).message}.`)
    }
    // Also after a failure, so that nothing is left over for the next record.
    this.#idsByChunk.clear()
    // A new array rather than an emptied one, because the chat in `sound` may hold the old one.
    this.#pictures = []
  }

  finish(counts: Record<string, unknown>): void {
    // Without records there is nothing to compare chunks or totals with, so this gives a warning
    // and no error.
    if (this.#records === 0) {
      this.warnings.push(NO_CHAT_RECORDS)
      return
    }
    for (const path of this.#chunks.keys()) {
      if (!this.#namedChunks.has(path)) this.errors.push(`${path}: conversation chunk is not referenced by metadata.`)
    }
    // A record that failed still counts among the records, but its messages don't, so its failure
    // can bring this error along.
    if (counts.conversations !== this.#records || counts.messages !== this.#messages) {
      this.errors.push('Snapshot conversation/message totals do not match its records.')
    }
  }

  /**
   * Throws at the first disagreement; check puts the record's path before the message and goes on
   * with the next entry.
   */
  async #checkRecord(path: string, record: unknown): Promise<Pick<SoundChat, 'id' | 'count' | 'chunks'>> {
    const { id, count, chunks, capture, lastMessageId } = isRecord(record) ? record : ({} as Record<string, unknown>)
    const isOwn = isFilledText(id) && path === chatRecordPath(id) && !this.#chatIds.has(id)
    if (!isOwn || !isCount(count) || !Array.isArray(chunks)) throw new Error('invalid metadata')
    this.#chatIds.add(id)
    const { mode, order, messageIdentity } = isRecord(capture) ? capture : ({} as Record<string, unknown>)
    if (mode === 'incremental' && order === 'asc') {
      this.warnings.push({
        text: `${path}: incremental capture built on an earlier backup; messages edited or deleted since the last full backup may not be reflected.`,
        code: 'chat-built-on-earlier',
      })
    } else if (mode !== 'full-history' || order !== 'asc') {
      this.warnings.push({
        text: `${path}: legacy capture has no full-history freshness provenance; historical edits may not be reflected.`,
        code: 'chat-of-unknown-age',
      })
    }
    // With this identity, an id may follow itself directly: a, a, b passes, while a, b, a fails.
    // Without it, a, a fails too.
    const sharesIds = messageIdentity === COMPONENT_IDENTITY
    if (!sharesIds && messageIdentity !== undefined) throw new Error('unsupported message identity format')

    const seen = new IdSet()
    const entries: SnapshotEntry[] = []
    // Kept across chunks, so a run of one id may go on into the next chunk. A chat without chunks
    // must have a count of 0 and a lastMessageId of null; leaving the field out fails.
    let last: string | null = null
    let total = 0
    for (const [index, chunk] of chunks.entries()) {
      await breathe()
      // Chunks are numbered from 1, in the order of the record's list.
      const ids = await this.#idsOfChunk(chunk, chunkPath(id, index + 1))
      for (const messageId of ids) {
        if (!seen.add(messageId) && !(sharesIds && messageId === last)) {
          throw new Error('duplicate or noncontiguous message identity')
        }
        last = messageId
      }
      total += ids.length
      entries.push(this.#chunks.get(chunkPath(id, index + 1))!)
    }
    if (total !== count || lastMessageId !== last) throw new Error('message count or lastMessageId mismatch')
    this.#messages += count
    return { id, count, chunks: entries }
  }

  async #idsOfChunk(chunk: unknown, path: string): Promise<string[]> {
    if (!isRecord(chunk) || !isCount(chunk.count) || chunk.count < 1 || typeof chunk.path !== 'string') {
      throw new Error('invalid chunk description')
    }
    if (chunk.path !== path || this.#namedChunks.has(path)) throw new Error('duplicate or out-of-order chunk')
    // Claimed before the steps that can still fail, so that finish doesn't also call this chunk
    // unreferenced.
    this.#namedChunks.add(path)
    const entry = this.#chunks.get(path)
    if (!entry) throw new Error(`missing conversation chunk ${path}`)
    const kept = this.#idsByChunk.get(path)
    const ids: string[] = kept ? JSON.parse(kept.toString()) : await this.#readIds(entry)
    if (ids.length !== chunk.count) throw new Error(`chunk count mismatch ${path}`)
    return ids
  }

  /** For a chunk that doesn't stand right before its record. */
  async #readIds({ hash, path }: SnapshotEntry): Promise<string[]> {
    try {
      return await chunkIds(await this.#store.getObject(hash))
    } catch {
      throw new Error(`unreadable conversation chunk ${path}`)
    }
  }
}
