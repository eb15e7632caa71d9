/*
 * Starts a server with fault rules in its environment, then replaces them through `set_faults`,
 * and checks that each one changes what the client sees. Rules with "*1" are used up by one
 * request, so a second one shows the ordinary answer.
 */
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { TestServer } from './server.fixture.ts'

test('failures come as they are asked for, and go again', async () => {
  const server = await TestServer.start({
    env: { LETTA_FAULTS: 'server_info protocol 2 *1; agent_list refuse No disk *1' },
  })
  const client = await server.connect()
  expect((await client.request('server_info')).protocol_version).toBe(2)
  expect((await client.request('server_info')).protocol_version).toBe(1)
  expect(await client.ask('agent_list')).toMatchObject({ success: false, error: 'No disk' })
  expect(await client.ask('agent_list')).toMatchObject({ success: true, agents: [] })

  const rules = [
    'agent_list refuse-output Busy *1',
    'agent_create silent *1',
    'sync no-queue *1',
    'tallowmere_memory_status answer {"local_status":"busy"}',
    'list_models drop',
  ]
  await client.request('set_faults', { rules: rules.join('\n') })
  // The exact comparison also proves that there is no `error` here, unlike with "refuse".
  expect(await client.ask('agent_list')).toEqual({
    type: 'agent_list_response',
    request_id: expect.any(String),
    success: false,
    output: 'Busy',
  })
  // Only sent, since no reply will come. The agent is made all the same, so the list is polled
  // until it appears.
  client.send('agent_create', { body: { name: 'Late' } })
  await expect.poll(async () => (await client.request('agent_list')).agents).toHaveLength(1)
  const runtime = { agent_id: 'agent-local-1', conversation_id: 'default' }
  await client.request('sync', { runtime })
  expect(client.frames.filter(({ type }) => type === 'update_queue')).toEqual([])
  expect((await client.request('tallowmere_memory_status', { agent_id: 'x' })).local_status).toBe('busy')
  // The socket is cut instead of a reply, so its closing is what the test waits for.
  client.send('list_models')
  await once(client.socket, 'close')
})
