import { isRecord } from '../../../ground/is-record.ts'
import type { Conversation, ConversationFields, Settings } from './store.ts'

/** What a chat's `conversation.json` holds; no other key may stand there. Restored ones lack some. */
export interface ConversationFile extends ConversationFields {
  id: string
  agent_id: string
  in_context_message_ids: string[]
  archived_at?: string | null
  created_at?: string
  updated_at?: string
  last_message_at?: string | null
}

/** What reads `messages.jsonl` needs to know of it. */
export const MANIFEST = { schema_version: 2, message_format: 'pi-session-entry-jsonl', provider_stack: 'pi-ai' }

export const EPOCH = new Date(0).toISOString()

export function conversationOf(file: ConversationFile): Conversation {
  const created_at = file.created_at ?? EPOCH
  return {
    ...file,
    summary: file.summary ?? null,
    description: file.description ?? null,
    archived: file.archived === true,
    archived_at: file.archived_at ?? null,
    created_at,
    updated_at: file.updated_at ?? created_at,
    last_message_at: file.last_message_at ?? null,
    model: file.model ?? null,
    model_settings: file.model_settings ?? null,
    context_window_limit: file.context_window_limit ?? null,
    tags: file.tags ?? [],
    hidden: file.hidden === true,
  }
}

/** The record with the given fields changed; `now` is an ISO time. */
export function changedConversation(file: ConversationFile, fields: ConversationFields, now: string): ConversationFile {
  const { summary, description, archived, model, model_settings, context_window_limit } = fields
  const { tags, hidden, system, name, is_subagent } = fields
  const plain = { summary, description, archived, model, context_window_limit, tags, hidden, system, name, is_subagent }
  const changed: ConversationFile = { ...file, ...given(plain), updated_at: now }
  if (model_settings !== undefined) {
    changed.model_settings = model_settings && mergedSettings(file.model_settings ?? {}, model_settings)
  }
  if (archived !== undefined && archived !== (file.archived === true)) changed.archived_at = archived ? now : null
  return changed
}

/** Without the keys whose value is undefined. */
export function given<T extends object>(fields: T): { [Key in keyof T]?: Exclude<T[Key], undefined> } {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as never
}

/** Settings inside settings are merged too, so that a change of one leaves its neighbours alone. */
export function mergedSettings(old: Settings, changes: Settings): Settings {
  const merged = { ...old }
  for (const [key, value] of Object.entries(changes)) {
    if (value === undefined) continue
    const before = merged[key]
    merged[key] = isRecord(before) && isRecord(value) ? mergedSettings(before, value) : value
  }
  return merged
}
