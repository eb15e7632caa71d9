// The entries of a local transcript before they are written, and their rows.
import type { Origin } from './captured-chat.ts'

/** Captured chats say neither which provider served a reply nor what it used. */
export const UNRECORDED = 'unrecorded-by-cloud-capture'

export type AssistantPart =
  | { type: 'text'; text: string }
  | { type: 'thinking'; thinking: string }
  | { type: 'toolCall'; id: string; name: string; arguments: Record<string, unknown> }

interface Entry {
  /** For a closure or an annotation, the message that holds the call. */
  origin: Origin
  /** Its message id in the local transcript. */
  archiveId: string
  /** Its `message` as JSON, once that has been made. */
  json?: string
}

export interface AssistantEntry extends Entry {
  role: 'assistant'
  parts: AssistantPart[]
}

export interface ResultEntry extends Entry {
  role: 'toolResult'
  content: string
  toolCallId: string
  toolName: string
  isError: boolean
}

export type ConvertedEntry =
  | AssistantEntry
  | ResultEntry
  | (Entry & { role: 'user'; content: string })
  | (Entry & { role: 'summary'; summary: string; tokensBefore: number; stats: Record<string, unknown> | null })

/** How many rows of the chat view it makes. */
export const components = (entry: ConvertedEntry) => (entry.role === 'assistant' ? Math.max(1, entry.parts.length) : 1)

export function callsOf(entry: ConvertedEntry): string[] {
  const calls: string[] = []
  if (entry.role === 'assistant') for (const part of entry.parts) if (part.type === 'toolCall') calls.push(part.id)
  return calls
}

export const holderOf = (list: ConvertedEntry[], callId: string) => list.find(entry => callsOf(entry).includes(callId))

/** Puts a result behind its call and the results that follow that. "moved": it has passed other entries. */
export function insertAfterCall(
  list: ConvertedEntry[],
  result: ResultEntry,
  holder: ConvertedEntry | undefined,
): 'no-call' | 'moved' | 'placed' {
  if (!holder) return 'no-call'
  // From the end, near which the call stands.
  let position = list.lastIndexOf(holder) + 1
  while (list[position]?.role === 'toolResult') position++
  list.splice(position, 0, result)
  return position < list.length - 1 ? 'moved' : 'placed'
}

/** One line of a transcript. An entry is measured before it is written, so its message is turned into JSON only once. */
export function nativeRow(entry: ConvertedEntry, model: string, id: string, parentId: string | null): string {
  entry.json ??= JSON.stringify(nativeMessage(entry, model))
  return `${rowBeginning(entry, id, parentId)}${entry.json}}`
}

/** With its line break, and with ids as long as any that it may get. */
export function sizeOf(entry: ConvertedEntry, model: string): number {
  entry.json ??= JSON.stringify(nativeMessage(entry, model))
  return Buffer.byteLength(rowBeginning(entry, 'entry-0000000', 'entry-0000000')) + Buffer.byteLength(entry.json) + 2
}

/** The runtime tells a line's kind by its first key. */
function rowBeginning(entry: ConvertedEntry, id: string, parentId: string | null): string {
  const parent = parentId === null ? 'null' : `"${parentId}"`
  const place = `"id":"${id}","parentId":${parent},"timestamp":${JSON.stringify(entry.origin.iso)}`
  if (entry.role !== 'summary') return `{"type":"message",${place},"message":`
  const compaction = `"summary":${JSON.stringify(entry.summary)},"firstKeptEntryId":null,"tokensBefore":${entry.tokensBefore}`
  return `{"type":"compaction",${place},${compaction},"message":`
}

function nativeMessage(entry: ConvertedEntry, model: string): object {
  const { archiveId: id, role } = entry
  const timestamp = entry.origin.at
  switch (entry.role) {
    case 'user':
      return { id, role, content: entry.content, timestamp }
    case 'assistant':
      return { id, role, content: entry.parts, timestamp, api: UNRECORDED, provider: UNRECORDED, model, usage: {} }
    case 'toolResult': {
      const { content: text, toolCallId, toolName, isError } = entry
      return { id, role, content: [{ type: 'text', text }], timestamp, toolCallId, toolName, isError }
    }
    case 'summary': {
      const { summary, stats } = entry
      const compaction = { summary, ...(stats && { stats }) }
      return { id, role: 'user', content: summary, timestamp, metadata: { compaction } }
    }
  }
}
