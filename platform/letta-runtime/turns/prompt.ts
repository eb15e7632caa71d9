// The system prompt of a chat: the agent's own text, and the core of its memory as it was when the prompt was compiled.
import { hash } from 'node:crypto'
import { DEFAULT_PROMPT } from '../default-prompt.ts'
import type { Agent, Chat, CompiledPrompt, Conversation, MemoryEntry, Store } from '../store/store.ts'
import { type Surroundings, surroundingsText } from './surroundings.ts'

/** Providers keep a prompt ready for at most this long; after it a new one costs no more than the old. */
const KEPT_READY_MS = 60 * 60 * 1_000

/**
 * The compiled prompt, made anew when something in it has changed. What the companion itself changed in its memory stands
 * in the chat already, so that can wait: `seen` marks the memory as it was after the last reply here.
 */
export async function systemPrompt(
  store: Store,
  chat: Chat,
  agent: Agent,
  conversation: Conversation,
  seen: string | null,
  surroundings: Omit<Surroundings, 'secrets'>,
): Promise<string> {
  const compiled = await readyPrompt(store, chat, agent, conversation, seen)
  if (hasOwnInstructions(conversation)) return compiled
  const secrets = await store.secretNames(agent.id)
  return `${compiled}\n\n${surroundingsText({ ...surroundings, secrets })}`
}

async function readyPrompt(
  store: Store,
  chat: Chat,
  agent: Agent,
  conversation: Conversation,
  seen: string | null,
): Promise<string> {
  const compiled = await store.readSystemPrompt(chat)
  if (compiled?.rawSystemHash === hash('sha256', ownPart(agent, conversation))) {
    const core = await coreMemory(store, agent, conversation)
    const isReady = Date.now() - Date.parse(compiled.compiledAt) < KEPT_READY_MS
    if (core === compiled.coreMemory || (isReady && hash('sha256', core) === seen)) return compiled.content
  }
  return (await compilePrompt(store, chat, agent, conversation)).content
}

export async function compilePrompt(
  store: Store,
  chat: Chat,
  agent: Agent,
  conversation: Conversation,
): Promise<CompiledPrompt> {
  const own = ownPart(agent, conversation)
  const core = await coreMemory(store, agent, conversation)
  const compiled: CompiledPrompt = {
    content: core ? `${own}\n\n${core}` : own,
    coreMemory: core,
    rawSystemHash: hash('sha256', own),
    compiledAt: new Date().toISOString(),
  }
  await store.saveSystemPrompt(chat, compiled)
  return compiled
}

export const memoryMark = async (store: Store, agent: Agent, conversation: Conversation) =>
  hash('sha256', await coreMemory(store, agent, conversation))

/** The instructions, and who the companion is. */
function ownPart(agent: Agent, conversation: Conversation): string {
  if (hasOwnInstructions(conversation)) return conversation.system
  const about = `Your name is ${agent.name}. Your agent_id is ${agent.id}, this conversation_id is ${conversation.id}.`
  return [agent.system ?? DEFAULT_PROMPT, about].filter(part => part.trim() !== '').join('\n\n')
}

/** Such a conversation has nothing else in its prompt. */
const hasOwnInstructions = (conversation: Conversation): conversation is Conversation & { system: string } =>
  typeof conversation.system === 'string'

/** Core memory is read with every message, so a file that has grown out of bounds shows its beginning alone. */
const MAX_FILE = 20_000
const MAX_LISTED = 200

const isHistory = ({ relative_path }: MemoryEntry) => relative_path.startsWith('history/')

async function coreMemory(store: Store, agent: Agent, conversation: Conversation): Promise<string> {
  if (hasOwnInstructions(conversation)) return ''
  const entries = await store.memory(agent.id).notes()
  const texts = entries.filter(entry => entry.kind === 'markdown' && !entry.relative_path.startsWith('skills/'))
  const rootLayout = texts.some(entry => entry.relative_path === 'MEMORY.md')
  const isCore = ({ relative_path }: MemoryEntry) =>
    rootLayout ? !relative_path.includes('/') : relative_path.startsWith('system/')
  const core = texts
    .filter(isCore)
    .map(
      ({ relative_path, content }) =>
        `<memory_file path="${relative_path}">\n${content.slice(0, MAX_FILE).trim()}\n</memory_file>`,
    )
  const others = texts
    .filter(entry => !isCore(entry))
    // The index of an imported history takes only the room that the companion's own notes leave.
    .sort((one, other) => Number(isHistory(one)) - Number(isHistory(other)))
    .slice(0, MAX_LISTED)
    .map(({ relative_path, description }) => `- ${relative_path}${description ? `: ${description}` : ''}`)
  if (core.length === 0 && others.length === 0) return ''
  return ['<memory>', ...core, ...(others.length > 0 ? ['Further files:', ...others] : []), '</memory>'].join('\n')
}
