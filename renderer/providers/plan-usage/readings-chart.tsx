/*
 * Draws the history of one limit as a line of percent left, with a label for the reading nearest
 * the pointer and a table of all values on request. The drawing and the table share one array of
 * points, oldest first. The pointer's place is state of the drawing alone, so moving it doesn't
 * render the table again.
 */
import { type PointerEvent, useState } from 'react'
import type { GptUsageReading, GptUsageWindow } from '../../../bridge/records/plan-usage.ts'
import { Button } from '../../ui/button.tsx'
import { scrollsByKeys } from '../../ui/keyboard/scrolls-by-keys.ts'
import { CHART, type ChartPoint, chartGeometry, heightOf, nearestPoint } from './chart-geometry.ts'
import { percentText, timeWords } from './usage-words.ts'

/** The drawing is stretched to the card's width, and its lines are not. */
const UNSTRETCHED = { vectorEffect: 'non-scaling-stroke' } as const

/** How one limit has gone down and come back. */
export function ReadingsChart({ readings, quota }: { readings: GptUsageReading[]; quota: GptUsageWindow }) {
  const [hasTable, setHasTable] = useState(false)
  const points = chartGeometry(readings, quota.label)
  // Null stands for no reading as well as for a single one, so the readings of this label are
  // counted to choose the words.
  if (!points)
    return (
      <p className="text-quiet">
        {readings.filter(({ label }) => label === quota.label).length === 1
          ? 'One reading so far. The graph starts once a second one has been taken — Refresh takes one now.'
          : 'No readings kept yet. Tallowmere draws this from the readings it takes when you open or refresh this panel — ChatGPT reports only the present state.'}
      </p>
    )
  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center justify-between gap-2">
        <p className="text-quiet">Percent left, from {points.length} readings Tallowmere took on this connection</p>
        <Button small look="plain" className="-mr-2.5" onClick={() => setHasTable(!hasTable)}>
          {hasTable ? 'Hide readings' : 'Show readings'}
        </Button>
      </div>
      <Drawing points={points} />
      {hasTable && <ReadingsTable points={points} />}
    </div>
  )
}

function Drawing({ points }: { points: ChartPoint[] }) {
  // Kept as an x in drawing units, not as a point, so that new readings get a fresh nearest point.
  const [pointer, setPointer] = useState<number | null>(null)
  const hovered = pointer === null ? null : nearestPoint(points, pointer)
  // The `!` holds because chartGeometry gives null for fewer than two points.
  const [first, last] = [points[0]!, points.at(-1)!]
  // One decimal is enough for the drawing and keeps the attribute short. The line and the filled
  // area both use this string.
  const line = points.map(({ x, y }) => `${x.toFixed(1)},${y.toFixed(1)}`).join(' ')
  // Converts screen pixels to drawing units, since the svg is as wide as its card. In a card 840
  // pixels wide, a pointer 210 pixels from the left gives 105. `currentTarget` is the svg that has
  // the handler, not the line that happens to lie under the pointer.
  function follow({ clientX, currentTarget }: PointerEvent): void {
    const { left, width } = currentTarget.getBoundingClientRect()
    setPointer(((clientX - left) / width) * CHART.width)
  }
  // The filled area runs along the line and is closed at the height of 0% below both ends. The
  // last point keeps its dot; the hovered one gets a second dot only if it is another point.
  // Comparing by identity works because nearestPoint returns a member of the same array. The
  // labels are HTML laid over the svg, as text inside it would be stretched, and they let pointer
  // events through so that hovering isn't interrupted at the corners.
  return (
    <div className="relative mt-1 py-2.5 text-hint text-xs tabular-nums leading-none">
      <svg
        role="img"
        aria-label={`Percent left across ${points.length} readings: from ${percentText(first.left)}% to ${percentText(last.left)}%. The readings table has every value.`}
        viewBox={`0 0 ${CHART.width} ${CHART.height}`}
        preserveAspectRatio="none"
        height={CHART.height}
        fill="none"
        className="w-full overflow-visible"
        onPointerMove={follow}
        onPointerLeave={() => setPointer(null)}
      >
        {[0, 50, 100].map(left => (
          <path key={left} d={`M0 ${heightOf(left)}H${CHART.width}`} className="stroke-line" {...UNSTRETCHED} />
        ))}
        <polygon points={`${first.x},${heightOf(0)} ${line} ${last.x},${heightOf(0)}`} className="fill-accent/10" />
        <g strokeLinejoin="round" strokeLinecap="round">
          <polyline points={line} strokeWidth={2} className="stroke-accent" {...UNSTRETCHED} />
          {hovered && <path d={`M${hovered.x} 0V${CHART.height}`} className="stroke-line-hover" {...UNSTRETCHED} />}
          {hovered && hovered !== last && <Dot at={hovered} />}
          <Dot at={last} />
        </g>
      </svg>
      <span className="pointer-events-none absolute top-0 left-0">100%</span>
      <span className="pointer-events-none absolute bottom-0 left-0">0%</span>
      <span className="pointer-events-none absolute top-0 right-0 text-ink">
        {percentText((hovered ?? last).left)}% left{hovered && ` · ${timeWords(hovered.at)}`}
      </span>
    </div>
  )
}

/** The round end of a line without length: a circle would be stretched into an egg. */
const Dot = ({ at: { x, y } }: { at: ChartPoint }) => (
  <>
    <path d={`M${x} ${y}h0`} strokeWidth={12} className="stroke-card" {...UNSTRETCHED} />
    <path d={`M${x} ${y}h0`} strokeWidth={8} className="stroke-accent" {...UNSTRETCHED} />
  </>
)

/**
 * Newest first, the reverse of the drawing. `toReversed` makes a copy; reversing in place would
 * turn round the array the drawing uses too. The heading row sticks to the top while the rest
 * scrolls.
 */
const ReadingsTable = ({ points }: { points: ChartPoint[] }) => (
  <div ref={scrollsByKeys} className="mt-1 max-h-48 overflow-y-auto rounded-control border border-line">
    <table className="w-full tabular-nums">
      <thead className="sticky top-0 bg-panel">
        <tr>
          <th className="px-3 py-1 text-left font-medium">Reading</th>
          <th className="px-3 py-1 text-right font-medium">Percent left</th>
        </tr>
      </thead>
      <tbody>
        {points.toReversed().map(({ at, left }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two readings may have one time, and a row has no state
          <tr key={index} className="border-line border-t">
            <td className="px-3 py-1 text-quiet">{timeWords(at)}</td>
            <td className="px-3 py-1 text-right">{percentText(left)}%</td>
          </tr>
        ))}
      </tbody>
    </table>
  </div>
)
