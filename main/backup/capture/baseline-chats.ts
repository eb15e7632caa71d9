// The chats of the snapshot that a capture builds on.
import { isDeepStrictEqual } from 'node:util'
import { jsonDigest } from '../../system/sha256.ts'
import { freeNow } from '../free-now.ts'
import { IdSet } from '../id-set.ts'
import { linesOf } from '../lines.ts'
import type { BackupConversation } from '../sources/backup-sources.ts'
import { COMPONENT_IDENTITY, chatRecordPath, chunkIds } from '../store/chat-chunks.ts'
import type { PieceStore } from '../store/piece-store.ts'
import type { SnapshotEntry } from '../store/snapshot-format.ts'
import { isFilledText } from '../values.ts'

/** What needn't be read from the backend again. */
export interface CarriedChat {
  chunks: { entry: SnapshotEntry; count: number }[]
  ids: IdSet
  count: number
  lastId: string
  identity: typeof COMPONENT_IDENTITY | undefined
  /** The stored lines of the messages from one index up to another. */
  lines(from: number, to: number): AsyncGenerator<Buffer>
}

/** What is known of a chat that can't be built on. */
export type RememberedChat = Pick<CarriedChat, 'ids' | 'count' | 'lines'>

interface StoredMessage {
  id: string
  entry: SnapshotEntry
  /** Its line within the chunk. */
  index: number
}

type ChunksByChat = Map<string | undefined, SnapshotEntry[]>

/** A chat in which nothing has happened since: the next snapshot has the same chunks. */
export interface UnchangedChat {
  entries: SnapshotEntry[]
  count: number
  /** Absent when the record stands among the entries. One that says that the chat was read in full has to be made anew. */
  record?: { lastMessageId: unknown; chunks: unknown; messageIdentity: unknown }
}

/** One chat as the baseline has it. */
export interface BaselineChat {
  /** Null when anything about it is in doubt: the chat is then read in full. */
  baselineRecord(): Promise<CarriedChat | null>
  /**
   * All messages that can still be read. Where the baseline is damaged, those of the snapshots before it are added, as far
   * back as one has the whole chat.
   */
  remembered(): Promise<RememberedChat>
  /** Null when the chat's record differs in anything. */
  unchanged(now: BackupConversation): Promise<UnchangedChat | null>
}

/** `earlier` gives the snapshots before the baseline, the newest first. They are opened only where it is damaged. */
export function baselineChats(
  store: PieceStore,
  entries: Map<string, SnapshotEntry>,
  earlier: AsyncIterator<Map<string, SnapshotEntry>, void>,
): (chatId: string) => BaselineChat {
  const snapshots = [Promise.resolve<ChunksByChat | null | undefined>(chunksByChat(entries))]

  const idsOf = async ({ hash }: SnapshotEntry) => chunkIds(await store.getObject(hash))

  async function* linesIn(chunks: CarriedChat['chunks'], from: number, to: number): AsyncGenerator<Buffer> {
    let start = 0
    for (const { entry, count } of chunks) {
      if (start < to && start + count > from) {
        const bytes = await store.getObject(entry.hash)
        const lines = [...linesOf(bytes)].filter(line => line.trim() !== '')
        freeNow(bytes)
        for (const line of lines.slice(Math.max(0, from - start), to - start)) yield Buffer.from(`${line}\n`)
      }
      start += count
    }
  }

  async function baselineRecord(chatId: string): Promise<CarriedChat | null> {
    const stored = entries.get(chatRecordPath(chatId))
    if (!stored) return null
    const { id, count, lastMessageId, chunks, capture } = JSON.parse((await store.getObject(stored.hash)).toString())
    const identity = capture?.messageIdentity
    const isUsable = id === chatId && capture?.order === 'asc' && Array.isArray(chunks) && isFilledText(lastMessageId)
    if (!isUsable || (identity !== undefined && identity !== COMPONENT_IDENTITY)) return null
    const carried: CarriedChat = {
      chunks: [],
      ids: new IdSet(),
      count: 0,
      lastId: '',
      identity,
      lines: (from, to) => linesIn(carried.chunks, from, to),
    }
    for (const chunk of chunks) {
      const entry = entries.get(chunk.path)
      if (entry?.kind !== 'conversation') return null
      const ids = await idsOf(entry)
      if (ids.length !== chunk.count) return null
      carried.chunks.push({ entry, count: ids.length })
      for (const messageId of ids) carried.ids.add(messageId)
      carried.count += ids.length
      carried.lastId = ids.at(-1) ?? carried.lastId
    }
    return carried.count === count && carried.lastId === lastMessageId ? carried : null
  }

  async function remembered(chatId: string): Promise<RememberedChat> {
    let messages: StoredMessage[] = []
    for (let back = 0, isWhole = false; !isWhole; back++) {
      snapshots[back] ??= earlier.next().then(({ value }) => (value ? chunksByChat(value) : undefined))
      const chunks = await snapshots[back]
      if (chunks === undefined) break
      isWhole = chunks !== null
      const found: StoredMessage[] = []
      for (const entry of chunks?.get(chatId) ?? []) {
        const ids = await idsOf(entry).catch(() => null)
        if (ids) found.push(...ids.map((id, index) => ({ id, entry, index })))
        else isWhole = false
      }
      messages = merged(found, messages)
    }
    const ids = new IdSet()
    const each = messages.filter(({ id }) => ids.add(id))
    return { ids, count: each.length, lines: (from, to) => linesOfMessages(each.slice(from, to)) }
  }

  async function* linesOfMessages(messages: StoredMessage[]): AsyncGenerator<Buffer> {
    let chunk: SnapshotEntry | undefined
    let lines: Buffer[] = []
    for (const { entry, index } of messages) {
      if (entry !== chunk) lines = await Array.fromAsync(linesIn([{ entry, count: Infinity }], 0, Infinity))
      chunk = entry
      yield lines[index]!
    }
  }

  async function unchanged(chat: BackupConversation): Promise<UnchangedChat | null> {
    const { main: isMain = false, ...now } = chat
    const stored = entries.get(chatRecordPath(now.id))
    if (!stored || !Array.isArray(now.context?.in_context_message_ids)) return null
    const { sound, unchanged } = store.memory
    const told = jsonDigest(chat)
    const withEntries = (chunks: { path: string }[], count: number, record?: UnchangedChat['record']) => {
      const named = chunks.map(({ path }) => entries.get(path))
      if (!named.every(entry => entry !== undefined)) return null
      return record ? { entries: named, count, record } : { entries: [...named, stored], count }
    }
    const known = unchanged.get(stored.hash) === told && sound?.chats.get(stored.hash)
    if (known) return withEntries(known.chunks, known.count)
    const record = JSON.parse((await store.getObject(stored.hash)).toString())
    const { main, count, lastMessageId, chunks, capture, ...before } = record
    const isSame = main === isMain && isDeepStrictEqual(before, JSON.parse(JSON.stringify(now)))
    if (!isSame || capture.order !== 'asc') return null
    if (capture.mode === 'full-history') {
      return withEntries(chunks, count, { lastMessageId, chunks, messageIdentity: capture.messageIdentity })
    }
    if (capture.mode !== 'incremental') return null
    unchanged.set(stored.hash, told)
    return withEntries(chunks, count)
  }

  return chatId => ({
    baselineRecord: () => baselineRecord(chatId).catch(() => null),
    remembered: () => remembered(chatId),
    unchanged: now => unchanged(now).catch(() => null),
  })
}

/** Null for a snapshot that couldn't be opened. */
function chunksByChat(entries: Map<string, SnapshotEntry>): ChunksByChat | null {
  if (entries.size === 0) return null
  const chunks = [...entries.values()].filter(
    ({ kind, path }) => kind === 'conversation' && path.startsWith('conversations/'),
  )
  return Map.groupBy(chunks, ({ path }) => path.split('/')[1])
}

/** Both are parts of one row. What only the earlier has goes where it was said. */
function merged(earlier: StoredMessage[], later: StoredMessage[]): StoredMessage[] {
  const places = new Map(earlier.map(({ id }, index) => [id, index]))
  let next = 0
  const row = later.flatMap(message => {
    const place = places.get(message.id) ?? earlier.length
    const before = earlier.slice(next, place)
    next = Math.max(next, place + 1)
    return [...before, message]
  })
  return [...row, ...earlier.slice(next)]
}
