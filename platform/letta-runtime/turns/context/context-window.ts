// How much of a chat its model reads, and what happens when that is nearly full.
import { type Model, ModelFailure, type TooLong, type ToolDescription } from '../../models/model.ts'
import {
  DIGIT_OF_LARGE_MODELS,
  estimateMessages,
  estimateTokens,
  withoutSpentThoughts,
  withoutThoughts,
} from '../../store/message-size.ts'
import type { Agent, AssistantMessage, Conversation, StoredMessage } from '../../store/store.ts'
import { LATEST } from '../closing-off.ts'
import type { Exchange } from '../exchange.ts'
import { tellLoading, tellSummarising } from '../model-answer.ts'
import { compact } from './compaction.ts'
import { fitMessages, LEFT_OUT_ID } from './fit-messages.ts'
import { toolsFor } from './small-models.ts'

/**
 * In tokens: what a chat may take until the person chooses otherwise. Each message is paid for with the whole chat, and with
 * a million tokens that would be dollars for a “Good morning”, and for each heartbeat.
 */
const USUAL = 200_000

export const contextWindow = (agent: Agent, conversation: Conversation | null, model: Model) =>
  Math.min(conversation?.context_window_limit ?? agent.context_window_limit ?? USUAL, model.contextWindow)

/** Of the model's size; the rest is for its answer. */
const USABLE = 0.85
/** Of the model's size: from here on a chat is summarised. */
const FULL = 0.8
/** The same for a model with long answers. */
const SOON_FULL = 0.65
/** Our count of tokens is a guess; where nobody would tell us that it was too low, it is taken as this much more. */
const CAUTION = 1.15
/** In tokens: with less room there is no chat. */
const LEAST_ROOM = 200
const MAX_REFUSALS = 10

/** A summary costs a long question; one that couldn't be had now can't be had at the next step either. */
const PAUSE_MS = 5 * 60_000
/** After a failure that passes, such as a crash of the server. */
const SHORT_PAUSE_MS = 30_000

/** Of one chat, from turn to turn. */
export interface Pause {
  until: number
}

/** The room that the messages of one exchange have beside instructions and tools. */
export class ContextRoom {
  private readonly exchange: Exchange
  private readonly window: () => number
  private readonly log: (line: string) => void
  private readonly pause: Pause
  /** Whether the exchange has all active messages, and not only the latest. */
  private isWhole = false
  /** Instructions and tools, in tokens. */
  private fixed = 0
  /** The messages of the last request, in tokens. */
  private sent = 0
  /** What refusals have shown, where it is less than our own count says. */
  private ceiling = Infinity
  private refusals = 0
  /** The model's tokens for one of ours, as known before a summary. */
  private rateBefore = 1
  /** What the model got only in part, of all that it had yet to read. */
  private readonly cut = new Set<'question' | 'result'>()

  /** `window`: the model's size, or less where the person has set less. */
  constructor(exchange: Exchange, window: () => number, pause: Pause, log: (line: string) => void) {
    this.exchange = exchange
    this.window = window
    this.pause = pause
    this.log = log
  }

  /** Before a step; gives whether the chat was summarised. It is done before the model refuses. */
  async keepWithin(): Promise<boolean> {
    const { model, signal } = this.exchange
    this.refusals = 0
    // The built-in model takes anything, and its own few words would be all that the next model gets of the chat.
    if (!model.limits) return false
    await model.limits.prepare(signal, () => tellLoading(this.exchange))
    await this.countFixed()
    if (model.limits.cutsInSilence && this.room < LEAST_ROOM) {
      throw this.tooSmall(this.fixed * CAUTION, model.contextWindow)
    }
    // What the model doesn't read word for word belongs into a summary.
    if (!this.isWhole && estimateMessages(this.exchange.messages) >= LATEST) await this.readAgain()
    const isFull = this.taken >= this.full || estimateMessages(this.messages) > this.room
    return isFull && (await this.summarise())
  }

  /** Scripts call whatever there is. */
  offered(): ToolDescription[] {
    const { model, tools } = this.exchange
    return model.limits ? toolsFor(this.window(), tools, model.contextWindow) : tools
  }

  /** Of these, none for a model without tools. */
  callable(): ToolDescription[] {
    const { limits } = this.exchange.model
    return limits && !limits.takesTools ? [] : this.offered()
  }

  /** What goes along with the messages, in tokens, as last counted. */
  get overhead(): number {
    return this.fixed
  }

  fitting(): StoredMessage[] {
    const { messages, start } = this.exchange.read()
    const whole = this.asSent(messages)
    const fitting = fitMessages(whole, this.room, start)
    const uncut = new Set(whole)
    this.exchange.seen.asksWith(fitting.filter(message => uncut.has(message)))
    this.sent = estimateMessages(fitting)
    const unread = fitting.slice(fitting.findLastIndex(({ role }) => role === 'assistant') + 1)
    for (const message of unread) {
      if (message.id === LEFT_OUT_ID || uncut.has(message)) continue
      this.cut.add(message.role === 'user' ? 'question' : 'result')
    }
    return fitting
  }

  /** For the person, who would believe that the answer rests on all of it; told once. */
  readInPart(): string | undefined {
    if (this.cut.size === 0) return undefined
    const { title, limits } = this.exchange.model
    const what = { question: 'your message', result: 'what its tools gave it' }
    const parts = [...this.cut].map(part => what[part]).join(' and of ')
    this.cut.clear()
    return `${title} has read only a part of ${parts}: there is no room for the whole. To give it more, ${limits?.remedy}.`
  }

  /** Leaves the next request less room than the refused one took; gives whether the chat was summarised. */
  async afterRefusal(refusal: TooLong): Promise<boolean> {
    const { size, needed } = refusal
    const { sent, fixed: before } = this
    // The model's tokens for one of ours.
    const rate = needed ? needed / (before + sent) : 1
    // What the refusal has taught may have made instructions and tools shorter.
    await this.countFixed()
    const { fixed } = this
    const isShorter = fixed < before * 0.9
    const spare = size ? size / rate - fixed : Infinity
    if (spare < LEAST_ROOM || (sent <= LEAST_ROOM && !isShorter))
      // An answer that was cut off brings no words of the server, so it is passed on as it is.
      throw refusal.why ? this.tooSmall(fixed * rate, size, refusal.why) : refusal
    if (++this.refusals > MAX_REFUSALS) throw refusal
    const told = size ? (size * USABLE) / rate - fixed : Infinity
    if (isShorter) this.ceiling = told
    else this.ceiling = Math.max(LEAST_ROOM, told < sent * 0.9 ? told : sent / 2)
    return estimateMessages(this.messages) > this.room && (await this.summarise())
  }

  /**
   * How much a request may be before the chat is summarised. Instructions and tools may be more than the whole of a limit that
   * the person has set; the talk then has as much again.
   */
  private get size(): number {
    return Math.min(this.exchange.model.contextWindow, Math.max(this.window(), 2 * this.fixed))
  }

  private get room(): number {
    const { limits, contextWindow } = this.exchange.model
    if (!limits) return Infinity
    const caution = Math.max(this.rate, limits.cutsInSilence ? CAUTION : 1)
    const usable = (contextWindow * USABLE) / caution
    if (limits.cutsInSilence) return Math.min(this.ceiling, usable - this.fixed)
    if (this.ceiling < Infinity) return this.ceiling
    // Whether little room is too little, a model that refuses knows better than our count.
    return Math.max(usable - this.fixed, usable / 2) * this.surplus
  }

  /** How many times too high our count of the messages is for a model that takes several digits as one token. */
  private get surplus(): number {
    const { messages } = this
    if (this.exchange.model.limits?.takesDigitsSingly) return 1
    return estimateMessages(messages) / estimateMessages(messages, DIGIT_OF_LARGE_MODELS)
  }

  private get messages(): StoredMessage[] {
    return this.asSent(this.exchange.messages)
  }

  private asSent(messages: StoredMessage[]): StoredMessage[] {
    const { provider, name, limits } = this.exchange.model
    return messages.map(message => {
      // No model gets another one's thoughts.
      const isOthers = message.role === 'assistant' && (message.provider !== provider || message.model !== name)
      if (isOthers) return withoutThoughts(message)
      return limits?.dropsThoughts ? withoutSpentThoughts(message) : message
    })
  }

  /** In tokens: another answer, with thoughts as long as any before, still has its room. */
  private get full(): number {
    const { size } = this
    const answers = this.messages.map(message =>
      message.role === 'assistant' ? Number(message.usage?.output) || estimateMessages([message]) : 0,
    )
    return Math.max(size * SOON_FULL, Math.min(size * FULL, size - Math.max(0, ...answers)))
  }

  /** In tokens, as the model last counted them, and a guess for what came after. */
  private get taken(): number {
    const { messages, lastCount } = this
    if (!lastCount) return estimateMessages(messages) / this.surplus + (this.isUncounted ? this.fixed : 0)
    // Instructions and tools may be others by now.
    const { read, fixed, index } = lastCount
    return read + (this.fixed - fixed) * this.rate + estimateMessages(messages.slice(index)) / this.surplus
  }

  /** Whether this model has answered, and its server doesn't say how much it had read. */
  private get isUncounted(): boolean {
    const { provider, name } = this.exchange.model
    return this.messages.some(
      message =>
        message.role === 'assistant' &&
        message.provider === provider &&
        message.model === name &&
        !Number(message.usage?.input),
    )
  }

  /** The model's tokens for one of ours, as its last answer has shown. */
  private get rate(): number {
    const { messages, lastCount } = this
    if (!lastCount) return this.rateBefore
    const { read, fixed, index } = lastCount
    return Math.max(1, read / (fixed + estimateMessages(messages.slice(0, index))))
  }

  /**
   * What this model had read before its last answer, in its tokens, and in ours what of that were instructions and tools.
   * Another model got others and counts otherwise, and what was counted before a summary says nothing.
   */
  private get lastCount(): { index: number; read: number; fixed: number } | undefined {
    const { messages } = this
    const { provider, name } = this.exchange.model
    const summarised = messages.findLast(message => message.metadata?.compaction)?.timestamp ?? 0
    const index = messages.findLastIndex(
      message =>
        message.role === 'assistant' &&
        message.timestamp > summarised &&
        message.provider === provider &&
        message.model === name &&
        Number(message.usage?.input) > 0 &&
        Number(message.usage.overhead) > 0,
    )
    if (index < 0) return undefined
    const { usage } = messages[index] as AssistantMessage
    return { index, read: Number(usage.input), fixed: Number(usage.overhead) }
  }

  private async countFixed(): Promise<void> {
    const described = this.callable().map(({ name, description, parameters }) => ({ name, description, parameters }))
    this.fixed = estimateTokens(await this.exchange.system()) + estimateTokens(JSON.stringify(described))
  }

  private tooSmall(needed: number, size: number | undefined, why = ''): ModelFailure {
    const { title, limits } = this.exchange.model
    const tokens = (count: number) => count.toLocaleString('en')
    const has = size
      ? `runs with ${tokens(size)}, which leaves no room for the chat`
      : `takes less${why && ` (${why.replace(/\.$/, '')})`}`
    const needs = `The companion’s instructions and tools alone need about ${tokens(Math.ceil(needed / 100) * 100)} tokens`
    return new ModelFailure(`${needs}, and ${title} ${has}: ${limits?.remedy}.`)
  }

  private async summarise(): Promise<boolean> {
    const { exchange, log, messages, size } = this
    const { store, chat, signal } = exchange
    const { limits } = exchange.model
    if (Date.now() < this.pause.until) return false
    const room = Math.max(LEAST_ROOM, Math.min(this.room, ((size * FULL) / this.rate - this.fixed) * this.surplus))
    let isLoading = false
    const loads = () => {
      if (!isLoading) tellLoading(exchange)
      isLoading = true
    }
    // A slow model writes for minutes.
    tellSummarising(exchange)
    if (limits?.loadsFirst) loads()
    const wish = {
      trigger: 'context_window',
      contextWindow: size,
      room,
      signal,
      loads,
      running: exchange.start,
    } as const
    this.rateBefore = this.rate
    const summary = await compact(store, chat, exchange.model, messages, wish).catch(error => {
      signal.throwIfAborted()
      const isPassing = error instanceof ModelFailure && error.retryable
      this.pause.until = Date.now() + (isPassing ? SHORT_PAUSE_MS : PAUSE_MS)
      log(`The context of ${chat.conversation_id} could not be summarised: ${error.message}`)
    })
    if (!summary) return false
    log(`The context of ${chat.conversation_id} was summarised.`)
    await this.readAgain()
    for (const record of store.messageRecords(summary)) exchange.say(record)
    return true
  }

  /** What the model may be asked with now; the running turn goes on where it began. */
  private async readAgain(): Promise<void> {
    const { exchange } = this
    const { store, chat, messages } = exchange
    const began = messages[exchange.start]?.id
    const now = await store.activeMessages(chat)
    this.isWhole = true
    messages.length = 0
    for (const message of now) messages.push(message)
    exchange.start = Math.max(
      0,
      now.findIndex(({ id }) => id === began),
    )
  }
}
