import type { Clock } from './clock.ts'

/** Runs an exchange that is abandoned when it takes longer than `ms` in all, reading the answer included. */
export async function withTimeLimit<Result>(
  clock: Clock,
  ms: number,
  exchange: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const limit = new AbortController()
  const cancel = clock.after(ms, () => limit.abort(new DOMException('The answer took too long.', 'TimeoutError')))
  try {
    return await exchange(limit.signal)
  } finally {
    cancel()
  }
}
