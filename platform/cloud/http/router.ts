// A tiny HTTP server: a table of routes, JSON both ways, and failures that can be planned.
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { isRecord } from '../../../ground/is-record.ts'
import type { Fault, Faults } from './faults.ts'

const MAX_BODY_BYTES = 256 * 1024 * 1024

export type Call = {
  method: string
  path: string
  /** The parts of the path that the route names with ":", decoded. */
  params: Record<string, string>
  query: URLSearchParams
  incoming: IncomingMessage
  outgoing: ServerResponse
  body(): Promise<Buffer>
  /** The body as a JSON object; an empty body is an empty object. */
  json(): Promise<Record<string, unknown>>
}

/** What a handler gives back is sent as JSON with status 200, but for a `Reply`, which is sent as it stands. */
export type Handler = (call: Call) => unknown

export class Reply {
  readonly status: number
  readonly headers: Record<string, string>
  readonly body: string | Buffer
  constructor(status: number, headers: Record<string, string> = {}, body: string | Buffer = '') {
    this.status = status
    this.headers = headers
    this.body = body
  }
}

/** The handler has written its answer itself. */
export const answered = Symbol('answered')

/** A refusal; `fields` stand in its body beside the sentence. */
export class HttpError extends Error {
  readonly status: number
  readonly fields: Record<string, unknown>
  readonly headers: Record<string, string>
  constructor(
    status: number,
    detail: string,
    fields: Record<string, unknown> = {},
    headers: Record<string, string> = {},
  ) {
    super(detail)
    this.status = status
    this.fields = fields
    this.headers = headers
  }
}

const json = (status: number, value: unknown, headers: Record<string, string> = {}) =>
  new Reply(status, { 'content-type': 'application/json', ...headers }, JSON.stringify(value))

export class Router {
  #routes: { method: string; parts: string[]; handler: Handler }[] = []

  /** `route` is a method and a path: "GET /v1/agents/:agent". A last part ":name*" takes the rest of the path. */
  on(route: string, handler: Handler): this {
    const [method = '', path = ''] = route.split(' ')
    this.#routes.push({ method, parts: path.split('/'), handler })
    return this
  }

  find(method: string, path: string): { handler: Handler; params: Record<string, string> } | undefined {
    const parts = path.split('/')
    for (const route of this.#routes) {
      const params = route.method === method ? match(route.parts, parts) : undefined
      if (params) return { handler: route.handler, params }
    }
    return undefined
  }
}

function match(pattern: string[], parts: string[]): Record<string, string> | undefined {
  const params: Record<string, string> = {}
  for (const [index, expected] of pattern.entries()) {
    const rest = expected.startsWith(':') && expected.endsWith('*')
    const part = rest ? parts.slice(index).join('/') : parts[index]
    if (part === undefined) return undefined
    if (expected.startsWith(':')) {
      if (part === '') return undefined
      params[expected.slice(1, rest ? -1 : undefined)] = decode(part)
    } else if (part !== expected) return undefined
    if (rest) return params
  }
  return pattern.length === parts.length ? params : undefined
}

function decode(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    throw new HttpError(400, 'The address has a part that cannot be read.')
  }
}

async function readBody(incoming: IncomingMessage): Promise<Buffer> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of incoming as AsyncIterable<Buffer>) {
    size += piece.length
    if (size > MAX_BODY_BYTES) throw new HttpError(413, 'The request is too large.')
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}

function readObject(body: Buffer): Record<string, unknown> {
  if (body.length === 0) return {}
  let value: unknown
  try {
    value = JSON.parse(body.toString('utf8'))
  } catch {
    throw new HttpError(400, 'The request is not valid JSON.')
  }
  if (!isRecord(value)) throw new HttpError(400, 'The request must be a JSON object.')
  return value as Record<string, unknown>
}

async function run(router: Router, incoming: IncomingMessage, outgoing: ServerResponse, url: URL) {
  const method = incoming.method ?? 'GET'
  const found = router.find(method, url.pathname)
  if (!found) throw new HttpError(404, `Cannot ${method} ${url.pathname}`)
  const result = await found.handler({
    method,
    path: url.pathname,
    params: found.params,
    query: url.searchParams,
    incoming,
    outgoing,
    body: () => readBody(incoming),
    json: async () => readObject(await readBody(incoming)),
  })
  if (result === answered) return undefined
  return result instanceof Reply ? result : json(200, result ?? {})
}

function failure(error: unknown): Reply {
  if (error instanceof HttpError)
    return json(error.status, { detail: error.message.slice(0, 300), ...error.fields }, error.headers)
  console.error('[cloud]', error)
  return json(500, { detail: 'The service met an error of its own.' })
}

function planned(fault: Fault): Reply | undefined {
  if (typeof fault === 'string' || 'delayMs' in fault) return undefined
  if ('text' in fault) return new Reply(200, { 'content-type': 'text/html', ...fault.headers }, fault.text)
  const detail = fault.detail ?? `Planned failure ${fault.status}.`
  const wait: Record<string, string> = fault.status === 429 || fault.status === 503 ? { 'retry-after': '1' } : {}
  const { error, retry_after_ms } = fault
  return json(fault.status, { detail, error, retry_after_ms }, { ...wait, ...fault.headers })
}

/** The caller gave up before it had said everything. */
const gone = (incoming: IncomingMessage) => incoming.destroyed && !incoming.complete

let requests = 0

async function answer(router: Router, faults: Faults, incoming: IncomingMessage, outgoing: ServerResponse) {
  const url = new URL(incoming.url ?? '/', 'http://cloud')
  const fault = faults.take(incoming.method ?? 'GET', url.pathname)
  if (fault === 'silence') return
  if (typeof fault === 'object' && 'delayMs' in fault) await delay(fault.delayMs, undefined, { ref: false })
  const reply =
    (fault && planned(fault)) ??
    (await run(router, incoming, outgoing, url).catch(error => (gone(incoming) ? undefined : failure(error))))
  if (fault === 'drop reply') {
    outgoing.destroy()
    return
  }
  // The caller may have gone in the meantime.
  if (!reply || outgoing.destroyed) return
  if (outgoing.headersSent) {
    // It failed halfway: an answer that just ended would look complete.
    outgoing.destroy()
    return
  }
  requests += 1
  outgoing.writeHead(reply.status, {
    'x-request-id': `req-${requests}`,
    'content-length': String(Buffer.byteLength(reply.body)),
    ...reply.headers,
  })
  if (fault === 'stall body') outgoing.write(reply.body.slice(0, 1))
  else outgoing.end(reply.body)
}

export type Listening = { url: string; server: Server; close(): Promise<void> }

/** Serves the routes on loopback; port 0 lets the system pick one. */
export async function listen(router: Router, faults: Faults, port: number): Promise<Listening> {
  const server = createServer((incoming, outgoing) => {
    // Whatever a handler throws is answered in there. What is left is a request whose address can't be parsed.
    answer(router, faults, incoming, outgoing).catch(() => outgoing.writeHead(400).end())
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    server,
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}
