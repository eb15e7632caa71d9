import type { KeyboardEvent } from 'react'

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
