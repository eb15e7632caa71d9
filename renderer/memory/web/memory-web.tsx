// The "Web" tab. While a reloaded memory's graph is being built, the one before it stays in use.
import { useEffect, useState } from 'react'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { dropWarmWebGL, warmUpWebGL } from '../globe/drawing/warm-up.ts'
import { afterMemoryPaint, MemoryLoading, memoryWebCoverage } from '../globe/memory-loading.tsx'
import { buildMemoryGraph, type MemoryWebGraph } from '../graph/memory-web-graph.ts'
import { MemoryWebContent } from './memory-web-content.tsx'

const NOT_PREPARED = 'Could not prepare the memory globe. Open Files to browse your memories.'

interface MemoryWebProps {
  agentId: string
  files: MemoryFile[]
  loading?: boolean
  error: string | null
  syncPaused: boolean
  onOpenFile(path: string): void
}

export function MemoryWeb({ agentId, files, loading = false, error, syncPaused, onOpenFile }: MemoryWebProps) {
  const [built, setBuilt] = useState<{ agentId: string; files: MemoryFile[]; graph: MemoryWebGraph } | null>(null)
  // Holds the very array that failed instead of a flag, so the notice goes by itself once a reload
  // brings another array.
  const [failedOn, setFailedOn] = useState<MemoryFile[] | null>(null)
  // A graph built for another agent counts as none, so one agent's files never stand under
  // another's name while the new graph is being built.
  const prepared = built?.agentId === agentId ? built : null
  // Compared by identity. With nothing prepared, undefined differs from files and this is true;
  // after a reload it is true again, while the older graph is still drawn.
  const preparing = prepared?.files !== files

  useEffect(() => {
    // A failed build leaves preparing true, but setFailedOn changes none of the dependencies, so
    // the same array isn't tried over and over.
    if (loading || error || !preparing) return
    return afterMemoryPaint(() => {
      try {
        setBuilt({ agentId, files, graph: buildMemoryGraph(files, { hideRootIndex: true }) })
        setFailedOn(null)
      } catch (failure) {
        console.warn('[tallowmere] the memory graph could not be built:', failure)
        setFailedOn(files)
      }
    })
  }, [agentId, files, loading, error, preparing])

  const isFirstRead = loading && !prepared
  useEffect(() => (isFirstRead ? afterMemoryPaint(warmUpWebGL) : undefined), [isFirstRead])
  // The effect does nothing itself: it hands dropWarmWebGL to React as the cleanup, to be run when
  // the tab is unmounted.
  useEffect(() => dropWarmWebGL, [])

  const message = error ?? (failedOn === files ? NOT_PREPARED : null)
  const { covered, busy, status } = memoryWebCoverage(loading, preparing, message, prepared !== null)
  return (
    <div className="relative flex min-h-0 min-w-0 flex-1">
      {prepared && (
        <div
          key={agentId}
          inert={covered}
          aria-hidden={covered}
          aria-busy={busy}
          className="isolate flex min-w-0 flex-1"
        >
          <MemoryWebContent {...prepared} syncPaused={syncPaused} onOpenFile={onOpenFile} />
        </div>
      )}
      {message && (
        <div className="absolute inset-0 grid place-items-center bg-page p-8">
          <InlineNotice kind="failure">{message}</InlineNotice>
        </div>
      )}
      {status && <MemoryLoading label={status} />}
    </div>
  )
}
