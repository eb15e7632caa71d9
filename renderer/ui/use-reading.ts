// What a screen asks of the connection, and when it asks again. What is shown stays meanwhile, and so does everything that
// was typed beside it: the screen is only made anew for another companion or account (`ownerOf`).
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { requestFailure } from '../store/request-failure.ts'
import { isReady } from '../store/sending/queue-holds.ts'
import { useAppStore, useStoreApi } from '../store/use-app-store.tsx'

/** After the first failure, the second and so on. Then the person asks, or the next connection. */
const RETRY_MS = [2000, 4000, 8000]

export interface Reading<Value> {
  /** The last answer; null before the first. */
  value: Value | null
  /** Why the last reading failed. */
  error: string | null
  busy: boolean
  /** Never fails. Without a connection nothing is asked: its return asks anyway. */
  read(): Promise<void>
  /** What a change gave back, which is newer than what is being read. */
  tell(value: Value): void
}

interface Known<Value> {
  subject: string
  value: Value | null
  error: string | null
  failures: number
}

interface ReadingOptions<Value> {
  /** The main process knows a part of it without a connection, which does until there is one. */
  alsoOffline?: boolean
  /** Whenever it changes, it is read again; what is shown stays. */
  round?: unknown
  /** For what changes without telling. An answer that takes longer is waited for. */
  everyMs?: (value: Value | null) => number | null
}

/**
 * Reads when the connection is ready, after each loss of it, and when the subject changes, which names all that `read`
 * depends on. An answer for a former subject or connection is dropped. Without a subject there is nothing to ask yet.
 */
export function useReading<Value>(
  subject: string | null,
  read: () => Promise<Value>,
  { alsoOffline = false, round, everyMs }: ReadingOptions<Value> = {},
): Reading<Value> {
  const store = useStoreApi()
  const ready = useAppStore(isReady)
  const epoch = useAppStore(state => state.backendEpoch)
  const unread = { subject: subject ?? '', value: null, error: null, failures: 0 }
  const [known, setKnown] = useState<Known<Value>>(unread)
  const [busy, setBusy] = useState(false)
  const newest = useRef(0)
  const current = known.subject === subject ? known : unread

  async function readNow(): Promise<void> {
    if (subject === null || !(alsoOffline || isReady(store.getState()))) return
    const own = ++newest.current
    const asked = store.getState().backendEpoch
    const change = (next: (before: Known<Value>) => Omit<Known<Value>, 'subject'>) => {
      if (own !== newest.current || store.getState().backendEpoch !== asked) return
      setKnown(before => ({ subject, ...next(before.subject === subject ? before : unread) }))
      setBusy(false)
    }
    setBusy(true)
    await read().then(
      value => change(() => ({ value, error: null, failures: 0 })),
      failure => change(({ value, failures }) => ({ value, error: requestFailure(failure), failures: failures + 1 })),
    )
  }

  const readAgain = useEffectEvent(readNow)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them is a reason to ask
  useEffect(() => {
    if (ready || current.value === null) void readAgain()
    return () => {
      newest.current++
      setBusy(false)
    }
  }, [ready, epoch, subject, round])

  useEffect(() => {
    const pause = RETRY_MS[current.failures - 1]
    if (!ready || pause === undefined) return
    const timer = setTimeout(readAgain, pause)
    return () => clearTimeout(timer)
  }, [ready, current.failures])

  const readUnlessBusy = useEffectEvent(() => void (busy || readNow()))
  const period = everyMs?.(current.value) ?? null
  useEffect(() => {
    if (period === null) return
    const timer = setInterval(readUnlessBusy, period)
    return () => clearInterval(timer)
  }, [period])

  return {
    value: current.value,
    error: current.error,
    busy,
    read: readNow,
    tell(value) {
      newest.current++
      setBusy(false)
      setKnown({ subject: subject ?? '', value, error: null, failures: 0 })
    },
  }
}
