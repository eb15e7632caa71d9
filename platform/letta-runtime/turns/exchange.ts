// The heart of a turn: the model answers, its tools run, it reads their results, until it has nothing more to call.
// A chat's turn and a subagent's work both go through here.
import { setTimeout as wait } from 'node:timers/promises'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import { NOT_SENT, SENT_IN_PART, saysNothing, staysSilent } from '../channel-reminder.ts'
import {
  CutOff,
  type Model,
  type ModelEvent,
  ModelFailure,
  plainText,
  TooLong,
  type ToolDescription,
} from '../models/model.ts'
import type { Delta, LoopState } from '../protocol/pushed-frames.ts'
import { estimateMessages } from '../store/message-size.ts'
import type { AssistantMessage, Chat, Store, StoredMessage, ToolCallPart } from '../store/store.ts'
import { failureText } from '../system/failure-text.ts'
import type { SeenFiles } from '../tools/seen-files.ts'
import { withSmallerPictures } from '../tools/smaller-pictures.ts'
import type { Tool, ToolKind, ToolResult } from '../tools/tool.ts'
import { CallOrder, changesSomething, type PlaceInOrder } from './call-order.ts'
import { CHANNEL_TOOL, UNCONFIRMED } from './channel-tool.ts'
import { waitedForLoading } from './loading.ts'
import { asCall, asPlainTalk } from './plain-answers.ts'
import { type Caller, failed, hidesSecrets, type ReadyCall, type Refusal, readyCall, SPEAKS } from './ready-call.ts'
import { Repeats } from './repeats.ts'
import { NOT_AWAITED } from './strangers-words.ts'

const MAX_TRIES = 4
const MAX_STEPS = 300
/** Answers in a row that end in the middle of a call. */
const MOST_CUT_OFF = 3
const RETRY_DELAYS = [1_000, 4_000, 10_000]
/** Clients take a turn for dead that says nothing for ten minutes. */
const SIGN_OF_LIFE_MS = 60_000

export interface Exchange extends Caller {
  chat: Chat
  store: Store
  /** As it was found for the running question: what it has answered is kept even when it is gone by then. */
  readonly model: Model
  /** Before each question, since its provider may have been disconnected or changed. */
  findModel(): void
  effort: string | null
  system(): Promise<string>
  /** Anew, in place of those that it has. */
  gatherTools(): Promise<void>
  /** The active messages; grows with the exchange. */
  messages: StoredMessage[]
  /** Where this exchange begins in `messages`. */
  start: number
  /** All that it has added to the chat, in order; a summary may hold some of it by now. */
  added: StoredMessage[]
  /** What of them the model may read. */
  read(): { messages: StoredMessage[]; start: number }
  /** Whether strangers' words are among what this work has read. */
  heardStrangers(): boolean
  seen: SeenFiles
  /** Whether its model knows of all that has changed in the memory since it was told of it. */
  knowsMemory(): Promise<boolean>
  say(delta: Delta): void
  phase(state: LoopState): void
  executing(callId: string, name: string, running: boolean): void
  /** Before each question to the model: the place to compact, and to slip in what came meanwhile. */
  beforeStep(): Promise<void>
  /** The tools as the model has room for them. */
  offered(): ToolDescription[]
  /** What goes along with the messages, in tokens. */
  readonly overhead: number
  /** How much the model reads at most, in tokens. */
  readonly window: number
  /** Where people elsewhere wait for the answer, as the first arguments of the call that sends it. */
  addressee(): object | undefined
  /** Who waits there: whoever has asked, or the person for what a schedule is to send them. */
  awaitedBy(): 'sender' | 'person' | undefined
  /** A schedule began it: after a failure nobody is there to write again. */
  isScheduled: boolean
  /** Nobody has asked, and the companion was told that it needn't speak. */
  maySayNothing: boolean
  /** Kept from the turn that answers them to those that its helpers' reports begin. */
  told: Told
  /** From now on, if the turn fails before it says anything more, whoever has asked is told so. */
  owesMore(): void
  /** Where the answer belongs, when the model can't make that call itself. */
  sendsTo(): object | undefined
  /** The messages as the model has room for them. */
  fitting(): StoredMessage[]
  /** After a refusal for length; fails when no more room can be made. */
  makeRoom(refusal: TooLong): Promise<void>
  /** What is being streamed now, so that a crash doesn't lose it; null when it is stored. */
  draft(message: AssistantMessage | null): void
  /** What the person has read of an answer that broke off, while another is asked for. */
  brokenOff?: AssistantMessage | undefined
  /** The person finds it in their chat, where nobody else reads it. */
  isTheirs: boolean
  /** What the person should know beside the answer; said once. */
  remark(): string | undefined
  /** Has the runtime write a message of its own into the chat. */
  notify(text: string): void
  /** The person refused a call and wants the turn to end with it. */
  interrupt(): void
}

type GivenResults = Map<string, Extract<ModelEvent, { type: 'toolCall' }>>

const NOT_WHOLE =
  'Nothing was done: your answer reached the length that it may have before this call was whole. Do it in smaller steps, a long file part by part.'

const NOT_ENDED = 'The turn was stopped before this tool had finished.'
const NOT_BEGUN = 'Nothing was done: the turn was stopped before this call began.'

export async function converse(exchange: Exchange): Promise<void> {
  const repeats = new Repeats()
  let cutOffs = 0
  let isReminded = false
  let { told } = exchange
  const living = setInterval(() => exchange.say({ message_type: 'ping', id: 'ping' }), SIGN_OF_LIFE_MS)
  try {
    for (let step = 0; ; step++) {
      if (told !== 'all') exchange.owesMore()
      exchange.signal.throwIfAborted()
      await exchange.beforeStep()
      const { message, given, cutOff, isSent } = await answerWithRetries(exchange)
      const calls = message.content.filter(part => part.type === 'toolCall')
      // After its tools a model may have nothing to add, and a script may mean to say nothing.
      if (step === 0 && calls.length === 0 && exchange.model.limits && plainText(message).trim() === '') {
        if (exchange.maySayNothing)
          return await append(exchange, leaveAtThat(exchange.messages, exchange.store, NOT_AWAITED), true)
        throw endedWithoutAnswer(exchange)
      }
      const { title } = exchange.model
      if (calls.length === 0 && repeats.hasUnsent)
        await giveUp(exchange, `${title} had more to send than one turn may, and the rest wasn’t sent.`)
      const said = plainText(message).trim()
      // “Nothing to send” means silence when it is all that is said; after the reminder, also with a reason beside it.
      const isSilent = isReminded ? staysSilent(said) : saysNothing(said)
      const unsent = calls.length === 0 && !isSilent && unsentOf(exchange, said, told)
      if (unsent && isReminded) return unsent === 'all' ? await endUnsent(exchange) : undefined
      if (unsent) {
        isReminded = true
        const reminder = { id: exchange.store.newMessageId(), role: 'user', content: NOT_SENT, timestamp: Date.now() }
        await append(exchange, [reminder as StoredMessage], true)
        continue
      }
      if (calls.length === 0) return await closeSilent(exchange)
      const leaveOut = (why: string) =>
        append(
          exchange,
          calls.map(call => toolResult(exchange.store, call, failed(why))),
        )
      if (step >= MAX_STEPS) {
        await leaveOut(NOT_BEGUN)
        await giveUp(exchange, `The model went on calling tools; it was stopped after ${MAX_STEPS} steps.`)
      }
      cutOffs = cutOff ? cutOffs + 1 : 0
      if (cutOff) {
        await leaveOut(NOT_WHOLE)
        if (cutOffs === MOST_CUT_OFF) await giveUp(exchange, cutOff)
        continue
      }
      exchange.phase('EXECUTING_CLIENT_SIDE_TOOL')
      await repeats.findChats(calls, exchange.tools, exchange.contextFor, exchange.addressee())
      const order = new CallOrder()
      const before = exchange.messages.length
      const outcomes = await Promise.allSettled(
        calls.map(call => {
          const tool = exchange.tools.find(({ name }) => name === call.name)
          // People read a companion's messages in the order in which they are sent.
          const place = order.next(call.name === CHANNEL_TOOL || (tool !== undefined && changesSomething(tool)))
          return runCall(exchange, call, given.get(call.id), repeats, place).finally(place.leave)
        }),
      )
      const broken = outcomes.find(outcome => outcome.status === 'rejected')
      if (broken) throw broken.reason
      const sent = sentBy(calls, exchange.messages.slice(before))
      if (sent.some(repeats.isAnswer)) told = 'all'
      // What has reached them is no answer: a reaction at most.
      else if (sent.length > 0 && told === 'nothing') told = 'less'
      if (told === 'all' && calls.some(call => looksFurther(call, exchange.tools))) told = 'less'
      if (isSent) return unsentOf(exchange, '', told) === 'all' ? await endUnsent(exchange) : undefined
      const circle = repeats.endAnswer(calls)
      if (circle?.isSaid)
        return await remark(exchange, `${title} went on repeating what it had done already, and was stopped.`)
      if (circle) await giveUp(exchange, `${title} went on making the same call of ${circle.name}, and was stopped.`)
    }
  } finally {
    // What a helper reports is always news.
    exchange.told = told === 'all' ? 'less' : told
    clearInterval(living)
    const reason = exchange.signal.aborted ? NOT_ENDED : 'The turn ended first.'
    await append(exchange, closeOpenCalls(exchange.messages, exchange.store, reason))
  }
}

/** The model was at work, and would have gone on for good. */
export class GivenUp extends ModelFailure {}

/** Ends a turn whose model would go on. */
async function giveUp(exchange: Exchange, why: string): Promise<never> {
  // Those who listen now get the failure itself.
  await remark(exchange, why, true)
  exchange.owesMore()
  throw new GivenUp(why)
}

/** Why a turn is stopped when the runtime ends: what it had said must not read as a whole answer. */
export const CLOSED = new Error('The runtime was closed before this answer had ended.')

/** A tool call that has no result yet lies within the last so many tokens of a chat. */
export const LATEST = 100_000

/** Results for calls that never got one: without them no model takes the conversation any more. */
export function closeOpenCalls(messages: StoredMessage[], store: Store, reason: string): StoredMessage[] {
  const answered = new Set(messages.flatMap(message => (message.role === 'toolResult' ? [message.toolCallId] : [])))
  const calls = messages.flatMap(message =>
    message.role === 'assistant' ? message.content.filter(part => part.type === 'toolCall') : [],
  )
  return calls
    .filter(call => !answered.has(call.id))
    .map(call => toolResult(store, call, failed(call.name === CHANNEL_TOOL ? UNCONFIRMED : reason)))
}

/**
 * For a turn that failed before its answer had a word. Whoever opens the chat later reads that none came; models are
 * never given an empty answer.
 */
export function closeUnanswered(messages: StoredMessage[], store: Store, errorMessage: string): StoredMessage[] {
  const last = messages.at(-1)
  // Of a thought that broke off, the chat tells so already.
  if (!isUnanswered(messages) || (last?.role === 'assistant' && last.errorMessage)) return []
  const unnamed = { api: 'none', provider: 'none', model: 'none', usage: {} }
  const failed = { stopReason: 'error', errorMessage, timestamp: Date.now() }
  return [{ id: store.newMessageId(), role: 'assistant', content: [], ...unnamed, ...failed }]
}

/** `why` nothing more comes of it: with the next message the model would else take up again what is no longer wanted. */
export function leaveAtThat(messages: StoredMessage[], store: Store, why: string): StoredMessage[] {
  if (!isUnanswered(messages)) return []
  return [{ id: store.newMessageId(), role: 'user', content: why, timestamp: Date.now() }]
}

function isUnanswered(messages: StoredMessage[]): boolean {
  const last = messages.at(-1)
  return last !== undefined && (last.role !== 'assistant' || isThoughtAlone(last))
}

/** What people elsewhere know of the turn. "less": they have no answer yet, or it has looked further since. */
export type Told = 'nothing' | 'all' | 'less'

/** After these a model mostly says no more than that it is done. */
const WRITES: ToolKind[] = ['memory', 'edit']

function looksFurther(call: ToolCallPart, tools: Tool[]): boolean {
  const tool = tools.find(({ name }) => name === call.name)
  return tool !== undefined && tool.name !== CHANNEL_TOOL && !WRITES.includes(tool.kind)
}

/** Which of the calls have reached people, at least in part. */
function sentBy(calls: ToolCallPart[], results: StoredMessage[]): ToolCallPart[] {
  const left = results.flatMap(result => {
    if (result.role !== 'toolResult' || result.toolName !== CHANNEL_TOOL) return []
    const hasLeft = !result.isError || [UNCONFIRMED, SENT_IN_PART].some(sent => plainText(result).includes(sent))
    return hasLeft ? result.toolCallId : []
  })
  return calls.filter(({ id }) => left.includes(id))
}

/**
 * What somebody elsewhere waits for and hasn't got. Many a model just answers, gives up after a refused send, or sends "One
 * moment", looks something up, and then only says what it has found.
 */
function unsentOf({ awaitedBy, model }: Exchange, said: string, told: Told): 'all' | 'rest' | undefined {
  // A script says what it means to.
  if (!model.limits || !awaitedBy()) return undefined
  if (told === 'nothing') return 'all'
  return said !== '' && told !== 'all' ? 'rest' : undefined
}

/** The sender is told that no answer comes; what a schedule has done stands in its history. */
async function endUnsent(exchange: Exchange): Promise<void> {
  if (exchange.awaitedBy() !== 'sender') return
  const why = `${exchange.model.title} didn’t send its answer, so whoever asked has none.`
  await remark(exchange, why, true)
  throw new ModelFailure(why)
}

const isThoughtAlone = ({ content }: AssistantMessage) =>
  content.length > 0 &&
  content.every(part => part.type === 'thinking' || (part.type === 'text' && part.text.trim() === ''))

/** A model may have nothing to add to its last tool; but a question that got no word at all looks like a fault. */
async function closeSilent(exchange: Exchange): Promise<void> {
  const { messages, start, model, tools, isTheirs, maySayNothing } = exchange
  const turn = messages.slice(start)
  // Behind it there may be a thought.
  const last = turn.findLast(message => message.role === 'toolResult')
  const kind = last && tools.find(({ name }) => name === last.toolName)?.kind
  if (maySayNothing || !isTheirs || !model.limits) return
  if (!kind || kind === 'client' || SPEAKS.includes(last.toolName)) return
  if (turn.some(message => message.role === 'assistant' && plainText(message).trim() !== '')) return
  await remark(exchange, `${model.title} ended its turn without a word.`)
}

/** For the person, beside what the model said. */
async function remark(exchange: Exchange, text: string, alreadyTold = false): Promise<void> {
  const { model, store } = exchange
  const by = { api: model.api, provider: model.provider, model: model.name, usage: {}, stopReason: 'stop' }
  const message = { id: store.newMessageId(), ...by, timestamp: Date.now(), metadata: { provider: { remark: text } } }
  await append(exchange, [{ role: 'assistant', content: [], ...message }], alreadyTold)
}

const toolResult = (store: Store, call: ToolCallPart, { content, isError = false }: ToolResult): StoredMessage => ({
  id: store.newMessageId(),
  role: 'toolResult',
  toolCallId: call.id,
  toolName: call.name,
  content,
  isError,
  timestamp: Date.now(),
})

/** Stores messages and tells them. */
export async function append(exchange: Exchange, messages: StoredMessage[], alreadyTold = false): Promise<void> {
  if (messages.length === 0) return
  await exchange.store.appendMessages(exchange.chat, messages)
  exchange.messages.push(...messages)
  exchange.added.push(...messages)
  if (!alreadyTold) for (const message of messages) tell(exchange, message)
}

const tell = (exchange: Exchange, message: StoredMessage) => {
  for (const record of exchange.store.messageRecords(message)) exchange.say(record)
}

async function answerWithRetries(exchange: Exchange) {
  exchange.brokenOff = undefined
  const keepBrokenOff = async (error: unknown) => {
    const { brokenOff } = exchange
    if (brokenOff) await append(exchange, [asIncomplete(exchange, brokenOff, error)])
  }
  try {
    const answer = await askUntilAnswered(exchange)
    // One without a word takes the place of nothing.
    if (!answer.message.content.some(showsSomething)) await keepBrokenOff(endedWithoutAnswer(exchange))
    return answer
  } catch (error) {
    await keepBrokenOff(error)
    throw error
  }
}

const endedWithoutAnswer = ({ model }: Exchange) =>
  new ModelFailure(`${model.title} ended its turn without an answer.`, { isOfQuestion: true })

async function askUntilAnswered(exchange: Exchange) {
  const began = Date.now()
  const isAsked = exchange.messages.at(-1)?.role === 'user'
  let isLoading = false
  for (let attempt = 0; ; ) {
    exchange.findModel()
    if (!isLoading && exchange.model.limits?.loadsFirst) {
      tellLoading(exchange)
      isLoading = true
    }
    try {
      const answer = await answerOnce(exchange, attempt, isLoading)
      // Now and then a model ends before its first word, or with its thoughts, and mostly finds words the next time.
      const { model, maySayNothing } = exchange
      const hasWords = answer.message.content.some(part => part.type !== 'thinking' && showsSomething(part))
      if (hasWords || attempt > 0 || !isAsked || maySayNothing || !model.limits) return answer
      attempt++
    } catch (error) {
      exchange.signal.throwIfAborted()
      if (error instanceof TooLong) {
        await exchange.makeRoom(error)
        continue
      }
      const isOffline = error instanceof ModelFailure && error.isOffline
      const loads = () => {
        if (isLoading) return
        isLoading = true
        if (isOffline) tellRetry(exchange, 0, error, 'Waiting for the network')
        else tellLoading(exchange)
      }
      if (await waitedForLoading(error, began, exchange.signal, loads, exchange.isScheduled)) {
        // Without a network, the application reached none of its connectors on the web either.
        if (isOffline) await exchange.gatherTools()
        continue
      }
      isLoading = false
      if (!(error instanceof ModelFailure && error.retryable) || attempt + 1 >= MAX_TRIES) throw error
      tellRetry(exchange, attempt, error)
      await wait(error.retryAfter ?? RETRY_DELAYS[attempt]!, undefined, { signal: exchange.signal })
      // A server that has crashed has to load it again.
      await exchange.model.limits?.prepare(exchange.signal, () => tellLoading(exchange))
      attempt++
    }
  }
}

export function tellLoading(exchange: Exchange): void {
  // It is loaded once the other answer is whole.
  if (exchange.model.limits?.isTaken)
    tellRetry(exchange, 0, { message: 'Another model’s answer comes first.' }, 'Waiting for the model')
  else tellRetry(exchange, 0, { message: 'The model is being loaded.' }, 'Loading the model')
}

export const tellSummarising = (exchange: Exchange) =>
  tellRetry(exchange, 0, { message: 'Older messages are being summarised.' }, 'Summarising older messages')

/** Clients drop what was streamed of this turn, so all that stays in the chat is told again. */
function tellRetry(exchange: Exchange, attempt: number, { message }: { message: string }, activity?: string): void {
  exchange.phase('RETRYING_API_REQUEST')
  const attempts = { attempt: attempt + 1, max_attempts: MAX_TRIES - 1 }
  exchange.say({ message_type: 'retry', ...attempts, message, ...(activity && { activity }) })
  for (const message of exchange.added) tell(exchange, message)
}

async function answerOnce(
  exchange: Exchange,
  attempt: number,
  isLoading: boolean,
): Promise<{ message: AssistantMessage; given: GivenResults; cutOff: string | undefined; isSent: boolean }> {
  const { store, model, signal } = exchange
  const message: AssistantMessage = {
    id: store.newMessageId(),
    role: 'assistant',
    content: [],
    api: model.api,
    provider: model.provider,
    model: model.name,
    usage: {},
    stopReason: 'stop',
    timestamp: Date.now(),
  }
  const date = new Date(message.timestamp).toISOString()
  const given: GivenResults = new Map()
  let usage = { input: 0, output: 0 }
  let cutOff: string | undefined
  let isOther = false
  let call: AssistantMessage['content'] | undefined
  const sending = (isCutOff = false) => {
    const to = exchange.sendsTo()
    const isSilent = !exchange.awaitedBy() && staysSilent(plainText(message))
    return to && !isSilent ? asCall(message, to, isCutOff) : undefined
  }
  // A server that is still loading refuses at once, and its state isn't to flicker.
  if (!isLoading) exchange.phase('SENDING_API_REQUEST')
  const system = await exchange.system()
  if (!isLoading) exchange.phase('WAITING_FOR_API_RESPONSE')
  const isSilent = isLoading && model.limits?.loadsFirst === true
  const messages = exchange.fitting()
  const taken = isSilent ? undefined : setTimeout(() => exchange.phase('WAITING_FOR_API_RESPONSE'), 1_000)
  try {
    const events = model.answer({
      system,
      messages,
      chat: exchange.messages,
      tools: exchange.offered(),
      withoutTools: asPlainTalk,
      effort: exchange.effort,
      attempt,
      signal,
    })
    for await (const event of events) {
      signal.throwIfAborted()
      clearTimeout(taken)
      // Clients say of the one that the companion thinks, and of the other that it writes.
      exchange.phase(event.type === 'thinking' ? 'WAITING_FOR_API_RESPONSE' : 'PROCESSING_API_RESPONSE')
      if (event.type === 'usage') usage = event
      else if (event.type === 'notice') exchange.notify(event.text)
      else if (event.type === 'whole') {
        message.content = event.content
        message.api = event.api
        cutOff = event.cutOff
        isOther = event.isOther === true
        if (event.note) message.metadata = { provider: event.note }
      } else if (event.type === 'toolCall') {
        message.content.push({ type: 'toolCall', id: event.id, name: event.name, arguments: event.arguments })
        if (event.result || event.asks) given.set(event.id, event)
      } else addText(exchange, message, date, event)
    }
    call = sending()
  } catch (error) {
    // Whoever waits elsewhere for an answer would get nothing of it.
    if (error instanceof CutOff) call = sending(true)
    if (!call) {
      await keepPiece(exchange, message, error, attempt)
      throw error
    }
  } finally {
    clearTimeout(taken)
  }
  if (call) {
    message.content = call
    isOther = true
  }
  message.usage = { ...usage, totalTokens: usage.input + usage.output, overhead: exchange.overhead }
  if (message.content.some(part => part.type === 'toolCall')) message.stopReason = cutOff ? 'length' : 'toolUse'
  if (hasSaidSomething(message)) {
    const remark = message.stopReason === 'stop' && exchange.remark()
    if (remark) message.metadata = { provider: { ...(message.metadata?.provider as object), remark } }
    await append(exchange, [message], true)
    if (isOther)
      tellRetry(exchange, attempt, { message: 'The answer reads otherwise now that it is whole.' }, 'Thinking')
    else tellRest(exchange, message)
  }
  exchange.draft(null)
  const total = usage.input + usage.output || exchange.overhead + estimateMessages([...messages, message])
  exchange.say({
    message_type: 'usage_statistics',
    id: `${message.id}-usage`,
    context_tokens: total,
    context_window: exchange.window,
    prompt_tokens: usage.input,
    completion_tokens: usage.output,
  })
  return { message, given, cutOff, isSent: call !== undefined }
}

function addText(
  exchange: Exchange,
  message: AssistantMessage,
  date: string,
  { type, text, at }: Extract<ModelEvent, { type: 'text' | 'thinking' }>,
): void {
  const { content } = message
  const place = at ?? (content.at(-1)?.type === type ? content.length - 1 : content.length)
  // Parts that show nothing yet keep their places, by which the others are known.
  while (content.length < place) content.push({ type: 'thinking', thinking: '' })
  const part = content[place]
  if (type === 'text') content[place] = { type, text: (part?.type === type ? part.text : '') + text }
  else content[place] = { type, thinking: (part?.type === type ? part.thinking : '') + text }
  const id = exchange.store.recordId(message.id, place)
  exchange.say(
    type === 'text'
      ? { id, message_type: 'assistant_message', date, content: text }
      : { id, message_type: 'reasoning_message', date, reasoning: text },
  )
  exchange.draft(message)
}

const wordsOf = (part: AssistantMessage['content'][number]) =>
  part.type === 'toolCall' ? part.name : part.type === 'text' ? part.text : part.thinking

const showsSomething = (part: AssistantMessage['content'][number]) => wordsOf(part).trim() !== ''

const hasSaidSomething = ({ content }: AssistantMessage) => content.some(part => wordsOf(part) !== '')

/** Calls are told once their arguments are whole, and a remark stands behind the answer. */
function tellRest(exchange: Exchange, message: AssistantMessage): void {
  const { remark } = (message.metadata?.provider ?? {}) as { remark?: string }
  for (const record of exchange.store.messageRecords(message)) {
    const isRemark = remark && String(record.content).includes(remark)
    if (record.message_type === 'tool_call_message' || isRemark) exchange.say(record)
  }
}

/** What the person has already read of an answer that broke off stays, unless another comes. */
async function keepPiece(
  exchange: Exchange,
  message: AssistantMessage,
  error: unknown,
  attempt: number,
): Promise<void> {
  exchange.draft(null)
  // A call that was never told is none.
  message.content = message.content.filter(part => part.type !== 'toolCall')
  if (!hasSaidSomething(message)) return
  const stopped = exchange.signal.aborted
  const isPassing = error instanceof ModelFailure && error.retryable
  if (!stopped && isPassing && (error.isLoading || attempt + 1 < MAX_TRIES)) {
    exchange.brokenOff = message
    return
  }
  exchange.brokenOff = undefined
  if (!stopped && error instanceof TooLong) tellRetry(exchange, attempt, error)
  else await append(exchange, [asIncomplete(exchange, message, error)], true)
}

function asIncomplete({ signal }: Exchange, message: AssistantMessage, error: unknown): AssistantMessage {
  const stopped = signal.aborted
  // Who pressed Stop knows that there was more.
  const isTold = !stopped || signal.reason === CLOSED
  return {
    ...message,
    stopReason: stopped ? 'aborted' : 'error',
    ...(isTold && { errorMessage: failureText(stopped ? CLOSED : error) }),
  }
}

async function runCall(
  exchange: Exchange,
  call: ToolCallPart,
  given: Extract<ModelEvent, { type: 'toolCall' }> | undefined,
  repeats: Repeats,
  place: PlaceInOrder,
): Promise<void> {
  const asked = exchange.tools.find(({ name }) => name === call.name)
  const ownContext = exchange.contextFor(call)
  const refusal = given?.result ? undefined : repeats.refusal(call, asked, ownContext)
  if (refusal) return append(exchange, [toolResult(exchange.store, call, failed(refusal))])
  const finish = async (result: ToolResult, ms?: number) => {
    const isHidden = asked && hidesSecrets(asked, call, result)
    const content = isHidden ? (await ownContext.secrets()).hideIn(result.content) : result.content
    const noted = repeats.note(call, asked, { ...result, content }, ms)
    await append(exchange, [toolResult(exchange.store, call, noted)])
  }
  let ready: ReadyCall | Refusal
  try {
    ready = await readyCall(exchange, call, given, place)
  } catch (error) {
    // Said here, since whoever closes open calls can't know that this one never began.
    await append(exchange, [toolResult(exchange.store, call, failed(NOT_BEGUN))])
    throw error
  }
  if ('content' in ready) {
    await finish(ready, ready.endsTurn === undefined ? 0 : undefined)
    if (ready.endsTurn) exchange.interrupt()
    return
  }
  const { tool, input, context, note } = ready
  const late = repeats.lateRefusal(call, tool, context)
  if (late) return append(exchange, [toolResult(exchange.store, call, failed(late))])
  let result: ToolResult
  const began = performance.now()
  exchange.executing(call.id, call.name, true)
  try {
    // One that doesn't listen to the signal must not hold up the end of its turn.
    const output = await unlessAborted(tool.run(input, context), exchange.signal)
    result = typeof output === 'string' ? { content: [{ type: 'text', text: output }] } : output
  } catch (error) {
    const soFar = exchange.signal.aborted && (await context.soFar?.())
    // Whoever stops a command has mostly seen why, and speaks of it next.
    if (soFar) await finish(failed(`${soFar}\n${NOT_ENDED}`))
    exchange.signal.throwIfAborted()
    result = failed(failureText(error))
  } finally {
    exchange.executing(call.id, call.name, false)
  }
  const ms = performance.now() - began
  result = { ...result, content: await withSmallerPictures(result.content, exchange.signal) }
  exchange.signal.throwIfAborted()
  await finish(note ? { ...result, content: [...result.content, { type: 'text', text: note }] } : result, ms)
}
