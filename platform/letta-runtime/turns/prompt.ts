// The system prompt of a chat: the agent's own text, and the core of its memory as it was when the prompt was compiled.
import { createHash } from 'node:crypto'
import { DEFAULT_PROMPT } from '../default-prompt.ts'
import type { Agent, Chat, CompiledPrompt, Conversation, MemoryEntry, Store } from '../store/store.ts'

/** Providers keep a prompt ready for at most this long; after it a new one costs no more than the old. */
const KEPT_READY_MS = 60 * 60 * 1_000

/** The compiled prompt, made anew when the agent's text was changed, or its memory a while ago. */
export async function systemPrompt(
  store: Store,
  chat: Chat,
  agent: Agent,
  conversation: Conversation,
): Promise<string> {
  const compiled = await store.readSystemPrompt(chat)
  const raw = rawPrompt(agent, conversation)
  if (compiled?.rawSystemHash === hash(raw)) {
    if (Date.now() - Date.parse(compiled.compiledAt) < KEPT_READY_MS) return compiled.content
    if (compiled.coreMemory === (await coreMemory(store, agent.id))) return compiled.content
  }
  return (await compilePrompt(store, chat, agent, conversation)).content
}

export async function compilePrompt(
  store: Store,
  chat: Chat,
  agent: Agent,
  conversation: Conversation,
): Promise<CompiledPrompt> {
  const raw = rawPrompt(agent, conversation)
  const core = await coreMemory(store, agent.id)
  const about = `Your name is ${agent.name}. Your agent_id is ${agent.id}, this conversation_id is ${conversation.id}.`
  const compiled: CompiledPrompt = {
    // A conversation with a prompt of its own has nothing else.
    content:
      typeof conversation.system === 'string'
        ? raw
        : [raw, about, core].filter(part => part.trim() !== '').join('\n\n'),
    coreMemory: core,
    rawSystemHash: hash(raw),
    compiledAt: new Date().toISOString(),
  }
  await store.saveSystemPrompt(chat, compiled)
  return compiled
}

const rawPrompt = (agent: Agent, conversation: Conversation) => conversation.system ?? agent.system ?? DEFAULT_PROMPT

const hash = (text: string) => createHash('sha256').update(text).digest('hex')

/** Core memory is read with every message, so a file that has grown out of bounds shows its beginning alone. */
const MAX_FILE = 20_000
const MAX_LISTED = 200

async function coreMemory(store: Store, agentId: string): Promise<string> {
  const { entries } = await store.memory(agentId).list()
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
    .slice(0, MAX_LISTED)
    .map(({ relative_path, description }) => `- ${relative_path}${description ? `: ${description}` : ''}`)
  if (core.length === 0 && others.length === 0) return ''
  return ['<memory>', ...core, ...(others.length > 0 ? ['Further files:', ...others] : []), '</memory>'].join('\n')
}
