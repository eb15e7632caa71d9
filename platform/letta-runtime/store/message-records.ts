import type { MessageRecord, StoredMessage, TextPart, ToolCallPart } from './store.ts'

export const INCOMPLETE = '\n\n*(This answer is incomplete.)*'
const UNANSWERED = '*(No answer came.)*'

/** Not thought, and not given to a tool or by one. */
export const isSaid = ({ message_type }: MessageRecord) => ['user_message', 'assistant_message'].includes(message_type)

/**
 * How much of a match in it counts. The thoughts of one long piece of work would push out what was said, also where that
 * has the words in another form, which counts half.
 */
export const searchShare = (record: MessageRecord) => (isSaid(record) ? 1 : 1 / 3)

/** A message from Telegram or Discord may have waited there for hours. */
export const writtenAt = ({ metadata, timestamp }: StoredMessage) => Date.parse(metadata?.created_at ?? '') || timestamp

/** The records of a stored message on the wire: one for each of its parts, at least one. */
export function messageRecords(
  message: StoredMessage,
  recordId: (messageId: string, part: number) => string,
): MessageRecord[] {
  const record = (part: number, message_type: string, fields: Record<string, unknown>): MessageRecord => ({
    id: recordId(message.id, part),
    message_type,
    date: new Date(message.role === 'user' ? writtenAt(message) : message.timestamp).toISOString(),
    ...fields,
  })
  const compaction = message.metadata?.compaction
  if (compaction) {
    const stats = compaction.stats && { compaction_stats: compaction.stats }
    return [record(0, 'summary_message', { summary: compaction.summary, ...stats })]
  }
  if (message.role === 'user') {
    const otid = message.otid === undefined ? {} : { otid: message.otid }
    return [record(0, 'user_message', { content: userContent(message.content), ...otid })]
  }
  if (message.role === 'toolResult') {
    return [
      record(0, 'tool_return_message', {
        tool_call_id: message.toolCallId,
        status: message.isError ? 'error' : 'success',
        tool_return: textOf(message.content),
      }),
    ]
  }
  const records = message.content.flatMap((part, index) => {
    // Sealed reasoning has nothing to read.
    if (part.type === 'thinking')
      return part.thinking ? record(index, 'reasoning_message', { reasoning: part.thinking }) : []
    if (part.type === 'toolCall') return record(index, 'tool_call_message', { tool_call: toolCall(part) })
    return record(index, 'assistant_message', { content: part.text })
  })
  const remark = (message.metadata?.provider as { remark?: string } | undefined)?.remark
  if (remark) records.push(record(message.content.length, 'assistant_message', { content: `\n\n*(${remark})*` }))
  // Else what broke off would read as a whole answer once its failure is no longer shown.
  else if (message.errorMessage) {
    const content = records.length > 0 ? INCOMPLETE : UNANSWERED
    records.push(record(message.content.length, 'assistant_message', { content, error: message.errorMessage }))
  }
  return records.length > 0 ? records : [record(0, 'assistant_message', { content: '' })]
}

function toolCall(part: ToolCallPart) {
  return { name: part.name, tool_call_id: part.id, arguments: JSON.stringify(part.arguments) }
}

function userContent(content: Extract<StoredMessage, { role: 'user' }>['content']) {
  if (typeof content === 'string') return content
  return content.map(part =>
    part.type === 'text'
      ? { type: 'text', text: part.text }
      : { type: 'image', source: { type: 'base64', media_type: part.mimeType, data: part.data } },
  )
}

/** The text of a message's parts, a line break between them. */
export function textOf(content: string | { type: string }[]): string {
  if (typeof content === 'string') return content
  return content
    .filter((part): part is TextPart => part.type === 'text')
    .map(part => part.text)
    .join('\n')
}
