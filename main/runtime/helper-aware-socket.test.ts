/*
 * Checks the socket class over a real link to a played server: what it records about helpers, and
 * what its listeners get to see. Both recording functions write to one list, so their calls can be
 * compared in order.
 */
import { afterEach, expect, test } from 'vitest'
import type WebSocket from 'ws'
import { helperAwareWebSocket } from './helper-aware-socket.ts'
import { type PlayedServer, playServer } from './server.fixture.ts'

const servers: PlayedServer[] = []
afterEach(() => {
  for (const server of servers.splice(0)) server.close()
})

async function listening() {
  const server = await playServer()
  servers.push(server)
  const recorded: unknown[] = []
  const Socket = helperAwareWebSocket({
    applySnapshot: (chat, entries) => recorded.push([chat, entries]),
    applyStep: (chat, helper, delta) => recorded.push([chat, helper, delta]),
  })
  const socket = new Socket(server.url)
  await new Promise(resolve => socket.addEventListener('open', resolve))
  return { server, socket, recorded }
}

const main = { agent_id: 'agent-1', conversation_id: 'default' }
const delta = { message_type: 'assistant_message', content: 'hm' }

test('helper frames are recorded once however many listen, and a helper’s stream is kept from the client', async () => {
  const { server, socket, recorded } = await listening()
  const first: { type: string }[] = []
  const second: { type: string }[] = []
  const listen = (event: WebSocket.MessageEvent) => {
    // A changed frame is handed out as a newly made event, which must still name this socket as
    // its target.
    expect(event.target).toBe(socket)
    first.push(JSON.parse(event.data as string))
  }
  socket.addEventListener('message', listen)
  // Adding the same listener again does nothing, so first grows by one for each frame, as second
  // does.
  socket.addEventListener('message', listen)
  socket.addEventListener('message', event => second.push(JSON.parse(event.data as string)))

  const frames = [
    { type: 'update_subagent_state', runtime: main, subagents: [{ subagent_id: 'h' }] },
    { type: 'stream_delta', runtime: { ...main, conversation_id: 'conv-1' }, subagent_id: 'h', delta },
    { type: 'stream_delta', runtime: main, subagent_id: 'h', delta },
    // The same text again is a frame of its own.
    { type: 'stream_delta', runtime: main, subagent_id: 'h', delta },
    { type: 'stream_delta', runtime: main, delta: { ...delta, content: 'about a subagent' } },
  ]
  for (const frame of frames) server.push(frame)
  await expect.poll(() => second.length).toBe(5)
  expect(first).toEqual(second)
  expect(first.map(frame => frame.type)).toEqual([
    'update_subagent_state',
    'tallowmere_subagent_delta',
    'tallowmere_subagent_delta',
    'tallowmere_subagent_delta',
    'stream_delta',
  ])
  // Four entries from five frames with two listeners: the filter's result is kept for the frame
  // being handed out. The fifth only mentions a subagent in its text and has no subagent_id, so it
  // passes unchanged.
  expect(recorded).toEqual([
    ['main:agent-1', [{ subagent_id: 'h' }]],
    ['conv-1', 'h', delta],
    ['main:agent-1', 'h', delta],
    ['main:agent-1', 'h', delta],
  ])

  // The socket holds a wrapper and not this function, so removal has to find the wrapper by the
  // original listener.
  socket.removeEventListener('message', listen)
  server.push({ type: 'later' })
  await expect.poll(() => second.length).toBe(6)
  expect(first).toHaveLength(5)
})
