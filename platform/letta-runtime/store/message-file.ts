import { isRecord } from '../../../ground/is-record.ts'
import type { StoredMessage } from './store.ts'

// Others read the transcripts and refuse one with a key or a part that they don't know. What a caller, a mod or a model
// got wrong once must not cost an agent its backups for good.

const KEYS = ['id', 'role', 'content', 'timestamp', 'metadata']
const KEYS_OF_ROLE = {
  user: ['otid'],
  assistant: ['api', 'provider', 'model', 'usage', 'stopReason', 'errorMessage'],
  toolResult: ['toolCallId', 'toolName', 'isError', 'details'],
}
/** Whose message it is says the place where it lies. */
const METADATA_KEYS = ['created_at', 'updated_at', 'provider', 'compaction']
/** The same in a call and in its result, so that they still belong together. */
const UNNAMED = 'unnamed'

type Fields = Record<string, unknown>

/** The message as a transcript has room for it. Every part keeps its place, since records are numbered by it. */
export function storedForm(message: StoredMessage): StoredMessage {
  const { role, content, metadata } = message
  const form: Fields = only(message, [...KEYS, ...KEYS_OF_ROLE[role]])
  form.metadata = isRecord(metadata) ? only(metadata, METADATA_KEYS) : undefined
  if (role !== 'user' || typeof content !== 'string') {
    const parts: unknown[] = Array.isArray(content) ? content : [content ?? '']
    form.content = parts.map(part => storedPart(part, role === 'assistant'))
  }
  if (role === 'assistant') {
    for (const key of ['api', 'provider', 'model']) form[key] = nameOf(form[key])
    if (!isRecord(form.usage)) form.usage = {}
  } else if (role === 'toolResult') {
    for (const key of ['toolCallId', 'toolName']) form[key] = nameOf(form[key])
    form.isError = Boolean(form.isError)
  }
  return form as unknown as StoredMessage
}

function storedPart(part: unknown, isAssistants: boolean): Fields {
  if (!isRecord(part)) return { type: 'text', text: typeof part === 'string' ? part : JSON.stringify(part ?? null) }
  const { type } = part
  if (type === 'text' && typeof part.text === 'string') return part
  if (type === 'thinking' && isAssistants) {
    return typeof part.thinking === 'string' ? part : { ...part, thinking: '' }
  }
  if (type === 'toolCall' && isAssistants) {
    const input = isRecord(part.arguments) ? part.arguments : { input: part.arguments }
    return { ...part, id: nameOf(part.id), name: nameOf(part.name), arguments: input }
  }
  if (type === 'image' && !isAssistants && isFilled(part.data) && isFilled(part.mimeType)) return part
  return { type: 'text', text: type === 'image' && !isFilled(part.data) ? '[An empty picture]' : inWords(part) }
}

/** All that a part says, without the encoded bytes that no model could read as text. */
const inWords = (part: Fields) =>
  JSON.stringify(part, (key, value) =>
    (key === 'data' || key === 'blob') && typeof value === 'string' && value.length > 1000 && !value.includes(' ')
      ? `[${value.length} characters left out]`
      : value,
  )

const isFilled = (value: unknown) => typeof value === 'string' && value !== ''
const nameOf = (value: unknown) => (isFilled(value) ? value : UNNAMED)

const only = (value: object, keys: string[]): Fields =>
  Object.fromEntries(Object.entries(value).filter(([key]) => keys.includes(key)))
