// Tools that run on the client's side. A call may go on after its turn; its result is then told as a message.
import { randomUUID } from 'node:crypto'
import type { Connection } from '../audience.ts'
import { type Scope, UNANSWERED } from '../protocol/frames.ts'
import type { ExternalTool, ExternalToolResult } from '../protocol/requests.ts'
import type { HiddenSecrets } from '../tools/hidden-secrets.ts'
import { record, type Tool, type ToolResult } from '../tools/tool.ts'
import type { Offer } from './borrowed-tools.ts'

interface Call {
  name: string
  connection: Connection
  knownCalls: string[]
  /** As they were when it began. */
  secrets: HiddenSecrets
  /** Absent once the turn has gone on without the result. */
  settle?: (result: ToolResult) => void
  /** Set for one that runs in the background. */
  tell?: (notification: string) => void
  /** The person is to answer it. */
  isQuestion: boolean
}

/** The application to which the tools belong, when their socket has gone. */
type WhenBack = (signal: AbortSignal) => Promise<Connection | null>

const RECONNECT_MS = 20_000

const OUTCOME_UNKNOWN =
  'The application that runs this tool has disconnected, so it isn’t known whether the call was carried out. Look before you repeat it. A result that still comes is told as a message.'

function giveUp(call: Call): void {
  call.settle?.(failure(call.isQuestion ? UNANSWERED : OUTCOME_UNKNOWN))
  delete call.settle
}

const IN_BACKGROUND = 'run_in_background'

export class ClientTools {
  /** By the client of the socket. */
  private readonly offered = new Map<string, Offer>()
  private readonly calls = new Map<string, Call>()
  private readonly scope: Scope
  private readonly late: (notification: string) => void
  private readonly expect: (otherwise: string) => (notification: string) => void

  /** `late` tells a result that nobody waits for, `expect` promises one. */
  constructor(scope: Scope, late: ClientTools['late'], expect: ClientTools['expect']) {
    this.scope = scope
    this.late = late
    this.expect = expect
  }

  offer(connection: Connection, tools: ExternalTool[]): void {
    if (tools.length > 0) this.offered.set(connection.client, { connection, tools })
    else this.offered.delete(connection.client)
  }

  /**
   * The socket is gone, and its tools are no longer offered. Those that run may still report over a new one; the turn
   * waits a while for that, and after it their result is a late one.
   */
  forget(connection: Connection): void {
    if (this.offered.get(connection.client)?.connection === connection) this.offered.delete(connection.client)
    for (const call of this.calls.values()) {
      if (call.connection === connection) setTimeout(() => giveUp(call), RECONNECT_MS).unref()
    }
  }

  /** Those of the client's session. */
  tools(client: string, whenBack: WhenBack): Tool[] {
    const offer = this.offered.get(client)
    return offer ? this.lent(offer, whenBack) : []
  }

  lent({ connection, tools }: Offer, whenBack: WhenBack): Tool[] {
    return tools.map(({ name, description, parameters, changesFiles, folders, needsNoPermission, leaves }) => {
      const { properties = {}, required = [] } = parameters as {
        properties?: Record<string, unknown>
        required?: string[]
      }
      // What needs no permission is quick, and the model is to have what it reads before it goes on.
      const isAsItIs = needsNoPermission === true || Object.hasOwn(properties, IN_BACKGROUND)
      return {
        name,
        description,
        kind: 'client',
        changesFiles,
        folders,
        needsNoPermission,
        ...(connection.client && { lentBy: connection.client }),
        leaves,
        parameters: isAsItIs
          ? parameters
          : {
              ...parameters,
              ...record(
                {
                  ...properties,
                  [IN_BACKGROUND]: {
                    type: 'boolean',
                    description: 'True: go on at once; the result comes later as a message',
                  },
                },
                required,
              ),
            },
        run: async (input, { callId, signal, secrets, seen }) => {
          const { [IN_BACKGROUND]: background, ...rest } = input
          const inBackground = background === true && !isAsItIs
          // The person may have allowed it after a lost line.
          const here = connection.open ? connection : ((await whenBack(signal)) ?? connection)
          const call = {
            name,
            connection: here,
            knownCalls: seen.calls,
            secrets: await secrets(),
            isQuestion: leaves === 'question',
          }
          signal.throwIfAborted()
          return await this.run(call, callId, isAsItIs ? input : rest, inBackground, signal)
        },
      }
    })
  }

  /** Whether the turn waits for the person's answer to a question. */
  get isAsking(): boolean {
    return [...this.calls.values()].some(({ isQuestion, settle }) => isQuestion && settle !== undefined)
  }

  private async run(
    call: Call,
    toolCallId: string,
    input: Record<string, unknown>,
    inBackground: boolean,
    signal: AbortSignal,
  ): Promise<ToolResult> {
    const { name, connection } = call
    if (!connection.open) return failure('The application that runs this tool has disconnected. Nothing was done.')
    const id = `tool-${randomUUID()}`
    this.calls.set(id, call)
    const about = { request_id: id, runtime: this.scope, tool_call_id: toolCallId }
    const asked = {
      type: 'external_tool_call',
      ...about,
      known_calls: call.knownCalls,
      tool_name: name,
      input,
    } as const
    if (inBackground) {
      const { content } = failure('It was cut off: the runtime was closed before it had finished.')
      call.tell = this.expect(taskNotification(name, content, true))
      connection.send(asked)
      return { content: [{ type: 'text', text: `${name} runs in the background. Its result will come as a message.` }] }
    }
    const { promise, resolve, reject } = Promise.withResolvers<ToolResult>()
    call.settle = resolve
    const stop = () => {
      delete call.settle
      // That the person answers it no more is no news.
      if (call.isQuestion) this.calls.delete(id)
      connection.send({ type: 'external_tool_cancel', ...about })
      reject(signal.reason)
    }
    signal.addEventListener('abort', stop)
    connection.send(asked)
    return await promise.finally(() => signal.removeEventListener('abort', stop))
  }

  settle({ request_id, content, is_error }: ExternalToolResult): void {
    const call = this.calls.get(request_id)
    if (!call) return
    this.calls.delete(request_id)
    if (call.settle) call.settle({ content, isError: is_error })
    // That nobody has answered a question was said when the turn went on without them.
    else if (!call.isQuestion || !is_error)
      (call.tell ?? this.late)(taskNotification(call.name, call.secrets.hideIn(content), is_error))
  }
}

const failure = (text: string): ToolResult => ({ content: [{ type: 'text', text }], isError: true })

const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

function taskNotification(name: string, content: ToolResult['content'], failed: boolean): string {
  const text = content.flatMap(part => (part.type === 'text' ? [part.text] : [])).join('\n')
  return notification(`External tool ${name} ${failed ? 'failed' : 'finished'}`, text, failed)
}

export const notification = (summary: string, result: string, failed: boolean) =>
  [
    '<task-notification>',
    `<status>${failed ? 'failed' : 'completed'}</status>`,
    `<summary>${escaped(summary)}</summary>`,
    `<result>${escaped(result)}</result>`,
    '</task-notification>',
  ].join('\n')
