// What the runtime tells its clients unasked.
import type { Json, Scope } from './frames.ts'

export type LoopState =
  | 'SENDING_API_REQUEST'
  | 'WAITING_FOR_API_RESPONSE'
  | 'PROCESSING_API_RESPONSE'
  | 'RETRYING_API_REQUEST'
  | 'WAITING_ON_APPROVAL'
  | 'EXECUTING_CLIENT_SIDE_TOOL'
  | 'EXECUTING_COMMAND'
  | 'WAITING_ON_INPUT'

export interface LoopStatusFrame {
  type: 'update_loop_status'
  runtime: Scope
  loop_status: { status: LoopState; active_run_ids: string[]; executing_tool_call_ids: string[] }
}

export interface QueueFrame {
  type: 'update_queue'
  runtime: Scope
  queue: { id: string; otid: string | null; kind: string }[]
}

export interface Subagent {
  subagent_id: string
  subagent_type: string
  description: string
  prompt: string
  status: 'pending' | 'running' | 'completed' | 'failed' | 'cancelled'
  model: string
  is_background: boolean
  start_time: number
  duration_ms: number
  tool_calls: number
  total_tokens: number
  error: string | null
  conversation_id: string | null
}

export interface SubagentFrame {
  type: 'update_subagent_state'
  runtime: Scope
  subagents: Subagent[]
}

export interface DeviceStatusFrame {
  type: 'update_device_status'
  runtime: Scope
  device_status: Json
}

export interface MemoryUpdatedFrame {
  type: 'memory_updated'
  agent_id?: string
  affected_paths: string[]
}

/**
 * What a turn streams. Text comes in pieces: every delta of one message has the same `id`, and `content` or `reasoning`
 * holds the next piece alone. All other records come whole, with the id that the history lists later.
 */
export interface StreamDeltaFrame {
  type: 'stream_delta'
  runtime: Scope
  delta: Delta
  /** The delta belongs to this subagent, not to the chat itself. */
  subagent_id?: string
}

export type Delta =
  | (Json & { message_type: string; id: string })
  /**
   * The model is asked again: everything that this turn streamed since its user message comes afresh. `activity`: what is
   * done meanwhile, where it isn't that.
   */
  | { message_type: 'retry'; attempt: number; max_attempts: number; message: string; activity?: string }
  /** A failure on the way; the turn may still end well. */
  | { message_type: 'error_message'; message: string; error_detail: string }
  | { message_type: 'slash_command_end'; command_id: string; input: string; output: string; success: boolean }

/** A tool call waits for permission. Answered by `input` with the same `request_id` in its payload. */
export interface ControlRequestFrame {
  type: 'control_request'
  request_id: string
  runtime: Scope
  request: {
    subtype: 'can_use_tool'
    tool_name: string
    tool_call_id: string
    input: Json
    permission_suggestions: { id: string; text: string }[]
    /** What the person is asked about, where the tool's name and the input wouldn't tell them. */
    title?: string
    /** Where a path among the arguments really leads, when that is another place than the one it names. */
    leads_to?: string[]
  }
}

/** The approval is settled (answered by somebody, or its turn was stopped). */
export interface ControlCancelFrame {
  type: 'control_cancel'
  request_id: string
  runtime: Scope
}

/** A client-side tool is to run; the socket that gave it gets this and sends `external_tool_result`. */
export interface ExternalToolCallFrame {
  type: 'external_tool_call'
  request_id: string
  runtime: Scope
  tool_call_id: string
  /** The earlier calls that the model had before it, with their whole results, when it made this one. */
  known_calls: string[]
  tool_name: string
  input: Json
}

/** The turn was stopped: the tool's cancel signal fires. A result that comes all the same is still taken. */
export interface ExternalToolCancelFrame {
  type: 'external_tool_cancel'
  request_id: string
  runtime: Scope
  tool_call_id: string
}

/**
 * A reply ended. `otids` names the messages that it answered (one that waited in the queue is in a later frame), so a
 * session knows the end of its own message.
 */
export interface TurnFinishedFrame {
  type: 'turn_finished'
  runtime: Scope
  success: boolean
  stop_reason: 'end_turn' | 'cancelled' | 'error'
  error: string | null
  error_detail: string | null
  run_ids: string[]
  otids: string[]
}

/** Work begins for which no session lends tools. Answered by `tools_lent`. */
export interface ToolsWantedFrame {
  type: 'tools_wanted'
  request_id: string
  runtime: Scope
  /** Nobody is there to ask again, so what is slow is worth a wait. */
  scheduled?: boolean
}

/** A companion calls `MessageChannel`. */
export interface ChannelCallFrame {
  type: 'channel_call'
  request_id: string
  agent_id: string
  input: Json
  /** Of a guest's turn; with `origin_only` no other chat may be reached. */
  origin?: Json
  origin_only?: boolean
  /** The turn has read what strangers wrote. */
  heard_strangers?: boolean
  /**
   * Nothing is sent. With a schedule it is "refused" when it leads neither to the person's own chat nor to one of the
   * companion's that the schedule's words name by its id; strangers may write in all others.
   */
  only_look?: { schedule?: string }
}

/** The turn was stopped: what of the call hasn't left yet isn't sent any more. */
export interface ChannelCallCancelFrame {
  type: 'channel_call_cancel'
  request_id: string
}

/** To the gateway, of each message of a guest: that it waits for the person, and how it ended. */
export interface GuestStateFrame {
  type: 'guest_state'
  agent_id: string
  origin: Json
  /** "unfinished": what they were told isn't all. "done": the companion ended its turn, with or without an answer. */
  state: 'waits' | 'unfinished' | 'done' | 'unanswered'
}

export type PushedFrame =
  | LoopStatusFrame
  | QueueFrame
  | SubagentFrame
  | DeviceStatusFrame
  | MemoryUpdatedFrame
  | StreamDeltaFrame
  | ControlRequestFrame
  | ControlCancelFrame
  | ExternalToolCallFrame
  | ExternalToolCancelFrame
  | TurnFinishedFrame
  | ToolsWantedFrame
