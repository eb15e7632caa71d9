/** Settles like the work, or fails with the signal's reason as soon as it fires. The work itself goes on. */
export function unlessAborted<Result>(work: Promise<Result>, signal?: AbortSignal): Promise<Result> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal?.reason)
    if (signal?.aborted) giveUp()
    else signal?.addEventListener('abort', giveUp, { once: true })
    work.then(resolve, reject).finally(() => signal?.removeEventListener('abort', giveUp))
  })
}
