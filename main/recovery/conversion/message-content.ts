// What a captured message says, in the form of a local one. Whatever has no such form is dropped, and so reported.

import { PICTURE_PLACEHOLDER } from '../../../bridge/records/recovery.ts'
import { fieldsOf, isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { isFilledText } from '../../backup/values.ts'
import { type CapturedMessage, type PictureStatus, pictureStatus } from './captured-chat.ts'
import type { ChatState } from './chat-state.ts'
import type { AssistantPart } from './entries.ts'

/** Null for a message that was dropped. */
export function userText(chat: ChatState, message: CapturedMessage): string | null {
  const { content } = message
  // Plain text is kept as it is, even when empty; only null means dropped.
  if (typeof content === 'string') return content
  const items = Array.isArray(content) ? content.map(fieldsOf) : []
  const pieces: string[] = []
  const pictures: PictureStatus[] = []
  for (const item of items) {
    if (item.type === 'text' && typeof item.text === 'string') pieces.push(item.text)
    if (item.type !== 'image') continue
    // Put in at the picture's own position, so text, picture, text becomes three lines in that
    // order.
    pieces.push(PICTURE_PLACEHOLDER)
    pictures.push(pictureStatus(item))
  }
  // Counted before the message is judged, so pictures in a message that is then dropped still show
  // in the loss.
  if (pictures.length > 0) countPictures(chat, pictures, chat.windowSet.has(message.id as string))
  const tally = chat.report.loss.pictures
  // Each understood item adds exactly one piece, so a shortfall reveals an unknown one. Text,
  // picture and file give 2 pieces for 3 items, and the whole message is dropped rather than
  // carried over in part.
  const isUnderstood = Array.isArray(content) && pieces.length === items.length
  if (!isUnderstood || (pictures.length > 0 && tally.policy !== 'placeholder')) {
    chat.drop(message, 'user content is not plain text (pictures and files are not carried into native chats)')
    return null
  }
  // Reached only by messages that are kept, so this can be lower than `parts`.
  tally.placeholders += pictures.length
  return pieces.join('\n')
}

function countPictures({ id, report }: ChatState, pictures: PictureStatus[], inWindow: boolean): void {
  const tally = report.loss.pictures
  tally.parts += pictures.length
  for (const status of pictures) tally[status]++
  report.pictureChats.add(id)
  if (!inWindow) return
  tally.inWindow += pictures.length
  report.windowPictureChats.add(id)
}

export function reasoningParts(chat: ChatState, message: CapturedMessage): AssistantPart[] {
  if (isFilledText(message.reasoning)) return [{ type: 'thinking', thinking: message.reasoning }]
  chat.drop(message, 'reasoning carries no visible text')
  return []
}

export function textParts(chat: ChatState, message: CapturedMessage): AssistantPart[] {
  const { content } = message
  if (typeof content === 'string') return [{ type: 'text', text: content }]
  if (!Array.isArray(content)) {
    chat.drop(message, 'assistant content is neither text nor a part list')
    return []
  }
  const parts: AssistantPart[] = []
  for (const { type, text } of content.map(fieldsOf)) {
    // Here `drop` reports one part, not the whole message: the text parts around it are still
    // returned.
    if (type === 'text' && typeof text === 'string') parts.push({ type, text })
    else chat.drop(message, `assistant content part ${type} has no native representation`)
  }
  return parts
}

export function callParts(chat: ChatState, message: CapturedMessage): AssistantPart[] {
  const { tool_calls, tool_call } = message
  const parts: AssistantPart[] = []
  // The list wins when it has items; an empty or absent one falls back to the single `tool_call`.
  // Each call is judged by itself, so a bad one doesn't take the others with it.
  for (const call of Array.isArray(tool_calls) && tool_calls.length > 0 ? tool_calls : [tool_call]) {
    const { name, tool_call_id: id, arguments: given } = fieldsOf(call)
    // Arguments may come as JSON text or already parsed. The text `{"a":1}` becomes an object and
    // passes, while `5` parses to a number and is dropped.
    const input = typeof given === 'string' ? parseJson(given) : given
    if (!isFilledText(name) || !isFilledText(id)) chat.drop(message, 'tool call has no name or call ID')
    else if (!isRecord(input)) chat.drop(message, 'tool call arguments are not a JSON object')
    else {
      parts.push({ type: 'toolCall', id, name, arguments: input })
      // Makes the call known to `ToolResults`, which pairs results and answers only with ids found
      // here. A call dropped above stays unknown, and so its results find no match.
      chat.toolNames.set(id, name)
    }
  }
  return parts
}

export function summaryOf(chat: ChatState, message: CapturedMessage) {
  // The message's content stands in when there is no filled summary, but only if it is filled text
  // itself.
  const summary = isFilledText(message.summary) ? message.summary : message.content
  if (!isFilledText(summary)) {
    chat.drop(message, 'summary carries no text')
    return null
  }
  const stats = isRecord(message.compaction_stats) ? message.compaction_stats : null
  const tokens = stats?.context_tokens_before
  // `rowBeginning` writes this number into the row unquoted, so NaN or Infinity would make the
  // line invalid JSON. Numeric text such as "120" isn't finite here and gives 0, as does a
  // negative count.
  return { summary, stats, tokensBefore: Number.isFinite(tokens) ? Math.max(0, tokens as number) : 0 }
}
