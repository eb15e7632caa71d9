import { type RefCallback, useCallback, useState } from 'react'

const AT_ONCE = 40

/** Of thousands of items those that have come into sight, and some more. `end` belongs to an element behind the last. */
export function useDrawnItems<Item>(items: Item[]): { drawn: Item[]; end: RefCallback<Element> | null } {
  const [room, setRoom] = useState(AT_ONCE)
  const end = useCallback(
    (element: Element | null) => {
      if (!element) return
      // A new observer reports at once, so one that is still in sight after a growth asks for more.
      const view = new IntersectionObserver(reports => reports.at(-1)!.isIntersecting && setRoom(room + AT_ONCE), {
        rootMargin: '100%',
      })
      view.observe(element)
      return () => view.disconnect()
    },
    [room],
  )
  return { drawn: items.slice(0, room), end: items.length > room ? end : null }
}
