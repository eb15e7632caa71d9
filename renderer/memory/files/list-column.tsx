/*
 * Draws the column with the file list, the buttons above it and the strip that changes its width.
 * ListColumn holds the width, and Separator reports each new one to it, so the layout, the drag
 * and the value told to screen readers share one number. Each change is clamped first; a drag is
 * stored once at its end, an arrow key at every step.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react'
import { useStoreApi } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { HistoryIcon, PlusIcon, RefreshIcon } from '../../ui/icons.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { ContextDot, FileList, IN_CONTEXT } from './file-list.tsx'
import { clampWidth, loadWidth, NARROWEST, saveWidth, WIDEST } from './list-storage.ts'
import type { FileSession } from './use-file-session.ts'

/**
 * Pixels for each press. Neither step is 0, so a falsy lookup means that the key isn't handled.
 */
const KEY_STEPS: Record<string, number> = { ArrowLeft: -20, ArrowRight: 20 }

export function ListColumn({ session, onImport }: { session: FileSession; onImport(): void }) {
  const { memory, files, canWrite, mode, shown } = session
  const store = useStoreApi()
  // Handed over as a function, so React reads the stored width on the first render alone.
  const [width, setWidth] = useState(loadWidth)
  // The class can draw the column narrower than its stored width, to leave 320px for the pane: in
  // a parent of 500px it gets at most 220px, the larger of 220 and 180.
  return (
    <div
      style={{ width }}
      className="relative flex max-w-[max(220px,100%-320px)] shrink-0 flex-col border-line border-r"
    >
      <div className="flex shrink-0 flex-col gap-1 p-2">
        <div className="flex items-center justify-between gap-1">
          <Button small disabled={!canWrite} onClick={session.startNew}>
            <PlusIcon className="-ml-0.5" />
            New file
          </Button>
          <IconButton
            small
            label="Refresh"
            tooltip="Refresh memory (may sync)"
            onClick={() => void store.getState().loadMemory()}
          >
            {memory?.loading ? <Spinner /> : <RefreshIcon />}
          </IconButton>
        </div>
        <Button
          small
          look="plain"
          className="justify-start!"
          disabled={!canWrite}
          staysFocusable={memory?.loading}
          onClick={onImport}
        >
          <HistoryIcon className="-ml-0.5 shrink-0" />
          <span className="truncate">Import past conversations…</span>
        </Button>
      </div>
      <FileList files={files} selected={mode.name === 'new' ? null : (shown?.path ?? null)} onSelect={session.choose} />
      {files.some(({ system }) => system) && (
        <p className="flex shrink-0 items-center gap-2 border-line border-t px-4 py-2.5 text-hint text-xs">
          <ContextDot />
          {IN_CONTEXT}
        </p>
      )}
      <Separator width={width} onChange={setWidth} />
    </div>
  )
}

function Separator({ width, onChange }: { width: number; onChange(width: number): void }) {
  // Where the drag began; null when none is under way, so that mere hovering changes nothing.
  const drag = useRef<{ x: number; width: number } | null>(null)

  function onPointerDown(event: PointerEvent) {
    event.preventDefault()
    // Keeps the moves and the release coming to this narrow strip when the pointer runs off it.
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { x: event.clientX, width }
  }
  function onPointerMove({ clientX }: PointerEvent) {
    // Reckoned from the start of the drag: begun at x 300 with a width of 260, x 350 gives 310.
    // Going past a limit and back therefore leaves no offset.
    if (drag.current) onChange(clampWidth(drag.current.width + clientX - drag.current.x))
  }
  // Serves a cancelled pointer too, so a drag that is broken off still ends and keeps its last
  // width.
  function release() {
    if (drag.current) saveWidth(width)
    drag.current = null
  }
  function onKeyDown(event: KeyboardEvent) {
    const step = KEY_STEPS[event.key]
    // Other keys, such as Tab, keep what the browser does with them.
    if (!step) return
    event.preventDefault()
    const next = clampWidth(width + step)
    onChange(next)
    saveWidth(next)
  }

  return (
    <hr
      aria-label="Resize file list"
      aria-orientation="vertical"
      aria-valuemin={NARROWEST}
      aria-valuemax={WIDEST}
      aria-valuenow={width}
      tabIndex={0}
      className="absolute inset-y-0 -right-1 z-10 h-auto w-[7px] cursor-col-resize touch-none border-transparent border-x-[2.5px] border-t-0 bg-clip-padding outline-none transition-colors hover:bg-line-hover focus-visible:bg-accent"
      {...{ onPointerDown, onPointerMove, onKeyDown }}
      onPointerUp={release}
      onPointerCancel={release}
    />
  )
}
