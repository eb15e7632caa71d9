// One launched gateway, and the lines that pass between it and the application.
import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { createInterface } from 'node:readline'
import { cutText } from '../../../ground/cut-text.ts'
import { isRecord } from '../../../ground/is-record.ts'
import type { Clock } from '../../system/clock.ts'
import { withoutSecrets } from '../../system/without-secrets.ts'
import type { GatewayTarget } from './launch.ts'
import type { Relay } from './relay.ts'

/**
 * Must be the whole line. The two prefixes below end in a space, and the JSON starts right after
 * it.
 */
const READY = 'CHANNEL_GATEWAY_READY'
const EVENT = 'CHANNEL_GATEWAY_EVENT '
const RESPONSE = 'CHANNEL_GATEWAY_RESPONSE '
const COMMAND_TIMEOUT_MS = 30_000
const LONGEST_LOGGED = 500
/** Telegram's addresses hold the token, and too little of it is one word to be known for a secret. */
const TELEGRAM_TOKEN = /(?<!\d)\d{5,}:[\w-]{20,}/g

export type GatewayReply = Record<string, unknown>

interface Reports {
  /** Told once. */
  ready(): void
  event(event: unknown): void
  /** Told once, when it is closed; its process may still run. */
  closed(error: Error): void
}

interface PendingCommand {
  resolve(messages: unknown): void
  reject(error: Error): void
}

/**
 * Lives once: after `dispose` it stays closed, and a new start needs a new object. A process
 * error, an exit, a broken input and a failed credential send all end in `dispose`.
 */
export class ActiveGateway {
  readonly proc: ChildProcess
  readonly #relay: Relay
  readonly #clock: Clock
  readonly #reports: Reports
  readonly #pending = new Map<string, PendingCommand>()
  /**
   * Does nothing until `handOver` replaces it, so `dispose` can call it at any time.
   */
  #endSubscription = () => {}
  #isReady = false
  #closed = false

  constructor(proc: ChildProcess, relay: Relay, clock: Clock, reports: Reports) {
    this.proc = proc
    this.#relay = relay
    this.#clock = clock
    this.#reports = reports
    // `dispose` is an arrow field, so it keeps its `this` as a bare listener.
    proc.on('error', this.dispose)
    proc.on('exit', code => this.dispose(new Error(`The channel service stopped (code ${code}).`)))
    // A process that couldn't be made may have no streams.
    proc.stdin?.on('error', this.dispose)
    // Readline joins chunks into lines, so a reply that arrives in two pieces is parsed whole.
    if (proc.stdout) createInterface({ input: proc.stdout }).on('line', line => this.#read(line.trim()))
    proc.stderr?.setEncoding('utf8').on('data', (text: string) => {
      // Redacted before it is cut: a token split at the length limit would no longer match the
      // pattern.
      const safe = withoutSecrets(text.trim(), text.match(TELEGRAM_TOKEN) ?? [])
      console.log(`[channels] ${cutText(safe, LONGEST_LOGGED)}`)
    })
  }

  get closed(): boolean {
    return this.#closed
  }

  dispose = (error: Error): void => {
    if (this.#closed) return
    // Set before the clean-up, so that a further error or the exit that follows returns at once
    // and `closed` is reported a single time.
    this.#closed = true
    // Each step has its own `try`; a failing one must not leave the pending commands without an
    // answer.
    for (const cleanUp of [this.#endSubscription, this.#relay.close]) {
      try {
        cleanUp()
      } catch (failure) {
        console.warn(`[channels] Cleanup failed: ${failure}`)
      }
    }
    for (const { reject } of this.#pending.values()) reject(error)
    this.#reports.closed(error)
  }

  /** The child gets the token when it asks, and each new one. */
  handOver(credentials: NonNullable<GatewayTarget['credentials']>): void {
    const send = (accessToken: string) => {
      if (this.#closed || !this.proc.connected) return
      try {
        this.proc.send({ type: 'desktop_credentials', accessToken }, error => error && this.dispose(error))
      } catch (error) {
        this.dispose(error as Error)
      }
    }
    this.proc.on('message', message => {
      // Reads the current token at the moment of asking, so a child that asks late doesn't get an
      // outdated one.
      if (isRecord(message) && message.type === 'desktop_credentials_ready') send(credentials.current())
    })
    const end = credentials.subscribe(send)
    // Subscribing may already have called `send` and closed the gateway, when `dispose` still had
    // the empty function to call. The subscription is then ended here.
    if (this.#closed) end()
    else this.#endSubscription = end
  }

  async exchange(type: string, body: object): Promise<GatewayReply> {
    const { stdin } = this.proc
    if (!stdin?.writable) throw new Error('The channel service input is closed.')
    const requestId = randomUUID()
    // `#read` matches answers by the outer `requestId`; the inner one carries the type in front.
    const command = { kind: 'protocol', command: { type, request_id: `${type}-${requestId}`, ...body } }
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    this.#pending.set(requestId, { resolve, reject })
    // Rejecting leads to the `finally` below, which removes the entry; an answer after 30 seconds
    // then finds nobody and is dropped.
    const cancel = this.#clock.after(COMMAND_TIMEOUT_MS, () =>
      reject(new Error(`The channel service didn't answer (${type}).`)),
    )
    // A failed write closes the whole gateway, which rejects this command together with the
    // others.
    stdin.write(`${JSON.stringify({ type: 'command', requestId, command })}\n`, error => error && this.dispose(error))
    try {
      return replyAmong(await promise, type)
    } finally {
      cancel()
      this.#pending.delete(requestId)
    }
  }

  #read(line: string): void {
    if (this.#closed) return
    // A second ready line fails this test, matches neither prefix, and so has no effect.
    if (line === READY && !this.#isReady) {
      this.#isReady = true
      this.#reports.ready()
    }
    try {
      if (line.startsWith(EVENT)) this.#reports.event(JSON.parse(line.slice(EVENT.length)))
      if (!line.startsWith(RESPONSE)) return
      const { requestId, response, error } = JSON.parse(line.slice(RESPONSE.length))
      if (error) this.#pending.get(requestId)?.reject(new Error(String(error)))
      else this.#pending.get(requestId)?.resolve(response?.messages)
    } catch {
      // It isn't logged either: a response may hold a token.
    }
  }
}

function replyAmong(messages: unknown, type: string): GatewayReply {
  const records = Array.isArray(messages) ? messages.filter(isRecord) : []
  // Prefers the message named after the request, else takes the first record. For `x`, `other`
  // followed by `x_response` gives the second; a lone `{ pong: 1 }` is accepted as it is.
  const reply = records.find(message => message.type === `${type}_response`) ?? records[0]
  if (!reply) throw new Error(`No reply to ${type}.`)
  if (reply.success === false) throw new Error(typeof reply.error === 'string' ? reply.error : `${type} failed.`)
  return reply
}
