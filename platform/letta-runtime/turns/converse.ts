// The heart of a turn: the model answers, its tools run, it reads their results, until it has nothing more to call.
// A chat's turn and a subagent's work both go through here.
import { NOT_SENT, saysNothing, staysSilent } from '../channel-reminder.ts'
import { ModelFailure, plainText } from '../models/model.ts'
import type { StoredMessage, ToolCallPart } from '../store/store.ts'
import { CallOrder, changesSomething } from './calls/call-order.ts'
import { CHANNEL_TOOL } from './calls/channel-tool.ts'
import { failed, SPEAKS } from './calls/ready-call.ts'
import { Repeats } from './calls/repeats.ts'
import { NOT_BEGUN, NOT_ENDED, runCall } from './calls/run-call.ts'
import { closeOpenCalls, leaveAtThat } from './closing-off.ts'
import { append, type Exchange, remark, type Told, toolResult } from './exchange.ts'
import { answerWithRetries, endedWithoutAnswer, type GivenResults } from './model-answer.ts'
import { NOT_AWAITED } from './strangers-words.ts'
import { endUnsent, looksFurther, sentBy, unsentOf } from './told-elsewhere.ts'

const MAX_STEPS = 300
/** Answers in a row that end in the middle of a call. */
const MOST_CUT_OFF = 3
/** Clients take a turn for dead that says nothing for ten minutes. */
const SIGN_OF_LIFE_MS = 60_000

const NOT_WHOLE =
  'Nothing was done: your answer reached the length that it may have before this call was whole. Do it in smaller steps, a long file part by part.'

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
      const { title } = exchange.model
      if (calls.length === 0) {
        const said = plainText(message).trim()
        // After its tools a model may have nothing to add, and a script may mean to say nothing.
        if (step === 0 && said === '' && exchange.model.limits) return await endWithoutWord(exchange)
        if (repeats.hasUnsent)
          await giveUp(exchange, `${title} had more to send than one turn may, and the rest wasn’t sent.`)
        if (!(await remindsToSend(exchange, said, told, isReminded))) return
        isReminded = true
        continue
      }
      if (step >= MAX_STEPS) {
        await leaveOut(exchange, calls, NOT_BEGUN)
        await giveUp(exchange, `The model went on calling tools; it was stopped after ${MAX_STEPS} steps.`)
      }
      cutOffs = cutOff ? cutOffs + 1 : 0
      if (cutOff) {
        await leaveOut(exchange, calls, NOT_WHOLE)
        if (cutOffs === MOST_CUT_OFF) await giveUp(exchange, cutOff)
        continue
      }
      const sent = await runCalls(exchange, calls, given, repeats)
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

/** Runs the calls of one answer, and gives those that have reached people. */
async function runCalls(
  exchange: Exchange,
  calls: ToolCallPart[],
  given: GivenResults,
  repeats: Repeats,
): Promise<ToolCallPart[]> {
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
  return sentBy(calls, exchange.messages.slice(before))
}

const leaveOut = (exchange: Exchange, calls: ToolCallPart[], why: string) =>
  append(
    exchange,
    calls.map(call => toolResult(exchange.store, call, failed(why))),
  )

async function endWithoutWord(exchange: Exchange): Promise<void> {
  if (!exchange.maySayNothing) throw endedWithoutAnswer(exchange)
  await append(exchange, leaveAtThat(exchange.messages, exchange.store, NOT_AWAITED), true)
}

/**
 * After an answer without calls: reminds the model of those who wait elsewhere and haven't got what it said. Otherwise, or
 * when it was reminded before, the turn is over.
 */
async function remindsToSend(exchange: Exchange, said: string, told: Told, isReminded: boolean): Promise<boolean> {
  // “Nothing to send” means silence when it is all that is said; after the reminder, also with a reason beside it.
  const isSilent = isReminded ? staysSilent(said) : saysNothing(said)
  const unsent = isSilent ? undefined : unsentOf(exchange, said, told)
  if (unsent && !isReminded) {
    const reminder = { id: exchange.store.newMessageId(), role: 'user', content: NOT_SENT, timestamp: Date.now() }
    await append(exchange, [reminder as StoredMessage], true)
    return true
  }
  if (unsent === 'all') await endUnsent(exchange)
  else if (!unsent) await closeSilent(exchange)
  return false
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
