import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { ErrorCode, McpError } from '@modelcontextprotocol/sdk/types.js'
import { unreachedCode } from '../../ground/error-code.ts'
import { fetchPatiently } from '../../ground/fetch-patiently.ts'
import { messageOf } from '../../ground/message-of.ts'
import { unlessAborted } from '../../ground/unless-aborted.ts'
import { AnswerWatch } from './answer-watch.ts'
import type { ToolServer, ToolServerConfig, ToolServerOptions, ToolServerResult, ToolServerTool } from './contract.ts'
import { LettaError, RefusedCallError, UndoneCallError, unreachedSentence } from './errors.ts'
import { ProgramTransport } from './program-transport.ts'
import { callAnswer, errorAnswer, readableTools, resultOf, toolPage } from './tool-answers.ts'

/** How long a server may take is for the caller's signal to say; this is as long as a timer can run. */
const NO_LIMIT = { timeout: 2 ** 31 - 1 }
const SESSION_END_MS = 2000
const NEW_SESSION_MS = 60_000
const REFUSALS: number[] = [ErrorCode.InvalidRequest, ErrorCode.MethodNotFound, ErrorCode.InvalidParams]
/** A refusal inside a result. The tool may be gone, or take other arguments than it did. */
const IS_OTHERWISE = /-32602|unknown tool/i

export async function connectToolServer(
  config: ToolServerConfig,
  { client, signal }: ToolServerOptions,
): Promise<ToolServer> {
  const server = new ConnectedServer(config, client)
  await server.open(signal)
  return server
}

interface Session {
  client: Client
  transport: Transport
  answers: AnswerWatch
  /** How many requests wait for their answer. */
  waiting: number
}

class ConnectedServer implements ToolServer {
  readonly name: string
  tools: ToolServerTool[] = []
  readonly #config: ToolServerConfig
  readonly #info: ToolServerOptions['client']
  #session!: Session
  #renewal: Promise<void> | undefined
  readonly #closing = new AbortController()

  constructor(config: ToolServerConfig, info: ToolServerOptions['client']) {
    this.name = config.name
    this.#config = config
    this.#info = info
  }

  async open(signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted()
    const onChanged = () => this.#refreshLater()
    const client = new Client(this.#info, { listChanged: { tools: { autoRefresh: false, onChanged } } })
    const answers = new AnswerWatch()
    const transport = transportOf(this.#config, answers)
    client.onerror = answers.notice
    try {
      // Told of the signal, the client would begin to close by itself, and nobody could wait for the end of that.
      await unlessAborted(client.connect(transport, NO_LIMIT), signal)
      this.tools = await unlessAborted(listTools(client), signal)
      this.#session = { client, transport, answers, waiting: 0 }
    } catch (error) {
      await hangUp(client, transport).catch(() => {})
      signal?.throwIfAborted()
      throw isAstray(error, transport)
        ? new LettaError(NOBODY_THERE, { cause: error })
        : withCause(error as Error, transport)
    }
  }

  async callTool(name: string, args: Record<string, unknown>, { signal }: { signal?: AbortSignal } = {}) {
    const call = { method: 'tools/call', params: { name, arguments: args } } as const
    const ask = ({ client, answers }: Session) =>
      answers.watch(onresumptiontoken => client.request(call, callAnswer, { ...NO_LIMIT, signal, onresumptiontoken }))
    try {
      const result = resultOf(await this.#ask(ask, signal))
      if (result.isError && IS_OTHERWISE.test(textOf(result))) this.#refreshLater()
      return result
    } catch (error) {
      if (error instanceof RefusedCallError) this.#refreshLater()
      throw error
    }
  }

  async refreshTools(signal?: AbortSignal): Promise<void> {
    this.tools = await this.#ask(({ client }) => unlessAborted(listTools(client), signal), signal)
  }

  isLost(): boolean {
    const { answers, transport } = this.#session
    return answers.hasLostSession || (transport instanceof ProgramTransport && transport.failure !== undefined)
  }

  async close(): Promise<void> {
    this.#closing.abort(new Error('The connection was closed.'))
    await this.#renewal?.catch(() => {})
    await hangUp(this.#session.client, this.#session.transport)
  }

  /** The old list stays when that fails; whoever needs to know asks again. */
  #refreshLater(): void {
    this.refreshTools(this.#closing.signal).catch(() => {})
  }

  /** A server that was started anew, or has ended the session, does nothing of a request and waits for a new session. */
  async #ask<Answer>(request: (session: Session) => Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
    const session = this.#session
    try {
      return await this.#askIn(session, request)
    } catch (error) {
      if (!hasEndedSession(error, session)) throw withCause(error as Error, session.transport)
    }
    if (session === this.#session) await this.#renew(session, signal)
    const next = this.#session
    return this.#askIn(next, request).catch(error => {
      throw withCause(error, next.transport)
    })
  }

  async #renew(ended: Session, signal?: AbortSignal): Promise<void> {
    const limit = AbortSignal.any([this.#closing.signal, AbortSignal.timeout(NEW_SESSION_MS)])
    this.#renewal ??= this.open(limit)
      .then(() => closeWhenIdle(ended))
      .finally(() => {
        this.#renewal = undefined
      })
    await unlessAborted(this.#renewal, signal).catch(error => {
      throw new UndoneCallError(messageOf(error), { cause: error })
    })
  }

  async #askIn<Answer>(session: Session, request: (session: Session) => Promise<Answer>): Promise<Answer> {
    session.waiting += 1
    try {
      return await request(session)
    } catch (error) {
      throw answerIn(error) ?? error
    } finally {
      session.waiting -= 1
      if (session !== this.#session) closeWhenIdle(session)
    }
  }
}

/** Behind one address there may be several servers, of which another still works on a call of the session that ended. */
function closeWhenIdle({ client, waiting }: Session): void {
  if (waiting === 0) void client.close()
}

function transportOf(config: ToolServerConfig, answers: AnswerWatch): Transport {
  if (config.transport === 'stdio') return new ProgramTransport(config)
  const options = { requestInit: { headers: config.headers } }
  const url = new URL(config.url)
  return config.transport === 'sse'
    ? new SSEClientTransport(url, { ...options, fetch: fetchPatiently })
    : new StreamableHTTPClientTransport(url, { ...options, fetch: answers.fetch })
}

async function listTools(client: Client): Promise<ToolServerTool[]> {
  const tools: ToolServerTool[] = []
  const seen = new Set<string>()
  for (let cursor: string | undefined; ; ) {
    const page = await client.request({ method: 'tools/list', params: { cursor } }, toolPage, NO_LIMIT).catch(error => {
      // A server may offer other things than tools.
      if (error instanceof McpError && error.code === ErrorCode.MethodNotFound)
        return { tools: [], nextCursor: undefined }
      throw error
    })
    tools.push(...readableTools(page.tools))
    cursor = page.nextCursor ?? undefined
    if (!cursor || seen.has(cursor)) return tools
    seen.add(cursor)
  }
}

async function hangUp(client: Client, transport: Transport): Promise<void> {
  // The session on the server ends with a request of its own, which not every server knows or answers.
  if (transport instanceof StreamableHTTPClientTransport) {
    await unlessAborted(transport.terminateSession(), AbortSignal.timeout(SESSION_END_MS)).catch(() => {})
  }
  await client.close()
}

const textOf = ({ content }: ToolServerResult) => content.map(({ text }) => text ?? '').join('\n')

/** The HTTP status of a failed request. */
function statusOf(error: unknown): number | undefined {
  // A server's own error codes may look like one.
  if (error instanceof McpError) return undefined
  const { code } = error as { code?: unknown }
  const status = typeof code === 'number' ? code : Number(/\(HTTP (\d+)\)/.exec(messageOf(error))?.[1])
  return status >= 400 && status < 600 ? status : undefined
}

/**
 * Some servers give their own errors an HTTP status, too. One that names the request was answered in its session, and may
 * tell of what was done.
 */
function answerIn(error: unknown): McpError | undefined {
  if (statusOf(error) !== 400) return undefined
  const told = messageOf(error)
  try {
    const answer = errorAnswer.parse(JSON.parse(told.slice(told.indexOf('{'), told.lastIndexOf('}') + 1)))
    return new McpError(answer.error.code, answer.error.message)
  } catch {
    return undefined
  }
}

function hasEndedSession(error: unknown, { transport }: Session): boolean {
  if (!(transport instanceof SSEClientTransport) && transport.sessionId === undefined) return false
  const status = statusOf(error)
  return status === 404 || (status === 400 && /session|not initialized/i.test(messageOf(error)))
}

const NOBODY_THERE = 'No tool server answers at this address. Check the address and the server type.'

/** Many people copy the address of the server's page, or choose the other of the two ways to speak with it. */
function isAstray(error: unknown, transport: Transport): boolean {
  if (transport instanceof ProgramTransport || error instanceof McpError) return false
  const status = statusOf(error)
  const isOtherWay = status === 400 && transport instanceof SSEClientTransport
  return status === 404 || status === 405 || isOtherWay || /content type/i.test(messageOf(error))
}

/** The cause of a failure often stands beside its words; whoever reads the words needs it there. */
function withCause(error: Error, transport: Transport): Error {
  if (transport instanceof ProgramTransport) return transport.failure ?? refusalOf(error) ?? error
  const unreached = unreachedSentence(error)
  if (unreached) return new (unreachedCode(error) ? UndoneCallError : LettaError)(unreached, { cause: error })
  const status = statusOf(error)
  if (status === undefined) return refusalOf(error) ?? error
  const Failure = status < 500 && status !== 408 ? UndoneCallError : LettaError
  return new Failure(`HTTP status ${status}: ${error.message}`, { cause: error, status })
}

const refusalOf = (error: Error) =>
  error instanceof McpError && REFUSALS.includes(error.code)
    ? new RefusedCallError(error.message, { cause: error })
    : undefined
