/*
 * Turns a session's stream, or a stored history, into the rows of a chat. Each message goes
 * through `apply`, which looks up the row with the same key, works out a replacement and puts it
 * where the old one stood; a message that changes nothing leaves the rows alone. The array and the
 * map of places belong together, as a place is an index into the array. Stored records are first
 * turned into stream messages, so both sources follow the same path.
 */
import { withoutReminders } from '../../ground/marks/system-reminders.ts'
import type {
  MessageRecord,
  StreamMessage,
  TextRow,
  ToolCallRow,
  TranscriptAccumulator,
  TranscriptRow,
} from './contract.ts'
import { streamMessages, textOf } from './stream-messages.ts'

type ToolCall = Extract<StreamMessage, { type: 'tool_call' }>
type ToolResult = Extract<StreamMessage, { type: 'tool_result' }>

/** The runtime's own messages to a companion, in which nobody says anything. */
const isOnlyReminders = (text: string) =>
  text.trimStart().startsWith('<system-reminder>') && withoutReminders(text).trim() === ''

/**
 * Rows by key, in the order in which they first appeared. A row is never changed, only replaced, so whoever keeps it
 * sees by comparing objects whether there is anything new.
 */
export class Transcript implements TranscriptAccumulator {
  #rows: TranscriptRow[] = []
  #places = new Map<string, number>()
  /** What `rows` gave last, until a row changes. */
  #listed: readonly TranscriptRow[] | undefined

  rows(): readonly TranscriptRow[] {
    // A copy, because `apply` writes into `#rows` itself: a list given out earlier keeps its old
    // rows. As long as nothing changes, callers get the very same array again.
    this.#listed ??= this.#rows.slice()
    return this.#listed
  }

  reset(): void {
    this.#rows = []
    this.#places = new Map()
    this.#listed = undefined
  }

  load(newestFirst: readonly MessageRecord[]): void {
    this.reset()
    // Places go by first appearance and text is appended as it arrives, so the oldest record has
    // to come first.
    for (const record of newestFirst.toReversed()) {
      for (const message of streamMessages(record)) this.apply(message)
    }
  }

  apply(message: StreamMessage): void {
    const row = this.#changedRow(message)
    if (!row) return
    // A new key gets the index just past the end, so the write below appends. With rows a and b, a
    // change to a goes to 0, and a new c to 2.
    const place = this.#places.get(row.key) ?? this.#rows.length
    this.#places.set(row.key, place)
    this.#rows[place] = row
    this.#listed = undefined
  }

  #changedRow(message: StreamMessage): TranscriptRow | undefined {
    switch (message.type) {
      case 'assistant':
      case 'reasoning':
        return this.#withText(message.type, message.id ?? '', message.text)
      case 'tool_call':
        return this.#withCall(message)
      case 'tool_result':
        return this.#withResult(message)
      case 'stream_event':
        return message.event.message_type === 'user_message' ? this.#userRow(message.event) : undefined
      default:
        return undefined
    }
  }

  /**
   * Replies and thoughts carry no `otid` here: should a backend add one only later, in the history, the same reply
   * would stand there twice.
   */
  #withText(kind: 'assistant' | 'reasoning', id: string, piece: string): TextRow | undefined {
    if (piece === '') return undefined
    const key = `${kind}:${id}`
    const row = this.#find(key) as TextRow | undefined
    // "It " and then "rains" give a new row with "It rains". The kind in the key keeps a thought
    // and a reply with the same id apart.
    return { kind, key, text: row ? row.text + piece : piece, uuid: id }
  }

  #userRow(record: MessageRecord): TextRow | undefined {
    const key = `user:${record.id}`
    const text = textOf(record.content, '\n')
    // A user's text comes whole, so it replaces the old one instead of being appended.
    if (isOnlyReminders(text) || (this.#find(key) as TextRow | undefined)?.text === text) return undefined
    return { kind: 'user', key, text, ...(record.otid && { otid: record.otid }), uuid: record.id }
  }

  #withCall({ toolCallId, toolName, toolInput }: ToolCall): ToolCallRow | undefined {
    const row = this.#toolRow(toolCallId)
    // Compared as text, so the same input with its properties in another order counts as a change.
    // That costs no more than a new row.
    if (row?.toolName === toolName && JSON.stringify(row.toolInput) === JSON.stringify(toolInput)) return undefined
    // Spreading the old row keeps a result that came before its call.
    return { ...(row ?? newToolRow(toolCallId)), toolName, toolInput }
  }

  #withResult({ toolCallId, content, isError }: ToolResult): ToolCallRow | undefined {
    const row = this.#toolRow(toolCallId)
    if (row?.result?.content === content && row.result.isError === isError) return undefined
    return { ...(row ?? newToolRow(toolCallId)), status: 'complete', result: { content, isError } }
  }

  #toolRow(toolCallId: string): ToolCallRow | undefined {
    return this.#find(toolKey(toolCallId)) as ToolCallRow | undefined
  }

  #find(key: string): TranscriptRow | undefined {
    const place = this.#places.get(key)
    return place === undefined ? undefined : this.#rows[place]
  }
}

const toolKey = (toolCallId: string) => `tool_call:${toolCallId}`

/**
 * Stands in until the call is known: a result that comes first completes a row named "?".
 */
function newToolRow(toolCallId: string): ToolCallRow {
  const key = toolKey(toolCallId)
  return { kind: 'tool_call', key, toolCallId, toolName: '?', toolInput: {}, status: 'running' }
}
