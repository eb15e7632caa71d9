// Where the person was in each chat, while the window lives.

/** From so near the end the transcript follows what is written. */
const FOLLOW_THRESHOLD = 80
const MOST_VIEWPORTS = 100

export interface Viewport {
  top: number
  atBottom: boolean
  /** The first row in sight and how far below the upper edge it begins: heights above it may be guesses. */
  row: { key: string; offset: number } | null
  /** How often news had called them there by then. */
  timesCalled?: number
}

const viewports = new Map<string, Viewport>()

export const viewportOf = (scope: string) => viewports.get(scope)

export function rememberViewport(scope: string, viewport: Viewport): void {
  viewports.delete(scope)
  viewports.set(scope, viewport)
  if (viewports.size > MOST_VIEWPORTS) viewports.delete(viewports.keys().next().value!)
}

const isAtBottom = ({ scrollHeight, scrollTop, clientHeight }: Element) =>
  scrollHeight - scrollTop - clientHeight < FOLLOW_THRESHOLD

export function readViewport(scroller: Element): Viewport {
  const atBottom = isAtBottom(scroller)
  return { top: scroller.scrollTop, atBottom, row: atBottom ? null : firstRowInSight(scroller) }
}

export function firstRowInSight(scroller: Element): Viewport['row'] {
  const edge = scroller.getBoundingClientRect().top
  // Looking into a stretch that is out of sight would make the browser lay it out.
  const stretch = firstBelow(edge, scroller.querySelectorAll('[data-stretch]'))
  const row = stretch && firstBelow(edge, stretch.querySelectorAll<HTMLElement>('[data-row]'))
  return row ? { key: row.dataset.row!, offset: row.getBoundingClientRect().top - edge } : null
}

/** The first of elements below one another that reaches over an edge. */
function firstBelow<Found extends Element>(edge: number, elements: NodeListOf<Found>): Found | undefined {
  let from = 0
  let to = elements.length
  while (from < to) {
    const middle = (from + to) >> 1
    if (elements[middle]!.getBoundingClientRect().bottom > edge) to = middle
    else from = middle + 1
  }
  return elements[from]
}

export const rowElement = (scroller: Element, key: string) =>
  scroller.querySelector<HTMLElement>(`[data-row="${CSS.escape(key)}"]`)

/** Brings the same row to the same height again. */
export function restoreViewport(scroller: Element, { top, row }: Pick<Viewport, 'top' | 'row'>): void {
  const element = row && rowElement(scroller, row.key)
  if (element) {
    scroller.scrollTop += element.getBoundingClientRect().top - scroller.getBoundingClientRect().top - row.offset
  } else scroller.scrollTop = top
}
