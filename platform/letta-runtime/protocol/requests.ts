// What clients ask of the runtime, and what they answer to its calls.
import type { Json, PermissionMode, Scope } from './frames.ts'

// ---- Server and sessions -------------------------------------------------------------------------------

/** Reply: `protocol_version`, `letta_code_version`, `backend` ("local" or "api"). */
export interface ServerInfoRequest {
  type: 'server_info'
  request_id: string
}

/** Before the reply the state of the chat is pushed: loop status, queue, and subagents when there are any. */
export interface SyncRequest {
  type: 'sync'
  request_id: string
  runtime: Scope
  recover_approvals: boolean
  resume_interrupted_turn?: boolean
  /** Push `update_device_status` as well. */
  force_device_status?: boolean
}

/**
 * Opens a session on a chat. `conversation_id` may stand alone: the reply's `runtime` names the agent.
 * Client-side tools of an earlier session of the chat end here, unless `preserve_skill_sources` is true (an observer,
 * which changes nothing and gets the chat's approvals too).
 */
export interface RuntimeStartRequest {
  type: 'runtime_start'
  request_id: string
  /** Empty when only the conversation is known. */
  agent_id: string
  conversation_id: string
  /**
   * The application, on a line that doesn't tell it: that of an account's session. A mode is for all that it has begun here,
   * since it can't know what still goes on.
   */
  client_info?: { id: string; permission_mode?: PermissionMode | undefined }
  force_device_status?: boolean
  /** The state frames (and with `recover_approvals` the open approvals) come before the reply; always so here. */
  wait_for_replay?: boolean
  /** Absent = unchanged; a chat begins in "standard". */
  mode?: PermissionMode
  cwd?: string
  execution_settings?: {
    /** A handle, or the id of a model entry. Stays on the conversation, as does the effort. */
    model?: string
    reasoning_effort?: string
    /**
     * The only tools that may be offered; an empty list offers none, absent = no limit. With a list, it and the mode
     * hold for the turns that this session begins, and leave the chat as it was.
     */
    allowed_tools?: string[]
  }
  workspace_sandbox?: unknown
  skill_sources?: string[]
  bundled_skills?: boolean
  recover_approvals?: boolean
  preserve_skill_sources?: boolean
}

export interface ExternalTool {
  name: string
  label?: string
  description: string
  /** JSON Schema of the arguments. */
  parameters: Json
  /**
   * False: no call changes a file of the client's computer. True: a program does that may change any. "if told": it only
   * reads, and at most saves what it read to a file that a call names.
   */
  changesFiles?: boolean | 'if told'
  /** In which it may look for a relative path. */
  folders?: string[]
  /** The client would allow every call by itself, so nobody is asked. */
  needsNoPermission?: boolean
  /**
   * What a call leaves behind. The same again would leave an "entry" or a "text" twice; a text has its place among others, and
   * may be wanted again after them. A "removal" takes back the entry whose `id` it is given. A "question" waits for an answer,
   * and may be put again after it. "nothing": the same again changes nothing more. When absent, a call may send or change
   * anything.
   */
  leaves?: 'entry' | 'text' | 'removal' | 'question' | 'nothing'
}

/** The session's client-side tools, the whole list each time. The runtime calls them with `external_tool_call`. */
export interface ExternalToolsUpdate {
  type: 'runtime_external_tools_update'
  request_id: string
  runtime: Scope
  tools: ExternalTool[]
}

/**
 * The result of a client-side tool. It may come long after the turn: then it becomes a `<task-notification>` message.
 * Not answered by a `_response` frame.
 */
export interface ExternalToolResult {
  type: 'external_tool_result'
  /** That of the `external_tool_call`. */
  request_id: string
  runtime: Scope
  tool_call_id: string
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string })[]
  is_error: boolean
}

/**
 * From now on this socket lends tools to work that no session stands for, and gets `tools_wanted`. It also runs the calls
 * of tools whose session has been closed since.
 */
export interface LendTools {
  type: 'lend_tools'
  request_id: string
}

/** Not answered by a `_response` frame. */
export interface ToolsLent {
  type: 'tools_lent'
  /** That of the `tools_wanted`. */
  request_id: string
  tools: ExternalTool[]
}

/** The permission mode of the chat, also while a turn runs. */
export interface ChangeDeviceState {
  type: 'change_device_state'
  request_id: string
  runtime: Scope
  mode: PermissionMode
}

export type InputContent =
  | string
  | ({ type: 'text'; text: string } | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } })[]

export type ApprovalDecision =
  | { behavior: 'allow'; updated_input: Json | null; selected_permission_suggestion_ids: string[] }
  /** `interrupt` ends the turn after the refusal. */
  | { behavior: 'deny'; message: string; interrupt?: boolean }

/**
 * Somebody who writes from outside, through the channel gateway. Their turn runs in its own mode whatever the chat's is,
 * has none of a session's tools and nothing of what the person allowed for good, and is refused whatever would ask.
 */
export interface Guest {
  mode: PermissionMode
  /**
   * The person has allowed or approved them. Otherwise their turn reaches no other conversation, and of the memory what
   * stands in the prompt alone.
   */
  known: boolean
  /** Where the message came from; comes back with each `channel_call` of its turn. */
  origin: Json
}

/** The reply says that the runtime took it: a message then begins a turn, or waits in the queue. */
export interface InputRequest {
  type: 'input'
  request_id: string
  runtime: Scope
  payload: // `again`: it may have been sent before; the chat takes it unless it has one with this `otid`.
  // `sent_at`: when a guest wrote it, in milliseconds. `unasked`: the application says it by itself, while the person may
  // be away, and its turn may write to them on Telegram and Discord as a schedule's may. `optional`: with that, the
  // companion may leave it without a word.
    | {
        kind: 'message'
        content: InputContent
        otid: string
        guest?: Guest
        again?: boolean
        sent_at?: number
        unasked?: boolean
        optional?: boolean
      }
    | { kind: 'approval_response'; request_id: string; decision: ApprovalDecision }
}

/**
 * Stops the turn with its tools. Messages still in the queue are stored without an answer. `turn_finished` follows;
 * the reply comes once the turn is over.
 */
export interface AbortRequest {
  type: 'abort'
  request_id: string
  runtime: Scope
}

/**
 * Every open approval of the chat is pushed again, as the same `control_request`, before the reply; its `recovered` says
 * how many.
 */
export interface RecoverApprovalsRequest {
  type: 'recover_approvals'
  request_id: string
  runtime: Scope
}

// ---- The channel gateway -----------------------------------------------------------------------------------------

/** Every bot that has a companion, the whole list each time. Its sender gets the `channel_call`s from now on. */
export interface ChannelOffer {
  type: 'channel_offer'
  request_id: string
  bots: { agent_id: string; channel: string; account_id: string; name: string }[]
}

/** Whose messages wait or are being answered: `guests` of {`agent_id`} and what a `Guest` has. */
export interface GuestsList {
  type: 'guests_list'
  request_id: string
}

/** The person has chosen another mode for those who write there. It holds from their next tool call on. */
export interface GuestsChangeMode {
  type: 'guests_change_mode'
  request_id: string
  origins: Json[]
  mode: PermissionMode
}

/** These aren't answered any more: what waits of them is kept without an answer, and a running turn ends. */
export interface GuestsDismiss {
  type: 'guests_dismiss'
  request_id: string
  origins: Json[]
}

/** Not answered by a `_response` frame. */
export interface ChannelCallResult {
  type: 'channel_call_result'
  request_id: string
  /** "unknown": the platform may have taken it. */
  outcome: 'done' | 'refused' | 'unknown'
  text: string
  /** Of a call that only looks: where it leads, always in the same words. */
  chat?: string
  /** The same for the person, where its name is known. */
  name?: string | undefined
}

// ---- Agents and conversations --------------------------------------------------------------------------

export interface AgentListRequest {
  type: 'agent_list'
  request_id: string
  /** `after` is an agent's id. Newest first. Reply: `agents`. */
  query: { limit?: number; after?: string }
}
/** Reply: `agent`, and `in_context_message_ids` of its main chat. */
export interface AgentRetrieveRequest {
  type: 'agent_retrieve'
  request_id: string
  agent_id: string
}
/** Reply: `agent`. An unknown model fails with "unknown model: <handle>". */
export interface AgentCreateRequest {
  type: 'agent_create'
  request_id: string
  body: {
    name: string
    model?: string
    /** Become files of the agent's memory. */
    memory?: { label: string; value: string; description?: string }[]
    /** Absent or null = the managed default prompt. */
    system?: string | null
    description?: string
    tags?: string[]
    hidden?: boolean
  }
}
/** Reply: `agent`. Only the given fields change. */
export interface AgentUpdateRequest {
  type: 'agent_update'
  request_id: string
  agent_id: string
  body: {
    name?: string
    description?: string
    model?: string
    model_settings?: Json
    system?: string | null
    context_window_limit?: number | null
    tags?: string[]
  }
}
export interface AgentDeleteRequest {
  type: 'agent_delete'
  request_id: string
  agent_id: string
}

/** Reply: `conversations`. */
export interface ConversationListRequest {
  type: 'conversation_list'
  request_id: string
  query: {
    agent_id: string
    limit?: number
    after?: string
    order?: 'asc' | 'desc'
    archive_status?: 'all' | 'archived'
    include_hidden?: boolean
  }
}
/** Reply: `conversation`. `agent_id` is needed for a main chat alone. */
export interface ConversationRetrieveRequest {
  type: 'conversation_retrieve'
  request_id: string
  conversation_id: string
  agent_id?: string
}
/** Reply: `conversation`. */
export interface ConversationCreateRequest {
  type: 'conversation_create'
  request_id: string
  body: { agent_id: string; summary?: string; model?: string; system?: string; hidden?: boolean; tags?: string[] }
}
/** Reply: `conversation`. Only the given fields change; null clears the context window limit. */
export interface ConversationUpdateRequest {
  type: 'conversation_update'
  request_id: string
  conversation_id: string
  body: {
    agent_id?: string
    summary?: string
    archived?: boolean
    context_window_limit?: number | null
    model?: string
    model_settings?: Json
  }
}
/** Reply: `conversation`, the new one with the copied history. */
export interface ConversationForkRequest {
  type: 'conversation_fork'
  request_id: string
  conversation_id: string
  body: { agent_id?: string }
}
/** Reply: `messages`, `has_more`, and `next_before` while there are older ones. */
export interface MessagesListRequest {
  type: 'conversation_messages_list'
  request_id: string
  conversation_id: string
  query: { agent_id?: string; limit: number; order: 'asc' | 'desc'; before?: string; after?: string }
}

/** Reply: `output`. The end may be told before it by a `slash_command_end` delta. */
export interface ExecuteCommandRequest {
  type: 'execute_command'
  request_id: string
  command_id: string
  runtime: Scope
  args?: string
}

export type Request =
  | ServerInfoRequest
  | SyncRequest
  | RuntimeStartRequest
  | ExternalToolsUpdate
  | ExternalToolResult
  | LendTools
  | ToolsLent
  | ChangeDeviceState
  | InputRequest
  | AbortRequest
  | RecoverApprovalsRequest
  | ChannelOffer
  | ChannelCallResult
  | GuestsList
  | GuestsChangeMode
  | GuestsDismiss
  | AgentListRequest
  | AgentRetrieveRequest
  | AgentCreateRequest
  | AgentUpdateRequest
  | AgentDeleteRequest
  | ConversationListRequest
  | ConversationRetrieveRequest
  | ConversationCreateRequest
  | ConversationUpdateRequest
  | ConversationForkRequest
  | MessagesListRequest
  | ExecuteCommandRequest
