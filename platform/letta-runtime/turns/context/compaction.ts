// When the context of a chat grows too long, its older part gives way to a summary.
import { plainSummary } from '../../models/built-in/built-in.ts'
import type { Model } from '../../models/model.ts'
import { estimateMessages } from '../../store/message-size.ts'
import type { Chat, Store, StoredMessage } from '../../store/store.ts'
import { holdsStrangers, quotesStrangers } from '../../stranger-mark.ts'
import { isReminder } from '../strangers-words.ts'
import { LEAST_TOKENS, summarise } from './summarise.ts'

/** In tokens: the shortest summary, and the marks around it. */
const LEAST_SUMMARY = LEAST_TOKENS + 50

export interface Wish {
  trigger: 'command' | 'context_window'
  contextWindow: number
  /** What the messages may take of it, in tokens, where that is known. */
  room?: number
  signal: AbortSignal
  /** Told when the model has to be loaded first. */
  loads?: () => void
  /** Where the running turn begins in the messages; absent when none runs. */
  running?: number
}

/** Gives the summary message, or null when there is nothing worth summarising. */
export async function compact(
  store: Store,
  chat: Chat,
  model: Model,
  messages: StoredMessage[],
  { trigger, contextWindow, room = contextWindow, signal, loads, running = messages.length }: Wish,
): Promise<StoredMessage | null> {
  // The built-in model needs no room, and its few words are no summary of what a language model was told.
  const isOfOther = (message: StoredMessage) =>
    message.role === 'assistant' && ![model.provider, 'none'].includes(message.provider)
  if (!model.limits && messages.some(isOfOther)) return null
  const isAsked = trigger === 'command'
  // What is being worked on stays word for word: no summary keeps every "never touch that".
  const question = messages.slice(running).filter(message => message.role === 'user' && !message.metadata?.compaction)
  const free = room - estimateMessages(question)
  const kept = firstKept(
    messages,
    isAsked ? 2_000 : Math.min(contextWindow / 4, free / 3),
    running,
    isAsked ? 0 : Math.min(room * 0.6, free - LEAST_SUMMARY),
  )
  const split = (at: number) => {
    const old = messages.slice(0, at)
    return { old, asked: question.filter(message => old.includes(message)), left: messages.slice(at) }
  }
  const wanted = split(kept)
  if (wanted.old.length - wanted.asked.length < 2) return null
  // As much again stays free, so that the next summary is far away.
  const length = Math.min(room / 3, (room - estimateMessages([...wanted.asked, ...wanted.left])) / 2)
  const { summary, told } = model.limits
    ? await summarise(model, wanted.old, length, signal, loads)
    : { summary: plainSummary(wanted.old), told: kept }
  signal.throwIfAborted()
  let first = told
  // A result stays with its call.
  while (messages[first]?.role === 'toolResult') first--
  const { old, asked, left } = split(first)
  return await store.compact(chat, {
    summary,
    firstKeptId: left[0]?.id ?? null,
    alsoKept: asked.map(({ id }) => id),
    hasStrangers: old.some(holdsStrangers) || (old.some(quotesStrangers) && 'quoted'),
    stats: {
      trigger,
      context_window: contextWindow,
      messages_count_before: messages.length,
      messages_count_after: asked.length + left.length + 1,
      context_tokens_before: estimateMessages(messages),
      context_tokens_after: estimateMessages([...asked, ...left]) + Math.ceil(summary.length / 4),
    },
  })
}

/**
 * Where the kept part begins: the last turns that fit into the room, and always the running one. When that one alone
 * fills the context, its earlier steps go too; a call and its result stay together. `most`: what an exchange may take to stay
 * whole beside the summary. So does the last one, since a question like "And the other one?" means its very words.
 */
export function firstKept(messages: StoredMessage[], room: number, running: number, most = 0): number {
  let turn = messages.length
  let step = messages.length
  let tokens = 0
  for (let index = messages.length - 1; index > 0; index--) {
    const message = messages[index]!
    tokens += estimateMessages([message])
    const fits = tokens <= room
    if (!fits && step < messages.length) break
    if (message.role !== 'toolResult') step = index
    if (fits && message.role === 'user' && !isReminder(message)) turn = index
  }
  let whole = Math.min(turn, running)
  if (whole === running) {
    const last = messages.findLastIndex(
      (message, index) =>
        index < running && message.role === 'user' && !message.metadata?.compaction && !isReminder(message),
    )
    if (last > 0 && estimateMessages(messages.slice(last, running)) <= most) whole = last
  }
  const isFull = whole < 2 || estimateMessages(messages.slice(running)) > most
  return isFull && running < messages.length - 1 ? step : whole
}
