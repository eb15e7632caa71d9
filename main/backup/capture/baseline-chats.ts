// The chats of the snapshot that a capture builds on.
import { COMPONENT_IDENTITY, chatRecordPath, chunkIds } from '../store/chat-chunks.ts'
import type { PieceStore } from '../store/piece-store.ts'
import type { SnapshotEntry } from '../store/snapshot-format.ts'
import { isFilledText } from '../values.ts'

/** What needn't be read from the backend again. */
export interface CarriedChat {
  chunks: { entry: SnapshotEntry; count: number }[]
  ids: string[]
  identity: typeof COMPONENT_IDENTITY | undefined
}

/** One chat as the baseline has it. Each chunk is read once. */
export interface BaselineChat {
  /** Null when anything about it is in doubt: the chat is then read in full. */
  baselineRecord(): Promise<CarriedChat | null>
  /** Empty when a chunk can't be read. */
  knownIds(): Promise<Set<string>>
}

export function baselineChats(
  store: PieceStore,
  entries: Map<string, SnapshotEntry>,
): (chatId: string) => BaselineChat {
  const chunks = [...entries.values()].filter(
    ({ kind, path }) => kind === 'conversation' && path.startsWith('conversations/'),
  )
  const chunksByChat = Map.groupBy(chunks, ({ path }) => path.split('/')[1])

  return chatId => {
    const read = new Map<string, string[]>()
    async function idsOf({ hash }: SnapshotEntry): Promise<string[]> {
      if (!read.has(hash)) read.set(hash, await chunkIds(await store.getObject(hash)))
      return read.get(hash)!
    }

    async function baselineRecord(): Promise<CarriedChat | null> {
      const stored = entries.get(chatRecordPath(chatId))
      if (!stored) return null
      const { id, count, lastMessageId, chunks, capture } = JSON.parse((await store.getObject(stored.hash)).toString())
      const identity = capture?.messageIdentity
      if (id !== chatId || capture?.order !== 'asc' || !Array.isArray(chunks) || !isFilledText(lastMessageId))
        return null
      if (identity !== undefined && identity !== COMPONENT_IDENTITY) return null
      const carried: CarriedChat = { chunks: [], ids: [], identity }
      for (const chunk of chunks) {
        const entry = entries.get(chunk.path)
        if (entry?.kind !== 'conversation') return null
        const ids = await idsOf(entry)
        if (ids.length !== chunk.count) return null
        carried.chunks.push({ entry, count: ids.length })
        for (const messageId of ids) carried.ids.push(messageId)
      }
      return carried.ids.length === count && carried.ids.at(-1) === lastMessageId ? carried : null
    }

    async function knownIds(): Promise<Set<string>> {
      const known = new Set<string>()
      for (const entry of chunksByChat.get(chatId) ?? []) for (const id of await idsOf(entry)) known.add(id)
      return known
    }

    return {
      baselineRecord: () => baselineRecord().catch(() => null),
      knownIds: () => knownIds().catch(() => new Set()),
    }
  }
}
