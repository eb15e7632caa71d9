/** As a `ref`: what a click has just brought onto the screen has the keyboard. */
export const takeFocus = (element: HTMLElement | null) => element?.focus()

/** As a `ref`: it has the keyboard when the button that had it is gone. */
export function catchFocus(element: HTMLElement | null): void {
  if (document.activeElement === document.body) element?.focus({ preventScroll: true })
}
