/*
 * Puts the memory graph beside a side panel that shows a file, a category or the activity. Both
 * the graph and the panel report choices through select and explore, which go to the
 * memoryNavigation reducer, and the panel is derived from its state on each render. The activity
 * state is held here as well, since the files of the open commit's diff are highlighted in the
 * graph. A selection is dropped when its file leaves the graph, and all navigation starts over
 * when sync is paused or resumed.
 */
import { useMemo, useReducer, useState } from 'react'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { Button } from '../../ui/button.tsx'
import { counted } from '../../ui/counted.ts'
import { EmptyPane } from '../../ui/states/empty-state.tsx'
import { MemoryGraph } from '../globe/memory-graph.tsx'
import type { MemoryWebGraph } from '../graph/memory-web-graph.ts'
import { ActivityPanel } from './activity/activity-panel.tsx'
import { useActivity } from './activity/use-activity.ts'
import { MemoryCategoryBreakdown } from './category-breakdown.tsx'
import { MemoryDetail } from './memory-detail.tsx'
import { ALL_MEMORIES, memoryNavigation } from './memory-navigation.ts'

/**
 * The label names the panel for assistive technology, show is the text of the button that brings
 * it back, and tab is its name in the bar. A null tab marks the activity, whose button is there in
 * any case.
 */
const PANELS = {
  detail: { label: 'Memory detail', show: 'Show memory details', tab: 'Details' },
  category: { label: 'Memory category', show: 'Show category memories', tab: 'Category' },
  activity: { label: 'Memory activity', show: 'Show activity', tab: null },
}

interface MemoryWebContentProps {
  agentId: string
  /** Those that the graph was built from. */
  files: MemoryFile[]
  /**
   * May have fewer nodes than there are files: an index file is left out, and the legend reports
   * the difference.
   */
  graph: MemoryWebGraph
  syncPaused: boolean
  onOpenFile(path: string): void
}

export function MemoryWebContent({ agentId, files, graph, syncPaused, onOpenFile }: MemoryWebContentProps) {
  const [{ selected, category }, navigate] = useReducer(memoryNavigation, ALL_MEMORIES)
  const [panelOpen, setPanelOpen] = useState(true)
  // The value from the last render, kept to notice a change while rendering.
  const [wasPaused, setWasPaused] = useState(syncPaused)
  // Called here and not in the panel, so the chosen day and the open commit outlast a visit to a
  // file or a category.
  const activity = useActivity(agentId, syncPaused)
  const filesByPath = useMemo(() => new Map(files.map(file => [file.path, file])), [files])
  // While no diff is there the set is made from undefined, which gives an empty one.
  const highlighted = useMemo(() => new Set(activity.diff?.map(({ path }) => path)), [activity.diff])

  const reset = () => navigate({ type: 'reset' })
  // Setting state during render makes React render again at once, before the old selection reaches
  // the screen. The stored value has to be updated along with the reset, or the condition would
  // stay true and the rendering would never settle.
  if (wasPaused !== syncPaused) {
    setWasPaused(syncPaused)
    reset()
  }
  // This settles after one more pass, because the selection is then null. Selecting a file had
  // already cleared the category, so the panel falls back to the activity.
  if (selected !== null && !graph.nodes.some(({ id }) => id === selected)) navigate({ type: 'select', path: null })

  function select(path: string | null) {
    navigate({ type: 'select', path })
    // A choice brings a hidden panel back, but clearing one leaves the panel as the user set it.
    if (path !== null) setPanelOpen(true)
  }
  function explore(category: string | null) {
    navigate({ type: 'category', category })
    if (category !== null) setPanelOpen(true)
  }

  const file = selected === null ? undefined : filesByPath.get(selected)
  // The category is compared with null because the empty text is a real category. The same order
  // of cases is used in panelContent, and the two must agree, or the label would not fit the
  // content.
  const panel = PANELS[file ? 'detail' : category !== null ? 'category' : 'activity']

  function panelContent() {
    if (file)
      return <MemoryDetail {...{ agentId, file, filesByPath, graph, syncPaused, onOpenFile }} onSelect={select} />
    if (category !== null) return <MemoryCategoryBreakdown graph={graph} category={category} onSelect={select} />
    // A file and a category can be read while sync is paused, so only the activity has to give way
    // to a message.
    if (!syncPaused) return <ActivityPanel activity={activity} />
    return (
      <p className="text-quiet">
        Activity history is unavailable while sync is paused. Select a memory to read the local copy.
      </p>
    )
  }

  return (
    <>
      <div className="@container flex min-w-0 flex-1 flex-col overflow-y-auto">
        <header className="flex h-11 shrink-0 items-center gap-2 border-line border-b pr-3 pl-5">
          <h2 className="@max-xs:sr-only font-semibold">Memory</h2>
          <span className="flex-1 truncate text-hint text-sm">{counted(files.length, 'file')}</span>
          <Button small look="plain" aria-expanded={panelOpen} onClick={() => setPanelOpen(!panelOpen)}>
            {panelOpen ? 'Hide sidebar' : panel.show}
          </Button>
        </header>
        {graph.nodes.length > 0 ? (
          <MemoryGraph {...{ graph, selected, highlighted, category }} onSelect={select} onCategoryChange={explore} />
        ) : (
          <EmptyPane>
            {files.length === 0
              ? 'No memory files yet. The agent writes them as it learns.'
              : 'The memory index is available in Files. Other memory files will appear here.'}
          </EmptyPane>
        )}
        <Legend files={files} shown={graph.nodes.length} hasSelection={!!file} />
      </div>

      <aside
        aria-label={panel.label}
        hidden={!panelOpen}
        className="flex w-[clamp(240px,36%,400px)] shrink-0 flex-col border-line border-l text-sm"
      >
        <nav className="flex h-11 shrink-0 gap-1 overflow-hidden border-line border-b px-2 narrow:gap-0 narrow:px-1">
          <button type="button" aria-pressed={!panel.tab} className={tabLook(!panel.tab)} onClick={reset}>
            Activity
          </button>
          {panel.tab && (
            <>
              <span aria-current="page" className={tabLook(true)}>
                {panel.tab}
              </span>
              <button type="button" className={`ml-auto ${tabLook(false)}`} onClick={reset}>
                All memories
              </button>
            </>
          )}
        </nav>
        {/* Each file and each category begins at its top, with a search of its own. */}
        <div
          key={JSON.stringify([selected, category])}
          className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto p-4 leading-normal"
        >
          {panelContent()}
        </div>
      </aside>
    </>
  )
}

/**
 * Both looks have a bottom border, transparent when not current, so switching tabs moves nothing.
 */
const tabLook = (current: boolean) =>
  `flex items-center whitespace-nowrap border-b-2 px-2 narrow:px-1 -outline-offset-2 ${current ? 'border-accent font-medium' : 'border-transparent text-quiet hover:text-ink'}`

/**
 * The keys are class names added to memory-cosmos-key. The empty one stands for the plain look.
 */
const KEYS = { 'is-core': 'Always in context', '': 'Retrieved when needed', 'is-skill': 'Skills' }

function Legend({ files, shown, hasSelection }: { files: MemoryFile[]; shown: number; hasSelection: boolean }) {
  const core = files.filter(({ system }) => system).length
  // With MEMORY.md as the only file the graph has no nodes, so the legend says 0 shown and 1 index
  // hidden.
  const hidden = files.length - shown
  return (
    <footer className="flex shrink-0 flex-wrap gap-x-4 gap-y-0.5 border-line border-t px-5 py-2 text-hint text-xs">
      <p className="flex grow flex-wrap gap-x-4 text-quiet">
        {Object.entries(KEYS).map(([kind, name]) => (
          <span key={name} className={`memory-cosmos-key ${kind}`}>
            {name}
          </span>
        ))}
      </p>
      {/* In a small window the globe needs the room. */}
      <p className="@max-sm:sr-only flex flex-wrap gap-x-4">
        <span>
          {core} core (always in context) · {files.length - core} retrieved when needed
        </span>
        <span>
          {shown} {hasSelection ? 'total graph files' : 'shown'}
          {hidden > 0 && ` · ${hidden} index hidden (in Files)`}
        </span>
      </p>
    </footer>
  )
}
