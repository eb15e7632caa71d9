// ChatGPT keeps a conversation as a tree: every edited prompt and regenerated reply begins a branch.
import type { OmittedCounts } from '../../../../bridge/requests/history-import.ts'
import { isRecord, listOf, textOf } from '../../../../ground/is-record.ts'
import { parseJson } from '../../../../ground/parse-json.ts'
import {
  conversationOf,
  IMAGE,
  type ImportedConversation,
  type ImportedMessage,
  nothingOmitted,
  type ParsedExport,
  spoken,
  usableTime,
} from './parsed-export.ts'
import { writtenDocument } from './written-document.ts'

type Fields = Record<string, unknown>

const field = (value: unknown, name: string) => (isRecord(value) ? value[name] : undefined)

/**
 * Climbs from the current node of each conversation to its root, turns that chain round so that
 * the oldest message comes first, and keeps what importedMessage makes of it. A conversation of
 * which nothing remains is dropped.
 */
export function parseChatGpt(data: unknown[]): ParsedExport {
  const omitted = nothingOmitted()
  const conversations: ImportedConversation[] = []
  for (const entry of data) {
    if (!isRecord(entry) || !isRecord(entry.mapping)) continue
    const { mapping } = entry
    const chain = visibleChain(mapping, entry.current_node)
    const messages = [...chain].reverse().flatMap(id => importedMessage(mapping[id], omitted) ?? [])
    if (messages.length === 0) continue
    // This comes after the check for no messages, so a dropped conversation adds no branches,
    // although what its own chain left out has been counted by then.
    omitted.otherBranches += Object.keys(mapping).filter(id => !chain.has(id) && isSaidMessage(mapping[id])).length
    // When both ids are empty, conversationOf makes one of the title and time.
    const id = textOf(entry.conversation_id) || textOf(entry.id)
    const conversation = conversationOf(id, textOf(entry.title), timeOf(entry.create_time), messages)
    conversations.push(entry.is_archived === true ? { ...conversation, archived: true } : conversation)
  }
  return { source: 'chatgpt', conversations, omitted }
}

/** The nodes of the version that was last on screen, newest first. */
function visibleChain(mapping: Fields, current: unknown): Set<string> {
  const chain = new Set<string>()
  let id = textOf(current)
  // The set ends a loop: with a and b as each other's parents, the walk gives a, b and stops.
  // Object.hasOwn keeps a parent called "constructor" from being found on the prototype.
  while (id && Object.hasOwn(mapping, id) && !chain.has(id)) {
    chain.add(id)
    id = textOf(field(mapping[id], 'parent'))
  }
  return chain
}

/** Counts what it leaves out. */
function importedMessage(node: unknown, omitted: OmittedCounts): ImportedMessage | null {
  const message = field(node, 'message')
  if (!isRecord(message)) return null
  const kind = kindOf(message)
  // Not counted, unlike the kinds below: a node without a role holds nothing that was said.
  if (kind === 'nobody') return null
  if (kind === 'systemOrTool' || kind === 'hidden') {
    omitted[kind]++
    return null
  }
  const pieces: string[] = []
  for (const part of partsOf(message)) {
    // A picture is counted as left out and still leaves its mark in the text, so a message of one
    // picture alone isn't empty.
    if (isImage(part)) omitted.images++
    const piece = isImage(part) ? IMAGE : wordsOf(part)
    if (piece !== undefined) pieces.push(piece)
  }
  const text = spoken(pieces)
  if (text) return { speaker: kind, text, at: timeOf(message.create_time) }
  omitted.empty++
  return null
}

/** Whether the person would have seen something of this node. */
function isSaidMessage(node: unknown): boolean {
  const message = field(node, 'message')
  if (!isRecord(message) || !['human', 'assistant'].includes(kindOf(message))) return false
  // A branch is judged without touching the counts. A part with words needs more than blanks, and
  // one without words counts only as a picture.
  return partsOf(message).some(part => {
    const words = wordsOf(part)
    return words === undefined ? isImage(part) : words.trim() !== ''
  })
}

/** Who said it on screen, or why nobody did. */
function kindOf(message: Fields): ImportedMessage['speaker'] | 'systemOrTool' | 'hidden' | 'nobody' {
  const role = field(message.author, 'role')
  if (role !== 'user' && role !== 'assistant') return role ? 'systemOrTool' : 'nobody'
  if (field(message.metadata, 'is_visually_hidden_from_conversation') === true) return 'hidden'
  // This has to come before the look at the content type: a call that writes a document may be of
  // type "code" and would else be counted as systemOrTool.
  if (role === 'assistant' && writesDocument(message)) return 'assistant'
  const type = field(message.content, 'content_type')
  if (type && type !== 'text' && type !== 'multimodal_text') return 'systemOrTool'
  if (role === 'user') return 'human'
  // Anything else is a call: "dalle.text2im" draws, "bio" takes a note.
  return [undefined, null, 'all'].includes(message.recipient as string) ? 'assistant' : 'systemOrTool'
}

/**
 * Other calls of that tool, such as canmore.comment_textdoc, don't match and are left out as
 * calls.
 */
const writesDocument = ({ recipient }: Fields) => /^canmore\.(?:create|update)_textdoc$/.test(textOf(recipient))

function partsOf(message: Fields): unknown[] {
  const parts = listOf(field(message.content, 'parts'))
  if (!writesDocument(message)) return parts
  // The input of the call is JSON in the content's text or else in its first part. It becomes a
  // single piece, so the callers treat it like any other part.
  return [writtenDocument(parseJson(textOf(field(message.content, 'text')) || textOf(parts[0])))]
}

/**
 * The pointer decides only when the content type is empty or missing.
 */
const isImage = (part: unknown) => isRecord(part) && textOf(part.content_type || part.asset_pointer).includes('image')

/**
 * Undefined means that the part has no words at all, as a number or a sound; an empty string is a
 * text that says nothing.
 */
function wordsOf(part: unknown): string | undefined {
  const words = isRecord(part) ? part.text : part
  return typeof words === 'string' ? words : undefined
}

/**
 * ChatGPT gives seconds, and the rest of the import works in milliseconds: 1.0006 becomes 1001.
 * Zero, a negative number or a text gives null.
 */
const timeOf = (seconds: unknown) =>
  typeof seconds === 'number' && seconds > 0 ? usableTime(Math.round(seconds * 1000)) : null
