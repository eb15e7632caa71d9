import { useEffect, useRef } from 'react'
import { useAppStore } from '../store/use-app-store.tsx'

/**
 * The keyboard goes along to a screen that is opened: to its heading, which a screen reader then says. A screen that
 * has a better place takes it itself, as the chat does. Gives the `ref` of what the screens stand in.
 */
export function useScreenFocus() {
  const main = useRef<HTMLElement>(null)
  const view = useAppStore(state => state.view)
  const shown = useRef(view)
  useEffect(() => {
    if (shown.current === view) return
    shown.current = view
    const place = main.current!
    const opener = document.activeElement
    const arrival = new MutationObserver(goThere)
    function goThere() {
      const heading = place.querySelector('h1')
      if (!heading) return
      arrival.disconnect()
      const now = document.activeElement
      const isFree = now === document.body || (now === opener && !place.contains(now))
      if (!isFree || document.querySelector('[role=dialog][data-open]')) return
      heading.tabIndex = -1
      heading.focus({ preventScroll: true })
    }
    // At its first visit a screen is still being loaded.
    arrival.observe(place, { childList: true, subtree: true })
    goThere()
    return () => arrival.disconnect()
  }, [view])
  return main
}
