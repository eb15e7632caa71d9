/*
 * Reads one page of a source, waiting and trying again when the failure may pass by itself. Other
 * failures are thrown at once in the form that backupSourceFailure gives them, except a
 * BackupError, which goes through as it is.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { BackupError } from '../backup-error.ts'
import { type BackupSourceError, backupSourceFailure, type SourceContext } from '../source-error.ts'

const PAGE_RETRIES = 3
const PAGE_RETRY_DELAYS_MS = [2000, 5000, 10_000]

const mayPass = ({ code, status }: BackupSourceError) =>
  ['request_failed', 'request_timeout', 'connection_failed'].includes(code) &&
  (status === undefined || status >= 500 || status === 429)

/** One hiccup among a thousand pages must not cost the whole backup. */
export async function readPageWithRetry<Page>(
  read: () => Promise<Page>,
  context: SourceContext,
  delays = PAGE_RETRY_DELAYS_MS,
  signal?: AbortSignal,
): Promise<Page> {
  // Four reads at most: by default the first three failures wait 2, 5 and 10 s, and the fourth is
  // thrown.
  for (let retries = 0; ; retries++) {
    signal?.throwIfAborted()
    try {
      return await read()
    } catch (error) {
      // An abort during the read wins over the error that came of it, so it's neither retried nor
      // reported as a failure of the source.
      signal?.throwIfAborted()
      if (error instanceof BackupError) throw error
      const failure = backupSourceFailure(error, context)
      if (retries >= PAGE_RETRIES || !mayPass(failure)) throw failure
      const delay = delays[retries] ?? 10_000
      const why = failure.status ? `${failure.code}, status ${failure.status}` : failure.code
      console.warn(`[backup] page ${context.page} read failed (${why}); trying again in ${Math.round(delay / 1000)} s`)
      await wait(delay, undefined, { signal })
    }
  }
}
