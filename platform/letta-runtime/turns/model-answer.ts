// One answer of the model: it is asked, again where that may help, and what it says is told while it comes.
import { setTimeout as wait } from 'node:timers/promises'
import { staysSilent } from '../channel-reminder.ts'
import { CutOff, type ModelEvent, ModelFailure, type ModelRequest, plainText, TooLong } from '../models/model.ts'
import { estimateMessages } from '../store/message-size.ts'
import type { AssistantMessage, StoredMessage } from '../store/store.ts'
import { failureText } from '../system/failure-text.ts'
import { CLOSED } from './closing-off.ts'
import { append, type Exchange, tell } from './exchange.ts'
import { waitedForLoading } from './loading.ts'
import { asCall, asPlainTalk } from './plain-answers.ts'

const MAX_TRIES = 4
const RETRY_DELAYS = [1_000, 4_000, 10_000]

/** Calls that the model's own side has run, or asks about, by their id. */
export type GivenResults = Map<string, Extract<ModelEvent, { type: 'toolCall' }>>

export async function answerWithRetries(exchange: Exchange) {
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

export const endedWithoutAnswer = ({ model }: Exchange) =>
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

/** One answer, as far as it has come. */
interface Answer {
  message: AssistantMessage
  given: GivenResults
  /** Why its calls aren't whole. */
  cutOff?: string | undefined
  /** It reads otherwise than it was told. */
  isOther: boolean
  usage: { input: number; output: number }
}

async function answerOnce(exchange: Exchange, attempt: number, isLoading: boolean) {
  const answer = newAnswer(exchange)
  const { message, given } = answer
  // A server that is still loading refuses at once, and its state isn't to flicker.
  if (!isLoading) exchange.phase('SENDING_API_REQUEST')
  const system = await exchange.system()
  if (!isLoading) exchange.phase('WAITING_FOR_API_RESPONSE')
  const messages = exchange.fitting()
  let call: AssistantMessage['content'] | undefined
  try {
    await readAnswer(exchange, answer, { system, messages, attempt }, isLoading)
    call = asSent(exchange, message)
  } catch (error) {
    // Whoever waits elsewhere for an answer would get nothing of it.
    if (error instanceof CutOff) call = asSent(exchange, message, true)
    if (!call) {
      await keepPiece(exchange, message, error, attempt)
      throw error
    }
  }
  if (call) {
    message.content = call
    answer.isOther = true
  }
  await keepAnswer(exchange, answer, attempt)
  tellUsage(exchange, answer, messages)
  return { message, given, cutOff: answer.cutOff, isSent: call !== undefined }
}

const newAnswer = ({ store, model }: Exchange): Answer => ({
  message: {
    id: store.newMessageId(),
    role: 'assistant',
    content: [],
    api: model.api,
    provider: model.provider,
    model: model.name,
    usage: {},
    stopReason: 'stop',
    timestamp: Date.now(),
  },
  given: new Map(),
  isOther: false,
  usage: { input: 0, output: 0 },
})

/** Asks the model, and tells what it says while it comes. */
async function readAnswer(
  exchange: Exchange,
  answer: Answer,
  asked: Pick<ModelRequest, 'system' | 'messages' | 'attempt'>,
  isLoading: boolean,
): Promise<void> {
  const { model, signal } = exchange
  const { message, given } = answer
  const isSilent = isLoading && model.limits?.loadsFirst === true
  const taken = isSilent ? undefined : setTimeout(() => exchange.phase('WAITING_FOR_API_RESPONSE'), 1_000)
  try {
    const events = model.answer({
      ...asked,
      chat: exchange.messages,
      tools: exchange.offered(),
      withoutTools: asPlainTalk,
      effort: exchange.effort,
      signal,
    })
    for await (const event of events) {
      signal.throwIfAborted()
      clearTimeout(taken)
      // Clients say of the one that the companion thinks, and of the other that it writes.
      exchange.phase(event.type === 'thinking' ? 'WAITING_FOR_API_RESPONSE' : 'PROCESSING_API_RESPONSE')
      if (event.type === 'usage') answer.usage = event
      else if (event.type === 'notice') exchange.notify(event.text)
      else if (event.type === 'whole') {
        message.content = event.content
        message.api = event.api
        answer.cutOff = event.cutOff
        answer.isOther = event.isOther === true
        if (event.note) message.metadata = { provider: event.note }
      } else if (event.type === 'toolCall') {
        message.content.push({ type: 'toolCall', id: event.id, name: event.name, arguments: event.arguments })
        if (event.result || event.asks) given.set(event.id, event)
      } else addText(exchange, message, event)
    }
  } finally {
    clearTimeout(taken)
  }
}

/** The answer of a model that can't call `MessageChannel` itself, as the call that sends it to whoever it is for. */
function asSent(exchange: Exchange, message: AssistantMessage, isCutOff = false) {
  const to = exchange.sendsTo()
  const isSilent = !exchange.awaitedBy() && staysSilent(plainText(message))
  return to && !isSilent ? asCall(message, to, isCutOff) : undefined
}

/** Stores it, and tells what wasn't told while it came. */
async function keepAnswer(exchange: Exchange, answer: Answer, attempt: number): Promise<void> {
  const { message, cutOff, isOther, usage } = answer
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
}

function tellUsage(exchange: Exchange, { message, usage }: Answer, messages: StoredMessage[]): void {
  const total = usage.input + usage.output || exchange.overhead + estimateMessages([...messages, message])
  exchange.say({
    message_type: 'usage_statistics',
    id: `${message.id}-usage`,
    context_tokens: total,
    context_window: exchange.window,
    prompt_tokens: usage.input,
    completion_tokens: usage.output,
  })
}

function addText(
  exchange: Exchange,
  message: AssistantMessage,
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
  const date = new Date(message.timestamp).toISOString()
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
