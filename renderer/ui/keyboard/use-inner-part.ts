import { type KeyboardEvent, useLayoutEffect, useState } from 'react'

/**
 * For a part that opens within a screen or a dialog. When it goes away with the keyboard, that comes back to where it
 * was before. Gives the part's `onKeyDown`, with which Escape means the part, and not the dialog around it.
 */
export function useInnerPart(onEscape: () => void) {
  const [opener] = useState(() => document.activeElement as HTMLElement | null)
  useLayoutEffect(
    // Its elements are still there at this moment.
    () => () => queueMicrotask(() => document.activeElement === document.body && opener?.focus()),
    [opener],
  )
  return (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return
    event.stopPropagation()
    onEscape()
  }
}
