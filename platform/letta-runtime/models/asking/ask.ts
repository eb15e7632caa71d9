// Asks a provider's model through the library. A request that is refused for something that can be left out is put again
// without it at once; every other failure goes to the turn, which tries again where the person sees it.
import { hash } from 'node:crypto'
import type { AssistantMessage as LibraryAnswer } from '@earendil-works/pi-ai'
import { normalizeContext } from '@earendil-works/pi-ai/utils/transcript'
import { unlessAborted } from '../../../../ground/unless-aborted.ts'
import { DIGIT_OF_LARGE_MODELS, estimateMessages, estimateTokens } from '../../store/message-size.ts'
import type { AssistantMessage, ImagePart, StoredMessage } from '../../store/store.ts'
import { isNearby } from '../connections/endpoint.ts'
import type { Lessons } from '../listing/model-facts.ts'
import type { ModelList } from '../listing/model-list.ts'
import {
  CutOff,
  type ModelEvent,
  ModelFailure,
  type ModelRequest,
  NO_TOOLS,
  plainText,
  TooLong,
  titleOf,
  UNREADABLE,
} from '../model.ts'
import { cutOffCalls, piecesOf, storedParts, untold } from './answer-pieces.ts'
import { ChatPieces, type ChatRequest, type Chunk, mendRequest } from './chat-dialects.ts'
import { EndWatch, LONGEST_SILENCE } from './endless.ts'
import { explanation, sentence } from './explanation.ts'
import { interfaceOf, levelFor, libraryMessages, libraryModel } from './library-model.ts'
import {
  failureOf,
  lessonIn,
  READABLE_REASONING,
  type Refusal,
  refusesPicture,
  refusesReasoning,
  type Sent,
} from './refusals.ts'
import { sentMessages } from './sent-messages.ts'
import { sentTools } from './sent-tools.ts'
import { WholeCalls } from './whole-calls.ts'
import { Wire } from './wire.ts'
import { asMeant } from './written-parts.ts'

const FEWER_TOOLS =
  'This model takes fewer tools than you have, so some of your connectors’ are missing. When you need one of them, say so: your person can switch off others.'

const OFFLINE = 'the name isn’t found, so this computer may be offline'

const ASLEEP = 'that computer may be off or asleep'

/** By the system's codes. */
const SILENCES: Record<string, string> = {
  ECONNREFUSED: 'nothing is running there',
  ENOTFOUND: OFFLINE,
  EAI_AGAIN: OFFLINE,
  EHOSTUNREACH: ASLEEP,
  EHOSTDOWN: ASLEEP,
  ENETUNREACH: 'this computer has no network',
  UND_ERR_CONNECT_TIMEOUT: 'no connection came about',
  UND_ERR_HEADERS_TIMEOUT: 'it took the question and was silent for five minutes',
  UND_ERR_SOCKET: 'it hung up',
  ECONNRESET: 'it hung up',
}

const MOST_REFUSED = 200
/** Of a model's size: some servers stop a little before it. */
const FULL = 0.95
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** People set round limits. A server may stop a little before one, or count otherwise. */
const isNear = (tokens: number, round: number) => (tokens + 4) % round < 8

/** Whether an answer was cut off where the context ends, and not at a limit of its own. `taken`: by question and answer. */
const showsSize = (taken: number, answer: number) =>
  taken > 1_000 && isNear(taken, 1_024) && !isNear(answer, 128) && !isNear(answer, 100)

const BROKEN_OFF =
  /stream ended|could not parse|not valid JSON|in JSON at|unfinished tool call|finish_reason: error|server-sent event/i

type Content = AssistantMessage['content']

interface Question {
  list: ModelList
  name: string
  request: ModelRequest
  lessons: Lessons
  /** As they were before this question. */
  known: Lessons
  key: string | undefined
  sendsReasoning: boolean
  /** The marks of pictures that it gets no more. */
  hidden: Set<string>
  /** How often pictures were refused. */
  refusedPictures: number
}

export async function* ask(list: ModelList, name: string, request: ModelRequest): AsyncGenerator<ModelEvent> {
  const { endpoint, known } = list
  const keyAfter = (refused?: string) => unlessAborted(endpoint.key(refused), request.signal)
  const lessons = known.lessons(name)
  const question: Question = {
    list,
    name,
    request,
    lessons,
    known: lessons,
    key: await keyAfter(),
    sendsReasoning: true,
    hidden: new Set(lessons.refusedPictures),
    refusedPictures: 0,
  }
  let isRenewed = false
  for (;;) {
    const refused = yield* askOnce(question)
    if (!refused) return
    const { refusal, sent } = refused
    // Our count may be a third too low; that is assumed only when waiting hasn't helped.
    const asked = sizeOf(request, DIGIT_OF_LARGE_MODELS) * (request.attempt > 1 ? 1.5 : 1)
    const failure = failureOf(refusal, endpoint, question.key, asked)
    // Too many bytes, of pictures mostly, say nothing of how many tokens the model takes.
    const isOfBytes = refusal.status === 413 || /\bbytes\b/.test(refusal.body)
    if (failure instanceof TooLong) throw isOfBytes && !failure.size ? failure : learnSize(question, failure)
    const lesson = lessonIn(refusal, sent, question.lessons)
    if (lesson) question.lessons = { ...question.lessons, ...lesson }
    else if (question.sendsReasoning && refusesReasoning(refusal)) question.sendsReasoning = false
    else if (refusesPicture(refusal, sent)) {
      hideLargest(question)
      question.lessons = { ...question.lessons, refusedPictures: [...question.hidden].slice(-MOST_REFUSED) }
    } else if (refusal.status === 401 && !isRenewed) {
      isRenewed = true
      const renewed = await keyAfter(question.key)
      if (renewed === question.key) throw failure
      question.key = renewed
    } else throw failure
  }
}

/** The model has answered, so what was left out or changed for it is remembered. `learnSize` remembers its size. */
function remember({ list, name, lessons, known }: Question): void {
  const { window: _, ...helped } = lessons
  if (lessons !== known) list.known.learn(name, helped)
}

const markOf = ({ data }: ImagePart) => hash('sha256', data).slice(0, 16)

const picturesIn = (messages: ModelRequest['messages']) =>
  messages.flatMap(({ content }) => (Array.isArray(content) ? content.filter(part => part.type === 'image') : []))

/** Nobody says which picture was refused, and mostly it is for its size. Each time twice as many go. */
function hideLargest(question: Question): void {
  const { request, hidden } = question
  const left = picturesIn(request.messages)
    .filter(picture => !hidden.has(markOf(picture)))
    .sort((one, other) => other.data.length - one.data.length)
  for (const picture of left.slice(0, 2 ** question.refusedPictures++)) hidden.add(markOf(picture))
}

/** In tokens. */
const sizeOf = ({ system, tools, messages }: ModelRequest, digit?: number) =>
  estimateTokens(system + JSON.stringify(tools)) + estimateMessages(messages, digit)

function learnSize({ list: { known }, name, request }: Question, failure: TooLong): TooLong {
  if (failure.size) known.learn(name, { window: failure.size })
  else if (!known.listed(name).window) {
    // The refusal doesn't name the model's size, but it is less than what was just sent.
    known.learn(name, { window: Math.min(sizeOf(request), known.window(name)) })
  }
  return failure
}

/** Gives the refusal when it came before the first word. */
async function* askOnce(question: Question): AsyncGenerator<ModelEvent, { refusal: Refusal; sent: Sent } | undefined> {
  const { list, name, request, lessons, key } = question
  const { endpoint, known } = list
  const model = libraryModel(list, name, lessons)
  const { context, messages, sent } = contextFor(question, model)
  const wire = new Wire(endpoint, key, model.api)
  const chat = model.api === 'openai-completions' ? new ChatPieces(lessons.thinksFirst) : undefined
  const calls = new WholeCalls()
  const reasoning = levelFor(model, request.effort)
  const ending = new AbortController()
  let endless: string | undefined
  const stream = (await interfaceOf(model)).streamSimple(model, context, {
    // Of a plan's token the library reads the account; any other key is put in on the wire.
    apiKey: endpoint.vendor === 'openai-codex' ? key! : 'sk-on-the-wire',
    fetch: wire.fetch,
    signal: AbortSignal.any([request.signal, ending.signal]),
    maxRetries: 0,
    transport: 'sse',
    cacheRetention: 'short',
    // The vendors' clients give up after ten minutes.
    ...(isNearby(list.address) && { timeoutMs: LONGEST_TIMER_MS }),
    ...(reasoning && { reasoning }),
    onProviderStreamEvent(event: unknown) {
      if (chat) {
        chat.mend(event as Chunk)
        // A vendor ends it itself, and may send nothing else while its model thinks.
        if (chat.silent < LONGEST_SILENCE || endpoint.vendor) return
        endless ??= 'went on without a word'
        ending.abort()
      } else if (model.api === 'anthropic-messages') calls.read(event as object)
    },
    onPayload(payload) {
      if (chat) sent.fields = mendRequest(payload as ChatRequest, messages, name, lessons.without ?? [])
      else sent.fields = mendReasoning(payload as Reasoning, lessons.without ?? [])
      // What grows comes last: so each request begins with the whole of the one before.
      const { messages: chatSoFar, input, ...settings } = payload as Record<string, unknown>
      return { ...settings, ...(input ? { input } : { messages: chatSoFar }) }
    },
  })
  const watch = new EndWatch(known.window(name))
  const watched = async function* () {
    for await (const event of stream) {
      if ('delta' in event && !endless) endless = watch.take(event.delta, event.type === 'toolcall_delta')
      if (endless) ending.abort()
      else yield event
    }
  }
  const told: string[] = []
  try {
    for await (const piece of piecesOf(watched())) {
      told[piece.at] = (told[piece.at] ?? '') + piece.text
      yield piece
    }
  } finally {
    // Whoever reads no further wants no more of it.
    ending.abort()
  }
  const answer = await stream.result()
  if (endless) {
    const why = `${titleOf(name)} ${endless}, and was stopped.`
    const parts = storedParts(answer, request.chat ?? request.messages)
    if (parts.filter(({ type }) => type === 'toolCall').length !== 1) throw new CutOff(why)
    // What it was writing may well be possible in fewer words.
    yield { type: 'whole', content: cutOffCalls(parts), api: model.api, cutOff: why }
    return undefined
  }
  request.signal.throwIfAborted()
  if (wire.refusal) return { refusal: wire.refusal, sent }
  if (wire.silence) {
    const where = URL.parse(list.address)?.host
    const why = SILENCES[wire.silence] ?? explanation(wire.silence, [key])
    const said = sentence(`${endpoint.title} doesn’t answer at ${where}`, why)
    throw new ModelFailure(said, { retryable: true, isOffline: why === OFFLINE })
  }

  const written = storedParts(answer, request.chat ?? request.messages)
  const rest = chat?.rest()
  if (rest) written.push({ type: 'text', text: rest })
  yield* untold(written, told)
  const content = chat ? meant(written, answer.stopReason === 'length', chat, question) : written
  const isOther = content !== written
  chat?.sign(content)
  const { input, cacheRead, cacheWrite, output } = answer.usage
  const read = input + cacheRead + cacheWrite
  yield { type: 'usage', input: read, output }
  const failure = failureIn(answer, wire, calls, question)
  if (failure && !(failure instanceof CutOff)) throw failure instanceof TooLong ? learnSize(question, failure) : failure
  remember(question)
  const isFull = failure !== undefined && (await lackedRoom(question, read, output))
  // Words that the person has already read stay, though they break off. Else the question can be asked again with more room.
  if (isFull && content.every(isSilent))
    throw new TooLong(failure.message, { why: '', size: undefined, needed: undefined })
  if (failure && content.some(({ type }) => type === 'toolCall')) {
    yield { type: 'whole', content: cutOffCalls(content), api: model.api, cutOff: failure.message }
    return undefined
  }
  if (failure) {
    yield { type: 'whole', content, api: model.api }
    throw failure
  }
  // The server was given more room since it last refused.
  if (read + output > (lessons.window ?? Infinity)) known.learn(name, { window: undefined })
  const effort = answer.providerThinkingLevel
  yield { type: 'whole', content, api: model.api, ...(effort && { note: { effort } }), ...(isOther && { isOther }) }
  return undefined
}

const isSilent = (part: Content[number]) =>
  part.type === 'thinking' || (part.type === 'text' && part.text.trim() === '')

/** Whether an answer was cut off where the context is full, and the next has more room. */
async function lackedRoom({ list, name, request }: Question, read: number, output: number): Promise<boolean> {
  const taken = read + output
  const { known, server } = list
  const before = known.window(name)
  // The server may have loaded the model just now, with a smaller context than the list had named.
  if (server) await list.look(true)
  // Many model servers at home never say how large the context is: only an answer that breaks off there shows it.
  if (!known.listed(name).window && isNearby(list.address) && showsSize(taken, output))
    known.learn(name, { window: taken })
  const window = known.window(name)
  return taken > window * FULL && (window < before || estimateMessages(request.messages) > window / 3)
}

/** What a server gave as text and was something else, or the reverse. The next answer is read so from its beginning. */
function meant(written: Content, isCutOff: boolean, chat: ChatPieces, { list, name, request }: Question) {
  let said = written
  if (chat.tookAllForThoughts) {
    // They may have been just that, and the length was reached before their end.
    if (isCutOff) return written
    list.known.learn(name, { thinksFirst: false })
    said = written.map(part => (part.type === 'thinking' ? { type: 'text' as const, text: part.thinking } : part))
  }
  // The vendors know their models' templates.
  if (list.endpoint.vendor) return said
  const content = asMeant(
    said,
    request.tools.map(tool => tool.name),
    wordsOfOthers(request.messages),
  )
  const hadThoughts = written.some(({ type }) => type === 'thinking')
  if (!hadThoughts && content.some(({ type }) => type === 'thinking')) list.known.learn(name, { thinksFirst: true })
  return content
}

/** Without the results that only repeat a call of the model's own, which couldn't be read. */
function wordsOfOthers(messages: StoredMessage[]): string[] {
  const calls = messages.flatMap(message => (message.role === 'assistant' ? message.content : []))
  const unread = new Set(calls.map(part => (part.type === 'toolCall' && part.arguments[UNREADABLE] ? part.id : '')))
  return messages
    .filter(message => message.role === 'user' || (message.role === 'toolResult' && !unread.has(message.toolCallId)))
    .map(plainText)
}

type Reasoning = { reasoning?: { summary?: string } }

/** OpenAI lets only organisations that it has verified read the reasoning. Gives the optional fields that are left. */
function mendReasoning({ reasoning }: Reasoning, without: string[]): string[] {
  if (without.includes(READABLE_REASONING)) delete reasoning?.summary
  return reasoning?.summary ? [READABLE_REASONING] : []
}

function contextFor(question: Question, model: ReturnType<typeof libraryModel>) {
  const { list, name, request, lessons, sendsReasoning } = question
  const listed = list.known.listed(name)
  const takesTools = (lessons.tools ?? listed.tools) !== false
  const read = takesTools ? request.messages : (request.withoutTools?.(request.messages) ?? request.messages)
  const isHidden = (picture: ImagePart) => question.hidden.size > 0 && question.hidden.has(markOf(picture))
  const pictures = picturesIn(read).filter(picture => !isHidden(picture))
  // The person asks about the newest.
  const shown = new Set(pictures.toReversed().slice(0, lessons.mostPictures))
  const messages = sentMessages(read, {
    isOwn: answer =>
      sendsReasoning && answer.api === model.api && answer.provider === list.endpoint.name && answer.model === name,
    takesTools,
    sees: picture => (lessons.pictures ?? listed.pictures) !== false && shown.has(picture),
  })
  const tools = takesTools ? request.tools.slice(0, lessons.mostTools) : []
  const context = normalizeContext({
    systemPrompt:
      tools.length < request.tools.length
        ? `${request.system}\n\n${takesTools ? FEWER_TOOLS : NO_TOOLS}`
        : request.system,
    messages: libraryMessages(messages, model),
    tools: sentTools(tools, lessons.plainTools),
  })
  const hasPictures = messages.some(({ content }) => Array.isArray(content) && content.some(isPicture))
  const sent: Sent = { api: model.api, hasTools: tools.length > 0, hasPictures, fields: [] }
  return { context, messages, sent }
}

const isPicture = ({ type }: { type: string }) => type === 'image'

/** Why an answer that began is not a whole one. */
function failureIn(answer: LibraryAnswer, wire: Wire, calls: WholeCalls, { list: { endpoint }, name, key }: Question) {
  const { stopReason, rawStopReason = '', errorMessage = '' } = answer
  if (stopReason === 'length')
    return new CutOff(`The answer was cut off: ${titleOf(name)} reached the length that it may write.`)
  if (/content_filter|refusal|sensitive|safety|prohibited/i.test(rawStopReason)) {
    const why = rawStopReason === 'refusal' ? explanation(errorMessage, [key]) : ''
    const said = sentence(`${endpoint.title} stopped the answer with its content filter`, why)
    return new ModelFailure(said, { isOfQuestion: true })
  }
  const told = stopReason === 'error' && wire.failure
  if (told) return failureOf(told, endpoint, key)
  const hasNoEnd = answer.api === 'openai-completions' && stopReason !== 'error' && !rawStopReason && !wire.sawEnd
  if (wire.isBroken || hasNoEnd || !calls.areWhole || BROKEN_OFF.test(errorMessage)) {
    return new ModelFailure(`${endpoint.title} broke off its answer.`, { retryable: true })
  }
  return stopReason === 'error' ? failureOf({ body: errorMessage }, endpoint, key) : undefined
}
