// A server that is still loading its model refuses at once, and is asked again until it has it. So is one that can't be
// reached for want of a network, when nobody is there to send the question again.
import { setTimeout as wait } from 'node:timers/promises'
import { ModelFailure } from '../models/model.ts'

/** A large model comes from a slow disk for minutes. */
const LONGEST_LOADING_MS = 20 * 60_000
const LOOK_AGAIN_MS = 3_000

/**
 * Waits a moment when the failure says so; false for any other, and after too long. `began`: when it was first asked.
 * `isScheduled`: it also waits for the network, since nobody is there to ask again.
 */
export async function waitedForLoading(
  error: unknown,
  began: number,
  signal: AbortSignal,
  loads?: () => void,
  isScheduled = false,
): Promise<boolean> {
  const passes = error instanceof ModelFailure && (error.isLoading || (isScheduled && error.isOffline))
  if (!passes || Date.now() - began >= LONGEST_LOADING_MS) return false
  loads?.()
  await wait(LOOK_AGAIN_MS, undefined, { signal })
  return true
}
