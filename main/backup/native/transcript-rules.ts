// What a transcript must be for the runtime to serve it again. The first broken rule gives the reason.
import { isUtf8 } from 'node:buffer'
import { breathe, SLICE_BYTES } from '../../system/breathe.ts'
import { IdSet } from '../id-set.ts'
import { linesOf } from '../lines.ts'
import { type Fields, filledText, parseRecord, recordOf, refuse, strangeKey, strictUtf8 } from './native-rules.ts'

/**
 * The shape that `checkMessage` vouches for. Plain text as content is for users; the other two
 * roles need a list of parts.
 */
export interface NativeMessage extends Fields {
  id: string
  role: 'user' | 'assistant' | 'toolResult'
  content: string | (Fields & { type: string })[]
  metadata?: Fields & { compaction?: Fields & { summary: string } }
}

/**
 * `parentId` is null for the first entry and for no other. A compaction's own fields are reached
 * through `Fields`, as unknown values.
 */
export interface TranscriptEntry extends Fields {
  type: 'message' | 'compaction'
  id: string
  parentId: string | null
  message: NativeMessage
}

/**
 * Whose transcript it must be: the header has to name the conversation, and metadata may name no
 * other agent or conversation.
 */
export interface Owner {
  agentId: string
  conversationId: string
}

/**
 * These lists are complete: a key outside them is a refusal, so a field that the runtime adds must
 * be entered here before its transcripts pass.
 */
const ENTRY_KEYS = ['type', 'id', 'parentId', 'timestamp', 'message']
const COMPACTION_KEYS = [...ENTRY_KEYS, 'summary', 'firstKeptEntryId', 'tokensBefore', 'details']
const MESSAGE_KEYS = ['id', 'role', 'content', 'timestamp', 'metadata']
const USER_KEYS = [...MESSAGE_KEYS, 'otid']
const ASSISTANT_KEYS = [...MESSAGE_KEYS, 'api', 'provider', 'model', 'usage', 'stopReason', 'errorMessage']
const RESULT_KEYS = [...MESSAGE_KEYS, 'toolCallId', 'toolName', 'isError', 'details']
const METADATA_KEYS = ['created_at', 'updated_at', 'agent_id', 'conversation_id', 'provider', 'compaction']

/** Tests line after line and shows each to `take`, the header as line 0. Nothing but the entries' ids is held. */
export async function readTranscript(bytes: Buffer, owner: Owner, take: (line: Fields, index: number) => void) {
  // Filled by `checkEntry`, entry by entry, so a reference can only be resolved backwards.
  const entryIds = new IdSet()
  let index = 0
  // Done for the whole transcript first, so broken bytes end it before `take` has seen a line.
  await checkUtf8(bytes)
  for (const text of linesOf(bytes)) {
    const pause = breathe()
    if (pause) await pause
    // A line of mere spaces counts as blank too.
    if (text.trim() === '') refuse('blank transcript line')
    const line = parseRecord(text, 'transcript line')
    if (index === 0) checkHeader(line, owner)
    else checkEntry(line, entryIds, owner)
    // `take` gets a line once it has passed, but a later one may still be refused: what the caller
    // gathered counts only when the whole call succeeds.
    take(line, index++)
  }
}

async function checkUtf8(bytes: Buffer): Promise<void> {
  for (let start = 0, end = 0; start < bytes.length; start = end) {
    // Ends a slice just after the first newline at or beyond the mark. When there is none, -1 + 1
    // gives 0 and the rest is taken. A newline byte can't be part of a longer UTF-8 character, so
    // no character is cut in two.
    end = bytes.indexOf(0x0a, start + SLICE_BYTES) + 1 || bytes.length
    const lines = bytes.subarray(start, end)
    // The decoder says what is wrong with it.
    if (!isUtf8(lines)) strictUtf8.decode(lines)
    await breathe()
  }
}

function checkHeader({ type, version, id, cwd, timestamp }: Fields, owner: Owner): void {
  if (type !== 'session' || version !== 3 || id !== owner.conversationId || typeof cwd !== 'string') {
    refuse('invalid transcript session header')
  }
  filledText(timestamp, 'session timestamp')
}

function checkEntry(entry: Fields, earlier: IdSet, owner: Owner): void {
  const isCompaction = entry.type === 'compaction'
  if (!isCompaction && entry.type !== 'message') refuse('unknown transcript entry')
  const id = filledText(entry.id, 'entry ID')
  if (earlier.has(id)) refuse('duplicate entry ID')
  // The entry's own ID isn't among the earlier ones yet, so it can't refer to itself. With entries
  // 1 and 2 read, entry 3 may name "1" or "2", but not "3" or "4".
  const isNullOrEarlier = (reference: unknown) =>
    reference === null || (typeof reference === 'string' && earlier.has(reference))
  if (!isNullOrEarlier(entry.parentId)) refuse('dangling entry parent')
  // Null is for the first entry, so every later one leads back to it through its parents.
  if (entry.parentId === null && earlier.size > 0) refuse('disconnected transcript ancestry')
  filledText(entry.timestamp, 'entry timestamp')
  if (isCompaction) {
    const { summary, tokensBefore } = entry
    if (typeof summary !== 'string' || !Number.isFinite(tokensBefore) || (tokensBefore as number) < 0) {
      refuse('malformed compaction')
    }
    if (!isNullOrEarlier(entry.firstKeptEntryId)) refuse('dangling compaction entry reference')
  }
  // `summary` is fine on a compaction but a strange field on an ordinary message.
  if (strangeKey(entry, isCompaction ? COMPACTION_KEYS : ENTRY_KEYS) !== undefined) {
    refuse('unsupported transcript entry field')
  }
  const message = recordOf(entry.message, 'native message')
  checkMessage(message)
  const summary = message.metadata === undefined ? undefined : checkMetadata(message.metadata, owner)
  // Undefined means that there is no summary at all; an empty one is still a string and goes on to
  // the comparison. The text stands twice, in the entry and in its message, and both must agree.
  if (isCompaction && summary === undefined) refuse('missing compaction metadata')
  if (isCompaction && summary !== entry.summary) refuse('compaction summary mismatch')
  // Last, after all the checks that look up earlier entries.
  earlier.add(id)
}

function checkMessage(message: Fields): void {
  const { role, content } = message
  // An unknown role is measured by these keys too, so a strange field is told before the role is
  // refused below.
  let keys = RESULT_KEYS
  if (role === 'user') keys = USER_KEYS
  else if (role === 'assistant') keys = ASSISTANT_KEYS
  if (strangeKey(message, keys) !== undefined) refuse('unsupported native message field')
  filledText(message.id, 'message ID')
  if (role !== 'user' && role !== 'assistant' && role !== 'toolResult') refuse('unknown native message role')
  // Text isn't converted: "1" is refused as much as NaN.
  if (!Number.isFinite(message.timestamp)) refuse('invalid message timestamp')
  // An empty list passes. Images are for users and tool results, thinking and tool calls for the
  // assistant, which is what the flag decides.
  if (Array.isArray(content))
    for (const part of content) checkPart(recordOf(part, 'content part'), role === 'assistant')
  else if (typeof content !== 'string') refuse('invalid native message content')
  else if (role !== 'user') refuse('invalid assistant/tool content')

  if (role === 'assistant') {
    for (const field of ['api', 'provider', 'model']) filledText(message[field], `assistant ${field}`)
    recordOf(message.usage, 'assistant usage')
  } else if (role === 'toolResult') {
    filledText(message.toolCallId, 'tool call ID')
    filledText(message.toolName, 'tool name')
    if (typeof message.isError !== 'boolean') refuse('invalid tool result')
  }
}

/** A part may have further keys, such as the signature of a model's reasoning. */
function checkPart(part: Fields, isAssistants: boolean): void {
  if (part.type === 'text') {
    if (typeof part.text !== 'string') refuse('malformed text content')
  } else if (part.type === 'thinking' && isAssistants) {
    if (typeof part.thinking !== 'string') refuse('malformed thinking content')
  } else if (part.type === 'toolCall' && isAssistants) {
    filledText(part.id, 'tool call ID')
    filledText(part.name, 'tool call name')
    recordOf(part.arguments, 'tool arguments')
  } else if (part.type === 'image' && !isAssistants) {
    filledText(part.data, 'image data')
    filledText(part.mimeType, 'image MIME type')
  } else {
    // Reached by an unknown type and also by a known one in the wrong role, such as thinking in a
    // user's message.
    refuse('unsupported native content part')
  }
}

/** Gives the summary of a message that stands for summarised ones. */
function checkMetadata(value: unknown, owner: Owner): string | undefined {
  const metadata = recordOf(value, 'message metadata')
  if (strangeKey(metadata, METADATA_KEYS) !== undefined) refuse('unsupported native metadata field')
  // A missing reference counts as the owner's own. The defaults don't replace null, so
  // `conversation_id: null` is refused as foreign.
  const { agent_id = owner.agentId, conversation_id = owner.conversationId, compaction } = metadata
  if (agent_id !== owner.agentId) refuse('foreign message agent reference')
  if (conversation_id !== owner.conversationId) refuse('foreign message conversation reference')
  if (compaction === undefined) return undefined
  const { summary } = recordOf(compaction, 'compaction metadata')
  return typeof summary === 'string' ? summary : refuse('invalid compaction metadata')
}
