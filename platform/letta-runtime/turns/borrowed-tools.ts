// The application's tools for work that no session of it stands for: what schedules, reports and commands begin. They are
// asked for anew each time, so they follow the person's settings.
import { randomUUID } from 'node:crypto'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import type { Connection } from '../audience.ts'
import type { Scope } from '../protocol/frames.ts'
import type { ToolsWantedFrame } from '../protocol/pushed-frames.ts'
import type { ExternalTool, ToolsLent } from '../protocol/requests.ts'
import type { StateFile } from '../system/state-file.ts'
import { Partner } from './calls/partner.ts'
import type { Rights } from './rights.ts'

/** The application comes a moment after the runtime, and again soon after a lost line. */
const COMES_WITHIN_MS = 15_000
/** Its connectors may have to be started. */
const ANSWERS_WITHIN_MS = 25_000

export interface Offer {
  connection: Connection
  tools: ExternalTool[]
}

interface Lender {
  application: Partner
  awaitedUntil: number
}

export class BorrowedTools {
  /** Whether there was ever one. A schedule that is due at the start mustn't find its companion without the tools. */
  readonly #file: StateFile<boolean>
  /** By client. */
  readonly #lenders = new Map<string, Lender>()
  readonly #asked = new Map<string, (tools: ExternalTool[]) => void>()
  readonly #awaitedAtStart: number

  constructor(file: StateFile<boolean>) {
    this.#file = file
    this.#awaitedAtStart = file.read() ? Date.now() + COMES_WITHIN_MS : 0
  }

  arrive(connection: Connection): void {
    this.#lenderFor(connection.client).application.arrive(connection)
    if (!this.#file.read()) this.#file.write(true)
  }

  forget(connection: Connection): void {
    const lender = this.#lenders.get(connection.client)
    if (lender?.application.leave(connection)) lender.awaitedUntil = Date.now() + COMES_WITHIN_MS
  }

  settle({ request_id, tools }: ToolsLent): void {
    this.#asked.get(request_id)?.(tools)
  }

  /** The client's; null when it isn't there. Only work that began by itself waits for it. */
  async toolsFor(
    runtime: Scope,
    { signal, client, from, scheduled }: Rights & { signal: AbortSignal; from: Connection | null },
  ): Promise<Offer | null> {
    const connection = await this.whenHere(client, signal, from === null)
    if (!connection) return null
    const request_id = `tools-${randomUUID()}`
    const { promise, resolve } = Promise.withResolvers<ExternalTool[] | null>()
    const timer = setTimeout(() => resolve(null), ANSWERS_WITHIN_MS)
    this.#asked.set(request_id, resolve)
    const wanted = { type: 'tools_wanted', request_id, runtime, scheduled: scheduled !== undefined } as const
    connection.send(wanted satisfies ToolsWantedFrame)
    const tools = await unlessAborted(promise, signal).finally(() => {
      clearTimeout(timer)
      this.#asked.delete(request_id)
    })
    return tools && { connection, tools }
  }

  /** The client's application; it may be back in a moment. */
  whenHere(client: string, signal: AbortSignal, mayWait = true): Promise<Connection | null> {
    const { application, awaitedUntil } = this.#lenderFor(client)
    return application.whenHere(signal, mayWait ? awaitedUntil - Date.now() : 0)
  }

  #lenderFor(client: string): Lender {
    let lender = this.#lenders.get(client)
    if (!lender) {
      lender = { application: new Partner(), awaitedUntil: this.#awaitedAtStart }
      this.#lenders.set(client, lender)
    }
    return lender
  }
}
