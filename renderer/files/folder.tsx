/*
 * Draws one level of a folder tree and renders itself again for each folder that is open. A level
 * lists its own folder through the bridge when it mounts and keeps its own set of open subfolders,
 * so closing a folder also forgets what was open below it. The selected file and the handler for
 * opening come from the caller and are passed down unchanged.
 */
import { type CSSProperties, useEffect, useState } from 'react'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { Chevron } from '../ui/disclosure.tsx'
import { FileIcon, FolderIcon } from '../ui/icons.tsx'
import { Spinner } from '../ui/states/spinner.tsx'

interface FolderProps {
  root: string
  /** Below the root, joined by "/"; empty for the root itself. */
  path: string
  /**
   * 0 for the root, and one more for each folder below it; it serves the indent alone.
   */
  depth: number
  /** The file that is being read. */
  selected: string | undefined
  onOpen: (path: string) => void
}

const ROW =
  'flex min-h-[30px] w-full items-center gap-1.5 rounded-control pr-2 text-left -outline-offset-2 transition-colors hover:bg-hover aria-[current]:bg-chosen aria-[current]:font-medium'

/** One level of the tree. It is read anew each time that it is opened. */
export function Folder({ root, path, depth, selected, onOpen }: FolderProps) {
  const { listing, error } = useListing(root, path)
  // Holds paths below the root, not bare names, in the same form that the nested level gets as its
  // path.
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set())
  // Pixels. At depth 2 a folder's row starts at 8 + 28 = 36 and a file's, which has no chevron, at
  // 56.
  const indent = (steps: number): CSSProperties => ({ paddingLeft: 8 + depth * 14 + steps })
  // Leaves out the slash at the root: 'docs' there, then 'docs/notes.MD' one level down.
  const pathOf = (name: string) => (path ? `${path}/${name}` : name)

  function toggle(folder: string) {
    // A copy, since React skips the update when it is handed the same set again.
    const next = new Set(open)
    // delete tells whether the folder was in the set: if so it is now closed, if not it gets
    // added.
    if (!next.delete(folder)) next.add(folder)
    setOpen(next)
  }

  if (error)
    return (
      <p role="alert" style={indent(0)} className="py-1.5 pr-2 text-quiet text-sm leading-normal">
        {error}
      </p>
    )
  // Neither an error nor a listing means that the read is still under way.
  if (!listing)
    return (
      <div role="status" aria-label="Loading" style={indent(0)} className="py-2 text-quiet">
        <Spinner size={14} />
      </div>
    )
  if (listing.folders.length + listing.files.length === 0)
    return (
      <p style={indent(20)} className="py-1.5 text-hint text-sm">
        (empty)
      </p>
    )
  return (
    <ul>
      {listing.folders.map(name => {
        const folder = pathOf(name)
        const isOpen = open.has(folder)
        return (
          <li key={name}>
            <button
              type="button"
              aria-expanded={isOpen}
              onClick={() => toggle(folder)}
              style={indent(0)}
              className={ROW}
            >
              <span className="text-quiet">
                <Chevron open={isOpen} />
              </span>
              <FolderIcon className="shrink-0 text-quiet" />
              <span className="truncate">{name}</span>
            </button>
            {isOpen && <Folder root={root} path={folder} depth={depth + 1} selected={selected} onOpen={onOpen} />}
          </li>
        )
      })}
      {listing.files.map(name => {
        // Compared as a whole path, so a file of the same name in another folder isn't marked too.
        const file = pathOf(name)
        return (
          <li key={name}>
            <button
              type="button"
              aria-current={file === selected || undefined}
              onClick={() => onOpen(file)}
              style={indent(20)}
              className={ROW}
            >
              <FileIcon className="shrink-0 text-quiet" />
              <span className="truncate">{name}</span>
            </button>
          </li>
        )
      })}
      {listing.more && (
        <li style={indent(20)} className="py-1.5 text-hint text-sm">
          There are more entries in this folder than can be listed.
        </li>
      )}
    </ul>
  )
}

interface Listing {
  /** There are more entries than the runtime lists. */
  more: boolean
  folders: string[]
  files: string[]
}

/**
 * Gives an empty object at first, then a listing or an error. A failed read isn't repeated here;
 * closing the folder and opening it again mounts a new level, which asks once more.
 */
function useListing(root: string, path: string) {
  const bridge = useBridge()
  const [found, setFound] = useState<{ listing?: Listing; error?: string }>({})
  useEffect(() => {
    // Turned off when the level closes or its path changes, so a late listing isn't set on the
    // wrong folder.
    let wanted = true
    bridge.listDirectory(root, path).then(
      listing => wanted && setFound({ listing }),
      failure => wanted && setFound({ error: requestFailure(failure) }),
    )
    return () => {
      wanted = false
    }
  }, [bridge, root, path])
  return found
}
