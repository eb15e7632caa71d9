// One turn of a chat from the person's message to the end of the reply.
import { type Model, ModelFailure } from '../models/model.ts'
import type { Scope } from '../protocol.ts'
import type { Runtime } from '../runtime.ts'
import type { Connection } from '../server/audience.ts'
import { estimateMessages } from '../store/message-size.ts'
import {
  type Agent,
  type AssistantMessage,
  type Conversation,
  NotFound,
  type StoredMessage,
  type UserMessage,
} from '../store/store.ts'
import { questionTool } from '../tools/question.ts'
import type { ToolContext } from '../tools/tool.ts'
import { toolsFor } from '../tools/toolset.ts'
import type { ChatLoop, Outcome, Turn } from './chat-loop.ts'
import { compact, roomFor } from './compaction.ts'
import { append, closeOpenCalls, converse, type Exchange, LATEST } from './exchange.ts'
import type { OpenTurn } from './open-turns.ts'
import { memoryMark, systemPrompt } from './prompt.ts'
import { subagentTool } from './subagents.ts'

export async function runTurn(runtime: Runtime, loop: ChatLoop, turn: Turn, taken: () => void): Promise<Outcome> {
  const { store } = runtime
  const { signal } = turn.stop
  try {
    const chat = loop.scope
    const agent = await store.retrieveAgent(chat.agent_id)
    const conversation = await store.retrieveConversation(chat)
    // Its model says how much of a longer chat is needed, but the message is stored first.
    const messages = await store.activeMessages(chat, LATEST)
    const exchange = await newExchange(runtime, loop, {
      chat,
      agent,
      conversation,
      messages,
      signal,
      stop: turn.stop,
      from: turn.input.from,
      note: turn.note,
    })
    await append(exchange, closeOpenCalls(messages, store, 'The runtime was closed before this tool had finished.'))
    exchange.start = messages.length
    await append(exchange, [turn.input.message])
    taken()
    await runtime.models.refresh()
    if (estimateMessages(messages) >= LATEST)
      await readAgain(exchange, contextWindow(agent, conversation, exchange.model))
    const about = { conversationId: chat.conversation_id }
    await runtime.mods.tell(agent.id, 'turn.start', about)
    await converse(exchange).finally(async () => {
      loop.seenMemory = await memoryMark(store, agent, conversation).catch(() => null)
      await runtime.mods.tell(agent.id, 'turn.end', about)
    })
    return { stopReason: 'end_turn' }
  } catch (error) {
    if (signal.aborted) return { stopReason: 'cancelled' }
    const message = error instanceof Error ? error.message : String(error)
    const detail = error instanceof ModelFailure ? error.detail : message
    runtime.log(`A turn of ${loop.scope.conversation_id} failed: ${message}`)
    if (!(error instanceof NotFound)) loop.say({ message_type: 'error_message', message, error_detail: detail })
    return { stopReason: 'error', error: message, detail }
  }
}

export function chosenModel(runtime: Runtime, agent: Agent, conversation: Conversation) {
  const handle = conversation.model ?? agent.model
  if (!handle) throw new ModelFailure('This companion has no model yet. Choose one in its settings.')
  const model = runtime.models.find(handle)
  if (!model)
    throw new ModelFailure(`The model "${handle}" isn’t connected. Connect its provider or choose another model.`)
  return model
}

const effortOf = (agent: Agent, conversation: Conversation): string | null => {
  for (const settings of [conversation.model_settings, agent.model_settings]) {
    const reasoning = settings?.reasoning as { reasoning_effort?: unknown } | undefined
    if (typeof reasoning?.reasoning_effort === 'string') return reasoning.reasoning_effort
  }
  return null
}

export interface Place {
  chat: Scope
  agent: Agent
  conversation: Conversation
  messages: Exchange['messages']
  signal: AbortSignal
  /** Ends this work alone. */
  stop: AbortController
  /** Who is asked for permissions. */
  from: Connection | null
  note?: OpenTurn
  /** Set for the work of a subagent: what it says goes out under this id. */
  subagentId?: string
  /** Begins the messages of its memory commits. */
  commitPrefix?: string
}

/** What a turn and a subagent have in common. */
export async function newExchange(runtime: Runtime, loop: ChatLoop, place: Place): Promise<Exchange> {
  const { store } = runtime
  const { chat, agent, conversation, signal, subagentId } = place
  const own = !subagentId
  const contextFor = (callId: string): ToolContext => ({
    agentId: agent.id,
    conversationId: chat.conversation_id,
    store,
    memory: store.memory(agent.id),
    cwd: loop.cwd ?? runtime.defaultCwd,
    stateFolder: runtime.stateFolder,
    callId,
    signal,
    commitPrefix: place.commitPrefix ?? '',
  })
  let system: Promise<string> | undefined
  const tools = await toolsFor(runtime, loop, own ? [questionTool, subagentTool(runtime, loop, place)] : [])
  const exchange: Exchange = {
    chat,
    store,
    // Looked up when it is asked: a message is stored even when no model can answer it.
    get model() {
      return chosenModel(runtime, agent, conversation)
    },
    effort: effortOf(agent, conversation),
    system: () => (system ??= systemPrompt(store, chat, agent, conversation, own ? loop.seenMemory : null)),
    tools,
    messages: place.messages,
    start: place.messages.length,
    signal,
    contextFor: call => contextFor(call.id),
    say: delta => loop.say(delta, subagentId),
    phase: state => own && loop.enter(state),
    executing(callId, name, running) {
      if (own) loop.runs(callId, name, running)
      const event = { conversationId: chat.conversation_id, tool: name, callId }
      void runtime.mods.tell(agent.id, running ? 'tool.start' : 'tool.end', event)
    },
    draft: message => place.note?.draft(message),
    notify: text => loop.notify(text),
    interrupt: () => place.stop.abort(),
    async permit(tool, call, asksAnyway) {
      const context = contextFor(call.id)
      const suggestions = runtime.permissions.suggestionsFor(tool, call.arguments, loop.mode, context)
      const verdict = await runtime.mods.permission(agent.id, tool.name, call.arguments)
      if (verdict === 'deny') return { behavior: 'deny', message: 'A mod does not allow this call.' }
      const allowed = verdict === 'allow' ? suggestions?.length !== 0 : verdict !== 'ask' && suggestions === null
      if (allowed && !asksAnyway) return null
      const decision = await loop.approvals.ask(
        {
          tool_name: tool.name,
          tool_call_id: call.id,
          input: call.arguments,
          permission_suggestions: suggestions ?? [],
        },
        place.from,
        signal,
      )
      if (decision.behavior === 'allow') {
        const offered = new Set(suggestions?.map(({ id }) => id))
        runtime.permissions.grant(
          agent.id,
          (decision.selected_permission_suggestion_ids ?? []).filter(id => offered.has(id)),
        )
      }
      return decision
    },
    async beforeStep() {
      if (own && loop.notices.length > 0) await append(exchange, loop.notices.splice(0))
      const window = contextWindow(agent, conversation, exchange.model)
      if (await keepWithinWindow(runtime, exchange, window)) loop.wasSummarised = true
    },
  }
  return exchange
}

export const contextWindow = (agent: Agent, conversation: Conversation, model: Model) =>
  Math.min(conversation.context_window_limit ?? agent.context_window_limit ?? Infinity, model.contextWindow)

/** Summarises before the model refuses: what it will answer needs room too. */
async function keepWithinWindow(runtime: Runtime, exchange: Exchange, window: number): Promise<boolean> {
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
async function readAgain(exchange: Exchange, window: number): Promise<void> {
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

/** A message that nobody answers: of a stopped queue, or of a tool that outlived its turn. */
export async function storeNotice(runtime: Runtime, loop: ChatLoop, message: UserMessage): Promise<void> {
  await runtime.store.appendMessages(loop.scope, [message])
  for (const record of runtime.store.messageRecords(message)) loop.say(record)
}
