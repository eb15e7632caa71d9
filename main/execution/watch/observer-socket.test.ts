/*
 * Checks the review of an observer's outbound frames from two sides. Two tables call
 * reviewObserverFrame directly, one with frames that leave in some form and one with frames that
 * are refused. The last test puts a class made by observerOnlySocket in front of a real local
 * WebSocket server, to see what arrives there and how often the fault is told.
 */
import { once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { observerOnlySocket, reviewObserverFrame } from './observer-socket.ts'

// In the first pair cwd and mode are dropped and a recover_approvals of true is overwritten with
// false. No narrowing exists for abort, so its text must come back unchanged, spaces included.
test.each([
  [
    '{"type":"runtime_start","cwd":"/here","recover_approvals":true,"mode":"strict","agent_id":"a"}',
    '{"type":"runtime_start","agent_id":"a","recover_approvals":false,"preserve_skill_sources":true}',
  ],
  [
    '{"type":"sync","force_device_status":true}',
    '{"type":"sync","force_device_status":true,"recover_approvals":false}',
  ],
  ['{ "type": "abort", "cwd": 1 }', '{ "type": "abort", "cwd": 1 }'],
])('an observer’s %s leaves as %s', (frame, sent) => {
  expect(reviewObserverFrame(frame)).toBe(sent)
})

// The cwd that runtime_start merely loses makes sync fail, because sync neither keeps nor drops
// it.
test.each([
  [Buffer.from('{}'), 'was not text'],
  ['{', 'was not JSON'],
  ['[]', 'was not a protocol command'],
  ['{"type":1}', 'had no command type'],
  ['{"type":"change_device_state"}', 'must not send "change_device_state"'],
  ['{"type":"runtime_external_tools_update"}', 'must not send'],
  ['{"type":"sync","cwd":"/"}', 'sync carries an unreviewed field "cwd"'],
])('an observer’s %s is refused: %s', (frame, reason) => {
  expect(() => reviewObserverFrame(frame)).toThrow(reason)
})

test('the first refused frame closes the socket, and never arrives', async () => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  onTestFinished(() => server.close())
  await once(server, 'listening')
  const arrived: string[] = []
  server.on('connection', peer => peer.on('message', data => arrived.push(String(data))))
  const onFault = vi.fn()
  const socket = new (observerOnlySocket(WebSocket, onFault))(
    `ws://127.0.0.1:${(server.address() as { port: number }).port}`,
  )
  await once(socket, 'open')
  socket.send('{"type":"abort"}')
  // The second send is refused like the first but must not report again, hence the single call of
  // onFault expected below.
  for (const _ of [1, 2]) expect(() => socket.send('{"type":"change_device_state"}')).toThrow('must not send')
  // The server reads frames in order and answers the close last, so an allowed frame sent earlier
  // has arrived by now.
  await once(socket, 'close')
  expect([arrived, onFault.mock.calls.length]).toEqual([['{"type":"abort"}'], 1])
})
