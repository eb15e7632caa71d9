import { type KeyboardEvent, useEffect, useRef, useState } from 'react'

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

/**
 * For a list that may have hundreds of rows: the Tab key comes to one of them alone, and `moveByArrows` to the others.
 * When the row that had the keyboard goes away, the one that comes to its place takes it.
 */
export function useRowKeys(ids: string[], openId: string | null) {
  const list = useRef<HTMLDivElement>(null)
  const [lastRow, setLastRow] = useState('')
  const lastPlace = useRef(-1)
  const place = ids.indexOf(lastRow)
  useEffect(() => {
    if (place === -1 && lastPlace.current >= 0 && document.activeElement === document.body) {
      const rows = list.current!.querySelectorAll<HTMLElement>('[data-row]')
      rows[Math.min(lastPlace.current, rows.length - 1)]?.focus()
    }
    lastPlace.current = place
  }, [place])
  const tabRow = ids[place] ?? ids.find(id => id === openId) ?? ids[0]
  return { list, tabRow, onFocus: setLastRow }
}
