import type { StoredMessage } from './store.ts'

// Others read the transcripts and refuse one with a key that they don't know. A caller's extra field must not cost an
// agent its backups.

const KEYS = ['id', 'role', 'content', 'timestamp', 'metadata']
const KEYS_OF_ROLE = {
  user: ['otid'],
  assistant: ['api', 'provider', 'model', 'usage', 'stopReason', 'errorMessage'],
  toolResult: ['toolCallId', 'toolName', 'isError', 'details'],
}
/** Whose message it is says the place where it lies. */
const METADATA_KEYS = ['created_at', 'updated_at', 'provider', 'compaction']

/** The message with the keys that a transcript has room for. */
export function storedForm(message: StoredMessage): StoredMessage {
  const form = only(message, [...KEYS, ...KEYS_OF_ROLE[message.role]])
  if (form.metadata) form.metadata = only(form.metadata, METADATA_KEYS)
  return form
}

function only<T extends object>(value: T, keys: string[]): T {
  return Object.fromEntries(Object.entries(value).filter(([key]) => keys.includes(key))) as T
}
