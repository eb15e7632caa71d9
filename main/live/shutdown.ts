import type { RuntimeManager } from '../runtime/runtime-manager.ts'
import type { Clock } from '../system/clock.ts'
import type { OwnedWork } from '../system/quit-part.ts'
import type { ChatRuntime } from './chat-runtime.ts'

const TIMED_OUT = 'Shutdown timed out; installation is blocked until owned processes have exited.'

/**
 * Ends everything that the application owns. Fails when something may still run after `limitMs`; the application is
 * then open again, and the next request connects anew.
 */
export async function shutdownForQuit(
  { connection, clock }: ChatRuntime,
  runtime: RuntimeManager,
  work: OwnedWork,
  limitMs: number,
): Promise<void> {
  const began = clock.now()
  connection.closeForQuit()
  try {
    for (const cancel of work.cancel) cancel()
    const closed = Promise.all([connection.disconnect(), ...work.close.map(close => close())])
    await withinLimit(closed, clock, limitMs)
    await runtime.whenStoppedStrict(Math.max(0, limitMs - (clock.now() - began)), 'The Letta runtime did not exit.')
  } catch (error) {
    connection.reopenAfterFailedQuit()
    for (const reopen of work.reopen) reopen()
    throw error
  }
}

function withinLimit(work: Promise<unknown>, clock: Clock, limitMs: number): Promise<unknown> {
  const { promise: timeUp, reject } = Promise.withResolvers<never>()
  const cancel = clock.after(limitMs, () => reject(new Error(TIMED_OUT)))
  return Promise.race([work, timeUp]).finally(cancel)
}
