import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import {
  CallToolResultSchema,
  ErrorCode,
  ListToolsResultSchema,
  McpError,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js'
import { fetchPatiently } from '../../ground/fetch-patiently.ts'
import { unlessAborted } from '../../ground/unless-aborted.ts'
import { AnswerWatch } from './answer-watch.ts'
import type { ToolServer, ToolServerConfig, ToolServerOptions } from './contract.ts'
import { LettaError, RefusedCallError } from './errors.ts'
import { ProgramTransport } from './program-transport.ts'

/** How long a server may take is for the caller's signal to say; this is as long as a timer can run. */
const NO_LIMIT = { timeout: 2 ** 31 - 1 }
const SESSION_END_MS = 2000
const REFUSALS: number[] = [ErrorCode.InvalidRequest, ErrorCode.MethodNotFound, ErrorCode.InvalidParams]

export async function connectToolServer(
  config: ToolServerConfig,
  { client: info, signal }: ToolServerOptions,
): Promise<ToolServer> {
  signal?.throwIfAborted()
  const client = new Client(info)
  const answers = new AnswerWatch()
  const transport = transportOf(config, answers)
  client.onerror = answers.notice
  try {
    // Told of the signal, the client would begin to close by itself, and nobody could wait for the end of that.
    await unlessAborted(client.connect(transport, NO_LIMIT), signal)
    const tools = await unlessAborted(listTools(client), signal)
    return {
      name: config.name,
      tools,
      async callTool(name, args, options = {}) {
        const call = { method: 'tools/call', params: { name, arguments: args } } as const
        const { content, isError, structuredContent } = await answers
          .watch(onresumptiontoken =>
            client.request(call, CallToolResultSchema, { ...NO_LIMIT, signal: options.signal, onresumptiontoken }),
          )
          .catch(error => {
            throw withCause(error, transport)
          })
        // Some servers leave out the text that should stand beside a structured answer.
        const isBare = content.length === 0 && structuredContent !== undefined
        const items = isBare ? [{ type: 'text' as const, text: JSON.stringify(structuredContent) }] : content
        return { content: items, ...(isError !== undefined && { isError }) }
      },
      isLost: () =>
        answers.hasLostSession || (transport instanceof ProgramTransport && transport.failure !== undefined),
      close: () => hangUp(client, transport),
    }
  } catch (error) {
    await hangUp(client, transport).catch(() => {})
    signal?.throwIfAborted()
    throw withCause(error as Error, transport)
  }
}

function transportOf(config: ToolServerConfig, answers: AnswerWatch): Transport {
  if (config.transport === 'stdio') return new ProgramTransport(config)
  const options = { requestInit: { headers: config.headers } }
  const url = new URL(config.url)
  return config.transport === 'sse'
    ? new SSEClientTransport(url, { ...options, fetch: fetchPatiently })
    : new StreamableHTTPClientTransport(url, { ...options, fetch: answers.fetch })
}

async function listTools(client: Client): Promise<Tool[]> {
  const tools: Tool[] = []
  const seen = new Set<string>()
  for (let cursor: string | undefined; ; ) {
    const page = await client
      .request({ method: 'tools/list', params: { cursor } }, ListToolsResultSchema, NO_LIMIT)
      .catch(error => {
        // A server may offer other things than tools.
        if (error instanceof McpError && error.code === ErrorCode.MethodNotFound)
          return { tools: [], nextCursor: undefined }
        throw error
      })
    tools.push(...page.tools)
    cursor = page.nextCursor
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

/** The cause of a failure often stands beside its words; whoever reads the words needs it there. */
function withCause(error: Error, transport: Transport): Error {
  if (transport instanceof ProgramTransport) return transport.failure ?? error
  if (error instanceof TypeError && error.cause instanceof Error) {
    const reason = error.cause.message || (error.cause as NodeJS.ErrnoException).code
    return new LettaError(`The server couldn't be reached (${reason}).`, { cause: error })
  }
  if (error instanceof McpError && REFUSALS.includes(error.code))
    return new RefusedCallError(error.message, { cause: error })
  // A server's own error codes may look like a status.
  const { code } = error instanceof McpError ? { code: undefined } : (error as Error & { code?: unknown })
  const isStatus = typeof code === 'number' && code >= 400 && code < 600
  return isStatus ? new LettaError(`HTTP status ${code}: ${error.message}`, { cause: error, status: code }) : error
}
