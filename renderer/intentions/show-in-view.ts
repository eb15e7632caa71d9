/** As a `ref`: what has just appeared may lie below the edge of the window. */
export const showInView = (element: HTMLElement | null) => void element?.scrollIntoView?.({ block: 'nearest' })
