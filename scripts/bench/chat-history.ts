// How long the newest page of a chat takes to reach the window when it is opened for the first time, in a long chat
// beside a short one.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Application } from '../../e2e/application.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

const LONG = 50_000
const SHORT = 500
const PAGE = 100
const CHATS = 9
const AGENT = 'agent-local-bench'
const BEGAN = Date.parse('2025-01-01T00:00:00Z')

const encoded = (text: string) => Buffer.from(text).toString('base64url')

export const measure: Measure = async () => {
  const application = new Application()
  const store = plantCompanion(application)
  const pairs = Array.from({ length: CHATS }, (_, number) => ({
    long: plantChat(store, `long-${number}`, LONG),
    short: plantChat(store, `short-${number}`, SHORT),
  }))
  try {
    await application.start()
    await application.page.evaluate(() => bridge.listAgents())
    const times = { long: [] as number[], short: [] as number[] }
    for (const pair of pairs) {
      for (const length of ['short', 'long'] as const) times[length].push(await openChat(application, pair[length]))
    }
    return [
      {
        what: `the first page of a chat of ${LONG.toLocaleString('en')} messages`,
        ms: median(times.long),
        reference: { what: `of a chat of ${SHORT}`, ms: median(times.short) },
        goal: { timesReference: 1.5 },
      },
    ]
  } finally {
    await application.end()
  }
}

/** Writes the one companion whose chats are planted; gives the folder that they go into. */
export function plantCompanion({ userData }: Application): string {
  const store = join(userData, 'sandbox-home/.letta/lc-local-backend')
  mkdirSync(join(store, 'agents'), { recursive: true })
  const agent = { id: AGENT, name: 'Wren', system: '', tags: [], model: 'built-in/companion', model_settings: {} }
  writeFileSync(join(store, 'agents', `${encoded(AGENT)}.json`), JSON.stringify(agent))
  return store
}

async function openChat({ page }: Application, chatId: string): Promise<number> {
  const { ms, rows } = await page.evaluate(
    async ([chatId, limit]) => {
      const began = performance.now()
      const { rows } = await bridge.loadHistory(chatId, limit)
      return { ms: performance.now() - began, rows: rows.length }
    },
    [chatId, PAGE] as const,
  )
  if (rows !== PAGE) throw new Error(`The page of ${chatId} has ${rows} rows.`)
  return ms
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
