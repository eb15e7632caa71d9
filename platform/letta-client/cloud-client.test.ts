/*
 * Runs the cloud client against real servers on the loopback address. Small listeners give the
 * busy, broken or silent answers that a whole service would seldom give on demand, and a WebSocket
 * server plays the far end of sessions. The last test uses the service from `startCloud` and
 * follows an agent, its chats and a repository from creation to removal, so its steps build on one
 * another.
 */
import type { RequestListener } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocketServer } from 'ws'
import {
  createAgentClient,
  createRestClient,
  LettaAbortError,
  LettaConnectionError,
  type LettaError,
  LettaTimeoutError,
} from '#letta-client'
import { startCloud } from '../cloud/index.ts'
import { serveOnLoopback } from '../loopback.fixture.ts'

const serve = async (listener: RequestListener) => (await serveOnLoopback(listener)).url

/**
 * Gives the error as a value, so that several of its properties can be checked. Both handlers go
 * to one `then`: with a separate `catch`, the complaint about an unexpected success would itself
 * be taken for the failure.
 */
const failureOf = (work: Promise<unknown>) =>
  work.then<LettaError, LettaError>(
    () => expect.unreachable('It did not fail.'),
    error => error,
  )

const json = { 'content-type': 'application/json' }

test('what may pass is asked for again, a write only when it was turned away', async () => {
  const calls: string[] = []
  const baseUrl = await serve((request, response) => {
    calls.push(`${request.method} ${request.url}`)
    // Counts calls equal to the one just noted, itself included, so `/busy` answers 429, 429 and
    // then 200.
    const count = calls.filter(call => call === calls.at(-1)).length
    const status = request.url === '/busy' && count < 3 ? 429 : request.url === '/down' ? 503 : 200
    // A wait of 0 seconds lets the repeats follow without slowing the test.
    response.writeHead(status, { ...json, 'retry-after': '0', 'x-request-id': 'r1' })
    response.end(status === 200 ? '{"ok":true}' : '{"detail":"Come back later."}')
  })
  // The slash at the end must not be doubled: the calls are counted below as `/busy` and `/down`.
  const rest = createRestClient({ apiKey: 'k', baseUrl: `${baseUrl}/` })
  expect(await rest.request('POST', '/busy', { body: {} })).toEqual({ ok: true })
  const failed = await failureOf(rest.request('POST', '/down', { body: {} }))
  expect(failed).toMatchObject({ message: 'Come back later.', status: 503 })
  expect(failed.headers?.get('x-request-id')).toBe('r1')
  await expect(rest.request('GET', '/down')).rejects.toThrow('Come back later.')
  await expect(rest.request('GET', '/down', { maxRetries: 0 })).rejects.toThrow('Come back later.')
  const count = (call: string) => calls.filter(other => other === call).length
  // A 429 means that nothing was done, so the POST is repeated until its third try works. After a
  // 503 a write may have happened, so it is sent once. The GET is tried three times by default and
  // once with `maxRetries: 0`, which makes four.
  expect([count('POST /busy'), count('POST /down'), count('GET /down')]).toEqual([3, 1, 4])
})

test('a time-out, a lost connection and a cancelled call are kinds of their own', async () => {
  // `/slow` matches neither line and gets no answer, which serves both the time-out and the
  // cancelled call.
  const baseUrl = await serve((request, response) => {
    if (request.url === '/lost') request.socket.resetAndDestroy()
    if (request.url === '/page') response.end('<html>')
  })
  const rest = createRestClient({ apiKey: 'k', baseUrl, maxRetries: 0 })
  const failure = (path: string, call = {}) => failureOf(rest.request('GET', path, call))
  expect(await failure('/slow', { timeoutMs: 20 })).toBeInstanceOf(LettaTimeoutError)
  const lost = await failure('/lost')
  expect(lost).toBeInstanceOf(LettaConnectionError)
  // The system's code lies two causes deep, because `fetch` wraps the socket's error in one of its
  // own.
  expect(lost).toMatchObject({ cause: { cause: { code: 'ECONNRESET' } } })
  const cancel = new AbortController()
  // Not awaited yet, so that the call is under way when it is cancelled.
  const cancelled = failure('/slow', { signal: cancel.signal })
  cancel.abort()
  expect(await cancelled).toBeInstanceOf(LettaAbortError)
  expect((await failure('/page')).message).toBe('The answer of Letta was not JSON.')
  await expect(createRestClient({ apiKey: '', baseUrl }).request('GET', '/')).rejects.toThrow('LETTA_API_KEY')
})

// A repeated creation could leave two agents, so exactly one request may go out.
test('an agent is made by one single request, over the transport of the caller', async () => {
  // This server would answer with success; the expected 429 can come only from the caller's
  // `fetch`.
  const baseUrl = await serve((_request, response) => response.end())
  const sent: unknown[] = []
  const client = createAgentClient({
    backend: 'cloud',
    apiKey: 'k',
    baseUrl,
    async fetch(url, init) {
      sent.push([url, init?.method, JSON.parse(String(init?.body))])
      // A 429 is otherwise asked for again, as the first test shows; the header `x-should-retry`
      // forbids it here.
      return new Response('{"detail":"Busy"}', { status: 429, headers: { 'x-should-retry': 'false' } })
    },
  })
  const agent = { name: 'Copy', systemPrompt: 'Inactive', memfs: true, memory: [], tools: [], tags: ['inactive'] }
  await expect(client.createAgent(agent)).rejects.toMatchObject({ status: 429, message: 'Busy' })
  // The agent's fields have to arrive in the body unchanged.
  expect(sent).toEqual([[`${baseUrl}/v1/agents`, 'POST', agent]])
})

test('a session on a computer has a socket of its own, with the token', async () => {
  const { server, url: baseUrl } = await serveOnLoopback((_request, response) => response.end())
  const opened: unknown[] = []
  // The sockets share the HTTP server's port, so one base address serves both.
  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket, { url, headers }) => {
    opened.push([url, headers.authorization])
    socket.on('message', data => {
      const { type, request_id, agent_id, conversation_id } = JSON.parse(String(data))
      const runtime = { agent_id, conversation_id }
      // The request's id goes back with the answer, as does the type with `_response` added, so
      // that the client can tell which request was answered.
      socket.send(JSON.stringify({ type: `${type}_response`, request_id, success: true, runtime }))
    })
    socket.on('close', () => opened.push('closed'))
  })
  const client = createAgentClient({ backend: 'cloud', apiKey: 'k', baseUrl })
  const session = client.resumeSession('agent-1', { computer: { connectionId: 'conn-1' } })
  await session.ready()
  await session.close()
  // Without a computer the address has no connection id. This session is left open for
  // `client.close()` to end.
  const sandbox = client.resumeSession('agent-1')
  await sandbox.ready()
  await client.close()
  const authorization = 'Bearer k'
  // Closings are left out, since the moment at which the server notices them isn't fixed.
  expect(opened.filter(entry => entry !== 'closed')).toEqual([
    ['/v1/environments/conn-1/session', authorization],
    ['/v1/environments/session', authorization],
  ])
  // After closing, the stream must end without an entry instead of waiting for more.
  expect(await Array.fromAsync(sandbox.stream())).toEqual([])
  sockets.close()
})

test('agents, chats and repositories are kept by the service', async () => {
  const cloud = await startCloud()
  onTestFinished(() => cloud.close())
  const client = createAgentClient({ backend: 'cloud', apiKey: cloud.createApiKey(), baseUrl: cloud.apiUrl })
  const id = await client.createAgent({ name: 'Ada', memory: [{ label: 'human', value: 'Likes tea.' }] })
  // Options are written in camel case, while the answer has the service's own
  // `context_window_limit`.
  expect(await client.agents.update(id, { description: 'Kind', contextWindowLimit: 32_000 })).toMatchObject({
    name: 'Ada',
    description: 'Kind',
    context_window_limit: 32_000,
  })
  expect((await client.agents.list({ limit: 1 })).map(agent => agent.id)).toEqual([id])

  const chat = await client.conversations.create(id, { summary: 'Tea' })
  const fork = await client.conversations.fork(chat.id)
  await client.conversations.update(fork.id, { archived: true })
  const list = async (archiveStatus?: 'all' | 'archived') =>
    (await client.conversations.list({ agentId: id, order: 'asc', archiveStatus })).map(conversation => conversation.id)
  // Without a status the archived fork is left out, `archived` gives it alone, and `all` gives
  // both, the older one first.
  expect([await list(), await list('archived'), await list('all')]).toEqual([[chat.id], [fork.id], [chat.id, fork.id]])
  expect(await client.conversations.retrieve(chat.id)).toMatchObject({ agent_id: id, summary: 'Tea' })
  expect(await client.conversations.listMessages(chat.id, { limit: 10 })).toEqual({ messages: expect.any(Array) })

  const { repositories } = client
  const repository = await repositories.create('Old chats')
  // The slash and the space in the path have to survive each of the calls that follow.
  await repositories.createFile(repository.id, 'notes/a b.md', 'One')
  // Creating never overwrites: a second file at the same path is a conflict, and only
  // `replaceFile` changes the text.
  expect(await failureOf(repositories.createFile(repository.id, 'notes/a b.md', 'Two'))).toMatchObject({ status: 409 })
  await repositories.replaceFile(repository.id, 'notes/a b.md', 'Two')
  expect(await repositories.readFile(repository.id, 'notes/a b.md')).toBe('Two')
  expect(await repositories.listFiles(repository.id)).toContainEqual({ path: 'notes/a b.md', type: 'file' })
  await repositories.deleteFile(repository.id, 'notes/a b.md')
  expect(await failureOf(repositories.readFile(repository.id, 'notes/a b.md'))).toMatchObject({ status: 404 })
  await repositories.attach(id, repository.id)
  // Attached without further options, a repository can only be read and isn't the agent's primary
  // one.
  expect(await repositories.listOfAgent(id)).toContainEqual({ ...repository, isPrimary: false, permissions: 'read' })
  expect((await repositories.list({ limit: 100, offset: 0 })).hasNextPage).toBe(false)
  // Comes last, since the chats and the attachment above need the agent.
  await client.agents.delete(id)
  expect(await failureOf(client.agents.retrieve(id))).toMatchObject({
    status: 404,
    message: expect.stringMatching(/not found/i),
  })
})
