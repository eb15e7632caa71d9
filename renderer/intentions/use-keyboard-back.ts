import { type FocusEvent, useEffect, useRef } from 'react'

const CONTROLS = 'input:enabled, button:enabled'

/**
 * A form is disabled while an operation runs, which takes the keyboard from it. Afterwards the keyboard goes back to
 * where it was; when that has gone, to the part that it stood in (`data-part`), or else to the panel's `data-home`.
 * Gives the panel's `onFocus`.
 */
export function useKeyboardBack(busy: boolean) {
  const last = useRef<{ control: HTMLElement; part: Element | null; panel: Element }>(null)

  useEffect(() => {
    if (busy || !last.current) return
    const { control, part, panel } = last.current
    const places = [
      control,
      part?.querySelector<HTMLElement>(CONTROLS),
      panel.querySelector<HTMLElement>('[data-home]'),
    ]
    for (const place of places) {
      // Where nothing has gone, a failure or a result may just have been brought into view, and stays there.
      if (document.activeElement === document.body) place?.focus({ preventScroll: place === control })
    }
  }, [busy])

  return ({ target, currentTarget }: FocusEvent<HTMLElement>) => {
    last.current = { control: target, part: target.closest('[data-part]'), panel: currentTarget }
  }
}
