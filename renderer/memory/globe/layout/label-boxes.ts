// Finds free places on the stage for what is written over the globe. All in pixels from the stage's top left corner.
export const SCREEN_MARGIN = 12
const LABEL_SHIFTS = [0, -36, 36, -72, 72]
const SEARCH_STEP = 18

export interface LabelBox {
  x: number
  y: number
  width: number
  height: number
}

/** Boxes that only touch don't. */
const overlaps = (a: LabelBox, b: LabelBox) =>
  a.x < b.x + b.width && a.x + a.width > b.x && a.y < b.y + b.height && a.y + a.height > b.y

export const grown = ({ x, y, width, height }: LabelBox, sideways: number, upAndDown = sideways): LabelBox => ({
  x: x - sideways,
  y: y - upAndDown,
  width: width + 2 * sideways,
  height: height + 2 * upAndDown,
})

const isFree = (box: LabelBox, occupied: LabelBox[], width: number, height: number) =>
  box.x >= SCREEN_MARGIN &&
  box.y >= SCREEN_MARGIN &&
  box.x + box.width <= width - SCREEN_MARGIN &&
  box.y + box.height <= height - SCREEN_MARGIN &&
  !occupied.some(other => overlaps(box, other))

/** Those of the last frame's boxes that may stay where they are. */
export function retainLabelBoxes<Label>(
  previous: ReadonlyMap<Label, LabelBox>,
  blockers: LabelBox[],
  width: number,
  height: number,
): Map<Label, LabelBox> {
  const occupied = [...blockers]
  const kept = new Map<Label, LabelBox>()
  for (const [label, box] of previous) {
    if (!isFree(box, occupied, width, height)) continue
    kept.set(label, box)
    occupied.push(box)
  }
  return kept
}

/** A name gives way up or down, never sideways. */
export const placeLabel = (box: LabelBox, occupied: LabelBox[], width: number, height: number) =>
  LABEL_SHIFTS.map(shift => ({ ...box, y: box.y + shift })).find(moved => isFree(moved, occupied, width, height))

export function placeClusterBadge(
  anchor: { x: number; y: number },
  width: number,
  height: number,
  occupied: LabelBox[],
  viewportWidth: number,
  viewportHeight: number,
): LabelBox | undefined {
  const offsets = [
    [12, -height - 6],
    [-width - 12, -height - 6],
    [12, 8],
    [-width - 12, 8],
    [-width / 2, -height - 18],
    [-width / 2, 18],
  ] as const
  return offsets
    .map(([right, down]) => ({ x: anchor.x + right, y: anchor.y + down, width, height }))
    .find(box => isFree(box, occupied, viewportWidth, viewportHeight))
}

/** For what must be shown: failing a place nearby, the nearest one in four columns down the stage. */
export function placeRegionHeading(box: LabelBox, occupied: LabelBox[], width: number, height: number) {
  const nearby = placeLabel(box, occupied, width, height)
  if (nearby) return nearby
  const rightmost = width - box.width - SCREEN_MARGIN
  const aside = 0.6 * box.width
  let best: LabelBox | undefined
  let least = Number.POSITIVE_INFINITY
  for (const x of [
    SCREEN_MARGIN,
    rightmost,
    Math.max(SCREEN_MARGIN, box.x - aside),
    Math.min(rightmost, box.x + aside),
  ]) {
    for (let y = SCREEN_MARGIN; y + box.height <= height - SCREEN_MARGIN; y += SEARCH_STEP) {
      const distance = Math.hypot(0.7 * (x - box.x), y - box.y)
      const moved = { ...box, x, y }
      if (distance >= least || !isFree(moved, occupied, width, height)) continue
      best = moved
      least = distance
    }
  }
  return best
}
