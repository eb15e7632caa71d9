// Any server that speaks the OpenAI chat interface: a provider with the person's key, or a model server on this machine.
import { randomUUID } from 'node:crypto'
import type { StoredMessage } from '../store/store.ts'
import { type Model, type ModelEvent, ModelFailure, type ModelRequest } from './model.ts'

/**
 * Where a server is and how it is addressed. `providerId` decides on the headers, while
 * `providerName` stands in handles and in the sentences for the person.
 */
export interface Endpoint {
  /** Up to and including "/v1", without a slash at its end. */
  baseUrl: string
  /**
   * Left out for a server that asks for none; then no header for it is sent.
   */
  apiKey?: string | undefined
  providerId: string
  providerName: string
}

/**
 * Makes no request by itself. `answer` is a generator, so the server is asked only when somebody
 * begins to read the events.
 */
export function openAiModel(endpoint: Endpoint, name: string, contextWindow: number): Model {
  return {
    handle: `${endpoint.providerName}/${name}`,
    api: 'openai-completions',
    provider: endpoint.providerName,
    name,
    contextWindow,
    answer: request => answer(endpoint, name, request),
  }
}

/**
 * An empty key counts as none. For `anthropic` the key goes out in both forms, as a bearer token
 * and as `x-api-key`.
 */
export function headersFor(endpoint: Endpoint): Record<string, string> {
  const { apiKey, providerId } = endpoint
  if (!apiKey) return {}
  const bearer = { Authorization: `Bearer ${apiKey}` }
  return providerId === 'anthropic' ? { ...bearer, 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' } : bearer
}

/** Others refuse a request that names an effort, which a companion may still have from its former model. */
export const takesEffort = (model: string) => /(?:^|\/)(?:o\d|gpt-[5-9])/.test(model)

/**
 * Asks once and passes on the stream. Text and thoughts are yielded as they arrive, but tool calls
 * only after the stream has ended properly, since their arguments come in pieces. It doesn't try
 * again itself: it throws a `ModelFailure` whose `retryable` tells the caller whether that makes
 * sense.
 */
async function* answer(endpoint: Endpoint, name: string, request: ModelRequest): AsyncGenerator<ModelEvent> {
  const body = {
    model: name,
    stream: true,
    stream_options: { include_usage: true },
    messages: toChat(request.system, request.messages),
    ...(request.tools.length > 0 && {
      tools: request.tools.map(({ name, description, parameters }) => ({
        type: 'function',
        function: { name, description, parameters },
      })),
    }),
    ...(request.effort && request.effort !== 'none' && takesEffort(name) && { reasoning_effort: request.effort }),
  }
  const response = await fetch(`${endpoint.baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headersFor(endpoint) },
    body: JSON.stringify(body),
    signal: request.signal,
  }).catch(error => {
    // An abort also makes `fetch` reject. It is thrown on as it is, or a stopped answer would look
    // like a server that can't be reached and is worth another try.
    request.signal.throwIfAborted()
    throw new ModelFailure(`${endpoint.providerName} can't be reached at ${endpoint.baseUrl}.`, {
      retryable: true,
      detail: String(error.cause?.message ?? error.message),
    })
  })
  if (!response.ok) throw await refusal(endpoint, response)

  // The calls by their index in the answer. A `Map` keeps the order in which they first appeared,
  // and they are yielded in that order.
  const calls = new Map<number, { id: string; name: string; arguments: string }>()
  let finished = false
  for await (const data of events(response.body!, request.signal)) {
    if (data === '[DONE]') {
      finished = true
      break
    }
    const chunk = JSON.parse(data) as Chunk
    if (chunk.error) throw failureOf(endpoint, chunk.error.message ?? 'The model failed.')
    const choice = chunk.choices?.[0]
    const delta = choice?.delta
    // Servers use one of two names for the thoughts.
    const thought = delta?.reasoning_content ?? delta?.reasoning
    if (thought) yield { type: 'thinking', text: thought }
    if (delta?.content) yield { type: 'text', text: delta.content }
    for (const piece of delta?.tool_calls ?? []) {
      // A piece without an index gets the next free number, and so begins a call of its own.
      const index = piece.index ?? calls.size
      const call = calls.get(index) ?? { id: '', name: '', arguments: '' }
      calls.set(index, call)
      // The id is replaced, while name and arguments are added to: `{"pa` and then `th":"."}` make
      // `{"path":"."}`.
      if (piece.id) call.id = piece.id
      if (piece.function?.name) call.name += piece.function.name
      if (piece.function?.arguments) call.arguments += piece.function.arguments
    }
    // The reading goes on after this, because the usage may come in a later chunk that has no
    // choices.
    if (choice?.finish_reason) finished = true
    if (chunk.usage) {
      yield { type: 'usage', input: chunk.usage.prompt_tokens ?? 0, output: chunk.usage.completion_tokens ?? 0 }
    }
  }
  // Neither `[DONE]` nor a finish reason was seen, so the calls may be incomplete and none is
  // yielded. Text that came before has already gone out.
  if (!finished) throw new ModelFailure(`${endpoint.providerName} broke off its answer.`, { retryable: true })
  const known = callIds(request.messages)
  for (const { id, name, arguments: input } of calls.values()) {
    // Some servers begin to count anew with each answer, but a call is told apart by its id for good.
    const isNew = id !== '' && !known.has(id)
    // Added within the loop, so that an id that occurs twice in the same answer is replaced the
    // second time too.
    known.add(id)
    yield { type: 'toolCall', id: isNew ? id : `call-${randomUUID()}`, name, arguments: parse(input) }
  }
}

/**
 * Ids are collected from the tool results, not from the calls in the assistant's messages.
 */
const callIds = (messages: StoredMessage[]) =>
  new Set(messages.flatMap(message => (message.role === 'toolResult' ? [message.toolCallId] : [])))

/**
 * Nearly everything is optional or may be `null`, so the reader has to allow for chunks with only
 * an error, only a usage or an empty `choices`.
 */
interface Chunk {
  error?: { message?: string }
  choices?: {
    delta?: {
      content?: string | null
      reasoning_content?: string | null
      reasoning?: string | null
      tool_calls?: { index?: number; id?: string; function?: { name?: string; arguments?: string } }[]
    }
    finish_reason?: string | null
  }[]
  usage?: { prompt_tokens?: number; completion_tokens?: number } | null
}

/** The tool itself tells the model what is wrong with arguments that aren't a JSON record. */
function parse(text: string): Record<string, unknown> {
  // A tool without parameters may be called with no argument text at all, which is no mistake.
  if (text.trim() === '') return {}
  try {
    const value = JSON.parse(text)
    // JSON that isn't a record falls through to the end: `[1]` becomes `{ unreadable_arguments:
    // '[1]' }`, just like text that can't be parsed.
    if (value && typeof value === 'object' && !Array.isArray(value)) return value
  } catch {}
  return { unreadable_arguments: text }
}

/** The data of each server-sent event. */
async function* events(body: ReadableStream<Uint8Array>, signal: AbortSignal): AsyncGenerator<string> {
  // One decoder for the whole stream: with `stream: true` it holds back the bytes of a character
  // that is split between two pieces.
  const decoder = new TextDecoder()
  let rest = ''
  try {
    for await (const piece of body) {
      const parts = (rest + decoder.decode(piece, { stream: true })).split(/\r?\n/)
      // The last part may be half a line, so it waits for the next piece. After `data: a\nda` the
      // first line goes out and `da` is kept.
      rest = parts.pop()!
      // Blank lines, comments and other fields of the events are skipped. Each `data:` line is
      // yielded by itself.
      for (const line of parts) if (line.startsWith('data:')) yield line.slice(5).trim()
    }
  } catch (error) {
    signal.throwIfAborted()
    if (error instanceof ModelFailure) throw error
    throw new ModelFailure('The connection to the model broke off.', { retryable: true, detail: String(error) })
  }
  // The last line may have come without a line break after it.
  if (rest.startsWith('data:')) yield rest.slice(5).trim()
}

async function refusal(endpoint: Endpoint, response: Response): Promise<ModelFailure> {
  const text = await response.text().catch(() => '')
  // Used if the body isn't JSON or has no message in it, and cut so that a whole error page
  // doesn't end up in the sentence.
  let said = text.slice(0, 500)
  try {
    const body = JSON.parse(text)
    said = body.error?.message ?? body.message ?? body.error ?? said
  } catch {}
  // A timeout, too many requests and faults of the server may pass. Others, such as a refused key,
  // would only be repeated.
  const retryable = response.status === 408 || response.status === 429 || response.status >= 500
  // A missing header gives 0 and a date gives `NaN`; neither is above 0, so no wait is passed on.
  // `1` becomes 1,000 ms.
  const after = Number(response.headers.get('retry-after'))
  const reason =
    response.status === 401 || response.status === 403
      ? `${endpoint.providerName} refused the key`
      : `${endpoint.providerName} answered with status ${response.status}`
  return new ModelFailure(said ? `${reason}: ${said}` : `${reason}.`, {
    retryable,
    ...(after > 0 && { retryAfter: after * 1_000 }),
  })
}

/**
 * An error within the stream comes after a good status, so only its wording can tell whether to
 * try again.
 */
const failureOf = (endpoint: Endpoint, message: string) =>
  new ModelFailure(`${endpoint.providerName}: ${message}`, { retryable: /overload|rate.?limit|timeout/i.test(message) })

type ChatMessage = Record<string, unknown>

/**
 * Turns the stored messages into those of the chat interface, in their order. Thoughts are left
 * out, and one stored tool result may add to a later message for its images.
 */
function toChat(system: string, messages: StoredMessage[]): ChatMessage[] {
  const chat: ChatMessage[] = system ? [{ role: 'system', content: system }] : []
  // This interface takes images from the user alone: those of tool results follow after the last result in a row.
  let shown: ChatMessage[] = []
  const flush = () => {
    if (shown.length > 0)
      chat.push({ role: 'user', content: [{ type: 'text', text: 'Images from the tools:' }, ...shown] })
    shown = []
  }
  for (const message of messages) {
    // Results in a row stay together, with no message of the user between them.
    if (message.role !== 'toolResult') flush()
    if (message.role === 'user') {
      chat.push({
        role: 'user',
        content: typeof message.content === 'string' ? message.content : message.content.map(toPart),
      })
    } else if (message.role === 'assistant') {
      const text = message.content.flatMap(part => (part.type === 'text' ? [part.text] : [])).join('')
      const calls = message.content.filter(part => part.type === 'toolCall')
      // What is left of an answer with nothing but thoughts would be an empty message.
      if (text === '' && calls.length === 0) continue
      chat.push({
        role: 'assistant',
        content: text || null,
        ...(calls.length > 0 && {
          tool_calls: calls.map(call => ({
            id: call.id,
            type: 'function',
            function: { name: call.name, arguments: JSON.stringify(call.arguments) },
          })),
        }),
      })
    } else {
      const text = message.content.flatMap(part => (part.type === 'text' ? [part.text] : [])).join('\n')
      // A result may be empty or hold only images, but the call still needs its answer.
      chat.push({ role: 'tool', tool_call_id: message.toolCallId, content: text || '(no output)' })
      shown.push(...message.content.filter(part => part.type === 'image').map(toPart))
    }
  }
  // The messages may end with tool results, whose images would otherwise be lost.
  flush()
  return chat
}

/**
 * Images are sent within the request itself, as a data URL, so the server has nothing to fetch.
 */
const toPart = (part: { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }) =>
  part.type === 'text'
    ? { type: 'text', text: part.text }
    : { type: 'image_url', image_url: { url: `data:${part.mimeType};base64,${part.data}` } }
