/*
 * Shows the memory globe with its toolbar, footnote and optional file list, and turns pointer,
 * keyboard and list actions into changes of the selected file and the explored region. The parent
 * owns those two and hears of changes through callbacks; hover, search and the open list are kept
 * here. They go down to the renderer as a view, and its events come back through the same
 * functions that the toolbar and list use. Direct camera moves go through a ref that is null until
 * a renderer exists.
 */
import { counted } from '../../ui/counted.ts'
import './globe.css'
import { type KeyboardEvent, useEffect, useMemo, useState } from 'react'
import { Button } from '../../ui/button.tsx'
import { categoryName } from '../graph/memory-names.ts'
import type { MemoryWebGraph } from '../graph/memory-web-graph.ts'
import { GlobeFileList, useFileSearch } from './globe-file-list.tsx'
import { GlobeToolbar } from './globe-toolbar.tsx'
import { directMemoryNeighborhood, isSelectedMemoryLink } from './layout/visibility.ts'
import { MemoryLoading } from './memory-loading.tsx'
import { useCosmosRenderer } from './use-cosmos-renderer.ts'

const KEY_TURN = 0.12
/**
 * A factor, so minus passes its inverse: one press of each multiplies to 1.2 × 1/1.2 = 1.
 */
const KEY_ZOOM = 1.2

interface MemoryGraphProps {
  graph: MemoryWebGraph
  selected: string | null
  /** The files that the open commit changed. */
  highlighted: ReadonlySet<string>
  /** The explored region. */
  category: string | null
  onSelect(path: string | null): void
  onCategoryChange(category: string | null): void
}

/** The globe with its controls, and a list that does all the same without it. */
export function MemoryGraph({ graph, selected, highlighted, category, onSelect, onCategoryChange }: MemoryGraphProps) {
  // With no file selected, this outranks the explored region in colouring, so choose and explore
  // clear it; otherwise the old heading's region would stay lit.
  const [hoveredCategory, hoverCategory] = useState<string | null>(null)
  const [listOpen, setListOpen] = useState(false)
  const search = useFileSearch(graph, category)

  // Choosing the selected file again deselects it. The region is dropped too, so deselecting leads
  // back to the whole globe.
  function choose(path: string) {
    onCategoryChange(null)
    hoverCategory(null)
    onSelect(path === selected ? null : path)
  }
  // Null stands for the whole globe. The selection has to go as well, because the camera and
  // colours follow a selected file before a region.
  function explore(name: string | null) {
    onCategoryChange(name)
    hoverCategory(null)
    search.clear()
    onSelect(null)
  }
  function browseCategory(name: string) {
    explore(name)
    setListOpen(true)
  }
  // These handlers are new on each render, yet don't rebuild the renderer: the hook reads the
  // latest ones when an event arrives, and rebuilds only for another graph.
  const { stage, labels, renderer, backend, pending, stale } = useCosmosRenderer(
    graph,
    { selected, highlighted, category, hoveredCategory },
    { select: choose, category: explore, hoverCategory, browseCategory },
  )
  // Keeps the value of this render, so reset can still tell whether explore(null) had anything to
  // clear.
  const hasChoice = selected !== null || category !== null
  function reset() {
    explore(null)
    // Otherwise the camera follows from the change.
    if (!hasChoice) renderer.current?.focus(null)
  }

  // Compared with null, not by truthiness, since categoryName allows for a region with an empty
  // name.
  const isGone = category !== null && !graph.groups.includes(category)
  // The parent's state may not be set during rendering, hence the effect. Once the category is
  // null, isGone is false and it settles.
  useEffect(() => {
    if (isGone) onCategoryChange(null)
  }, [isGone, onCategoryChange])

  const zoom = (factor: number) => renderer.current?.zoom(factor)
  const keys: Record<string, () => void> = {
    ArrowLeft: () => renderer.current?.orbit(-KEY_TURN, 0),
    ArrowRight: () => renderer.current?.orbit(KEY_TURN, 0),
    ArrowUp: () => renderer.current?.orbit(0, -KEY_TURN),
    ArrowDown: () => renderer.current?.orbit(0, KEY_TURN),
    '+': () => zoom(KEY_ZOOM),
    '=': () => zoom(KEY_ZOOM),
    '-': () => zoom(1 / KEY_ZOOM),
    Home: reset,
    Escape: reset,
  }
  function onKeyDown(event: KeyboardEvent) {
    const act = keys[event.key]
    // Keys pressed in labels or buttons bubble up to the stage; they keep their own meaning there.
    // Keys not in the table, such as Tab, keep their default.
    if (!act || event.target !== event.currentTarget) return
    event.preventDefault()
    act()
  }

  // Two links to the same file count as two connections but one memory, as the neighbourhood holds
  // each path once. Memoised so that hovering doesn't filter every edge again.
  const inFocus = useMemo(() => {
    if (selected === null) return null
    const connections = graph.edges.filter(edge => isSelectedMemoryLink(edge, selected)).length
    const memories = directMemoryNeighborhood(graph.edges, selected).size
    return `${counted(memories, 'memory', 'memories')} in focus · ${counted(connections, 'real connection')}`
  }, [graph, selected])
  const inSight =
    category === null
      ? `${counted(graph.nodes.length, 'file')} · ${counted(graph.edges.length, 'real link')}`
      : `${categoryName(category)} · ${counted(search.matches.length, 'file')}`
  // Forces the list open without touching listOpen, so the person's own setting returns if a later
  // graph can be drawn.
  const unavailable = backend === 'unavailable'

  return (
    <div className="flex min-h-64 flex-1 flex-col">
      <div className="@container relative isolate min-h-0 flex-1">
        <GlobeToolbar
          {...{ graph, category, hasChoice }}
          onExplore={explore}
          onReset={reset}
          onZoom={zoom}
          onFit={() => renderer.current?.fit()}
        />
        {/* biome-ignore lint/a11y/useSemanticElements: it groups no fields */}
        <div
          ref={stage}
          role="group"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys turn it
          tabIndex={0}
          aria-label={`Memory cosmos: ${counted(graph.nodes.length, 'file')}, ${counted(graph.edges.length, 'link')}. Arrow keys orbit; plus and minus zoom; Home resets. Use Browse files for a complete accessible list.`}
          className="memory-cosmos-stage"
          onKeyDown={onKeyDown}
        >
          <div ref={labels} aria-busy={stale} className="memory-cosmos-labels" />
          {pending && <MemoryLoading label="Drawing memory globe…" />}
          {graph.nodes.length === 0 && <StageNote>No memory files to show.</StageNote>}
          {unavailable && <StageNote>Graphics unavailable. Browse all files below.</StageNote>}
          <div className="memory-cosmos-footnote">
            <p>
              <span className="font-medium text-ink text-sm">{inFocus ?? inSight}</span>
              <span className="@max-sm:sr-only text-quiet text-xs">
                {inFocus
                  ? 'Selected memory and direct connections · All memories restores the globe'
                  : 'Turn and zoom to reveal names · counted clusters open on approach'}
                {backend === 'software' && ' · Software 3D'}
              </span>
            </p>
            <Button
              small
              disabled={unavailable}
              aria-expanded={listOpen || unavailable}
              onClick={() => setListOpen(!listOpen)}
            >
              {unavailable ? 'File list open' : listOpen ? 'Hide file list' : 'Browse files'}
            </Button>
          </div>
        </div>
      </div>
      {(listOpen || unavailable) && <GlobeFileList {...{ graph, search, selected, highlighted }} onChoose={choose} />}
    </div>
  )
}

/**
 * Covers the whole stage, so it must let the pointer through to what lies beneath.
 */
const StageNote = ({ children }: { children: string }) => (
  <p className="pointer-events-none absolute inset-0 grid place-items-center p-8 text-center text-quiet">{children}</p>
)
