// Files of the graph as pages of buttons: in the sidebar, and under the globe.
import type { ComponentProps } from 'react'
import { Button } from '../../ui/button.tsx'

interface FileButtonProps extends ComponentProps<'button'> {
  name: string
  path: string
  /** How the companion comes by it. */
  context?: string
}

/**
 * The caller's props come last: a className given here replaces the styles instead of adding to
 * them. Its aria-pressed and data-changed switch the chosen and changed looks.
 */
export const FileButton = ({ name, path, context, ...props }: FileButtonProps) => (
  <button
    type="button"
    className="block w-full min-w-0 rounded-control px-2 py-1.5 text-left -outline-offset-2 not-aria-pressed:hover:bg-hover aria-pressed:bg-chosen data-changed:shadow-[inset_2px_0_var(--accent)]"
    {...props}
  >
    <span className="block truncate font-medium">{name}</span>{' '}
    <span className="block truncate font-mono text-quiet text-xs">{path}</span>{' '}
    {context && <span className="block truncate text-hint text-xs">{context}</span>}
  </button>
)

/** The items of one page; a page beyond the last is the last. */
export function pageOf<Item>(items: Item[], wanted: number, size: number) {
  // An empty list still has one page, which keeps the page below from becoming -1.
  const pages = Math.max(1, Math.ceil(items.length / size))
  // Only the upper end is clamped, so wanted must not be negative. With 45 items at 20 a page,
  // wanted 7 becomes page 2, which holds the last 5.
  const page = Math.min(wanted, pages - 1)
  return { page, pages, items: items.slice(page * size, (page + 1) * size) }
}

interface PagerProps {
  page: number
  pages: number
  labels: [previous: string, next: string]
  /**
   * Gets the page to go to, counted from 0; the pager keeps no state.
   */
  onPage(page: number): void
}

/**
 * Expects the clamped page from pageOf, since Next is disabled only when page equals the last one.
 */
export const Pager = ({ page, pages, labels: [previous, next], onPage }: PagerProps) =>
  pages > 1 && (
    <div className="@container shrink-0">
      <div className="flex flex-wrap items-center @sm:justify-center justify-between gap-x-3 gap-y-1">
        <Button small disabled={page === 0} onClick={() => onPage(page - 1)}>
          {previous}
        </Button>
        <span className="@max-sm:order-first @max-sm:w-full text-center text-quiet text-xs">
          Page {page + 1} of {pages}
        </span>
        <Button small disabled={page === pages - 1} onClick={() => onPage(page + 1)}>
          {next}
        </Button>
      </div>
    </div>
  )
