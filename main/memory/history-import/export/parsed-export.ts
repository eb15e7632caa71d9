// The conversations of an export as the person last saw them, whichever service made it.
import type { HistorySource, OmittedCounts } from '../../../../bridge/requests/history-import.ts'
import { listOf, textOf } from '../../../../ground/is-record.ts'
import { parseJson } from '../../../../ground/parse-json.ts'
import { sha256 } from '../../../system/sha256.ts'

export const SOURCE_LABEL: Record<HistorySource, string> = { chatgpt: 'ChatGPT', claude: 'Claude' }
export const SOURCES = Object.keys(SOURCE_LABEL) as HistorySource[]

export const IMAGE = '[image]'

export interface ImportedMessage {
  speaker: 'human' | 'assistant'
  /** Trimmed, never empty. */
  text: string
  at: number | null
}

export interface ImportedConversation {
  id: string
  title: string
  createdAt: number | null
  /** Oldest first, at least one. */
  messages: ImportedMessage[]
  archived?: true
}

export interface ParsedExport {
  source: HistorySource
  conversations: ImportedConversation[]
  omitted: OmittedCounts
}

export const nothingOmitted = (): OmittedCounts => ({
  systemOrTool: 0,
  hidden: 0,
  images: 0,
  empty: 0,
  otherBranches: 0,
})

export const countMessages = (conversations: ImportedConversation[]) =>
  conversations.reduce((sum, { messages }) => sum + messages.length, 0)

/** The id of a conversation that has none: the same in every export, so that it finds its files again. */
const hashId = (title: string, at: number | null) => sha256(`${title}\0${at ?? ''}`).slice(0, 16)

// No field of an export can be counted on.

const FIRST_TIME = Date.parse('0000-01-01T00:00:00Z')
const LAST_TIME = Date.parse('9999-12-31T23:59:59.999Z')

/** Marks that a service puts into answers for itself, and the zero byte, by which a text file looks like a program. */
const UNREADABLE = /\ue200([^\ue201]*)\ue201|[\ue200-\ue206\0]/g

/** What was said, as it was read on screen. */
export const spoken = (pieces: string[]) =>
  pieces
    .join('\n')
    .replace(UNREADABLE, (_, mark = '') => shownBy(mark))
    .trim()

/** Most marks stand for sources or pictures. Those around a name or a link's title hold words of the sentence. */
function shownBy(mark: string): string {
  const [kind, shown = ''] = mark.split('\ue202')
  if (/entity$/.test(kind!)) return textOf(listOf(parseJson(shown))[1])
  return kind === 'url' ? shown : ''
}

/** A time whose year hasn't four digits could name no folder. */
export const usableTime = (ms: number) => (ms >= FIRST_TIME && ms <= LAST_TIME ? ms : null)

/** `id` and `title` as the export has them, empty when it has none. */
export function conversationOf(
  id: string,
  title: string,
  createdAt: number | null,
  messages: ImportedMessage[],
): ImportedConversation {
  return {
    id: id || hashId(title, createdAt),
    title: spoken([title]) || 'Untitled conversation',
    createdAt: createdAt ?? messages[0]!.at,
    messages,
  }
}
