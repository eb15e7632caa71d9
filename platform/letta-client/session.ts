/*
 * Carries one conversation over a line that other sessions may share. The constructor begins the
 * start at once, and the public calls wait for it before they ask the connection anything. In the
 * other direction `receive` takes pushed frames and hands them to the turn stream, the
 * permissions, the tools or the status listeners. Most waits race against `#closing`, so `close`
 * releases callers whose answer hasn't come. A lost socket ends the stream and isn't repaired
 * here: going on takes a new session.
 */
import type { PushedFrame, TurnFinishedFrame } from '../letta-runtime/protocol/pushed-frames.ts'
import type { InputRequest, RuntimeStartRequest } from '../letta-runtime/protocol/requests.ts'
import { ClientTools } from './client-tools.ts'
import type { Connection } from './connection.ts'
import type {
  ApprovalRecovery,
  DeviceStatus,
  Frame,
  MessageContent,
  PermissionCallback,
  PermissionMode,
  RuntimeScope,
  SendOptions,
  Session,
  SessionOptions,
  StreamMessage,
} from './contract.ts'
import { LettaConnectionError, LettaError, LettaTimeoutError, NotSentError } from './errors.ts'
import { chatOf, type Line } from './line.ts'
import { Permissions, pendingApproval } from './permissions.ts'
import { streamMessages } from './stream-messages.ts'
import { TurnStream } from './turn-stream.ts'

const QUESTION_MS = 5_000
const LOST = 'Session transport disconnected before the turn was sent'

/** A session lives as long as the socket on which it was started; its tools may outlive that. */
export class AgentSession implements Session {
  readonly #line: Line
  readonly #hangUp: (() => Promise<void>) | undefined
  readonly #chat: string
  readonly #stream = new TurnStream()
  readonly #tools: ClientTools
  readonly #permissions: Permissions
  readonly #statusListeners = new Set<(status: DeviceStatus) => void>()
  readonly #started: Promise<{ connection: Connection; runtime: RuntimeScope }>
  /**
   * Never resolves; `close` rejects it, and that ends whatever is raced against it.
   */
  readonly #closing = Promise.withResolvers<never>()
  #closed = false

  /** `hangUp` ends a line that serves this session alone, and `client` says whose that is. */
  constructor(
    line: Line,
    id: string,
    options: SessionOptions,
    hangUp?: () => Promise<void>,
    client?: RuntimeStartRequest['client_info'],
  ) {
    this.#line = line
    this.#hangUp = hangUp
    this.#tools = new ClientTools(options.tools ?? [], line)
    // Without a callback, an observer leaves requests to others, while a session that set
    // something denies them, so that a reply doesn't hang on a question nobody sees.
    this.#permissions = new Permissions(options.canUseTool ?? (isObserver(options) ? undefined : denyAll))
    const isAgent = id.startsWith('agent-')
    // `agent-1` becomes that agent's `default` conversation; `conv-1` keeps its id and leaves the
    // agent empty.
    const runtime = { agent_id: isAgent ? id : '', conversation_id: isAgent ? 'default' : id }
    this.#chat = chatOf(runtime)
    // Listening begins before the start is asked for, so frames pushed meanwhile aren't missed.
    // The tools and permissions that `receive` uses have to exist by now.
    line.listen(this.#chat, this)
    // Keeps a close from raising an unhandled rejection when nothing is waiting.
    this.#closing.promise.catch(() => {})
    this.#started = this.#start({ ...runtime, ...startFields(options), ...(client && { client_info: client }) })
    // Whoever uses a session that can't be opened is told then.
    this.#started.catch(() => this.#stream.end())
  }

  async ready(): Promise<void> {
    const { connection } = await this.#whileOpen(this.#started)
    // `#started` stays resolved after the socket is lost, so the connection has to be looked at
    // separately.
    if (!connection.isOpen) throw new LettaConnectionError('The connection to Letta was lost.')
  }

  async deviceStatus(): Promise<DeviceStatus> {
    const { connection, runtime } = await this.#startedSoon()
    const request_id = connection.nextRequestId('sync')
    const frame = { type: 'sync', request_id, runtime, force_device_status: true, recover_approvals: false }
    // The status comes as a pushed frame, not in the response, so a successful response is passed
    // over. Any status for this chat will do; the request id matters just for a refusal.
    const isAnswer = (answer: Frame) =>
      (answer.type === 'update_device_status' && chatOf(answer.runtime as RuntimeScope) === this.#chat) ||
      (answer.request_id === request_id && answer.success === false)
    const answer = await this.#whileOpen(connection.request(frame, isAnswer, { timeoutMs: QUESTION_MS }))
    if (answer.success === false) throw new LettaError(String(answer.error))
    return answer.device_status as DeviceStatus
  }

  onDeviceStatus(listener: (status: DeviceStatus) => void): () => void {
    this.#statusListeners.add(listener)
    // Has the present one pushed; should that fail, the next change is the first to be heard.
    this.deviceStatus().catch(() => {})
    return () => this.#statusListeners.delete(listener)
  }

  async recoverPendingApprovals(): Promise<ApprovalRecovery> {
    const { connection, runtime } = await this.#startedSoon()
    let pending: ApprovalRecovery['pendingApproval']
    // Watching starts before the question, because the runtime may push the approval ahead of its
    // response. The first one seen is kept.
    const stopWatching = connection.onMessage(frame => {
      pending ??= pendingApproval(frame as unknown as PushedFrame, this.#chat)
    })
    try {
      const { recovered } = await this.#whileOpen(connection.ask('recover_approvals', { runtime }, QUESTION_MS))
      // A missing count becomes NaN, which isn't above 0, so it reads as nothing recovered.
      return { recovered: Number(recovered) > 0, unsupported: false, ...(pending && { pendingApproval: pending }) }
    } catch (error) {
      const detail = (error as Error).message
      // A runtime that doesn't know the command is a normal outcome for the caller; timeouts and
      // other failures are thrown.
      if (!/unknown (command|method)|unsupported|not supported/i.test(detail)) throw error
      return { recovered: false, unsupported: true, detail }
    } finally {
      stopWatching()
    }
  }

  async setPermissionMode(mode: PermissionMode): Promise<void> {
    const { connection, runtime } = await this.#whileOpen(this.#started)
    await this.#whileOpen(connection.ask('change_device_state', { runtime, mode }))
  }

  async send(content: MessageContent, options: SendOptions): Promise<void> {
    const { connection, runtime } = await this.#readyToSend()
    // The turn begins before the message goes out, since frames of the reply may arrive ahead of
    // the response. The `otid` later tells whose end a `turn_finished` is.
    this.#stream.begin(options.otid)
    await this.#whileOpen(connection.ask('input', { runtime, payload: { kind: 'message', content, ...options } }))
  }

  stream(): AsyncIterableIterator<StreamMessage> {
    // Each call gives the same iterator, so a second reader continues where the first stopped and
    // doesn't start over.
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
    this.#stream.close()
    this.#statusListeners.clear()
    // The tools are closed before the line may be hung up, as they were given that line to work
    // with.
    this.#tools.close()
    if (this.#hangUp) await this.#hangUp()
    else if (!isShared) this.#withdrawTools()
  }

  /**
   * Approval requests, tool calls and tool cancels return their handler's verdict on whether the
   * frame was taken. The rest is news and returns false, so this session doesn't claim it.
   */
  receive(frame: PushedFrame): boolean {
    switch (frame.type) {
      case 'stream_delta':
        // A subagent's text is not part of this reply and would otherwise mix with it.
        if (frame.subagent_id) return false
        for (const message of streamMessages(frame.delta)) this.#stream.push(message)
        return false
      case 'update_loop_status':
        this.#tellStatus(frame.loop_status.status)
        return false
      case 'turn_finished':
        this.#finish(frame)
        return false
      case 'update_device_status':
        for (const listener of this.#statusListeners) listener(frame.device_status)
        return false
      case 'control_request':
        return this.#permissions.ask(frame, payload => this.#answer(payload))
      case 'control_cancel':
        this.#permissions.settled(frame.request_id)
        return false
      case 'external_tool_call':
        return this.#tools.call(frame)
      case 'external_tool_cancel':
        return this.#tools.cancel(frame.request_id)
      default:
        return false
    }
  }

  async #start(fields: Omit<RuntimeStartRequest, 'type' | 'request_id'>) {
    const connection = await this.#line.connect()
    // Registered before the first question, so a socket lost during the start also ends the
    // stream. Closing the session removes the handler from the connection, which may live on.
    const forget = connection.onDisconnect(() => this.#stream.end())
    this.#closing.promise.catch(forget)
    const reply = await connection.ask('runtime_start', fields)
    const runtime = reply.runtime as RuntimeScope
    const tools = this.#tools.descriptions
    // The offer is part of the start, so no message can leave before the runtime knows the tools.
    if (tools.length > 0) await connection.ask('runtime_external_tools_update', { runtime, tools })
    return { connection, runtime }
  }

  /** A turn that somebody else begins later must not count on them. */
  #withdrawTools(): void {
    if (this.#tools.descriptions.length === 0) return
    // Asks the connection directly: `#whileOpen` would fail at once, as the session is already
    // closing.
    this.#started
      .then(({ connection, runtime }) => connection.ask('runtime_external_tools_update', { runtime, tools: [] }))
      // Without the socket, or the session, nothing is offered any more.
      .catch(() => {})
  }

  /** Only what fails here proves that the message never left. */
  async #readyToSend() {
    if (this.#closed) throw new NotSentError('Session is closed')
    const started = await this.#started.catch(cause => {
      throw new NotSentError(this.#closed ? 'Session is closed' : startFailure(cause), { cause })
    })
    // The session may have been closed while the start was awaited, which isn't raced against the
    // close here.
    if (this.#closed) throw new NotSentError('Session is closed')
    if (!started.connection.isOpen) throw new NotSentError(LOST)
    return started
  }

  /** A question with a short limit doesn't wait for a slow start. */
  async #startedSoon() {
    const { promise: late, reject } = Promise.withResolvers<never>()
    const timer = setTimeout(() => reject(new LettaTimeoutError('Timed out waiting for the session')), QUESTION_MS)
    // The limit covers the start alone. A question has its own 5 seconds afterwards, so a caller
    // may wait up to 10.
    return this.#whileOpen(Promise.race([this.#started, late])).finally(() => clearTimeout(timer))
  }

  /** Whatever is asked ends with the session. */
  #whileOpen<T>(answer: Promise<T>): Promise<T> {
    // Releases the caller only; a question already sent is not taken back.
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

  #finish({ success, stop_reason, error_detail, run_ids, otids, ...frame }: TurnFinishedFrame): void {
    // The runtime's own error wins. A turn with `stop_reason` `cancelled` and a null error gets
    // this text instead, and an ordinary end gets none.
    const error = frame.error ?? (stop_reason === 'cancelled' ? 'The reply was stopped.' : null)
    const failure = { ...(error && { error }), ...(error_detail && { errorDetail: error_detail }) }
    this.#stream.finish({ type: 'result', success, runIds: run_ids, ...failure }, otids)
  }

  /** An approval outlives the session that saw it: after a lost socket or a close, the next one is asked. */
  async #answer(payload: InputRequest['payload']): Promise<void> {
    const { connection, runtime } = await this.#started
    // An answer may take a person any length of time, so the state is checked when it comes. If
    // the session has ended by then, the answer is dropped and the approval stays open.
    if (this.#closed || !connection.isOpen) return
    // Somebody else may have answered first.
    await connection.ask('input', { runtime, payload }).catch(() => {})
  }
}

const denyAll: PermissionCallback = async () => ({ behavior: 'deny', message: 'Nobody can be asked about this tool.' })

/**
 * A refusal keeps its own text, such as `unknown model: a/b`; a timeout or a lost connection gets
 * a fixed one.
 */
function startFailure(cause: Error): string {
  if (cause instanceof LettaTimeoutError) return 'Session is not initialized'
  return cause instanceof LettaConnectionError ? LOST : cause.message
}

/** An observer changes nothing where it watches. */
function isObserver({ cwd, permissionMode, model, reasoningEffort, allowedTools, tools }: SessionOptions): boolean {
  // Undefined alone counts as not set: an empty `tools` list already makes the session more than
  // an observer.
  const owned = [cwd, permissionMode, model, reasoningEffort, allowedTools, tools]
  return owned.every(value => value === undefined)
}

function startFields(options: SessionOptions) {
  if (isObserver(options)) return { recover_approvals: false, preserve_skill_sources: true }
  const { cwd, permissionMode, model, reasoningEffort, allowedTools } = options
  const execution_settings = { model, reasoning_effort: reasoningEffort, allowed_tools: allowedTools }
  return { cwd, mode: permissionMode, execution_settings }
}
