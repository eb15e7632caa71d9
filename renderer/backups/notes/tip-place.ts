/**
 * Computes a tip's width, left edge and one vertical edge, so that it stays inside the window's
 * side margins.
 */
const WIDTH = 320
const MARGIN = 12
const GAP = 8
/** A tip that has less below its button opens above it. */
const ROOM_BELOW = 160

export interface TipPlace {
  width: number
  left: number
  top?: number
  bottom?: number
}

export function tipPlace(
  button: Pick<DOMRect, 'left' | 'width' | 'top' | 'bottom'>,
  window: { innerWidth: number; innerHeight: number },
): TipPlace {
  const width = Math.min(WIDTH, window.innerWidth - 2 * MARGIN)
  const centred = button.left + button.width / 2 - width / 2
  // Window 1000 wide, button at 900 and 40 wide: centred gives 760, clamped to 1000 - 320 - 12 =
  // 668.
  const left = Math.min(Math.max(centred, MARGIN), window.innerWidth - width - MARGIN)
  return button.bottom + ROOM_BELOW > window.innerHeight
    ? { width, left, bottom: window.innerHeight - button.top + GAP }
    : { width, left, top: button.bottom + GAP }
}
