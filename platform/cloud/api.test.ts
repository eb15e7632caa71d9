/*
 * Checks the API from outside, by HTTP calls against a cloud that keeps its data in a temporary
 * folder. Because the folder outlives a cloud, a test can close it, start another on the same
 * folder and compare what both answer. `cloud` and `call` are replaced together at such a restart,
 * since a caller is bound to one cloud. Messages are appended through one helper and read back as
 * ids through another, which shows order, paging and repetition at a glance.
 */
import { appendFileSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { callerOf, startWithAgent } from './fixture/caller.ts'
import { type Cloud, startCloud } from './index.ts'

let folder: string
let cloud: Cloud
let call: ReturnType<typeof callerOf>
let agent: string
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'cloud-api-'))
  ;({ cloud, call, agent } = await startWithAgent({ folder }))
})
afterEach(async () => {
  // The cloud is closed before its folder goes, so that nothing is still writing there.
  await cloud.close()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * The fixed time is earlier than that of `reply`, so a user message appended after a reply shows
 * that lists follow the order of appending and not the timestamps.
 */
const user = (id: string, text: string) => ({ id, role: 'user', content: text, timestamp: 1_000, otid: `otid-${id}` })
/** A message that is listed as three records. */
const reply = (id: string) => ({
  id,
  role: 'assistant',
  timestamp: 2_000,
  content: [
    { type: 'thinking', thinking: 'Hm.' },
    { type: 'text', text: 'Let me look.' },
    { type: 'toolCall', id: `call-${id}`, name: 'Read', arguments: { path: 'a' } },
  ],
})
/**
 * The agent is named in each call because `default` is the id of every agent's main chat and finds
 * nothing by itself.
 */
const append = (messages: object[], id = 'default') =>
  call(`POST /v1/conversations/${id}/messages`, { agent_id: agent, messages })
/**
 * Gives one id for each listed record, so a message listed in parts shows up several times.
 */
const ids = async (query: string) =>
  (await call(`GET /v1/conversations/default/messages?agent_id=${agent}&${query}`)).body.map(
    (record: { id: string }) => record.id,
  )

test('only the account itself gets in, by key or by sign-in', async () => {
  expect((await callerOf(cloud, 'wrong')('GET /v1/agents')).status).toBe(401)
  // A valid key of another account: its own list is empty, and this agent answers 404, just as one
  // that doesn't exist.
  const stranger = callerOf(cloud, cloud.createApiKey('somebody-else'))
  expect((await stranger('GET /v1/agents')).body).toEqual([])
  expect(await stranger(`GET /v1/agents/${agent}`)).toMatchObject({ status: 404, body: { detail: /not found/ } })
  expect((await call(`GET /v1/agents/${agent}/export-all`)).body.detail).toBe(
    `Cannot GET /v1/agents/${agent}/export-all`,
  )
})

test('agents and conversations are changed field by field and survive a restart', async () => {
  await call(`PATCH /v1/agents/${agent}`, { model_settings: { temperature: 1 } })
  // The second change names other settings than the first; the temperature must still be there
  // afterwards, so settings are merged and not replaced.
  await call(`PATCH /v1/agents/${agent}`, { model: 'p/m', model_settings: { reasoning: { reasoning_effort: 'low' } } })
  const chat = (await call('POST /v1/conversations', { agent_id: agent, summary: 'Trip' })).body.id
  await call(`PATCH /v1/conversations/${chat}`, { archived: true })
  await append([user('message-1', 'Hello')], chat)
  // The fork takes over the summary and the one message, but not the archived state of its source.
  const fork = (await call(`POST /v1/conversations/${chat}/fork`, {})).body
  expect(fork).toMatchObject({ summary: 'Trip', archived: false, in_context_message_ids: [expect.any(String)] })

  const read = async () => [
    await call(`GET /v1/agents/${agent}`),
    await call(`GET /v1/conversations?agent_id=${agent}&archive_status=all&order=asc`),
  ]
  const before = (await read()).map(({ body }) => body)
  expect(before[0]).toMatchObject({
    system: 'Be kind.',
    model: 'p/m',
    model_settings: { temperature: 1, reasoning: { reasoning_effort: 'low' } },
  })
  expect(before[1].map((record: { id: string }) => record.id)).toEqual([chat, fork.id])
  // Without `archive_status` the archived chat is left out, and the fork is the one that remains.
  expect((await call(`GET /v1/conversations?agent_id=${agent}`)).body).toHaveLength(1)

  // Made before the restart and used after it, so this also shows that keys are kept in the
  // folder.
  const key = cloud.createApiKey()
  await cloud.close()
  cloud = await startCloud({ folder })
  call = callerOf(cloud, key)
  expect((await read()).map(({ body }) => body)).toEqual(before)
  await call(`DELETE /v1/agents/${agent}`)
  // The conversation went with its agent, though it has an id of its own.
  expect((await call(`GET /v1/conversations/${chat}`)).status).toBe(404)
})

test('a message is listed in parts, and cursors leave them out together', async () => {
  await append([user('message-1', 'Look'), reply('message-2'), user('message-3', 'Thanks')])
  // The limit counts records, not messages: one for the first message and two of the reply's
  // three.
  expect(await ids('order=asc&limit=3')).toEqual(['message-1', 'message-2', 'message-2'])
  // A cursor names a message, so all three records of the reply are passed over at once.
  expect(await ids('order=asc&after=message-2')).toEqual(['message-3'])
  expect(await ids('order=desc&before=message-2')).toEqual(['message-1'])
  // A cursor that names no known message starts the list from the beginning.
  expect(await ids('order=asc&after=message-gone&limit=1')).toEqual(['message-1'])
  expect(await ids('order=asc&after=message-3')).toEqual([])
  const { body } = await call(`GET /v1/agents/${agent}/messages?order=asc`)
  expect(body[0]).toMatchObject({ message_type: 'user_message', content: 'Look', otid: 'otid-message-1' })
  // The records follow the order of the reply's content: thinking, text, tool call.
  expect(body.slice(1, 4).map((record: { message_type: string }) => record.message_type)).toEqual([
    'reasoning_message',
    'assistant_message',
    'tool_call_message',
  ])
})

test('a repeated append stores nothing twice, and a torn line is nobody’s message', async () => {
  await append([user('message-1', 'Hello')])
  await append([user('message-1', 'Hello')])
  // The test knows no folder name for the account, but there is just one, so the first entry is
  // taken.
  const chat = join(folder, 'accounts', readdirSync(join(folder, 'accounts'))[0]!, 'agents', agent, 'chats', 'default')
  const key = cloud.createApiKey()
  await cloud.close()
  // Half a record without a line end, as a crash in the middle of a write would leave it.
  appendFileSync(join(chat, 'messages.jsonl'), '{"message":{"id":"mess')
  cloud = await startCloud({ folder })
  call = callerOf(cloud, key)
  // Appended right behind the torn piece: it must neither be glued to it nor lost with it. The
  // umlauts take more bytes than characters, which would show up a mistaken offset.
  await append([user('message-2', 'Ümläut')])
  expect(await ids('order=asc')).toEqual(['message-1', 'message-2'])
})

test('a compaction keeps the prompt and what is recent active, and everything findable', async () => {
  await append([user('message-1', 'Old words'), user('message-2', 'New words')])
  await call('PUT /v1/conversations/default/system-prompt', { agent_id: agent, content: 'Be kind.', compiled: {} })
  const summary = { ...user('message-3', ''), metadata: { compaction: { summary: 'We talked.' } } }
  const compaction = { agent_id: agent, message: summary, first_kept_id: 'message-2' }
  expect((await call('POST /v1/conversations/default/compact', compaction)).status).toBe(200)
  const active = (await call(`GET /v1/agents/${agent}`)).body.message_ids
  // The first active id is skipped because the prompt's message got its id from the cloud. Of the
  // others, `message-1` lies before the first kept one and has left the context.
  expect(active.slice(1)).toEqual(['message-2', 'message-3'])
  expect(await ids('order=asc')).toEqual([active[0], 'message-1', 'message-2', 'message-3'])
  // Finds `Old words` by `old`: case doesn't matter, and neither does having left the active
  // context.
  const { body } = await call(`GET /v1/agents/${agent}/messages/search?query=old`)
  expect(body).toMatchObject([{ id: 'message-1', conversation_id: 'default' }])
})

test('the status of a conversation names who runs it, frees it and never counts backwards', async () => {
  const path = `/v1/agents/${agent}/runtime-status`
  const status = async () => (await call(`GET ${path}?conversation_ids=default`)).body.statuses[0]
  const report = (connection_id: string, activity: object) =>
    call(`PUT ${path}/default`, { connection_id, device_id: 'device', connection_name: 'Desk', activity })
  // A conversation that nobody has reported on still has a status, at revision 0.
  expect(await status()).toMatchObject({ state: 'IDLE', active_run_ids: [], active_harness: null, revision: 0 })
  await report('app-server-1', { state: 'RUNNING', active_run_ids: ['run-1'] })
  expect(await status()).toMatchObject({ state: 'RUNNING', active_harness: { connection_id: 'app-server-1' } })
  // Refused because another connection is running the conversation at this moment.
  expect(await report('conn-2', { state: 'RUNNING' })).toMatchObject({
    status: 409,
    body: { detail: /conflicting listener/ },
  })
  // The application's runtime was killed and came back; what the old one ran is over.
  expect((await report('app-server-2', { state: 'RUNNING' })).status).toBe(200)
  // Becoming idle ends the runs but keeps the connection's hold on the conversation.
  await report('app-server-2', { state: 'IDLE' })
  const held = await status()
  expect(held).toMatchObject({ state: 'IDLE', active_run_ids: [], active_harness: { connection_id: 'app-server-2' } })
  // A listener's network was gone for a moment.
  await report('conn-2', { state: 'RUNNING' })
  expect((await report('conn-3', { state: 'RUNNING' })).status).toBe(200)
  cloud.setRuntimeStatus(agent, 'default', null)
  const free = await status()
  expect(free.active_harness).toBeNull()
  // Freeing counts as a change, so the revision goes on from the held one and doesn't start again
  // at 0.
  expect(free.revision).toBeGreaterThan(held.revision)

  const key = cloud.createApiKey()
  await cloud.close()
  cloud = await startCloud({ folder })
  call = callerOf(cloud, key)
  // The revision comes from the folder; had it begun anew, a client would take later states for
  // older ones.
  expect((await status()).revision).toBe(free.revision)
})
