/*
 * Lists the memory files by folder and lets one be chosen. `groupsOf` sorts the files into groups;
 * a folder's index file gets no row of its own but is opened through the folder's name. The set of
 * collapsed folders lives here, starts from storage and is stored again when a single folder is
 * toggled. The selection belongs to the caller and keeps its folder open even if that is in the
 * collapsed set.
 */
import { memo, useMemo, useState } from 'react'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { ChevronRightIcon } from '../../ui/icons.tsx'
import { arrowList } from '../../ui/keyboard/arrow-list.ts'
import { Badge } from '../../ui/states/badge.tsx'
import { loadCollapsed, saveCollapsed } from './list-storage.ts'
import { directoryOf, fileName, isIndexFile } from './memory-paths.ts'

export const IN_CONTEXT = "Always in the agent's context"

export const ContextDot = () => <span title={IN_CONTEXT} className="size-1.5 shrink-0 rounded-full bg-accent" />

interface Group {
  /** Empty for the root. */
  folder: string
  /**
   * Undefined for the root, and for a folder that has no index file.
   */
  index: MemoryFile | undefined
  rows: MemoryFile[]
}

/**
 * The files "a.md", "work/MEMORY.md" and "work/x.md" give two groups: the root with "a.md", and
 * "work" with its index set aside and "x.md" as its one row. The root's empty name sorts before
 * the others, so its files come first.
 */
function groupsOf(files: MemoryFile[]): Group[] {
  return [...Map.groupBy(files, ({ path }) => directoryOf(path))]
    .map(([folder, members]) => {
      // The root has no folder row through which its index could be opened, so there the index
      // stays among the ordinary rows.
      const index = folder ? members.find(({ path }) => isIndexFile(path)) : undefined
      return { folder, index, rows: members.filter(file => file !== index) }
    })
    .sort((a, b) => a.folder.localeCompare(b.folder))
}

interface FileListProps {
  files: MemoryFile[]
  selected: string | null
  onSelect(path: string): void
}

const QUIET_BUTTON = 'rounded-control px-2 py-1 text-hint text-xs hover:bg-hover hover:text-ink'

/** Thousands of rows may stand here, so it isn't drawn again for a key that is typed beside it. */
export const FileList = memo(function FileList({ files, selected, onSelect }: FileListProps) {
  // Grouping is redone only for a new `files` array, not when a folder is toggled or a file
  // chosen. This and the `memo` around the list both need the caller to keep the same array, and
  // `memo` the same `onSelect`, between renders.
  const groups = useMemo(() => groupsOf(files), [files])
  const [collapsed, setCollapsed] = useState(loadCollapsed)

  function toggle(folder: string) {
    // A copy, since React would take the same set, changed in place, for no change and draw
    // nothing.
    const next = new Set(collapsed)
    // `delete` returns false when the folder wasn't in the set, and only then is it added. One
    // line thus covers both directions.
    if (!next.delete(folder)) next.add(folder)
    setCollapsed(next)
    saveCollapsed(next)
  }
  // The root's empty name is filtered out, as the root can't be folded.
  const collapseAll = () => setCollapsed(new Set(groups.map(({ folder }) => folder).filter(Boolean)))

  return (
    <>
      {groups.length > 1 && (
        <div className="flex shrink-0 flex-wrap px-2 pb-1">
          <button type="button" className={QUIET_BUTTON} onClick={() => setCollapsed(new Set())}>
            Expand all
          </button>
          <button type="button" className={QUIET_BUTTON} onClick={collapseAll}>
            Collapse all
          </button>
        </div>
      )}
      <nav
        ref={arrowList}
        aria-label="Memory files"
        className="min-h-0 flex-1 overflow-y-auto px-2 pb-2 contain-strict"
      >
        {groups.map(group => {
          const { folder, rows } = group
          // The root is always open. A collapsed folder opens while it holds the selected file,
          // without leaving the set, so it folds again when the selection moves elsewhere.
          const open = !folder || !collapsed.has(folder) || (selected !== null && directoryOf(selected) === folder)
          return (
            <div key={folder}>
              {folder && <FolderRow {...{ group, open, selected, onSelect }} onToggle={() => toggle(folder)} />}
              {open &&
                rows.map(file => (
                  <FileRow key={file.path} file={file} chosen={file.path === selected} onSelect={onSelect} />
                ))}
            </div>
          )
        })}
      </nav>
    </>
  )
})

interface FolderRowProps extends Omit<FileListProps, 'files'> {
  group: Group
  open: boolean
  onToggle(): void
}

/**
 * The arrow always toggles. The name opens the folder's index file, or toggles too when there is
 * none. The count beside it covers the rows below and leaves the index out.
 */
function FolderRow({ group: { folder, index, rows }, open, selected, onSelect, onToggle }: FolderRowProps) {
  // Without an index the left side is undefined, which never equals `selected`, as that is a path
  // or `null`.
  const chosen = index?.path === selected
  return (
    <div className={`mt-1 flex min-h-8 rounded-control ${chosen ? 'bg-chosen' : 'hover:bg-hover'}`}>
      <button
        type="button"
        aria-expanded={open}
        aria-label={`${open ? 'Collapse' : 'Expand'} ${folder}`}
        className="grid w-6 shrink-0 place-items-center rounded-control text-hint -outline-offset-2 hover:text-ink"
        onClick={onToggle}
      >
        <ChevronRightIcon size={14} className={`transition-transform ${open ? 'rotate-90' : ''}`} />
      </button>
      <button
        type="button"
        title={index && `${folder}/ overview (its MEMORY.md)`}
        aria-current={chosen || undefined}
        className="flex min-w-0 flex-1 items-center gap-2 rounded-control py-1 pr-2 text-left -outline-offset-2"
        onClick={() => (index ? onSelect(index.path) : onToggle())}
      >
        <span className="wrap-anywhere min-w-0 flex-1 font-medium">{folder}/</span>{' '}
        <span className="text-hint text-xs tabular-nums">{rows.length}</span>
      </button>
    </div>
  )
}

/** A file may have been chosen on the globe, or just been made. */
const reveal = (row: HTMLElement | null) => void row?.scrollIntoView({ block: 'nearest' })

interface FileRowProps {
  file: MemoryFile
  chosen: boolean
  onSelect(path: string): void
}

/**
 * With `memo`, a new selection redraws just the rows whose `chosen` changed, as long as `file` and
 * `onSelect` stay the same objects. `reveal` is defined outside the component for a similar
 * reason: React calls a ref again when the function differs, so an inline one would scroll the
 * list back to the chosen row at each redraw of that row.
 */
const FileRow = memo(function FileRow({ file: { path, description, system }, chosen, onSelect }: FileRowProps) {
  const folder = directoryOf(path)
  return (
    <button
      ref={chosen ? reveal : undefined}
      type="button"
      title={description || path}
      aria-current={chosen || undefined}
      className={`flex h-8 w-full items-center gap-2 rounded-control pr-2 text-left -outline-offset-2 ${folder ? 'pl-6' : 'pl-2'} ${chosen ? 'bg-chosen font-medium' : 'text-quiet hover:bg-hover hover:text-ink'}`}
      onClick={() => onSelect(path)}
    >
      <span className="min-w-0 flex-1 truncate">{fileName(path)}</span>{' '}
      {isIndexFile(path) && <Badge title={folder ? `What's in ${folder}/` : "What's in this memory"}>overview</Badge>}
      {system && <ContextDot />}
    </button>
  )
})
