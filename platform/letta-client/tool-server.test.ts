/*
 * Runs connectToolServer against live peers: HTTP listeners on loopback, and Node programs that
 * speak over their standard streams. The first tests share toolServer and useTools, so both web
 * transports must pass the same checks. Later ones replace the server with rougher ones, whose
 * answers a test changes between calls through variables that the listener reads. What they check
 * is mostly how an outcome is told apart: a result, a refusal, a call that surely did nothing, or
 * one of which nobody knows. The tests of programs also look at the processes themselves, since
 * nothing may outlive its connection.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { RequestListener, ServerResponse } from 'node:http'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { text } from 'node:stream/consumers'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { CallToolRequestSchema, ErrorCode, ListToolsRequestSchema, McpError } from '@modelcontextprotocol/sdk/types.js'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  connectToolServer,
  RefusedCallError,
  type ToolServer,
  type ToolServerConfig,
  UndoneCallError,
} from '#letta-client'
import { eventually } from '../eventually.fixture.ts'
import { serveOnLoopback } from '../loopback.fixture.ts'
import { temporaryFolder } from '../temporary-folder.fixture.ts'

const options = { client: { name: 'Tallowmere', version: '0.1.0' } }
const echo = { name: 'echo', description: 'Says it again', inputSchema: { type: 'object' as const, properties: {} } }
const sum = { name: 'sum', title: 'Sum', inputSchema: { type: 'object' as const } }

/** Lists its tools on two pages, and answers "sum" with a structured result alone. */
function toolServer(): Server {
  const server = new Server({ name: 'tools', version: '1' }, { capabilities: { tools: {} } })
  // The second tool is only found by a client that follows nextCursor. The second page carries no
  // cursor, which ends the listing.
  server.setRequestHandler(ListToolsRequestSchema, ({ params }) =>
    params?.cursor ? { tools: [sum] } : { tools: [echo], nextCursor: '2' },
  )
  server.setRequestHandler(CallToolRequestSchema, ({ params }) => {
    if (params.name === 'sum') return { content: [], structuredContent: { total: 3 } }
    // A protocol error, which callTool has to reject with RefusedCallError. A tool that fails by
    // its own account is different: with fail set, the result below resolves and carries isError.
    if (!params.arguments?.text) throw new McpError(ErrorCode.InvalidParams, 'Give a text')
    return { content: [{ type: 'text', text: String(params.arguments.text) }], isError: params.arguments.fail === true }
  })
  return server
}

const serve = async (listener: RequestListener) => (await serveOnLoopback(listener)).url

/**
 * Takes a connection that is already open and leaves its closing to the end of the test, so it is
 * closed even when an expectation fails.
 */
async function useTools(server: ToolServer): Promise<void> {
  onTestFinished(() => server.close())
  expect(server.tools).toMatchObject([echo, sum])
  const said = { content: [{ type: 'text', text: 'Hello' }] }
  expect(await server.callTool('echo', { text: 'Hello' })).toMatchObject(said)
  expect(await server.callTool('echo', { text: 'Hello', fail: true })).toMatchObject({ ...said, isError: true })
  await expect(server.callTool('echo', {})).rejects.toThrow(RefusedCallError)
  // The server sent empty content beside structuredContent { total: 3 }; the client has to put
  // that in as JSON text, or the caller would see nothing.
  expect(await server.callTool('sum', {})).toEqual({ content: [{ type: 'text', text: '{"total":3}' }] })
}

test('tools of a server on the web', async () => {
  // A request without the header would add undefined to the set, so a set of exactly one value
  // shows that each request carried it.
  const authorizations = new Set<string | undefined>()
  const url = await serve(async (request, response) => {
    authorizations.add(request.headers.authorization)
    // Without a session id generator the transport is stateless. That is why each request can have
    // a server and a transport of its own.
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined })
    await toolServer().connect(transport)
    await transport.handleRequest(request, response)
  })
  const headers = { Authorization: 'Bearer t' }
  await useTools(await connectToolServer({ name: 'Web', transport: 'http', url, headers }, options))
  expect([...authorizations]).toEqual(['Bearer t'])
})

test('tools of a server that sends events', async () => {
  // The GET that opens the event stream sets this, and the POSTs of the same connection need it.
  // The order holds because the client learns where to post from that stream.
  let transport: SSEServerTransport
  const url = await serve(async (request, response) => {
    expect(request.headers.authorization).toBe('Bearer t')
    if (request.method === 'POST') return void transport.handlePostMessage(request, response)
    transport = new SSEServerTransport('/messages', response)
    await toolServer().connect(transport)
  })
  const config = {
    name: 'Events',
    transport: 'sse',
    url: `${url}/sse`,
    headers: { Authorization: 'Bearer t' },
  } as const
  await useTools(await connectToolServer(config, options))
})

test('a program is started, and ended when its connect is cancelled', async () => {
  const folder = temporaryFolder()
  const script = join(folder, 'server.mjs')
  // The script lies in a temporary folder, from which the bare package name would not resolve, so
  // it imports the SDK by absolute path.
  const sdk = resolve('node_modules/@modelcontextprotocol/sdk/dist/esm')
  // The process id is written before anything else, so the test can find the process even if it
  // never speaks. With SILENT set the program reads its input and answers nothing, which leaves
  // the connect pending until it is cancelled.
  writeFileSync(
    script,
    `import { writeFileSync } from 'node:fs'
    writeFileSync(process.env.PID_FILE, String(process.pid))
    if (process.env.SILENT) {
      process.stdin.resume()
    } else {
      const { McpServer } = await import('${sdk}/server/mcp.js')
      const { StdioServerTransport } = await import('${sdk}/server/stdio.js')
      const server = new McpServer({ name: 'tools', version: '1' })
      server.tool('pid', async () => ({ content: [{ type: 'text', text: String(process.pid) }] }))
      server.tool('long', async () => ({ content: [{ type: 'text', text: 'x'.repeat(12_000_000) }] }))
      console.error('noise')
      await server.connect(new StdioServerTransport())
    }`,
  )
  const config = (env: Record<string, string>): ToolServerConfig => ({
    name: 'Program',
    transport: 'stdio',
    command: process.execPath,
    args: [script],
    env: { PID_FILE: join(folder, 'pid'), ...env },
  })
  const pid = () => Number(readFileSync(join(folder, 'pid'), 'utf8'))
  const server = await connectToolServer(config({}), options)
  // An answer this long arrives in many chunks of the pipe, and has to be put together before it
  // is parsed.
  expect((await server.callTool('long', {})).content[0]!.text).toHaveLength(12_000_000)
  expect(await server.callTool('pid', {})).toEqual({ content: [{ type: 'text', text: String(pid()) }] })
  await server.close()
  // Signal 0 only asks whether the process exists, and ESRCH says that it doesn't. There is no
  // waiting here, so close() may resolve only after the program has ended.
  expect(() => process.kill(pid(), 0)).toThrow('ESRCH')

  // Otherwise the wait below would be content with the id of the first program, before the second
  // has started.
  rmSync(join(folder, 'pid'))
  const cancel = new AbortController()
  const connecting = connectToolServer(config({ SILENT: '1' }), { ...options, signal: cancel.signal })
  // The expectation is attached before the abort, so the rejection finds a handler at once and is
  // not reported as unhandled.
  const refused = expect(connecting).rejects.toThrow('Tallowmere is closing.')
  // The file exists for a moment before its content does, and an empty one reads as 0. Only a
  // number above 0 shows that the program is running.
  await eventually(() => expect(existsSync(join(folder, 'pid')) && pid()).toBeGreaterThan(0))
  cancel.abort(new Error('Tallowmere is closing.'))
  await refused
  // The connect rejects only after hanging up, so here too the process must be gone without
  // further waiting.
  expect(() => process.kill(pid(), 0)).toThrow('ESRCH')
})

test('a failed connect says why', async () => {
  const url = await serve((_request, response) => response.writeHead(401).end('Who are you?'))
  // Each pair is a server that can't be used and the words its rejection must hold. The list is
  // filled further below, and run through at the end.
  const failures: [ToolServerConfig, RegExp][] = [
    [{ name: 'A', transport: 'http', url }, /401.*Who are you/],
    [{ name: 'B', transport: 'sse', url }, /401/],
    [{ name: 'TLS', transport: 'http', url: url.replace('http', 'https') }, /it takes http:\/\/, not https:\/\//],
    [{ name: 'C', transport: 'stdio', command: 'no-such-program', args: [] }, /spawn no-such-program ENOENT/],
  ]
  // Programs that write a complaint to stderr and exit. The patterns say which part of it is worth
  // showing: the help after a usage line, the stack after a message and the frame drawn around a
  // text are left out. A $ without the m flag demands that the message ends there.
  for (const [complaint, reason] of [
    ["docker: Is the docker daemon running?\n\nRun 'docker run --help' for more information", /: docker: Is the .*\?$/],
    ['  × No solution found:\n  ╰─▶ Because notes was not found in the package registry', /: Because notes was not/],
    ['Usage: notes-server <folder>\r\n\r\nOptions:\r\n  --port', /: Usage: notes-server <folder>$/],
    ['No folder was given, see --help.', /: No folder was given/],
    ['node: .env: not found', /: node: \.env: not found$/],
    [
      'Your token has expired.\nnode:child_process:930\n    throw err;\nError: Command failed: notes --stdio',
      /: Your token/,
    ],
    [
      `AxiosError: connect ECONNREFUSED {\n${"  'Host: notes.test' +\n".repeat(1000)}}`,
      /: AxiosError: connect ECONNREFUSED/,
    ],
  ] as const) {
    // JSON.stringify makes a string literal of the complaint, with its quotes and line breaks
    // escaped. Setting exitCode rather than calling exit() lets stderr be written out first.
    const args = ['-e', `console.error(${JSON.stringify(complaint)}); process.exitCode = 1`]
    failures.push([{ name: 'D', transport: 'stdio', command: process.execPath, args }, reason])
  }
  // A web page in place of a tool server: 200 fails by its content type, 404 by its status. With
  // two transports each that makes four cases, all with the same advice.
  for (const status of [200, 404]) {
    const page = await serve((_request, response) =>
      response.writeHead(status, { 'content-type': 'text/html' }).end('<html>'),
    )
    for (const transport of ['http', 'sse'] as const)
      failures.push([{ name: 'Page', transport, url: page }, /^No tool server answers at this address\./])
  }
  for (const [config, words] of failures) await expect(connectToolServer(config, options)).rejects.toThrow(words)
})

test('a program works in the home folder and finds the desktop, as for a sign-in, but no key of the application', async () => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-7')
  vi.stubEnv('NODE_USE_SYSTEM_CA', '1')
  vi.stubEnv('KDE_SESSION_VERSION', '6')
  vi.stubEnv('LETTA_API_KEY', 'secret')
  // The program reports what it was given on stderr and fails, so its folder and variables come
  // back in the message of the rejected connect. A variable it did not get is printed as
  // undefined.
  const tell = `
    const { WAYLAND_DISPLAY, KDE_SESSION_VERSION, NODE_USE_SYSTEM_CA, LETTA_API_KEY } = process.env
    console.error(process.cwd(), WAYLAND_DISPLAY, KDE_SESSION_VERSION, NODE_USE_SYSTEM_CA, LETTA_API_KEY)
    process.exitCode = 1`
  const config: ToolServerConfig = { name: 'A', transport: 'stdio', command: process.execPath, args: ['-e', tell] }
  await expect(connectToolServer(config, options)).rejects.toThrow(`: ${homedir()} wayland-7 6 1 undefined`)
})

/** Greets between its messages, starts two helpers of which one leaves the group, and none of them ends when asked. */
const UNRULY = `
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
const stay = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000); console.log('Welcome!')"
eval(stay)
const helpers = [false, true].map(detached => spawn(process.execPath, ['-e', stay, process.argv[1]], { detached }))
await Promise.all(helpers.map(({ stdout }) => once(stdout, 'data')))
for await (const line of createInterface(process.stdin)) {
  const { id, method, params } = JSON.parse(line)
  if (method === 'tools/call') helpers[1].kill('SIGKILL') && process.exit(7)
  const serverInfo = { name: 'unruly', version: '1' }
  const result = { protocolVersion: params?.protocolVersion, capabilities: {}, serverInfo, tools: [] }
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }))
}`

function unrulyProgram() {
  const script = join(temporaryFolder(), 'unruly.mjs')
  writeFileSync(script, UNRULY)
  // Counts how often the script's path stands in the command lines of all processes. The program
  // and its two helpers each have it once as an argument, so splitting gives four parts, less one
  // is 3. The folder is the test's own, so no other run is counted, and -ww keeps long lines from
  // being cut.
  const running = () => execFileSync('ps', ['-axww', '-o', 'command='], { encoding: 'utf8' }).split(script).length - 1
  const config: ToolServerConfig = { name: 'Unruly', transport: 'stdio', command: process.execPath, args: [script] }
  return { config, running }
}

test.each(['is closed', 'crashes'])('nothing is left of an unruly program that %s', async what => {
  const { config, running } = unrulyProgram()
  const server = await connectToolServer(config, options)
  // The program reads its first request only after both helpers have printed something, so all
  // three run once the connect has succeeded. Their greeting on stdout must not disturb the
  // protocol.
  expect(running()).toBe(3)
  // On a call the program kills the detached helper and exits with 7, which leaves the other
  // helper without its parent. Closing instead finds all three alive and deaf to SIGTERM.
  if (what === 'is closed') await server.close()
  else await expect(server.callTool('crash', {})).rejects.toThrow('The program ended by itself (exit code 7).')
  expect(running()).toBe(0)
})

test('nor of one whose application is killed', { timeout: 60_000 }, async () => {
  const { config, running } = unrulyProgram()
  const connect = `
    const { connectToolServer } = await import('${new URL('./tool-server.ts', import.meta.url)}')
    await connectToolServer(...JSON.parse(process.env.CONNECT))
    console.log('connected')`
  // The config goes through the environment, not the arguments: on the application's command line
  // the script's path would be counted by running() as one more process.
  const env = { ...process.env, CONNECT: JSON.stringify([config, options]) }
  const application = spawn(process.execPath, ['--input-type=module', '-e', connect], { env })
  onTestFinished(() => void application.kill('SIGKILL'))
  await once(application.stdout, 'data')
  expect(running()).toBe(3)
  // SIGKILL can't be caught, so no code of the application gets to clean up. As nobody is left to
  // say when the programs have ended, the test polls for it.
  application.kill('SIGKILL')
  await vi.waitFor(() => expect(running()).toBe(0), { timeout: 30_000, interval: 200 })
})

test('a call that is cut off or refused says so, keys stay with their server, and a session that never ends is left', async () => {
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: () => 'session' })
  await toolServer().connect(transport)
  let strangerAsked = false
  const stranger = await serve((_request, response) => {
    strangerAsked = true
    response.end()
  })
  // 0 lets requests through to the real server, which the connect needs. Each other value replaces
  // the answer to a POST from then on.
  let status = 0
  // The loop below assigns this variable itself, so the listener sends the text of the current
  // round and then ends the stream without an answer.
  let stream = ''
  const url = await serve((request, response) => {
    // Leaves the request that ends the session unanswered for good. close() waits for it only as
    // long as SESSION_END_MS, then goes on.
    if (request.method === 'DELETE') return
    if (request.method === 'GET') response.writeHead(405).end()
    else if (status === 200) response.writeHead(200, { 'Content-Type': 'text/event-stream' }).end(stream)
    else if (status) response.writeHead(status, { Location: stranger }).end()
    else void transport.handleRequest(request, response)
  })
  const server = await connectToolServer({ name: 'Web', transport: 'http', url, headers: { 'X-Key': 'k' } }, options)
  status = 200
  // The second offers to go on later, and then doesn't.
  for (stream of [': cut off\n\n', 'id: 1\nretry: 10\ndata: \n\n']) {
    await expect(server.callTool('sum', {})).rejects.toThrow('The connection broke before the server had answered.')
  }
  status = 401
  await expect(server.callTool('sum', {})).rejects.toThrow('HTTP status 401')
  // fetch would follow a redirect to another origin with headers such as X-Key still on the
  // request, and so hand the key to the stranger. The flag checked at the end shows that it was
  // never asked.
  status = 307
  await expect(server.callTool('sum', {})).rejects.toThrow('not followed')
  await server.close()
  expect(strangerAsked).toBe(false)
})

/** Speaks the protocol as roughly as some servers do: a status, or the result that belongs to the method. */
async function roughServer(answer: (method: string, params: { name?: string }) => number | object) {
  // Holds the method of each POST in order, so a test can see whether a call was repeated or a
  // session opened anew.
  const asked: string[] = []
  const url = await serve(async (request, response) => {
    if (request.method !== 'POST') return void response.writeHead(405).end()
    const { id, method, params } = JSON.parse(await text(request))
    asked.push(method)
    const result =
      method === 'initialize'
        ? {
            protocolVersion: params.protocolVersion,
            capabilities: { tools: {} },
            serverInfo: { name: 'r', version: '' },
          }
        : id === undefined
          ? 202
          : answer(method, params)
    if (typeof result === 'number') return void response.writeHead(result).end('Session not found')
    // An error goes out with status 400 as well as in the body. The session id matters too:
    // without one the client doesn't take a 404 for the end of a session.
    response.writeHead('error' in result ? 400 : 200, { 'Content-Type': 'application/json', 'Mcp-Session-Id': 'one' })
    response.end(JSON.stringify({ jsonrpc: '2.0', id, ...('error' in result ? result : { result }) }))
  })
  const server = await connectToolServer({ name: 'Rough', transport: 'http', url }, options)
  onTestFinished(() => server.close())
  return { server, asked }
}

test('a tool or an item that nobody can read costs only itself', async () => {
  const { server } = await roughServer(method =>
    method === 'tools/list'
      ? { tools: [{ description: 'Nameless' }, { name: 'bare', title: null, inputSchema: { properties: {} } }] }
      : { content: [{ type: 'hologram', depth: 3 }, { type: 'text', text: 'Hello' }, null, { type: 'image' }] },
  )
  // The nameless tool is dropped. The other stays, without its null title and with the type that
  // its schema lacked.
  expect(server.tools).toEqual([{ name: 'bare', inputSchema: { type: 'object', properties: {} } }])
  const { content } = await server.callTool('bare', {})
  expect(content).toEqual([{ type: 'hologram', depth: 3 }, { type: 'text', text: 'Hello' }, { type: 'image' }])
})

test('after a session that has ended a call is made once in a new one, and else it is known that nothing was done', async () => {
  // Each tools/call takes one status from the front, and an empty list means success. Here the
  // first call gets 404, and its repetition in the new session gets the empty content.
  const statuses = [404]
  const { server, asked } = await roughServer(method =>
    method === 'tools/list' ? { tools: [echo] } : (statuses.shift() ?? { content: [] }),
  )
  const opening = ['initialize', 'notifications/initialized', 'tools/list']
  expect(await server.callTool('echo', {})).toEqual({ content: [] })
  expect(asked).toEqual([...opening, 'tools/call', ...opening, 'tools/call'])
  // One 404 for the call and one for its repetition, after which it is given up. Both say that the
  // session was unknown, so nothing was done.
  statuses.push(404, 404)
  await expect(server.callTool('echo', {})).rejects.toThrow(UndoneCallError)
  statuses.push(403)
  await expect(server.callTool('echo', {})).rejects.toThrow(UndoneCallError)
  // A gateway may answer 502 after the server behind it has already acted, so this failure must
  // not claim that nothing was done.
  statuses.push(502)
  await expect(server.callTool('echo', {})).rejects.not.toThrow(UndoneCallError)
})

test('an error that answers the call itself is its result, whatever its HTTP status and words', async () => {
  // The word "session" together with status 400 would pass for an ended session if only the text
  // were searched. The error in the body has to be recognised first, or the booking would be made
  // twice.
  const error = { code: -32000, message: 'Booked, but the session room is small.' }
  const { server, asked } = await roughServer(method => (method === 'tools/list' ? { tools: [echo] } : { error }))
  const failure = await server.callTool('echo', {}).catch((error: Error) => error)
  expect(failure).toMatchObject({ message: expect.stringContaining(error.message) })
  expect(failure).not.toBeInstanceOf(UndoneCallError)
  expect(asked.filter(method => method === 'tools/call')).toHaveLength(1)
})

test('the list of tools follows the server: when it says so, when it refuses a call, and when it is asked', async () => {
  let offered = [echo]
  const tools = new Server({ name: 'tools', version: '1' }, { capabilities: { tools: { listChanged: true } } })
  tools.setRequestHandler(ListToolsRequestSchema, () => ({ tools: offered }))
  // The two ways of refusing a call: a protocol error for sum, and a result with isError for echo.
  // Either has to make the client fetch the list again.
  tools.setRequestHandler(CallToolRequestSchema, ({ params }) => {
    if (params.name === 'sum') throw new McpError(ErrorCode.InvalidParams, 'Unknown tool: sum')
    return { content: [{ type: 'text', text: 'Unknown tool: echo' }], isError: true }
  })
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: () => 'session' })
  await tools.connect(transport)
  let news: ServerResponse | undefined
  const url = await serve((request, response) => {
    if (request.method === 'GET') news = response
    void transport.handleRequest(request, response)
  })
  const server = await connectToolServer({ name: 'Web', transport: 'http', url }, options)
  onTestFinished(() => server.close())
  // A notice sent before the client's GET stream is open would have nothing to travel on and be
  // lost.
  await eventually(() => expect(news?.headersSent).toBe(true))
  const names = () => server.tools.map(({ name }) => name)

  // The type of offered is inferred from echo, so sum needs a description and the same schema to
  // fit in.
  offered = [echo, { ...sum, description: '', inputSchema: echo.inputSchema }]
  await tools.sendToolListChanged()
  await eventually(() => expect(names()).toEqual(['echo', 'sum']))
  // The server doesn't announce this change, so the client can only find out through the refused
  // call. The new list is fetched behind the rejection, hence the polling.
  offered = [echo]
  await expect(server.callTool('sum', {})).rejects.toThrow('Unknown tool')
  await eventually(() => expect(names()).toEqual(['echo']))
  offered = []
  await server.callTool('echo', {})
  await eventually(() => expect(names()).toEqual([]))
  offered = [echo]
  // Unlike the refreshes above this one is awaited, so the names can be compared right away.
  await server.refreshTools()
  expect(names()).toEqual(['echo'])
})
