/*
 * Checks over real local sockets how answers find their questions, how operations share a socket,
 * how a failed opening is reported and when a silent peer is given up. A fresh TestRuntime is
 * started before each test and stopped after it; tests script its answers by frame type. Where the
 * handshake or the pongs must misbehave, a test puts up a bare server of its own.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type ClientOptions, WebSocket, WebSocketServer } from 'ws'
import { createAgentClient, LettaConnectionError, LettaTimeoutError, openAppServerClient } from '#letta-client'
import { chat, TestRuntime } from './runtime.fixture.ts'

let runtime: TestRuntime

beforeEach(async () => {
  runtime = await TestRuntime.start()
})

afterEach(() => runtime.stop())

test('frames are pushed, asked for and answered out of order', async () => {
  const client = await openAppServerClient({ url: runtime.url })
  const heard: string[] = []
  const stop = client.onMessage(({ type }) => heard.push(type))
  // The status frame is pushed before the answer is returned, so a listener has to hear it before
  // sync_response. The order in heard proves it.
  runtime.answer('sync', () => {
    runtime.push('update_loop_status', {})
    return { success: true }
  })
  const flags = { recover_approvals: false, resume_interrupted_turn: false } as const
  expect(await client.sync(chat, { ...flags, timeoutMs: 5_000 })).toMatchObject({ success: true })
  expect(heard).toEqual(['update_loop_status', 'sync_response'])
  expect(runtime.received[0]).toMatchObject({ type: 'sync', runtime: chat, ...flags })
  // From here on the listener must stay silent: the length of 2 checked at the end covers all the
  // later read_file frames.
  stop()

  // Holds back the first answer by hand. 'quick' is asked second and completes first, which would
  // fail if replies were matched by order instead of by request_id.
  const slow = Promise.withResolvers<Record<string, unknown>>()
  runtime.answer('read_file', ({ path }) => (path === 'slow' ? slow.promise : { content: path }))
  const read = (path: string, timeoutMs?: number) => {
    const request_id = client.nextRequestId('read_file')
    return client.request({ type: 'read_file', request_id, path }, frame => frame.request_id === request_id, {
      timeoutMs,
    })
  }
  const first = read('slow')
  expect(await read('quick')).toMatchObject({ content: 'quick' })
  slow.resolve({ content: 'slow' })
  expect(await first).toMatchObject({ content: 'slow' })

  // No reply comes any more, so the next read can end only by its 20 ms limit, and the one after
  // it only by the lost socket.
  runtime.answer('read_file', () => undefined)
  const late = await read('never', 20).catch(error => error)
  expect(late).toBeInstanceOf(LettaTimeoutError)
  expect(late.message).toMatch(/^Timed out waiting for read_file/)
  const disconnected = new Promise<void>(resolve => client.onDisconnect(resolve))
  // The catch is attached before the drop. The rejection comes while the test still awaits the
  // disconnect, and would otherwise count as unhandled.
  const lost = read('lost').catch(error => error)
  runtime.drop()
  await disconnected
  expect(await lost).toBeInstanceOf(LettaConnectionError)
  expect(heard).toHaveLength(2)
  await client.close()
})

test('every socket is of the given class and carries the token', async () => {
  const headers: unknown[] = []
  // Notes the headers at each construction, so the length of the list is also the number of
  // sockets made.
  class Counted extends WebSocket {
    constructor(url: string, options?: ClientOptions) {
      super(url, options)
      headers.push(options?.headers)
    }
  }
  runtime.answer('agent_list', () => ({ agents: [{ id: 'agent-1' }] }))
  const client = createAgentClient({ backend: 'remote', url: runtime.url, authToken: 'secret', WebSocket: Counted })
  expect(headers).toEqual([])
  // Both calls start before a socket is open and must share one: two lists, but a single entry in
  // headers.
  const lists = await Promise.all([client.agents.list({ limit: 1 }), client.agents.list()])
  expect(lists).toEqual([[{ id: 'agent-1' }], [{ id: 'agent-1' }]])
  expect(headers).toEqual([{ Authorization: 'Bearer secret' }])
  await client.close()
  await expect(client.agents.list()).rejects.toThrow('closed')
})

test('a server out of reach is told from one that refuses the token', async () => {
  const server = createServer()
  // Answers the WebSocket handshake with a plain HTTP refusal, so the client sees a status instead
  // of a network error.
  server.on('upgrade', (_request, socket) => socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n'))
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const refused = await openAppServerClient({ url: `ws://127.0.0.1:${port}` }).catch(error => error)
  expect(refused).toMatchObject({ status: 401, message: expect.not.stringContaining('WebSocket') })
  // Once the server is closed nothing listens on its port, and the same number serves for the
  // unreachable case.
  await new Promise(resolve => server.close(resolve))

  const client = createAgentClient({ backend: 'remote', url: `ws://localhost:${port}` })
  const unreachable = await client.agents.list().catch(error => error)
  expect(unreachable).toBeInstanceOf(LettaConnectionError)
  expect(unreachable.message).toMatch(/WebSocket.*ECONNREFUSED/)
  expect(unreachable.cause.code).toBe('ECONNREFUSED')
})

test('a connection that died without a word is given up', async () => {
  // Set before the client opens, so that its heartbeat runs on the fake clock. setTimeout stays
  // real, because the short wait below depends on it.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const deaf = new WebSocketServer({ host: '127.0.0.1', port: 0, autoPong: false })
  await once(deaf, 'listening')
  const client = await openAppServerClient({ url: `ws://127.0.0.1:${(deaf.address() as AddressInfo).port}` })
  const disconnected = vi.fn()
  client.onDisconnect(disconnected)
  // Ticks at 20, 40 and 60 s send three pings without ending the connection. The tick at 80 s
  // finds three unanswered and terminates it.
  vi.advanceTimersByTime(60_000)
  // Real time for a close event to arrive, had the socket been ended too early.
  await new Promise(resolve => setTimeout(resolve, 20))
  expect(disconnected).not.toHaveBeenCalled()
  vi.advanceTimersByTime(20_000)
  await vi.waitFor(() => expect(disconnected).toHaveBeenCalled())
  deaf.close()
})
