// Heavy work waits until the person has been told of it.
import { Spinner } from '../../ui/states/spinner.tsx'
import type { MemoryWebGraph } from '../graph/memory-web-graph.ts'

export const MemoryLoading = ({ label }: { label: string }) => (
  <div role="status" className="absolute inset-0 flex flex-col items-center justify-center gap-3 bg-page text-quiet">
    <Spinner size={24} className="text-accent motion-reduce:animate-none" />
    {label}
  </div>
)

/** Runs `work` once what has just been rendered is on the screen; gives the way to call it off. */
export function afterMemoryPaint(work: () => void): () => void {
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(work)
  })
  return () => cancelAnimationFrame(frame)
}

export function memoryWebCoverage(loading: boolean, preparing: boolean, message: string | null, prepared: boolean) {
  const busy = loading || preparing
  const covered = message !== null || (busy && !prepared)
  const doing = loading ? 'Loading memory files…' : 'Preparing memory globe…'
  return { busy, covered, status: covered && message === null ? doing : null }
}

/** `settled` is the graph that was last drawn, or given up on. */
export const globeDrawingState = (hasNodes: boolean, settled: MemoryWebGraph | null, graph: MemoryWebGraph) => ({
  pending: hasNodes && settled === null,
  stale: hasNodes && settled !== graph,
})
