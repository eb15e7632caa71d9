/*
 * Searches the memory files by title and path and lists the matches page by page. The hook holds
 * the query and the page, and its result goes into the component as a prop, so whoever calls the
 * hook can also clear the search. A click on a file only reports its path; which file is selected
 * is decided outside.
 */
import { useMemo, useState } from 'react'
import { comparable } from '../../../ground/search-words.ts'
import { counted } from '../../ui/counted.ts'
import { Field } from '../../ui/forms/field.tsx'
import { arrowList } from '../../ui/keyboard/arrow-list.ts'
import { FileButton, Pager, pageOf } from '../graph/file-pages.tsx'
import { contextLabel } from '../graph/memory-names.ts'
import type { MemoryWebGraph } from '../graph/memory-web-graph.ts'

const PAGE_SIZE = 60

export function useFileSearch(graph: MemoryWebGraph, category: string | null) {
  const [query, setQuery] = useState('')
  // Besides saving work, the memo gives the matches an identity: the array stays the same until
  // graph, category or query changes, and the page below depends on that. Only null stands for all
  // categories, as a group's name may be empty.
  const matches = useMemo(() => {
    const sought = comparable(query.trim())
    return graph.nodes.filter(
      ({ group, title = '', id }) =>
        (category === null || group === category) && comparable(`${title} ${id}`).includes(sought),
    )
  }, [graph, category, query])
  // A page belongs to its matches: others begin on their first.
  const [turned, setTurned] = useState<{ matches: unknown; page: number } | null>(null)
  // Pages count from 0. After turning to page 2, typing another letter makes a new array, so the
  // stored page no longer applies and 0 is shown without any effect to reset it.
  return {
    query,
    setQuery,
    matches,
    page: turned?.matches === matches ? turned.page : 0,
    setPage: (page: number) => setTurned({ matches, page }),
    // Emptying the query isn't enough: if it was empty already, the matches stay the same array
    // and the turned page would remain. The category belongs to the caller and is left alone.
    clear() {
      setQuery('')
      setTurned(null)
    },
  }
}

interface GlobeFileListProps {
  graph: MemoryWebGraph
  search: ReturnType<typeof useFileSearch>
  selected: string | null
  /**
   * Paths of the files that are marked as changed.
   */
  highlighted: ReadonlySet<string>
  onChoose(path: string): void
}

export function GlobeFileList({ graph, search, selected, highlighted, onChoose }: GlobeFileListProps) {
  // The page that comes back is used from here on, not the one asked for. It is also the key of
  // the scrolling grid, so another page mounts a new element that starts at its top.
  const { page, pages, items } = pageOf(search.matches, search.page, PAGE_SIZE)
  // Counts over the whole graph, whatever the search or category, and leaves out highlighted paths
  // that have no node in it.
  const changed = useMemo(() => graph.nodes.filter(({ id }) => highlighted.has(id)).length, [graph, highlighted])
  return (
    <section
      aria-label="Memory files"
      className="flex h-[45%] shrink-0 flex-col gap-2 border-line border-t px-3 pt-3 pb-2 text-sm"
    >
      <div className="flex items-center gap-3 px-2">
        <Field
          quietLabel
          type="search"
          label="Search memory titles and paths"
          placeholder="Find a title or path…"
          className="flex-1"
          value={search.query}
          onChange={({ target }) => search.setQuery(target.value)}
        />
        <p aria-live="polite" className="text-quiet">
          {counted(search.matches.length, 'file')}
          {highlighted.size > 0 && ` · ${changed} changed`}
        </p>
      </div>
      <div
        key={page}
        ref={arrowList}
        className="grid min-h-0 flex-1 grid-cols-[repeat(auto-fill,minmax(200px,1fr))] content-start gap-0.5 overflow-y-auto"
      >
        {items.map(node => (
          <FileButton
            key={node.id}
            name={node.title ?? node.label}
            path={node.id}
            context={contextLabel(node) + (highlighted.has(node.id) ? ' · Changed' : '')}
            aria-pressed={node.id === selected}
            data-changed={highlighted.has(node.id) || undefined}
            onClick={() => onChoose(node.id)}
          />
        ))}
        {items.length === 0 && <p className="p-2 text-quiet">No matching files.</p>}
      </div>
      <Pager page={page} pages={pages} labels={['Previous', 'Next']} onPage={search.setPage} />
    </section>
  )
}
