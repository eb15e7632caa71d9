/** For work that doesn't listen to the signal itself. It goes on; whoever started it cleans up. */
export async function untilAborted<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return work
  const { promise, reject } = Promise.withResolvers<never>()
  const stop = () => reject(signal.reason)
  if (signal.aborted) stop()
  signal.addEventListener('abort', stop)
  return Promise.race([promise, work]).finally(() => signal.removeEventListener('abort', stop))
}
