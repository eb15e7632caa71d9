// The system prompt of a chat: the agent's own text, and the core of its memory as it was when the prompt was compiled.
import { hash } from 'node:crypto'
import { DEFAULT_PROMPT } from '../../default-prompt.ts'
import type { Agent, Chat, CompiledPrompt, Conversation, Store } from '../../store/store.ts'
import { coreMemory, filesOfPrompt } from './core-memory.ts'
import { instructionsFor } from './small-models.ts'
import { type Surroundings, surroundingsText } from './surroundings.ts'

/** Providers keep a prompt ready for at most this long; after it a new one costs no more than the old. */
const KEPT_READY_MS = 60 * 60 * 1_000

/**
 * The compiled prompt for a model of this size, made anew when something in it has changed. What the companion itself
 * changed in its memory stands in the chat already, so that can wait: `seen` marks the memory as it was after the last
 * reply here.
 */
export async function systemPrompt(
  store: Store,
  chat: Chat,
  agent: Agent,
  conversation: Conversation,
  window: number,
  seen: string | null,
  surroundings: Omit<Surroundings, 'secrets'>,
): Promise<string> {
  const compiled = await readyPrompt(store, chat, agent, conversation, window, seen)
  if (hasOwnInstructions(conversation)) return compiled
  const secrets = await store.secretNames(agent.id)
  return `${compiled}\n\n${surroundingsText({ ...surroundings, secrets })}`
}

/** For somebody whom the person neither allowed nor approved: no note but the core, and no secret's name. */
export async function strangersPrompt(
  store: Store,
  agent: Agent,
  conversation: Conversation,
  window: number,
  surroundings: Omit<Surroundings, 'secrets' | 'corrected'>,
): Promise<string> {
  const own = ownPart(agent, conversation, window)
  if (hasOwnInstructions(conversation)) return own
  const core = coreMemory(await store.memory(agent.id).notes(filesOfPrompt), window, true)
  return [own, core, surroundingsText({ ...surroundings, secrets: [], corrected: [] })].filter(Boolean).join('\n\n')
}

async function readyPrompt(
  store: Store,
  chat: Chat,
  agent: Agent,
  conversation: Conversation,
  window: number,
  seen: string | null,
): Promise<string> {
  const compiled = await store.readSystemPrompt(chat)
  if (compiled?.rawSystemHash === hash('sha256', ownPart(agent, conversation, window))) {
    const core = await coreOf(store, agent, conversation, window)
    const isReady = Date.now() - Date.parse(compiled.compiledAt) < KEPT_READY_MS
    if (core === compiled.coreMemory || (isReady && hash('sha256', core) === seen)) return compiled.content
  }
  return (await compilePrompt(store, chat, agent, conversation, window)).content
}

export async function compilePrompt(
  store: Store,
  chat: Chat,
  agent: Agent,
  conversation: Conversation,
  window: number,
): Promise<CompiledPrompt> {
  const own = ownPart(agent, conversation, window)
  const core = await coreOf(store, agent, conversation, window)
  const compiled: CompiledPrompt = {
    content: core ? `${own}\n\n${core}` : own,
    coreMemory: core,
    rawSystemHash: hash('sha256', own),
    compiledAt: new Date().toISOString(),
  }
  await store.saveSystemPrompt(chat, compiled)
  return compiled
}

export const memoryMark = async (store: Store, agent: Agent, conversation: Conversation, window: number) =>
  hash('sha256', await coreOf(store, agent, conversation, window))

const coreOf = async (store: Store, agent: Agent, conversation: Conversation, window: number) =>
  hasOwnInstructions(conversation) ? '' : coreMemory(await store.memory(agent.id).notes(filesOfPrompt), window)

/** The instructions, and who the companion is. */
function ownPart(agent: Agent, conversation: Conversation, window: number): string {
  if (hasOwnInstructions(conversation)) return conversation.system
  const about = `Your name is ${agent.name}. Your agent_id is ${agent.id}, this conversation_id is ${conversation.id}.`
  return [instructionsFor(window, agent.system ?? DEFAULT_PROMPT), about]
    .filter(part => part.trim() !== '')
    .join('\n\n')
}

/** Such a conversation has nothing else in its prompt. */
const hasOwnInstructions = (conversation: Conversation): conversation is Conversation & { system: string } =>
  typeof conversation.system === 'string'
