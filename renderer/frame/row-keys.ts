import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'

/** The arrow keys, Home and End go from row to row of a list, past what else stands in them. */
export function moveByArrows(event: KeyboardEvent<HTMLElement>) {
  // What a row opened stands elsewhere on the page, and has its own keys.
  if (event.defaultPrevented || !event.currentTarget.contains(event.target as Node)) return
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-row]')]
  const focused = event.target as Node
  const here = rows.findLastIndex(
    row => row === focused || row.compareDocumentPosition(focused) & Node.DOCUMENT_POSITION_FOLLOWING,
  )
  const to = { ArrowDown: here + 1, ArrowUp: here - 1, Home: 0, End: -1 }[event.key]
  if (to === undefined) return
  event.preventDefault()
  rows.at(to % rows.length)?.focus()
}

/** When the row that had the keyboard goes away, the one that comes to its place takes it. */
export function useKeptPlace(list: RefObject<HTMLElement | null>, ids: string[], lastRow: string | null) {
  const place = useRef(-1)
  const now = lastRow === null ? -1 : ids.indexOf(lastRow)
  useEffect(() => {
    if (now === -1 && place.current >= 0 && document.activeElement === document.body) {
      const rows = list.current!.querySelectorAll<HTMLElement>('[data-row]')
      rows[Math.min(place.current, rows.length - 1)]?.focus()
    }
    place.current = now
  }, [list, now])
}
