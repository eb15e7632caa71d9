/*
 * Shows the controls over the globe: a way back to all memories, a menu of categories, and buttons
 * for zooming, fitting and resetting. It keeps no state of its own: the category comes in as a
 * prop, and every action goes out through a callback. The menu works with positions in the graph's
 * list of groups, which are turned back into names when one is picked.
 */
import { useMemo } from 'react'
import { Button } from '../../ui/button.tsx'
import { ChevronDownIcon } from '../../ui/icons.tsx'
import { categoryName } from '../graph/memory-names.ts'
import type { MemoryWebGraph } from '../graph/memory-web-graph.ts'

/**
 * Zooming out passes the inverse, about 0.77, so that the two factors multiply to 1 and one step
 * in and one step out cancel each other.
 */
const BUTTON_ZOOM = 1.3
const CONTROL =
  'h-full min-w-6 rounded-[5px] px-2 @max-sm:px-1 font-medium text-quiet -outline-offset-2 transition-colors hover:bg-hover hover:text-ink'

interface GlobeToolbarProps {
  graph: MemoryWebGraph
  /**
   * Null stands for all regions. A name that isn't among the graph's groups has position -1 and so
   * shows as all regions too.
   */
  category: string | null
  /** A file or a region is chosen. */
  hasChoice: boolean
  onExplore(category: string): void
  onReset(): void
  /**
   * Above 1 for nearer, below 1 for farther away.
   */
  onZoom(factor: number): void
  onFit(): void
}

export function GlobeToolbar({ graph, category, hasChoice, onExplore, onReset, onZoom, onFit }: GlobeToolbarProps) {
  // Serves only for the numbers in the menu. A group without files has no entry here, and its
  // option then shows no number.
  const members = useMemo(() => Map.groupBy(graph.nodes, ({ group }) => group), [graph])
  return (
    <div className="memory-cosmos-toolbar text-sm">
      {/* Reset does the same, where the globe needs the room. */}
      {hasChoice && (
        <Button small className="@max-sm:hidden" onClick={onReset}>
          ← All memories
        </Button>
      )}
      <div className="relative min-w-0">
        {/* By position: the empty name is that of a region too. */}
        <select
          aria-label="Explore memory category"
          value={category === null ? -1 : graph.groups.indexOf(category)}
          className="field-sizing-content h-7 max-w-[min(176px,100%)] cursor-pointer appearance-none truncate rounded-control border border-line-strong bg-card pr-7 pl-2.5 font-medium @max-sm:pr-5 @max-sm:pl-1.5 transition-colors hover:border-line-hover"
          onChange={({ target }) => {
            // The value arrives as text: "2" gives the third group, while "-1" finds nothing in
            // the array and yields undefined, which means all regions.
            const name = graph.groups[Number(target.value)]
            // Compared with undefined rather than tested for truth, since an empty name is a
            // region that can be explored.
            if (name === undefined) onReset()
            else onExplore(name)
          }}
        >
          <option value={-1}>All regions</option>
          {graph.groups.map((name, position) => (
            <option key={name} value={position}>
              {categoryName(name)} · {members.get(name)?.length}
            </option>
          ))}
        </select>
        <ChevronDownIcon
          size={14}
          className="pointer-events-none absolute top-[7px] right-2 @max-sm:right-1 text-hint"
        />
      </div>
      <div className="ml-auto flex h-7 rounded-control border border-line-strong bg-card">
        <button
          type="button"
          aria-label="Zoom in"
          title="Zoom in"
          className={CONTROL}
          onClick={() => onZoom(BUTTON_ZOOM)}
        >
          +
        </button>
        <button
          type="button"
          aria-label="Zoom out"
          title="Zoom out"
          className={CONTROL}
          onClick={() => onZoom(1 / BUTTON_ZOOM)}
        >
          −
        </button>
        <button type="button" aria-label="Fit to screen" className={CONTROL} onClick={onFit}>
          Fit
        </button>
        <button type="button" aria-label="Reset memory view" className={CONTROL} onClick={onReset}>
          Reset
        </button>
      </div>
    </div>
  )
}
