// Many servers speak OpenAI's chat interface, and no two alike. What the library doesn't know of their habits is mended
// here: in each piece before it reads it, and in each request after it has made it.
import type { AssistantMessage, StoredMessage } from '../../store/store.ts'
import { ThinkTags } from './think-tags.ts'

/** In place of a signature: how the reasoning came, and so how it goes back. */
const IN_TAGS = 'think-tags'
const IN_PARTS = 'content-parts'
/** Gemini's word for a call that another model made. */
const NO_SIGNATURE = 'skip_thought_signature_validator'

const REASONING_FIELDS = ['reasoning_content', 'reasoning', 'reasoning_text', 'reasoning_details']
/** A request does without these. */
const OPTIONAL_FIELDS = ['stream_options', 'reasoning_effort', 'thinking', 'extra_content', ...REASONING_FIELDS]
const FINISH_REASONS: Record<string, string> = {
  eos: 'stop',
  eos_token: 'stop',
  end_turn: 'stop',
  stop_sequence: 'stop',
  tool_call: 'tool_calls',
  tool_use: 'tool_calls',
  model_length: 'length',
  max_tokens: 'length',
}

type ContentPart = { type?: string; text?: string; thinking?: string | ContentPart[] }

interface Call {
  index?: number
  id?: string
  function?: { name?: string; arguments?: unknown }
  extra_content?: { google?: { thought_signature?: string } }
}

interface ChatMessage {
  content?: string | ContentPart[] | null
  tool_calls?: Call[] | null
  [field: string]: unknown
}

export interface Chunk {
  choices?: { delta?: ChatMessage; message?: ChatMessage; finish_reason?: string | null }[]
}

const textIn = (parts: string | ContentPart[] = []): string =>
  typeof parts === 'string' ? parts : parts.map(part => part.text ?? '').join('')

const isEmpty = (part: unknown) => String(part ?? '') === ''

/** Reads the pieces of one answer. */
export class ChatPieces {
  private readonly tags: ThinkTags
  private readonly calls: { index: number | undefined; id: string | undefined; signature?: string }[] = []
  private cameInParts = false
  /** So many pieces in a row had nothing that anybody could read. */
  silent = 0

  constructor(thinksFirst = false) {
    this.tags = new ThinkTags(thinksFirst)
  }

  get tookAllForThoughts(): boolean {
    return this.tags.tookAllForThoughts
  }

  /** Changes the piece into the form that OpenAI itself sends. */
  mend(chunk: Chunk | null): void {
    const choice = chunk?.choices?.[0]
    if (!choice) return
    const reason = choice.finish_reason?.toLowerCase()
    if (reason) choice.finish_reason = FINISH_REASONS[reason] ?? reason
    choice.delta ??= {}
    const { delta } = choice
    const parts = Array.isArray(delta.content) ? delta.content : []
    const inParts = parts.map(part => textIn(part.thinking)).join('')
    this.cameInParts ||= inParts !== ''
    const refusal = typeof delta.refusal === 'string' ? delta.refusal : ''
    const { thinking, text } = this.tags.take(textIn(delta.content ?? '') + refusal, Boolean(reason))
    delta.content = text
    if (inParts || thinking) delta.reasoning_content = inParts + thinking
    const isSilent = [text, delta.tool_calls, ...REASONING_FIELDS.map(field => delta[field])].every(isEmpty)
    this.silent = isSilent ? this.silent + 1 : 0
    for (const call of delta.tool_calls ?? []) this.mendCall(call)
  }

  /** What was held back of an answer that ended without a reason. */
  rest = () => this.tags.take('', true).text

  /** Puts into the answer what has to go back with it. */
  sign(content: AssistantMessage['content']): void {
    const form = this.cameInParts ? IN_PARTS : this.tags.wereUsed ? IN_TAGS : undefined
    for (const part of content) if (part.type === 'thinking' && form) part.thinkingSignature = form
    for (const [index, call] of content.filter(part => part.type === 'toolCall').entries()) {
      const signature = this.calls[index]?.signature
      if (signature) call.thoughtSignature = signature
    }
  }

  /** Some servers number no call, and some give every call the number 0. */
  private mendCall(call: Call): void {
    const { index, id, function: called } = call
    let at = this.calls.length - 1
    if (typeof index === 'number') {
      at = this.calls.findLastIndex(known => known.index === index)
      if (id && called?.name && this.calls[at]?.id && this.calls[at]?.id !== id) at = -1
    } else if (id) at = this.calls.findLastIndex(known => known.id === id)
    else if (called?.name) at = -1
    if (at < 0) at = this.calls.push({ index, id }) - 1
    call.index = at
    // The library would join two calls that have one id.
    if (this.calls.some((known, place) => place < at && known.id === id)) delete call.id
    const signature = call.extra_content?.google?.thought_signature
    if (signature) this.calls[at]!.signature = signature
    if (called?.arguments && typeof called.arguments === 'object') called.arguments = JSON.stringify(called.arguments)
  }
}

/** The one JSON answer of a server that doesn't stream, as a stream. */
export function asStream(answer: Chunk): string {
  const choices = answer.choices?.map(({ message, ...choice }) => ({ delta: message, ...choice }))
  return `data: ${JSON.stringify({ ...answer, choices })}\n\ndata: [DONE]\n\n`
}

export type ChatRequest = { messages: ChatMessage[] } & Record<string, unknown>

/** Gives the optional fields that the request has afterwards. `sent`: the messages that it was made from. */
export function mendRequest(request: ChatRequest, sent: StoredMessage[], model: string, without: string[]): string[] {
  // A server knows best how long its answers may be, and some hold back credit for all that is asked for.
  delete request.max_tokens
  delete request.max_completion_tokens
  const answers = new Map<string | undefined, AssistantMessage>()
  for (const message of sent) {
    if (message.role === 'assistant') answers.set(message.content.find(part => part.type === 'toolCall')?.id, message)
  }
  for (const message of request.messages) {
    const answer = message.tool_calls?.[0] && answers.get(message.tool_calls[0].id)
    if (answer) sendBack(message, answer, model)
  }
  const calls = request.messages.flatMap(message => message.tool_calls ?? [])
  const places = [request, ...request.messages, ...calls] as Record<string, unknown>[]
  for (const field of without) for (const place of places) delete place[field]
  return OPTIONAL_FIELDS.filter(field => places.some(place => place[field] !== undefined))
}

/** A model goes on after its calls only with the reasoning that led to them. */
function sendBack(message: ChatMessage, { content }: AssistantMessage, model: string): void {
  for (const [index, { thoughtSignature }] of content.filter(part => part.type === 'toolCall').entries()) {
    const isNeeded = index === 0 && /^(?:models\/)?gemini-[3-9]/.test(model)
    const thought_signature = thoughtSignature ?? (isNeeded ? NO_SIGNATURE : undefined)
    if (thought_signature) message.tool_calls![index]!.extra_content = { google: { thought_signature } }
  }
  const thought = content.find(part => part.type === 'thinking')
  const text = textIn(message.content ?? '')
  if (thought?.thinkingSignature === IN_TAGS) message.content = `<think>${thought.thinking}</think>${text}`
  else if (thought?.thinkingSignature === IN_PARTS) {
    const thinking = { type: 'thinking', thinking: [{ type: 'text', text: thought.thinking }] }
    message.content = text ? [thinking, { type: 'text', text }] : [thinking]
  }
}
