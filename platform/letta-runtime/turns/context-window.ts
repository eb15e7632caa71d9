// How much of a chat its model reads, and what happens when that is nearly full.
import type { Model } from '../models/model.ts'
import type { Runtime } from '../runtime.ts'
import { estimateMessages } from '../store/message-size.ts'
import type { Agent, AssistantMessage, Conversation, StoredMessage } from '../store/store.ts'
import { compact, roomFor } from './compaction.ts'
import type { Exchange } from './exchange.ts'

export const contextWindow = (agent: Agent, conversation: Conversation, model: Model) =>
  Math.min(conversation.context_window_limit ?? agent.context_window_limit ?? Infinity, model.contextWindow)

/** Summarises before the model refuses: what it will answer needs room too. */
export async function keepWithinWindow(runtime: Runtime, exchange: Exchange, window: number): Promise<boolean> {
  const { store, chat, messages, signal } = exchange
  if (contextTokens(messages) < window * 0.8 && estimateMessages(messages) < roomFor(window)) return false
  const wish = { trigger: 'context_window', contextWindow: window, signal, running: exchange.start } as const
  const summary = await compact(store, chat, exchange.model, messages, wish).catch(error => {
    signal.throwIfAborted()
    runtime.log(`The context of ${chat.conversation_id} could not be summarised: ${error.message}`)
  })
  if (!summary) return false
  runtime.log(`The context of ${chat.conversation_id} was summarised.`)
  await readAgain(exchange, window)
  for (const record of store.messageRecords(summary)) exchange.say(record)
  return true
}

/** What the model may be asked with now; the running turn goes on where it began. */
export async function readAgain(exchange: Exchange, window: number): Promise<void> {
  const { store, chat, messages } = exchange
  const began = messages[exchange.start]?.id
  const now = await store.activeMessages(chat, roomFor(window))
  messages.splice(0, messages.length, ...now)
  exchange.start = Math.max(
    0,
    now.findIndex(({ id }) => id === began),
  )
}

/** As the model counted them last, and a guess for what came after; before a summary its count says nothing. */
function contextTokens(messages: StoredMessage[]): number {
  const summarised = messages.findLast(message => message.metadata?.compaction)?.timestamp ?? 0
  const counted = messages.findLastIndex(
    message => message.role === 'assistant' && message.timestamp > summarised && Number(message.usage.totalTokens) > 0,
  )
  if (counted < 0) return estimateMessages(messages)
  const { usage } = messages[counted] as AssistantMessage
  return Number(usage.totalTokens) + estimateMessages(messages.slice(counted + 1))
}
