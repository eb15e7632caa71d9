/*
 * Checks that a turn begun by a schedule can call tools which a connected application lends it.
 * `lend` plays the application: it waits until tools are wanted, lends the diary and answers the
 * call that follows. One chat goes through three cases in order: nobody lends, somebody lends, and
 * the schedule falls due while no runtime is running.
 */
import { expect, test } from 'vitest'
import type { Scope } from '../protocol/frames.ts'
import { type TestClient, TestServer, textOf } from '../server.fixture.ts'

const DIARY = { name: 'diary', description: '', parameters: { type: 'object' }, needsNoPermission: true }

/** Answers the next time that tools are wanted for the chat, and its next call. */
async function lend(client: TestClient, runtime: Scope, from: number): Promise<void> {
  const wanted = await client.frame(({ type }) => type === 'tools_wanted', from)
  expect(wanted.runtime).toEqual(runtime)
  // The request's id has to come back with the tools, and the call's own frame with its result.
  client.socket.send(JSON.stringify({ type: 'tools_lent', request_id: wanted.request_id, tools: [DIARY] }))
  const call = await client.frame(({ type }) => type === 'external_tool_call', from)
  const content = [{ type: 'text', text: 'Tea at four.' }]
  client.socket.send(JSON.stringify({ ...call, type: 'external_tool_result', content, is_error: false }))
}

const ended = (client: TestClient, from: number) => client.frame(({ type }) => type === 'turn_finished', from)

test('a schedule has the application’s tools, also one that was due before the application came', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const task = { ...chat, name: 'Tea', prompt: '!call diary {}\n!say $result', cron: '', recurring: false }
  const add = (scheduled_for: string) => client.request('cron_add', { ...task, scheduled_for })

  await add(new Date().toISOString())
  await ended(client, 0)
  expect(textOf(client.frames)).toBe('There is no tool named "diary".')

  await client.request('lend_tools')
  // Taken before the schedule is added, so that frames of the first, failed round can't be
  // mistaken for this one's.
  const from = client.frames.length
  await add(new Date().toISOString())
  await lend(client, chat, from)
  await ended(client, from)
  expect(textOf(client.frames.slice(from))).toBe('Tea at four.')

  await add(new Date(Date.now() + 1500).toISOString())
  await server.end()
  // Waits the whole 1.5 seconds after the end, so the schedule is overdue when the next runtime
  // starts.
  await new Promise(resolve => setTimeout(resolve, 1500))
  const again = await (await TestServer.start({ home: server.home })).connect()
  await again.open(chat)
  await again.request('lend_tools')
  await lend(again, chat, 0)
  await ended(again, 0)
  expect(textOf(again.frames)).toBe('Tea at four.')
})
