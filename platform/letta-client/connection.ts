/*
 * Carries control-protocol frames as JSON over one WebSocket and pairs replies with requests. The
 * constructor begins the opening, and frames can be sent only once that has succeeded, which the
 * static open waits for. A request puts a question into a shared set, where an accepted frame, a
 * time limit or the loss of the socket ends it. A heartbeat terminates a silent socket, and the
 * close event then fails whatever still waits. A closed connection is not opened again; its owner
 * needs a new one.
 */
import type { CloseEvent, ErrorEvent, MessageEvent, WebSocket } from 'ws'
import { WebSocket as PlainSocket } from 'ws'
import { CLIENT_KEY } from '../letta-runtime/protocol/frames.ts'
import type { Request } from '../letta-runtime/protocol/requests.ts'
import { readFrame } from '../letta-runtime/system/read-frame.ts'
import type { AppServerClient, AppServerOptions, Frame, RuntimeScope, ServerInfo } from './contract.ts'
import { LettaConnectionError, LettaError, LettaTimeoutError, openingFailure } from './errors.ts'

const OPENING_MS = 15_000
const ANSWER_MS = 30_000
const GOODBYE_MS = 1_000
/** A connection that vanished without a word, as after a change of network, would look open for a quarter of an hour. */
const SIGN_OF_LIFE_MS = 20_000
/**
 * With 20 s between pings, the fourth tick after the last sign of life ends the socket, that is
 * after 60 to 80 s of silence.
 */
const MISSED_SIGNS = 3
/** A year of a chat with its pictures may come as one frame. */
const LARGEST_FRAME = 512 * 1024 * 1024

/** What a request says beside its type and id. */
export type BodyOf<T extends Request['type']> = Omit<Extract<Request, { type: T }>, 'type' | 'request_id'>

/**
 * A request that waits. Both answer and fail take it out of the set and stop its timer, so it ends
 * once.
 */
interface Question {
  accept(frame: Frame): boolean
  answer(frame: Frame): void
  fail(error: Error): void
}

/** One open socket to a runtime: frames in, frames out, and questions that wait for their answer. */
export class Connection implements AppServerClient {
  readonly #socket: WebSocket
  readonly #listeners = new Set<(frame: Frame) => void>()
  readonly #disconnected = new Set<() => void>()
  readonly #questions = new Set<Question>()
  readonly #heartbeat: NodeJS.Timeout
  #unansweredPings = 0
  #lastRequest = 0

  /** Settles when the socket is open, or can't be opened. */
  readonly opened: Promise<void>

  constructor({ url, authToken, clientKey, WebSocket = PlainSocket }: AppServerOptions) {
    const headers = {
      ...(authToken && { Authorization: `Bearer ${authToken}` }),
      ...(clientKey && { [CLIENT_KEY]: clientKey }),
    }
    // Past maxPayload, ws closes the connection instead of delivering the message, and its default
    // of 100 MiB is lower than this limit.
    const socket = new WebSocket(url, { headers, handshakeTimeout: OPENING_MS, maxPayload: LARGEST_FRAME })
    this.#socket = socket
    socket.addEventListener('message', (event: MessageEvent) => this.#receive(event.data))
    socket.addEventListener('close', ({ reason }: CloseEvent) => this.#lost(reason))
    socket.on('pong', () => {
      this.#unansweredPings = 0
    })
    // The first event to settle the promise wins. ws reports an error before the close that
    // follows it, so the telling cause is kept, and a close after a successful opening changes
    // nothing. The error listener is also needed later: an 'error' event that nobody hears would
    // be thrown.
    this.opened = new Promise((resolve, reject) => {
      socket.addEventListener('open', () => resolve())
      socket.addEventListener('error', (event: ErrorEvent) => reject(openingFailure(event.error)))
      socket.addEventListener('close', () => reject(openingFailure(new Error('closed before it was open'))))
    })
    // unref keeps the heartbeat alone from holding the process open.
    this.#heartbeat = setInterval(() => this.#askForLife(), SIGN_OF_LIFE_MS).unref()
    // Whoever needs the open socket waits for it; a client that is only closed again does not.
    this.opened.catch(() => {})
  }

  static async open(options: AppServerOptions): Promise<Connection> {
    const connection = new Connection(options)
    await connection.opened
    return connection
  }

  get isOpen(): boolean {
    return this.#socket.readyState === this.#socket.OPEN
  }

  /** Open, or about to be. */
  get isAlive(): boolean {
    return this.isOpen || this.#socket.readyState === this.#socket.CONNECTING
  }

  onMessage(listener: (frame: Frame) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  onDisconnect(listener: () => void): () => void {
    this.#disconnected.add(listener)
    return () => this.#disconnected.delete(listener)
  }

  /**
   * One counter serves all types, as in "sync-1" and then "read_file-2", so the number alone is
   * already unique on this connection.
   */
  nextRequestId(requestType: string): string {
    return `${requestType}-${++this.#lastRequest}`
  }

  /**
   * Throws while the socket is still connecting, too: nothing is queued, so wait for opened first.
   */
  send(frame: Frame): void {
    if (!this.isOpen) throw new LettaConnectionError('The connection to Letta is closed.')
    this.#socket.send(JSON.stringify(frame))
  }

  request<T extends Frame = Frame>(
    frame: Frame,
    accept: (frame: Frame) => boolean,
    { timeoutMs }: { timeoutMs?: number } = {},
  ): Promise<T> {
    return new Promise((resolve, reject) => {
      const end = () => {
        clearTimeout(timer)
        this.#questions.delete(question)
      }
      const question: Question = {
        accept,
        answer(reply) {
          end()
          resolve(reply as T)
        },
        fail(error) {
          end()
          reject(error)
        },
      }
      const late = () => question.fail(new LettaTimeoutError(`Timed out waiting for ${frame.type}_response`))
      // With || a limit of 0 also means the default of 30 s, not an immediate timeout.
      const timer = setTimeout(late, timeoutMs || ANSWER_MS)
      this.#questions.add(question)
      // A throw in here would reject the promise anyway, but the question and its timer would stay
      // behind. fail clears both.
      try {
        this.send(frame)
      } catch (error) {
        question.fail(error as Error)
      }
    })
  }

  /** Asks in the usual way, and fails in the runtime's own words when it refuses. */
  async ask<T extends Request['type']>(type: T, body: BodyOf<T>, timeoutMs?: number): Promise<Frame> {
    const request_id = this.nextRequestId(type)
    const isReply = (frame: Frame) => frame.request_id === request_id && frame.type === `${type}_response`
    const reply = await this.request({ type, request_id, ...body }, isReply, { timeoutMs })
    // Only an explicit false is a refusal; a reply without the field is handed on.
    if (reply.success === false) throw new LettaError(refusal(reply) ?? `${type} failed.`)
    return reply
  }

  /**
   * Unlike ask, this hands over a reply with success false as it is, so the caller has to look.
   */
  sync(
    runtime: RuntimeScope,
    { timeoutMs, ...flags }: { recover_approvals: false; resume_interrupted_turn: false; timeoutMs?: number },
  ): Promise<Frame> {
    const request_id = this.nextRequestId('sync')
    const isReply = (frame: Frame) => frame.request_id === request_id && frame.type === 'sync_response'
    return this.request({ type: 'sync', request_id, runtime, ...flags }, isReply, { timeoutMs })
  }

  async serverInfo(): Promise<ServerInfo> {
    const info = await this.ask('server_info', {})
    return info as unknown as ServerInfo
  }

  /**
   * A closed socket sends no further close event, so waiting for one would never end. Otherwise
   * the far side has one second to finish the closing handshake before the socket is cut.
   */
  close(): Promise<void> {
    if (this.#socket.readyState === this.#socket.CLOSED) return Promise.resolve()
    return new Promise(resolve => {
      // A far side that is gone would not say goodbye for half a minute.
      const impatience = setTimeout(() => this.#socket.terminate(), GOODBYE_MS)
      this.#socket.addEventListener('close', () => {
        clearTimeout(impatience)
        resolve()
      })
      this.#socket.close()
    })
  }

  #receive(data: unknown): void {
    // Incoming data proves life as well as a pong does, even when no frame can be read from it.
    this.#unansweredPings = 0
    const frame = parse(data)
    if (!frame) return
    // Each question that accepts the frame is answered by it. Listeners still hear the frame
    // before the code awaiting a reply goes on, because a resolved promise continues only after
    // this synchronous run.
    for (const question of this.#questions) {
      if (question.accept(frame)) question.answer(frame)
    }
    for (const listener of this.#listeners) listener(frame)
  }

  #askForLife(): void {
    if (!this.isOpen) return
    // Compared before counting up, so the third ping still gets a full interval for its answer.
    // terminate leads to the close event, and #lost does the rest.
    if (this.#unansweredPings === MISSED_SIGNS) this.#socket.terminate()
    else this.#socket.ping()
    this.#unansweredPings++
  }

  #lost(reason: string): void {
    clearInterval(this.#heartbeat)
    const lost = new LettaConnectionError(reason || 'The connection to Letta was lost.')
    // Questions fail before the disconnect listeners run, so a listener finds no request still
    // pending. Those listeners are told once and then dropped.
    for (const question of this.#questions) question.fail(lost)
    for (const listener of this.#disconnected) listener()
    this.#disconnected.clear()
  }
}

/**
 * addEventListener delivers text frames as strings. Anything else, such as a binary frame, gives
 * undefined and is ignored.
 */
const parse = (data: unknown) => (typeof data === 'string' ? readFrame<Frame>(data) : undefined)

/**
 * Takes the first text that isn't empty, error before output: { error: '', output: 'No such file'
 * } gives 'No such file'. With neither, ask falls back to a message such as "read_file failed."
 */
function refusal({ error, output }: Frame): string | undefined {
  return [error, output].find(text => typeof text === 'string' && text !== '') as string | undefined
}
