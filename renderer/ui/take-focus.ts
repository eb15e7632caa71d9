/** As a `ref`: what a click has just brought onto the screen has the keyboard. */
export const takeFocus = (element: HTMLElement | null) => element?.focus()
