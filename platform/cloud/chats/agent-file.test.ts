/*
 * Sends an agent out as a file and back in through the HTTP routes, then compares both sides. An
 * import gives new ids to the agent, its messages and its blocks, so the comparison drops ids and
 * turns references into positions. Broken files go the same way and must leave the list of agents
 * as it was.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type callerOf, startWithAgent } from '../fixture/caller.ts'
import type { Cloud } from '../index.ts'

let cloud: Cloud
let token: string
let call: ReturnType<typeof callerOf>
let agent: string
beforeEach(async () => {
  ;({ cloud, token, call, agent } = await startWithAgent())
})
afterEach(() => cloud.close())

const exported = async (id: string, query = '') => (await call(`GET /v1/agents/${id}/export${query}`)).body

/**
 * The upload is a real multipart form. No content type is set by hand, because `fetch` adds it
 * with the boundary that the form needs.
 */
async function upload(text: string) {
  const body = new FormData()
  body.set('file', new Blob([text], { type: 'application/json' }), 'recovery.af')
  body.set('name', 'Fern again')
  const headers = { authorization: `Bearer ${token}` }
  const reply = await fetch(`${cloud.apiUrl}/v1/agents/import`, { method: 'POST', headers, body })
  return { status: reply.status, body: (await reply.json()) as { agent_ids: string[] } }
}

/** What has to survive the way there and back. */
// biome-ignore lint/suspicious/noExplicitAny: a file's agent has fields of every kind.
function essence({ agents: [agent], blocks }: any) {
  // Ids differ between the copies, but places don't: with messages a, b, c and the context a, c,
  // both sides give 0, 2.
  const places = new Map(agent.messages.map(({ id }: { id: string }, place: number) => [id, place]))
  return {
    system: agent.system,
    messages: agent.messages.map(({ id: _id, ...payload }: { id: string }) => JSON.stringify(payload)),
    context: agent.in_context_message_ids.map((id: string) => places.get(id)),
    blocks: blocks.map(({ id: _id, ...block }: { id: string }) => block),
  }
}

test('an exported agent comes back with everything but its ids', async () => {
  // Equal but for their ids, at the same moment.
  const messages = ['1', '2', '3'].map(n => ({ id: `message-${n}`, role: 'user', content: 'Same', timestamp: 5 }))
  await call('POST /v1/conversations/default/messages', { agent_id: agent, messages })
  const prompt = { agent_id: agent, content: 'Be kind.', compiled: {} }
  await call('PUT /v1/conversations/default/system-prompt', prompt)
  // The summary repeats the same text and time too, with only its id and metadata apart.
  const summary = { ...messages[0], id: 'message-4', metadata: { compaction: { summary: 'S' } } }
  const compaction = { agent_id: agent, message: summary, first_kept_id: 'message-3' }
  await call('POST /v1/conversations/default/compact', compaction)

  const file = await exported(agent)
  // Nothing in a file depends on when it was exported.
  expect(await exported(agent)).toEqual(file)
  // Three messages, the prompt and the summary make five. The equal ones differ here just by their
  // place, which the export writes into `created_at`.
  expect(new Set(essence(file).messages).size).toBe(5)
  // Put into the file by hand, so that the way of a block through the import is checked as well.
  file.blocks = [{ id: 'block-1', label: 'human', value: 'Ana' }]
  const { body } = await upload(JSON.stringify(file))
  const [copy = ''] = body.agent_ids
  expect(copy).not.toBe(agent)
  const again = await exported(copy)
  expect(essence(again)).toEqual(essence(file))
  // The name from the form wins over the one in the file.
  expect(again.agents[0]).toMatchObject({ id: copy, name: 'Fern again', tags: ['a'], enable_sleeptime: false })
  // The copy lives on like any other agent.
  expect((await call(`GET /v1/agents/${copy}/messages?order=asc`)).body).toHaveLength(5)
  // An import creates its agent as any other is created, with a memory repository.
  expect((await call(`GET /v1/agents/${copy}/repositories`)).body.repositories).toHaveLength(1)
})

test('a named chat is exported by itself, and a broken file makes no agent', async () => {
  const chat = (await call('POST /v1/conversations', { agent_id: agent })).body.id
  const message = { id: 'message-1', role: 'user', content: 'There', timestamp: 5 }
  // No agent is named here: a chat with its own id is found without one.
  await call(`POST /v1/conversations/${chat}/messages`, { messages: [message] })
  const file = await exported(agent, `?conversation_id=${chat}`)
  // Content stored as plain text is exported as a list with one text part.
  expect(file.agents[0].messages).toMatchObject([{ content: [{ type: 'text', text: 'There' }] }])
  expect((await call(`GET /v1/agents/${agent}/export?conversation_id=conv-gone`)).status).toBe(404)
  const dangling = structuredClone(file)
  dangling.agents[0].in_context_message_ids.push('message-gone')
  // No JSON, JSON without an agent, and a context that names a message the file lacks. All three
  // fail before an agent is created.
  for (const text of ['{', '{}', JSON.stringify(dangling)]) expect((await upload(text)).status).toBe(422)
  expect((await call('GET /v1/agents')).body).toHaveLength(1)
})
