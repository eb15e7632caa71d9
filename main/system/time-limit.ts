import type { Clock } from './clock.ts'

/**
 * Runs an exchange that is abandoned when it takes longer than `ms` in all, reading the answer included. The signal's
 * reason is then a `TimeoutError`, or an error that says `tooLate`.
 */
export async function withTimeLimit<Result>(
  clock: Clock,
  ms: number,
  exchange: (signal: AbortSignal) => Promise<Result>,
  tooLate?: string,
): Promise<Result> {
  const limit = new AbortController()
  const cancel = clock.after(ms, () =>
    limit.abort(tooLate ? new Error(tooLate) : new DOMException('The answer took too long.', 'TimeoutError')),
  )
  try {
    return await exchange(limit.signal)
  } finally {
    cancel()
  }
}

/** Settles like the work, or gives `late` when that takes longer than `ms`. The work itself goes on. */
export function resultWithin<Result, Late>(
  clock: Clock,
  work: Promise<Result>,
  ms: number,
  late: Late,
): Promise<Result | Late> {
  const timeUp = Promise.withResolvers<Late>()
  const cancel = clock.after(ms, () => timeUp.resolve(late))
  return Promise.race([work, timeUp.promise]).finally(cancel)
}
