/** How far the spotlight reaches beyond what it shows. */
const PAD = 6
const CARD_WIDTH = 320
/** Between spotlight, card and the window's edges. */
const GAP = 16
/** The height that a card beside, above or below the spotlight is given room for. */
const ROOM_BESIDE = 260
const ROOM_ABOVE = 230

export interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

interface Size {
  width: number
  height: number
}

/** What it shows and a little around it, with all of its ring inside the window. */
export const spotlight = ({ left, top, right, bottom }: Box, window: Size): Box => ({
  left: Math.max(0, left - PAD),
  top: Math.max(0, top - PAD),
  right: Math.min(window.width, right + PAD),
  bottom: Math.min(window.height, bottom + PAD),
})

/** Where the card stands; one that needs more height than it was given room for moves up from `lowest`. */
export function cardPlace(hole: Box, window: Size) {
  const lowest = window.height - GAP
  const beside = hole.right + GAP
  if (beside + CARD_WIDTH <= window.width - GAP) {
    return { left: beside, top: Math.min(Math.max(GAP, hole.top), window.height - ROOM_BESIDE), lowest }
  }
  const left = Math.min(Math.max(GAP, hole.left), window.width - CARD_WIDTH - GAP)
  if (hole.top > window.height / 2) return { left, top: Math.max(GAP, hole.top - ROOM_ABOVE), lowest: hole.top - GAP }
  return { left, top: hole.bottom + GAP, lowest }
}
