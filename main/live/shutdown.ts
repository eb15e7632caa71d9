import { unlessAborted } from '../../ground/unless-aborted.ts'
import type { RuntimeManager } from '../runtime/runtime-manager.ts'
import type { OwnedWork } from '../system/quit-part.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import type { Live } from './live.ts'

const TIMED_OUT = 'Shutdown timed out; installation is blocked until owned processes have exited.'

/**
 * Ends everything that the application owns. Fails when something may still run after `limitMs`; the application is
 * then open again, and the next request connects anew.
 */
export async function shutdownForQuit(
  { connection, clock }: Live,
  runtime: RuntimeManager,
  work: OwnedWork,
  limitMs: number,
): Promise<void> {
  const began = clock.now()
  connection.closeForQuit()
  try {
    for (const cancel of work.cancel) cancel()
    const closed = Promise.all([connection.disconnect(), ...work.close.map(close => close())])
    await withTimeLimit(clock, limitMs, limit => unlessAborted(closed, limit), TIMED_OUT)
    await runtime.whenStoppedStrict(Math.max(0, limitMs - (clock.now() - began)), 'The Letta runtime did not exit.')
  } catch (error) {
    connection.reopenAfterFailedQuit()
    for (const reopen of work.reopen) reopen()
    throw error
  }
}
