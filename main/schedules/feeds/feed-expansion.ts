// A feed is a stranger's: its rules may take minutes to follow, or never end. So it's expanded in a thread of its own.
import { once } from 'node:events'
import type { CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { startWorker } from '../../system/worker.ts'
import { NO_CALENDAR, TOO_BIG } from './feed-download.ts'
import type { FeedJob } from './feed-occurrences.ts'

const DAY_MS = 86_400_000
const WINDOW_BACK_MS = 30 * DAY_MS
const WINDOW_AHEAD_MS = 400 * DAY_MS
const LIMITS = { eventMs: 2000, feedMs: 20_000 }
const MAX_HEAP_MB = 1024

/** The occurrences around `now`, in the feed's order. */
export async function parseIcs(
  text: string,
  source: FeedJob['source'],
  now: number,
  { eventMs, feedMs } = LIMITS,
): Promise<CalendarOccurrence[]> {
  const job: FeedJob = { text, source, window: { from: now - WINDOW_BACK_MS, to: now + WINDOW_AHEAD_MS }, eventMs }
  const worker = startWorker(new URL('./calendar-feed.worker.ts', import.meta.url), {
    workerData: job,
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB },
  })
  try {
    const [occurrences] = await once(worker, 'message', { signal: AbortSignal.timeout(feedMs) })
    if (!occurrences) throw new Error(NO_CALENDAR)
    return occurrences
  } catch (failure) {
    const { code } = failure as NodeJS.ErrnoException
    throw code === 'ABORT_ERR' || code === 'ERR_WORKER_OUT_OF_MEMORY' ? new Error(TOO_BIG) : failure
  } finally {
    // The result is there or has failed; an error while the thread ends changes neither.
    void worker.on('error', () => {}).terminate()
  }
}
