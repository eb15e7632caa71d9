/*
 * Lists the memory files of one category, with a search and pages. The graph's nodes are narrowed
 * first to the category and then by the query, and pageOf cuts the matches into the page that is
 * drawn. Query, page and visibility are local state, while a press on a file only reports its path
 * through onSelect.
 */
import { useMemo, useState } from 'react'
import { comparable } from '../../../ground/search-words.ts'
import { counted } from '../../ui/counted.ts'
import { Field } from '../../ui/forms/field.tsx'
import { TextLink } from '../../ui/text-link.tsx'
import { FileButton, Pager, pageOf } from '../graph/file-pages.tsx'
import { categoryName, contextLabel } from '../graph/memory-names.ts'
import type { MemoryWebGraph } from '../graph/memory-web-graph.ts'
import { PanelHeading } from './panel-parts.tsx'

const PAGE_SIZE = 40

interface BreakdownProps {
  graph: MemoryWebGraph
  category: string
  onSelect(path: string): void
}

export function MemoryCategoryBreakdown({ graph, category, onSelect }: BreakdownProps) {
  // Hiding removes the search field from the page, but the query and the page live up here and are
  // back when the list is shown again.
  const [shown, setShown] = useState(true)
  const [query, setQuery] = useState('')
  const [wantedPage, setPage] = useState(0)
  // The empty text is a category too, so it is compared like any other and never treated as
  // missing.
  const members = useMemo(() => graph.nodes.filter(({ group }) => group === category), [graph, category])
  const matches = useMemo(() => {
    const sought = comparable(query.trim())
    // Title and path are joined into one text, so a query may match either, and a node without a
    // title is found by its label.
    return members.filter(({ title, label, id }) => comparable(`${title ?? label} ${id}`).includes(sought))
  }, [members, query])
  // Files can disappear while a late page is wanted, so the pager is given the page that pageOf
  // returns and not the wanted one. With 81 matches there are three pages, of 40, 40 and 1.
  const { page, pages, items } = pageOf(matches, wantedPage, PAGE_SIZE)

  return (
    <section aria-label="Category memories" className="flex flex-col gap-3">
      <PanelHeading eyebrow="Memory category" title={categoryName(category)}>
        {members.length} real memory {members.length === 1 ? 'file' : 'files'}
      </PanelHeading>
      <TextLink aria-expanded={shown} onClick={() => setShown(!shown)}>
        {shown ? 'Hide memories' : 'Show memories'} ({members.length})
      </TextLink>
      {shown && (
        <>
          <Field
            quietLabel
            type="search"
            label="Search category memories"
            placeholder="Find a title or path…"
            value={query}
            onChange={({ target }) => {
              setQuery(target.value)
              // A new query has its own matches, so they are shown from the first page.
              setPage(0)
            }}
          />
          <p aria-live="polite" className="text-hint text-xs">
            {counted(matches.length, 'matching file')}
          </p>
          <div className="-mx-2">
            {items.map(node => (
              <FileButton
                key={node.id}
                name={node.title ?? node.label}
                path={node.id}
                context={contextLabel(node)}
                onClick={() => onSelect(node.id)}
              />
            ))}
          </div>
          {matches.length === 0 && <p className="text-quiet">No matching memories.</p>}
          <Pager page={page} pages={pages} labels={['Previous memories', 'Next memories']} onPage={setPage} />
        </>
      )}
    </section>
  )
}
