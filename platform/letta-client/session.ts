import { ClientTools } from './client-tools.ts'
import type { Connection } from './connection.ts'
import type {
  ApprovalRecovery,
  DeviceStatus,
  Frame,
  MessageContent,
  MessageRecord,
  PermissionAnswer,
  PermissionMode,
  RuntimeScope,
  Session,
  SessionOptions,
  StreamMessage,
} from './contract.ts'
import { LettaConnectionError, LettaError, LettaTimeoutError, NotSentError } from './errors.ts'
import { chatOf, type Line } from './line.ts'
import { streamMessages } from './stream-messages.ts'
import { TurnStream } from './turn-stream.ts'

const QUESTION_MS = 5_000

/** A session lives as long as the socket on which it was started; its tools may outlive that. */
export class AgentSession implements Session {
  readonly #line: Line
  readonly #hangUp: (() => Promise<void>) | undefined
  readonly #chat: string
  readonly #options: SessionOptions
  readonly #stream = new TurnStream()
  readonly #tools: ClientTools
  readonly #statusListeners = new Set<(status: DeviceStatus) => void>()
  /** Requests that this session has put to its callback. Asked again for the open ones, the runtime repeats them. */
  readonly #asked = new Set<string>()
  readonly #started: Promise<{ connection: Connection; runtime: RuntimeScope }>
  readonly #closing = Promise.withResolvers<never>()
  #closed = false

  /** `hangUp` ends a line that serves this session alone. */
  constructor(line: Line, id: string, options: SessionOptions, hangUp?: () => Promise<void>) {
    this.#line = line
    this.#hangUp = hangUp
    this.#options = options
    this.#tools = new ClientTools(options.tools ?? [], line)
    const isAgent = id.startsWith('agent-')
    const runtime = { agent_id: isAgent ? id : '', conversation_id: isAgent ? 'default' : id }
    this.#chat = chatOf(runtime)
    line.listen(this.#chat, this)
    this.#closing.promise.catch(() => {})
    this.#started = this.#start(runtime)
    // A session that can't be opened says so to whoever uses it.
    this.#started.catch(() => this.#stream.end())
  }

  async ready(): Promise<void> {
    const { connection } = await this.#whileOpen(this.#started)
    if (!connection.isOpen) throw new LettaConnectionError('The connection to Letta was lost.')
  }

  async deviceStatus(): Promise<DeviceStatus> {
    const { connection, runtime } = await this.#whileOpen(this.#started)
    const request_id = connection.nextRequestId('sync')
    const frame = { type: 'sync', request_id, runtime, force_device_status: true, recover_approvals: false }
    const isAnswer = (answer: Frame) =>
      (answer.type === 'update_device_status' && chatOf(answer.runtime as RuntimeScope) === this.#chat) ||
      (answer.request_id === request_id && answer.success === false)
    const answer = await this.#whileOpen(connection.request(frame, isAnswer, { timeoutMs: QUESTION_MS }))
    if (answer.success === false) throw new LettaError(String(answer.error))
    return answer.device_status as DeviceStatus
  }

  onDeviceStatus(listener: (status: DeviceStatus) => void): () => void {
    this.#statusListeners.add(listener)
    // What was told before is asked for again; a failure only means that the next change comes first.
    this.deviceStatus().catch(() => {})
    return () => this.#statusListeners.delete(listener)
  }

  async recoverPendingApprovals(): Promise<ApprovalRecovery> {
    let pendingApproval: ApprovalRecovery['pendingApproval']
    const { connection, runtime } = await this.#whileOpen(this.#started)
    const stopWatching = connection.onMessage(frame => {
      if (frame.type !== 'control_request' || chatOf(frame.runtime as RuntimeScope) !== this.#chat) return
      const { tool_name, tool_call_id } = frame.request as PermissionRequest
      pendingApproval ??= { requestId: frame.request_id!, toolName: tool_name, toolCallId: tool_call_id }
    })
    try {
      const asked = connection.ask('recover_approvals', { runtime }, QUESTION_MS)
      const { recovered } = await this.#whileOpen(asked)
      return { recovered: Number(recovered) > 0, unsupported: false, ...(pendingApproval && { pendingApproval }) }
    } catch (error) {
      const detail = (error as Error).message
      if (!/unknown|unsupported|not supported/i.test(detail)) throw error
      return { recovered: false, unsupported: true, detail }
    } finally {
      stopWatching()
    }
  }

  async setPermissionMode(mode: PermissionMode): Promise<void> {
    const { connection, runtime } = await this.#whileOpen(this.#started)
    await this.#whileOpen(connection.ask('change_device_state', { runtime, mode }))
  }

  async send(content: MessageContent, { otid }: { otid: string }): Promise<void> {
    const { connection, runtime } = await this.#readyToSend()
    this.#stream.begin(otid)
    await this.#whileOpen(connection.ask('input', { runtime, payload: { kind: 'message', content, otid } }))
  }

  stream(): AsyncIterableIterator<StreamMessage> {
    return this.#stream
  }

  async abort(): Promise<void> {
    const { connection, runtime } = await this.#whileOpen(this.#started)
    await this.#whileOpen(connection.ask('abort', { runtime }))
  }

  async close(): Promise<void> {
    if (this.#closed) return
    this.#closed = true
    this.#closing.reject(new LettaError('The session was closed before an answer came.'))
    const isShared = this.#line.leave(this.#chat, this)
    this.#stream.end()
    this.#stream.return()
    this.#statusListeners.clear()
    this.#tools.close()
    if (this.#hangUp) await this.#hangUp()
    else if (!isShared) this.#withdrawTools()
  }

  receive(frame: Frame): boolean {
    switch (frame.type) {
      case 'stream_delta':
        if (!frame.subagent_id) this.#streamRecord(frame.delta as MessageRecord)
        return false
      case 'update_loop_status':
        this.#tellStatus((frame.loop_status as { status: string }).status)
        return false
      case 'turn_finished':
        this.#finish(frame as TurnFinished)
        return false
      case 'update_device_status':
        for (const listener of this.#statusListeners) listener(frame.device_status as DeviceStatus)
        return false
      case 'control_request':
        return this.#askPermission(frame)
      case 'external_tool_call':
        return this.#tools.call(frame)
      case 'external_tool_cancel':
        return this.#tools.cancel(frame.request_id!)
      default:
        return false
    }
  }

  async #start(chat: RuntimeScope) {
    const connection = await this.#line.connect()
    connection.onDisconnect(() => this.#stream.end())
    const { runtime } = await connection.ask<Frame & { runtime: RuntimeScope }>('runtime_start', {
      ...chat,
      ...ownerFields(this.#options),
    })
    const tools = this.#tools.descriptions
    if (tools.length > 0) await connection.ask('runtime_external_tools_update', { runtime, tools })
    return { connection, runtime }
  }

  /** A turn that somebody else begins later must not count on them. */
  #withdrawTools(): void {
    if (this.#tools.descriptions.length === 0) return
    this.#started
      .then(({ connection, runtime }) => connection.ask('runtime_external_tools_update', { runtime, tools: [] }))
      // Without the socket, or the session, nothing is offered any more.
      .catch(() => {})
  }

  /** Only what stands here proves that the message never left. */
  async #readyToSend() {
    if (this.#closed) throw new NotSentError('Session is closed')
    const started = await this.#started.catch(cause => {
      throw new NotSentError(startFailure(cause), { cause })
    })
    if (this.#closed) throw new NotSentError('Session is closed')
    if (!started.connection.isOpen) throw new NotSentError(LOST)
    return started
  }

  /** Whatever is asked ends with the session. */
  #whileOpen<T>(answer: Promise<T>): Promise<T> {
    return Promise.race([answer, this.#closing.promise])
  }

  /**
   * Whoever began the reply before the session's own may be gone, and then nobody would be asked for it. Its approvals
   * hold up the session's message, so they are taken up here.
   */
  #tellStatus(status: string): void {
    this.#stream.push({ type: 'loop_status', status })
    if (status !== 'WAITING_ON_APPROVAL' || !this.#stream.waitsForEarlierReply) return
    this.recoverPendingApprovals().catch(() => {})
  }

  #streamRecord(record: MessageRecord): void {
    switch (record.message_type) {
      case 'retry':
        this.#stream.retry({
          type: 'retry',
          attempt: Number(record.attempt),
          maxAttempts: Number(record.max_attempts),
        })
        return
      case 'error_message':
        this.#stream.push({
          type: 'error',
          message: String(record.message),
          ...(record.error_detail ? { errorDetail: String(record.error_detail) } : {}),
        })
        return
      case 'slash_command_end':
        return
      default:
        for (const message of streamMessages(record)) this.#stream.push(message)
    }
  }

  #finish({ success, error, error_detail, run_ids, otids }: TurnFinished): void {
    this.#stream.finish(
      {
        type: 'result',
        success,
        runIds: run_ids,
        ...(error && { error }),
        ...(error_detail && { errorDetail: error_detail }),
      },
      otids,
    )
  }

  #askPermission(frame: Frame): boolean {
    const { canUseTool } = this.#options
    if (!canUseTool) return false
    const request_id = frame.request_id!
    if (this.#asked.has(request_id)) return true
    this.#asked.add(request_id)
    const { tool_name, tool_call_id, input, permission_suggestions } = frame.request as PermissionRequest
    const context = { requestId: request_id, toolCallId: tool_call_id, suggestions: permission_suggestions ?? [] }
    canUseTool(tool_name, input ?? {}, context)
      .catch((error: Error): PermissionAnswer => ({ behavior: 'deny', message: error.message }))
      .then(answer => answer && this.#answer(request_id, answer))
    return true
  }

  /** An approval outlives the session that saw it: after a lost socket or a close, the next one is asked. */
  async #answer(request_id: string, answer: PermissionAnswer): Promise<void> {
    const { connection, runtime } = await this.#started
    if (this.#closed || !connection.isOpen) return
    const payload = { kind: 'approval_response', request_id, decision: decision(answer) }
    // Somebody else may have answered first.
    await connection.ask('input', { runtime, payload }).catch(() => {})
  }
}

interface PermissionRequest {
  tool_name: string
  tool_call_id: string
  input?: Record<string, unknown>
  permission_suggestions?: { id: string; text: string }[]
}

type TurnFinished = Frame & {
  success: boolean
  error: string | null
  error_detail: string | null
  run_ids: string[]
  otids: string[]
}

const LOST = 'Session transport disconnected before the turn was sent'

function startFailure(cause: Error): string {
  if (cause instanceof LettaTimeoutError) return 'Session is not initialized'
  return cause instanceof LettaConnectionError ? LOST : cause.message
}

/** An observer has none of these, and changes nothing where it watches. */
function ownerFields({ cwd, permissionMode, model, reasoningEffort, allowedTools, tools }: SessionOptions) {
  const observes = ![cwd, permissionMode, model, reasoningEffort, allowedTools, tools].some(
    value => value !== undefined,
  )
  if (observes) return { recover_approvals: false, preserve_skill_sources: true }
  const settings = { model, reasoning_effort: reasoningEffort, allowed_tools: allowedTools }
  const hasSettings = Object.values(settings).some(value => value !== undefined)
  return { cwd, mode: permissionMode, ...(hasSettings && { execution_settings: settings }) }
}

function decision(answer: PermissionAnswer) {
  if (answer.behavior === 'deny') return answer
  const { updatedInput, updatedPermissions } = answer
  return {
    behavior: 'allow',
    updated_input: updatedInput ?? null,
    selected_permission_suggestion_ids: updatedPermissions ?? [],
  }
}
