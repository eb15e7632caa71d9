// How a request reaches the function that serves it, and how its reply leaves.
import { setTimeout as wait } from 'node:timers/promises'
import { fieldsOf } from '../../ground/is-record.ts'
import type { Connection } from './audience.ts'
import type { Faults } from './faults.ts'
import type { Reply, Scope } from './protocol/frames.ts'
import type { Runtime } from './runtime.ts'
import { failureText } from './system/failure-text.ts'
import type { Chats } from './turns/chats.ts'

export type Frame = Record<string, unknown> & { type: string; request_id?: string }

export interface Call {
  runtime: Runtime
  chats: Chats
  connection: Connection
  frame: Frame
  faults: Faults
}

/** Gives the fields of the reply, the parts of a chunked one, or null for frames that have none. */
export type Handler = (call: Call) => Promise<object | object[] | null> | object | object[] | null
export type Handlers = Record<string, Handler>

export const text = (frame: Record<string, unknown>, key: string): string => {
  const value = frame[key]
  if (typeof value !== 'string') throw new Error(`"${key}" is missing.`)
  return value
}

/** The chat that a frame speaks of; whoever names one hears of it from then on, unless they are to stay `deaf`. */
export function scopeOf({ frame, connection }: Call, { deaf = false } = {}): Scope {
  const { agent_id, conversation_id } = fieldsOf(frame.runtime)
  if (typeof agent_id !== 'string' || typeof conversation_id !== 'string') throw new Error('"runtime" names no chat.')
  const scope = { agent_id, conversation_id }
  if (!deaf) connection.listen(scope)
  return scope
}

type Answer = Omit<Reply, 'type' | 'request_id'> & { output?: string }

export async function serve(handlers: Handlers, call: Call): Promise<void> {
  const { runtime, connection, frame, faults } = call
  const { type, request_id } = frame
  const reply = (answer: Answer) => connection.send({ type: `${type}_response`, request_id, ...answer })
  try {
    const spoilt = await spoiltAnswer(call)
    if (spoilt !== undefined) return spoilt === null ? undefined : reply(spoilt)
    const handler = Object.hasOwn(handlers, type) ? handlers[type] : undefined
    if (!handler) throw new Error(`This runtime doesn’t support that: unknown command "${type}".`)
    const began = Date.now()
    const result = await inOrder(connection, type, async () => await handler(call))
    runtime.log.detail(`${type} took ${Date.now() - began} ms`)
    if (result === null || faults.take(type, 'silent') !== undefined) return
    if (!Array.isArray(result)) return reply({ success: true, ...result })
    for (const [index, part] of result.entries()) {
      reply({ success: true, done: index === result.length - 1, ...part })
      if (faults.take(type, 'cut') !== undefined) return connection.drop()
    }
  } catch (error) {
    reply({ success: false, error: type.startsWith('chatgpt_') ? codedFailure(error) : failureText(error) })
  }
}

export function codedFailure(error: unknown) {
  const { code = 'failed', message, retryAfterMs } = error as Error & { code?: string; retryAfterMs?: number }
  return { code, message, ...(retryAfterMs !== undefined && { retryAfterMs }) }
}

/** Requests run side by side, but what a client sends right behind the opening of a session belongs into it. */
async function inOrder<T>(connection: Connection, type: string, work: () => Promise<T>): Promise<T> {
  if (type !== 'runtime_start') {
    await connection.opening
    return await work()
  }
  const opened = work()
  connection.opening = opened.catch(() => {})
  return await opened
}

/** What a failure on demand answers in place of the runtime; null: nothing at all, undefined: the request is served. */
async function spoiltAnswer({ connection, frame: { type }, faults }: Call): Promise<Answer | null | undefined> {
  const slow = faults.take(type, 'slow')
  if (slow !== undefined) await wait(Number(slow))
  if (faults.take(type, 'drop') !== undefined) {
    connection.drop()
    return null
  }
  if (faults.take(type, 'never') !== undefined) return null
  const answer = faults.take(type, 'answer')
  if (answer !== undefined) return { success: true, ...JSON.parse(answer) }
  const error = faults.take(type, 'refuse')
  if (error !== undefined) return { success: false, error }
  const output = faults.take(type, 'refuse-output')
  if (output !== undefined) return { success: false, output }
  return faults.take(type, 'refuse-bare') === undefined ? undefined : { success: false }
}
