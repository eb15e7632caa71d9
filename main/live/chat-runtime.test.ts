/*
 * Sends one message through the shared client, joins the streamed reply, then checks which
 * connection states were told.
 */
import { expect, test } from 'vitest'
import { liveFixture } from './chat-runtime-fixture.ts'

test('a companion answers through the shared client', async () => {
  const { live, newCompanion, eventsOf } = await liveFixture()
  const agentId = await newCompanion()
  const client = await live.connection.ensureClient()
  const session = client.resumeSession(agentId)
  await session.send('!say Hello there', { otid: 'first' })
  let text = ''
  for await (const message of session.stream()) if (message.type === 'assistant') text += message.text
  expect(text).toBe('Hello there')
  await session.close()
  // The list must match whole, so a lost runtime or second connect would fail here; `providers` is
  // true because a local connect starts its own server.
  expect(eventsOf('connection').map(({ state }) => state)).toEqual([
    { status: 'connecting', backend: 'local' },
    { status: 'ready', backend: 'local', detail: 'This computer', providers: true },
  ])
})
