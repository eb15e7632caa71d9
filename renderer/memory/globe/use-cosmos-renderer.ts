// Keeps one renderer for each graph, and its colours and camera in step with what the person has chosen.
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { MemoryWebGraph } from '../graph/memory-web-graph.ts'
import { type CosmosBackend, type CosmosChoices, MemoryCosmosRenderer } from './cosmos-renderer.ts'
import { afterMemoryPaint, globeDrawingState } from './memory-loading.tsx'
import type { CosmosViewState } from './scene/cosmos-view.ts'

export function useCosmosRenderer(graph: MemoryWebGraph, view: CosmosViewState, choices: CosmosChoices) {
  const { selected, highlighted, category, hoveredCategory } = view
  const stage = useRef<HTMLDivElement>(null)
  const labels = useRef<HTMLDivElement>(null)
  const renderer = useRef<MemoryCosmosRenderer | null>(null)
  const [backend, setBackend] = useState<CosmosBackend>('webgl')
  const [settled, setSettled] = useState<MemoryWebGraph | null>(null)
  const latest = useEffectEvent(() => ({ view, choices }))

  // A layout effect ends while the canvas is still in the page, which the orbit controller needs to let go of it.
  useLayoutEffect(() => {
    if (graph.nodes.length === 0) return
    let cancelled = false
    function report(name: CosmosBackend) {
      if (cancelled) return
      setBackend(name)
      if (name === 'unavailable') setSettled(graph)
    }
    setBackend('webgl')
    const cancel = afterMemoryPaint(() => {
      if (!stage.current || !labels.current) return
      // The heading that the pointer was on has gone with the last globe.
      latest().choices.hoverCategory(null)
      try {
        renderer.current = new MemoryCosmosRenderer(stage.current, labels.current, graph, {
          select: path => latest().choices.select(path),
          category: name => latest().choices.category(name),
          hoverCategory: name => latest().choices.hoverCategory(name),
          browseCategory: name => latest().choices.browseCategory(name),
          backend: report,
          ready: () => !cancelled && setSettled(graph),
        })
        renderer.current.update(latest().view)
        renderer.current.fit()
      } catch (failure) {
        console.warn('[tallowmere] the memory globe could not be built:', failure)
        renderer.current?.dispose()
        renderer.current = null
        report('unavailable')
      }
    })
    return () => {
      cancelled = true
      cancel()
      renderer.current?.dispose()
      renderer.current = null
    }
  }, [graph])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the footnote names the backend, and labels make room for it
  useEffect(() => {
    renderer.current?.update({ selected, highlighted, category, hoveredCategory })
  }, [selected, highlighted, category, hoveredCategory, backend])

  // Only a choice moves the camera: a hover, a theme or an opened commit never does.
  useEffect(() => {
    if (selected !== null) renderer.current?.revealSelection(selected)
    else renderer.current?.focus(category)
  }, [selected, category])

  return { stage, labels, renderer, backend, ...globeDrawingState(graph.nodes.length > 0, settled, graph) }
}
