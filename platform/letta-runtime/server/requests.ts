// How a request reaches the function that serves it, and how its reply leaves.
import { setTimeout as wait } from 'node:timers/promises'
import type { Scope } from '../protocol.ts'
import type { Runtime } from '../runtime.ts'
import type { Connection } from './audience.ts'
import type { Faults } from './faults.ts'

/**
 * Fields other than these two come unchecked from the client, so a handler has to test them before
 * use, with `text` or `record` for instance.
 */
export type Frame = Record<string, unknown> & { type: string; request_id?: string }

export interface Call {
  runtime: Runtime
  connection: Connection
  frame: Frame
  faults: Faults
}

/** Gives the fields of the reply, the parts of a chunked one, or null for frames that have none. */
export type Handler = (call: Call) => Promise<object | object[] | null> | object | object[] | null
export type Handlers = Record<string, Handler>

/** A failure whose `error` is a record in place of a text. */
export interface CodedFailure {
  code: string
  message: string
}

/**
 * Only the type is checked: an empty string passes. The error thrown here reaches the client as
 * the reply of `serve`.
 */
export const text = (frame: Record<string, unknown>, key: string): string => {
  const value = frame[key]
  if (typeof value !== 'string') throw new Error(`"${key}" is missing.`)
  return value
}

/**
 * Null, arrays and plain values become an empty record, so a caller can destructure the result and
 * then report missing fields in its own words.
 */
export const record = (value: unknown): Record<string, unknown> =>
  value && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown>) : {}

/** The chat that a frame speaks of; whoever names one hears of it from then on. */
export function scopeOf({ frame, connection }: Call): Scope {
  const { agent_id, conversation_id } = record(frame.runtime)
  if (typeof agent_id !== 'string' || typeof conversation_id !== 'string') throw new Error('"runtime" names no chat.')
  const scope = { agent_id, conversation_id }
  // Comes after the check, so a malformed frame subscribes to nothing.
  connection.listen(scope)
  return scope
}

export async function serve(handlers: Handlers, call: Call): Promise<void> {
  const { connection, frame, faults } = call
  const { type, request_id } = frame
  // The given fields are spread last and win over `type` and `request_id` if they carry the same
  // names.
  const reply = (fields: object) => connection.send({ type: `${type}_response`, request_id, ...fields })
  try {
    // Faults are compared with undefined because an empty text also counts as set. Those up to
    // `never` strike before the handler runs, so the request has no effect; `silent` and `cut`
    // come after it, when the work is done but the client hears nothing or only a part.
    if (faults.take(type, 'drop') !== undefined) return connection.drop()
    const refusal = faults.take(type, 'refuse')
    if (refusal !== undefined) return reply({ success: false, error: refusal })
    const output = faults.take(type, 'refuse-output')
    if (output !== undefined) return reply({ success: false, output })
    if (faults.take(type, 'refuse-bare') !== undefined) return reply({ success: false })
    const slow = faults.take(type, 'slow')
    if (slow !== undefined) await wait(Number(slow))

    // Without the check for an own property, a type such as "constructor" would find what each
    // object inherits and call it as a handler.
    const handler = Object.hasOwn(handlers, type) ? handlers[type] : undefined
    if (!handler) return reply({ success: false, error: `This runtime knows no request "${type}".` })
    const began = Date.now()
    const given = faults.take(type, 'answer')
    if (given !== undefined) return reply({ success: true, ...JSON.parse(given) })
    if (faults.take(type, 'never') !== undefined) return
    let result: Awaited<ReturnType<Handler>>
    if (type === 'runtime_start') {
      // `opening` is set before the start is awaited, so requests that come in meanwhile on this
      // connection wait for it below. They wait on a copy that swallows the failure: a failed
      // start is reported once, to its own request, and the others still run.
      const opened = Promise.resolve(handler(call))
      connection.opening = opened.catch(() => {})
      result = await opened
    } else {
      await connection.opening
      result = await handler(call)
    }
    call.runtime.log.detail(`${type} took ${Date.now() - began} ms`)
    if (result === null || faults.take(type, 'silent') !== undefined) return
    if (!Array.isArray(result)) return reply({ success: true, ...result })
    // Three parts go out with `done` false, false and true; a part that has its own `done`
    // overrides this.
    for (const [index, part] of result.entries()) {
      reply({ success: true, done: index === result.length - 1, ...part })
      if (faults.take(type, 'cut') !== undefined) return connection.drop()
    }
  } catch (error) {
    // Types that begin with `chatgpt_` get a record as their error, with the code "failed" when
    // the thrown error has none; the others get a plain text.
    const { code, message } = error as CodedFailure
    const coded = type.startsWith('chatgpt_') && { code: code ?? 'failed', message }
    reply({ success: false, error: coded || (error instanceof Error ? error.message : String(error)) })
  }
}
