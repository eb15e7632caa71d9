import type { CSSProperties } from 'react'
import type { Box } from './tour-card-place.ts'

const MOVES = 'motion-safe:transition-[left,top,width,height]'

/** Dims the window around one place. Nothing below takes the pointer, not even that place. */
export function TourSpotlight({ hole: { left, top, right, bottom } }: { hole: Box }) {
  const width = right - left
  const height = bottom - top
  const panes: CSSProperties[] = [
    { left: 0, top: 0, width: '100%', height: Math.max(0, top) },
    { left: 0, top: bottom, width: '100%', height: `max(0px, 100% - ${bottom}px)` },
    { left: 0, top, width: Math.max(0, left), height },
    { left: right, top, width: `max(0px, 100% - ${right}px)`, height },
  ]
  return (
    <div aria-hidden className="fixed inset-0 z-[60]">
      {panes.map((pane, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: there are always these four
        <div key={index} className={`absolute bg-backdrop backdrop-blur-[1px] ${MOVES}`} style={pane} />
      ))}
      <div className={`absolute overflow-hidden ${MOVES}`} style={{ left, top, width, height }}>
        {/* The panes end at straight edges; this dims the four corners outside the ring. */}
        <div className="size-full rounded-box border-2 border-accent shadow-[0_0_0_20px_var(--backdrop)]" />
      </div>
    </div>
  )
}
