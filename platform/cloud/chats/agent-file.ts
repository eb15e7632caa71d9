// An agent with one of its chats as a single JSON object, for a copy elsewhere or a new agent here.
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { Account } from '../account.ts'
import { HttpError } from '../http/router.ts'
import type { Agent } from './agents.ts'
import type { Chat } from './chats.ts'
import { type Message, timeOf } from './messages.ts'

type Item = { id: string; [more: string]: unknown }

const item = z.looseObject({ id: z.string().min(1) })
const message = item.extend({
  role: z.string(),
  content: z.array(z.unknown()).nullish(),
  approval_request_id: z.string().nullish(),
})
const agentFile = z.looseObject({
  agents: z.tuple([
    item.extend({
      messages: z.array(message),
      in_context_message_ids: z.array(z.string()),
      tags: z.array(z.string()).default([]),
    }),
  ]),
  blocks: z.array(item),
})

/** What of an imported agent stays; the rest belongs to its old place, or could act by itself. */
const KEPT = [
  'description',
  'system',
  'agent_type',
  'model',
  'model_settings',
  'context_window_limit',
  'embedding_config',
  'compaction_settings',
  'message_buffer_autoclear',
  'response_format',
] as const

export function exportAgent({ record }: Agent, { record: chat, log }: Chat) {
  const { blocks, created_at, ...agent } = record
  const nothing = { groups: [], files: [], sources: [], tools: [], mcp_servers: [] }
  const noCapabilities = { tools: [], tool_ids: [], tool_rules: [], source_ids: [], group_ids: [] }
  return {
    ...nothing,
    agents: [
      {
        ...agent,
        ...noCapabilities,
        system: chat.system ?? agent.system,
        block_ids: (blocks as Item[]).map(({ id }) => id),
        messages: log.messages.map(exportMessage),
        in_context_message_ids: log.context,
      },
    ],
    blocks,
    metadata: {},
    created_at,
  }
}

/** Its place is part of its time, so that two equal messages of one moment stay apart for ever. */
function exportMessage(message: Message, place: number) {
  const content = typeof message.content === 'string' ? [{ type: 'text', text: message.content }] : message.content
  const created_at = timeOf(message).replace('Z', `${String(place % 1_000).padStart(3, '0')}Z`)
  return { created_at, ...message, content }
}

/** A new agent with the file's messages under new ids, in the same order and with the same active context. */
export async function importAgent(account: Account, text: string, name: string | null): Promise<string> {
  const { agent, blocks } = readAgentFile(text)
  const kept = Object.fromEntries(KEPT.filter(key => key in agent).map(key => [key, agent[key]]))
  const ids = new Map(agent.messages.map(({ id }) => [id, `message-${randomUUID()}`]))
  const resolve = (id: string) => {
    const known = ids.get(id)
    if (!known) throw new HttpError(422, `The agent file names a message that it doesn't hold: ${id}`)
    return known
  }
  const context = agent.in_context_message_ids.map(resolve)
  const references = agent.messages.map(({ approval_request_id: id }) =>
    id ? { approval_request_id: resolve(id) } : {},
  )
  const own = { name: name || String(agent.name ?? 'Imported'), tags: agent.tags }
  const newBlocks = blocks.map(block => ({ ...block, id: `block-${randomUUID()}` }))
  const created = await account.createAgent({ ...kept, ...own, blocks: newBlocks }, [])
  const { log } = created.chats.main
  const messages = agent.messages.map((message, index) => ({
    ...message,
    ...references[index],
    id: ids.get(message.id)!,
    ...('agent_id' in message && { agent_id: created.id }),
  }))
  log.append(messages as unknown as Message[])
  log.setContext(context)
  return created.id
}

function readAgentFile(text: string) {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw new HttpError(422, 'The agent file is not valid JSON.')
  }
  const file = agentFile.safeParse(value)
  if (!file.success) throw new HttpError(422, 'This is no agent file with exactly one agent.')
  const [agent] = file.data.agents
  const { size } = new Set(agent.messages.map(({ id }) => id))
  if (size !== agent.messages.length) throw new HttpError(422, 'The agent file has a message twice.')
  return { agent, blocks: file.data.blocks }
}
