export type ReasoningEffort = 'none' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh'

export interface ModelSettings {
  reasoning?: { reasoning_effort?: string | null } | null
  [field: string]: unknown
}

/** An agent as its backend keeps it; fields that only backups read come along unnamed. */
export interface AgentRecord {
  id: string
  name?: string | null
  description?: string | null
  /** A model's handle. */
  model?: string | null
  model_settings?: ModelSettings | null
  llm_config?: { handle?: string | null; context_window?: number | null; [field: string]: unknown } | null
  context_window_limit?: number | null
  /** The stored instructions: "" when emptied, null when there are none of its own. */
  system?: string | null
  /** "role:subagent" marks a helper agent. */
  tags?: string[] | null
  /** The main chat's active messages, in order. */
  message_ids?: string[] | null
  [field: string]: unknown
}

export interface ConversationRecord {
  id: string
  agent_id?: string | null
  /** The title. */
  summary?: string | null
  archived?: boolean | null
  created_at?: string | null
  updated_at?: string | null
  last_message_at?: string | null
  model?: string | null
  model_settings?: ModelSettings | null
  context_window_limit?: number | null
  tags?: string[] | null
  description?: string | null
  in_context_message_ids?: string[] | null
  hidden?: boolean | null
  [field: string]: unknown
}

/** One message record, the same in listings, streams and search. Which fields it has depends on `message_type`. */
export interface MessageRecord {
  id?: string
  /** "user_message", "assistant_message", "reasoning_message", "tool_call_message", "tool_return_message", … */
  message_type: string
  date?: string
  created_at?: string
  role?: string
  /** The id that the sender gave the message. */
  otid?: string | null
  content?: string | MessagePart[] | null
  /** Why an answer broke off; at its end. */
  error?: string
  reasoning?: string | null
  tool_call?: ToolCallRecord | null
  tool_calls?: ToolCallRecord[] | null
  tool_call_id?: string | null
  tool_return?: unknown
  status?: string | null
  approvals?: ApprovalRecord[] | null
  summary?: string | null
  compaction_stats?: Record<string, unknown> | null
  event_type?: string | null
  context_tokens?: number | null
  /** How much the model that answers reads at most; not every backend tells it. */
  context_window?: number | null
  prompt_tokens?: number | null
  completion_tokens?: number | null
  [field: string]: unknown
}

export type MessagePart = { type: string; text?: string; [field: string]: unknown }

export interface ToolCallRecord {
  name?: string | null
  tool_call_id?: string | null
  /** JSON text, or the record itself. */
  arguments?: string | Record<string, unknown> | null
  [field: string]: unknown
}

export interface ApprovalRecord {
  type?: string
  tool_call_id?: string
  approve?: boolean
  reason?: string | null
  tool_return?: unknown
  status?: string
  [field: string]: unknown
}
