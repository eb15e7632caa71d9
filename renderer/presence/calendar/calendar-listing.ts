// What the calendar's screen asks the main process, again and again. An answer that was overtaken is dropped.
import { startTransition, useEffect, useRef, useState } from 'react'
import { localMidnight } from '../../../bridge/calendar-time.ts'
import type { CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { keepSame } from '../../store/rows/same-value.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { addDays } from './calendar-days.ts'

interface Listing {
  first: string
  /** The day after the last. */
  end: string
  occurrences: CalendarOccurrence[]
}

/** The last answer, which may still be that for other days. One that brings nothing new draws nothing again. */
export function useListing(first: string, days: number, round: number) {
  const bridge = useBridge()
  const [listing, setListing] = useState<Listing>()
  /** Of the last reading. */
  const [error, setError] = useState<string | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each round asks again
  useEffect(() => {
    let isLatest = true
    bridge.listCalendar(localMidnight(first), localMidnight(first, days)).then(
      occurrences => {
        const next = { first, end: addDays(first, days), occurrences }
        if (!isLatest) return
        setError(null)
        // Hundreds of entries are drawn in small steps, between which the window goes on answering.
        startTransition(() => setListing(shown => keepSame(shown, next)))
      },
      failure => isLatest && setError(requestFailure(failure)),
    )
    return () => {
      isLatest = false
    }
  }, [bridge, first, days, round])
  return { listing, error }
}

/** The companions that may see the calendar. A change shows at once, and is taken back when it fails. */
export function useCalendarAccess(round: number) {
  const bridge = useBridge()
  const [allowed, setAllowed] = useState<string[]>([])
  const [error, setError] = useState<string | null>(null)
  const asked = useRef(0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each round asks again
  useEffect(() => {
    const own = ++asked.current
    bridge.calendarAccess().then(
      list => own === asked.current && setAllowed(list),
      () => {},
    )
  }, [bridge, round])

  async function allow(agentId: string, may: boolean) {
    const own = ++asked.current
    const others = allowed.filter(id => id !== agentId)
    setAllowed(may ? [...others, agentId] : others)
    setError(null)
    const settled = await bridge.setCalendarAccess(agentId, may).catch(failure => {
      setError(requestFailure(failure))
      return allowed
    })
    if (own === asked.current) setAllowed(settled)
  }

  return { allowed, allow, error }
}
