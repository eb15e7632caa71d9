/*
 * Runs a cloud over its HTTP API and checks lists that page by cursor, the tools attached to an
 * agent, and the spending of plan reset credits. A new cloud with one agent starts before each
 * test and closes after it, so no test sees another's records. Schedules, passages and tool
 * servers are put in place directly with `plant`, then read back through the routes.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type callerOf, startWithAgent } from './fixture/caller.ts'
import type { Cloud } from './index.ts'

let cloud: Cloud
let call: ReturnType<typeof callerOf>
let agent: string
beforeEach(async () => {
  ;({ cloud, call, agent } = await startWithAgent())
})
afterEach(() => cloud.close())

const ids = (list: { id: string }[]) => list.map(({ id }) => id)

test('schedules and passages come in pages that advance and end', async () => {
  // One more than the page size of 100: the first page ends at r-99, and the page after it holds
  // r-100 alone.
  const records = Array.from({ length: 101 }, (_, number) => ({ id: `r-${number}`, agent_id: agent }))
  cloud.plant({
    schedules: { [agent]: records },
    scheduleRuns: { 'r-1': [{ status: 'ok' }] },
    passages: { [agent]: records },
  })
  const path = `GET /v1/agents/${agent}`
  const first = (await call(`${path}/schedule?limit=100`)).body
  expect(first.has_next_page).toBe(true)
  const last = (await call(`${path}/schedule?limit=100&after=${ids(first.scheduled_messages).at(-1)}`)).body
  expect(last).toMatchObject({ has_next_page: false, scheduled_messages: [{ id: 'r-100' }] })
  expect((await call(`${path}/schedule/r-1/history?limit=20&offset=0`)).body).toEqual({ history: [{ status: 'ok' }] })
  expect((await call(`${path}/passages?limit=100&after=r-100`)).body).toEqual([])
  // An agent for whom nothing was planted gets an empty page, so the lists are kept apart by
  // agent.
  const other = (await call('POST /v1/agents', { name: 'Moss' })).body.id
  const none = { has_next_page: false, scheduled_messages: [] }
  expect((await call(`GET /v1/agents/${other}/schedule`)).body).toEqual(none)
})

test('tools of the account are attached to an agent one by one', async () => {
  const tools = [
    { id: 'tool-1', name: 'a' },
    { id: 'tool-2', name: 'b' },
  ]
  cloud.plant({ toolServers: [{ id: 'mcp-1', server_name: 'Notes', mcp_server_type: 'stdio', tools }] })
  const [server] = (await call('GET /v1/mcp-servers/')).body
  // An exact match: the listing of servers leaves out the planted tools, which have a route of
  // their own.
  expect(server).toEqual({ id: 'mcp-1', server_name: 'Notes', mcp_server_type: 'stdio' })
  expect((await call('GET /v1/mcp-servers/mcp-1/tools')).body).toEqual(tools)
  const path = `/v1/agents/${agent}/tools`
  // Both are attached and one is taken off again, so the tool that stays shows that a detach
  // touches just the one it names.
  for (const tool of ['tool-2', 'tool-1']) await call(`PATCH ${path}/attach/${tool}`)
  await call(`PATCH ${path}/detach/tool-2`)
  expect(ids((await call(`GET ${path}?limit=200`)).body)).toEqual(['tool-1'])
  expect((await call(`GET ${path}?limit=200&after=tool-1`)).body).toEqual([])
  expect((await call(`PATCH ${path}/attach/tool-9`)).status).toBe(404)
})

test('a plan is reset once for each key, and only with a credit', async () => {
  const path = '/v1/providers/chatgpt-rate-limit-reset-credits'
  expect((await call('GET /v1/providers/chatgpt-usage')).status).toBe(404)
  const name = 'chatgpt-plus-pro'
  await call('POST /v1/providers', { name, provider_type: 'chatgpt_oauth', api_key: 'token', signed_in: true })
  // Key and credit vary separately, because a repeated key and a spent credit have different
  // outcomes.
  const spend = async (idempotency_key: string, reset_id: string) =>
    (await call(`POST ${path}/consume`, { provider_name: name, idempotency_key, reset_id })).body.outcome
  const usage = async () => (await call(`GET /v1/providers/chatgpt-usage?provider_name=${name}`)).body
  expect((await usage()).primary).toMatchObject({ used_percent: 62, window_minutes: 300 })
  expect(await spend('one', 'reset-1')).toBe('reset')
  // The plan is changed between two calls with the same key. The second answers `reset` again but
  // leaves the 30 alone, so it repeats the answer and not the reset.
  cloud.setPlan(name, { primary: 30 })
  expect(await spend('one', 'reset-1')).toBe('reset')
  expect((await usage()).primary.used_percent).toBe(30)
  expect(await spend('two', 'reset-1')).toBe('already_redeemed')
  expect(await spend('three', 'reset-9')).toBe('no_credit')
  // One credit is left: `reset-1` was spent once, and the refused attempts took nothing.
  expect((await call(`GET ${path}?provider_name=${name}`)).body).toMatchObject({ available_count: 1 })
  cloud.setPlan(name, { primary: 0, secondary: 0 })
  expect(await spend('four', 'reset-2')).toBe('nothing_to_reset')
})
