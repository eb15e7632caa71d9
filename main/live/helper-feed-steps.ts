// How the runtime's news of a helper become its record.
import type { ChatHelper, HelperStep } from '../../bridge/records/chat.ts'
import { isRecord } from '../../ground/is-record.ts'

/**
 * Beyond this the oldest step goes.
 */
const MAX_STEPS = 150
/**
 * Calls keep their beginning, texts their end.
 */
const MAX_CALL = 600
const MAX_TEXT = 1200

/** Says nothing about what the helper does. */
const SILENT = ['ping', 'usage_statistics', 'stop_reason']

type Told = Record<string, unknown>

/**
 * A helper may be heard of through a streamed step before any list names it, so each field has a
 * value that works until an entry tells more.
 */
export const newHelper = (id: string, now: number): ChatHelper => ({
  id,
  type: 'helper',
  description: '',
  prompt: '',
  status: 'running',
  model: null,
  background: false,
  startedAt: now,
  durationMs: null,
  toolCalls: 0,
  totalTokens: null,
  error: null,
  conversationId: null,
  steps: [],
  updatedAt: now,
})

/** Takes over an entry of the runtime's list; what the entry leaves out stays as it was. */
export function foldEntry(helper: ChatHelper, entry: Told, now: number): void {
  const { tool_calls: toolCalls } = entry
  // The new values are all worked out before any is assigned, so `errorAfter` still sees the
  // status from before this entry. An empty text counts as told and replaces the old one.
  Object.assign(helper, {
    type: text(entry.subagent_type) ?? helper.type,
    description: text(entry.description) ?? helper.description,
    prompt: text(entry.prompt) ?? helper.prompt,
    error: errorAfter(helper, entry.error),
    status: text(entry.status) ?? helper.status,
    model: text(entry.model) ?? helper.model,
    conversationId: text(entry.conversation_id) ?? helper.conversationId,
    background: entry.is_background === true,
    startedAt: number(entry.start_time) ?? helper.startedAt,
    durationMs: number(entry.duration_ms) ?? helper.durationMs,
    totalTokens: number(entry.total_tokens) ?? helper.totalTokens,
    toolCalls: (Array.isArray(toolCalls) ? toolCalls.length : number(toolCalls)) ?? helper.toolCalls,
    updatedAt: now,
  })
}

/**
 * A text replaces the error and null clears it. When the entry says nothing, the old error stays,
 * except for an `unobserved` helper: its error only told that the live status was lost, which this
 * news disproves.
 */
function errorAfter({ status, error }: ChatHelper, told: unknown): string | null {
  if (typeof told === 'string') return told
  return told === null || status === 'unobserved' ? null : error
}

/** Whether a streamed message can be a step, or part of one. */
export const speaksOfWork = ({ message_type: type }: Told) => typeof type === 'string' && !SILENT.includes(type)

/** Takes in one streamed message; gives whether it changed the helper. */
export function foldStep(helper: ChatHelper, delta: Told, now: number): boolean {
  const changed = takeIn(helper, delta, now)
  // News that changes nothing leaves the time as it was.
  if (changed) helper.updatedAt = now
  return changed
}

function takeIn(helper: ChatHelper, delta: Told, now: number): boolean {
  switch (delta.message_type) {
    case 'tool_call_message':
    case 'approval_request_message':
      return takeCall(helper, delta, now)
    case 'tool_return_message': {
      // The result of an unknown call adds no step and counts as no change.
      const step = toolStep(helper, delta.tool_call_id)
      if (step) step.failed = delta.status === 'error'
      return step !== undefined
    }
    case 'assistant_message':
      return takeText(helper, 'text', delta, now)
    case 'reasoning_message':
      return takeText(helper, 'thought', delta, now)
    case 'retry':
      // All that stays comes afresh.
      helper.steps = []
      return true
    default:
      return false
  }
}

/** The arguments of a call may come in several pieces. */
function takeCall(helper: ChatHelper, { tool_call: single, tool_calls: several }: Told, now: number): boolean {
  const call = single ?? (Array.isArray(several) ? several[0] : undefined)
  if (!isRecord(call) || typeof call.name !== 'string') return false
  const id = text(call.tool_call_id) ?? text(call.id)
  // Arguments come as an object or as text. Only text can be continued by a later piece, so an
  // object is turned into JSON first.
  const args = isRecord(call.arguments) ? JSON.stringify(call.arguments) : (text(call.arguments) ?? '')
  // Without an id nothing matches, since each step's id is a text, and the call becomes a step of
  // its own.
  const known = toolStep(helper, id)
  // Cut from the front: 400 characters followed by 400 more leave the first 400 and 200 of the
  // second piece.
  if (known) known.detail = (known.detail + args).slice(0, MAX_CALL)
  else add(helper, { kind: 'tool', id: id ?? String(now), name: call.name, detail: args.slice(0, MAX_CALL), at: now })
  return true
}

function takeText(helper: ChatHelper, kind: 'text' | 'thought', delta: Told, now: number): boolean {
  const piece = text(delta.content) ?? text(delta.reasoning) ?? ''
  const last = helper.steps.at(-1)
  // Pieces join only while no other kind of step comes between; the ids aren't compared. The end
  // is kept: 1000 characters and 1000 more leave the last 200 of the first piece and all of the
  // second.
  if (last?.kind === kind) last.detail = (last.detail + piece).slice(-MAX_TEXT)
  else add(helper, { kind, id: text(delta.id) ?? String(now), name: '', detail: piece.slice(-MAX_TEXT), at: now })
  return true
}

const toolStep = ({ steps }: ChatHelper, id: unknown) => steps.find(step => step.kind === 'tool' && step.id === id)

function add({ steps }: ChatHelper, step: HelperStep): void {
  steps.push(step)
  // One step is added at a time, so removing one is enough to stay within the limit.
  if (steps.length > MAX_STEPS) steps.shift()
}

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
/**
 * `Number.isFinite` converts nothing, so a numeric text, NaN and infinity count as left out.
 */
const number = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined)
