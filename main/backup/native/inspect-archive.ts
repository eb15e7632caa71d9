// What a restore learns from an archive, once it has passed every rule.
import { type ConversationRecord, indexArchive, readConversation } from './archive-rules.ts'
import type { NativeArchive } from './native-archive.ts'
import type { Fields } from './native-rules.ts'
import type { TranscriptEntry } from './transcript-rules.ts'

export interface NativeConversation {
  prefix: string
  record: ConversationRecord
  /** The header first. */
  lines: Fields[]
}

/** Describes an entry without a word of it. */
export interface RowShape {
  role: string
  bytes: number
  /** Its line in the transcript. */
  index: number
  parentOk: boolean
  contentKind: string
}

/** What the runtime must list of a chat after a restore. */
export interface ExpectedConversation {
  id: string
  inContextMessageIds: string[]
  /** The active ones; all when none are listed. */
  messageIds: string[]
  /** By message id, of the last entry that carries it. */
  rows: Map<string, RowShape>
  compactions: { messageId: string; summary: string }[]
}

/** One chat at a time, so that no more than one transcript is held. */
async function* conversationsOf(archive: NativeArchive): AsyncGenerator<NativeConversation> {
  const index = await indexArchive(archive)
  for (const prefix of index.prefixes) {
    const lines: Fields[] = []
    yield { prefix, record: await readConversation(index, prefix, line => lines.push(line)), lines }
  }
}

export async function inspect(archive: NativeArchive): Promise<{ agent: Fields; conversations: NativeConversation[] }> {
  const { agent } = await indexArchive(archive)
  const conversations: NativeConversation[] = []
  for await (const conversation of conversationsOf(archive)) conversations.push(conversation)
  return { agent, conversations }
}

export async function validateNativeArchive(
  archive: NativeArchive,
  onProgress?: (done: number, total: number) => void,
): Promise<ExpectedConversation[]> {
  const index = await indexArchive(archive)
  const expected: ExpectedConversation[] = []
  for (const prefix of index.prefixes) {
    onProgress?.(expected.length + 1, index.prefixes.length)
    const rows = new Map<string, RowShape>()
    const summaries = new Map<string, string>()
    const record = await readConversation(index, prefix, (line, number) => {
      if (number === 0) return
      const { id, metadata } = (line as TranscriptEntry).message
      rows.set(id, shapeOf(line as TranscriptEntry, number))
      if (metadata?.compaction) summaries.set(id, metadata.compaction.summary)
      else summaries.delete(id)
    })
    const inContextMessageIds = record.in_context_message_ids
    const messageIds = inContextMessageIds.length > 0 ? inContextMessageIds : [...rows.keys()]
    const compactions = messageIds
      .filter(messageId => summaries.has(messageId))
      .map(messageId => ({ messageId, summary: summaries.get(messageId)! }))
    expected.push({ id: record.id, inContextMessageIds, messageIds, rows, compactions })
  }
  return expected
}

function shapeOf(entry: TranscriptEntry, index: number): RowShape {
  const bytes = Buffer.byteLength(JSON.stringify(entry))
  // An entry with any other parent has been refused before it comes here.
  return { role: entry.message.role, bytes, index, parentOk: true, contentKind: contentKind(entry) }
}

function contentKind({ type, message: { content } }: TranscriptEntry): string {
  if (type === 'compaction') return 'compaction'
  if (typeof content === 'string') return content.trim() === '' ? 'empty-text' : 'text'
  return `parts:${content.map(part => part.type).join('+') || 'none'}`
}
