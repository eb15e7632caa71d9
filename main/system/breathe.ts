// Lets long work share the main process with the window's requests.
import { setImmediate as nextTurn } from 'node:timers/promises'

const SLICE_MS = 25
/** So many bytes are hashed, encrypted or read in one go. */
export const SLICE_BYTES = 1024 * 1024

let lastYield = 0

/** Lets everything else run when nothing has given way for a while. Cheap enough to be awaited in every round of a loop. */
export function breathe(): Promise<void> | undefined {
  return performance.now() - lastYield < SLICE_MS ? undefined : breatheNow()
}

/** Before a step that can't be divided and may take long. */
export async function breatheNow(): Promise<void> {
  // Twice: the first may come before the event loop has looked for what arrived.
  await nextTurn()
  await nextTurn()
  lastYield = performance.now()
}

/** Runs long work that can be divided, while everything else runs between its steps. */
export async function stepByStep<Result>(steps: Generator<void, Result>): Promise<Result> {
  for (;;) {
    await breatheNow()
    const step = steps.next()
    if (step.done) return step.value
  }
}

/** The same for whoever can't wait. */
export function atOnce<Result>(steps: Generator<void, Result>): Result {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}

/** Large bytes a slice at a time, breathing in between. */
export async function* slicesOf(bytes: Uint8Array): AsyncGenerator<Uint8Array> {
  for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
    await breathe()
    yield bytes.subarray(at, at + SLICE_BYTES)
  }
}
