import { setTimeout as pause } from 'node:timers/promises'

/** How long a test waits for something that is about to happen, on a busy computer too. */
export const PATIENCE_MS = 30_000

/** Tries again until it works or patience ends; fails with the last failure. */
export async function eventually<Result>(attempt: () => Promise<Result> | Result): Promise<Result> {
  for (const until = performance.now() + PATIENCE_MS; ; await pause(25)) {
    try {
      return await attempt()
    } catch (error) {
      if (performance.now() > until) throw error
    }
  }
}
