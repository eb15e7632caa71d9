// A companion with long chats from earlier days, written into a fresh folder as the runtime keeps them.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Application } from './application.ts'

const AGENT = 'agent-local-planted'
const BEGAN = Date.parse('2025-01-01T00:00:00Z')

const encoded = (text: string) => Buffer.from(text).toString('base64url')

/** Writes the one companion whose chats are planted; gives the folder that they go into. */
export function plantCompanion({ userData }: Pick<Application, 'userData'>): string {
  const store = join(userData, 'sandbox-home/.letta/lc-local-backend')
  mkdirSync(join(store, 'agents'), { recursive: true })
  const agent = { id: AGENT, name: 'Wren', system: '', tags: [], model: 'built-in/companion', model_settings: {} }
  writeFileSync(join(store, 'agents', `${encoded(AGENT)}.json`), JSON.stringify(agent))
  return store
}

const weather = (index: number) => `Message ${index}: a few words about the weather, the garden and what to do next.`

/** Writes a chat as the runtime keeps it; gives its id. */
export function plantChat(store: string, name: string, messages: number, textOf = weather): string {
  const id = `local-conv-${name}`
  const folder = join(store, 'conversations', encoded(`conversation:${id}`))
  mkdirSync(folder, { recursive: true })
  const began = new Date(BEGAN).toISOString()
  const write = (file: string, content: object) => writeFileSync(join(folder, file), JSON.stringify(content))
  write('manifest.json', { schema_version: 2, message_format: 'pi-session-entry-jsonl', provider_stack: 'pi-ai' })
  write('conversation.json', { id, agent_id: AGENT, summary: name, created_at: began, in_context_message_ids: [] })
  const entries = Array.from({ length: messages }, (_, index) => entryOf(index, textOf(index)))
  const lines = [{ type: 'session', version: 3, id, cwd: '/', timestamp: began }, ...entries]
  writeFileSync(join(folder, 'messages.jsonl'), `${lines.map(line => JSON.stringify(line)).join('\n')}\n`)
  return id
}

/** The person and the companion take turns. */
function entryOf(index: number, text: string) {
  const entryId = (index: number) => index.toString(16).padStart(16, '0')
  const timestamp = BEGAN + index * 1000
  const said = { role: 'user', content: text, otid: `sent-${index}` }
  const answered = {
    role: 'assistant',
    content: [{ type: 'text', text }],
    api: 'script',
    provider: 'built-in',
    model: 'built-in/companion',
    usage: {},
    stopReason: 'stop',
  }
  return {
    type: 'message',
    id: entryId(index),
    parentId: index === 0 ? null : entryId(index - 1),
    timestamp: new Date(timestamp).toISOString(),
    message: { id: `ui-msg-${index}`, timestamp, ...(index % 2 === 0 ? said : answered) },
  }
}
