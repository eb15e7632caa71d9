// What the person has chosen, and how that colours the scene.
import type { Color } from 'three'
import { focusedMemoryVisible, isSelectedMemoryLink } from '../layout/visibility.ts'
import { ARC_POINTS, type CosmosScene } from './cosmos-scene.ts'

export interface CosmosViewState {
  selected: string | null
  /** The files that the open commit changed. */
  highlighted: ReadonlySet<string>
  /** The explored region. */
  category: string | null
  hoveredCategory: string | null
}

export interface CosmosView extends CosmosViewState {
  /** The selected file and those linked to it. */
  neighbours: ReadonlySet<string>
  hoveredFile: string | null
  /** The one whose label has the keyboard. */
  focusedFile: string | null
}

export const NOTHING_CHOSEN: CosmosView = {
  selected: null,
  highlighted: new Set(),
  category: null,
  hoveredCategory: null,
  neighbours: new Set(),
  hoveredFile: null,
  focusedFile: null,
}

/** They never fold, can be picked through the globe, and their names are placed first. */
export function protectedFiles(view: CosmosView): ReadonlySet<string> {
  if (view.selected !== null) return view.neighbours
  return new Set([...view.highlighted, view.hoveredFile, view.focusedFile].filter(id => id !== null))
}

/** The region that stands out from the others. */
export const colouringRegion = ({ selected, hoveredCategory, category }: CosmosViewState) =>
  selected === null ? (hoveredCategory ?? category) : null

function memoryEdgeGradient(source: Color, target: Color, count: number): Float32Array {
  const channels = new Float32Array(count * 3)
  const blend = source.clone()
  for (let point = 0; point < count; point++) {
    blend.lerpColors(source, target, count > 1 ? point / (count - 1) : 0).toArray(channels, point * 3)
  }
  return channels
}

export function colourScene({ visuals, edges, theme }: CosmosScene, view: CosmosView): void {
  const region = colouringRegion(view)
  for (const { node, body, glow, cloud, ring } of visuals) {
    const isSelected = node.id === view.selected
    const isMember = region === null || node.group === region
    const isActive = isMember && focusedMemoryVisible(node.id, view.selected, view.neighbours)
    const color = theme.colorOf(node.group)

    body.color = color
    body.baseOpacity = isActive ? 1 : 0.22
    body.baseScale = isSelected ? 1.65 : node.group === region ? 1.2 : 1
    body.maxPixels = isSelected ? 8 : 6
    glow.color = color
    glow.baseOpacity = isActive ? (theme.light ? 0.35 : 0.85) : 0.08
    glow.maxPixels = isSelected ? 32 : 28
    ring.color = theme.accent
    if (!cloud) continue
    cloud.color = color
    cloud.baseOpacity = isActive ? (region === null ? 0.13 : 0.23) : 0.025
  }
  for (const arc of edges) {
    arc.gradient = isSelectedMemoryLink(arc.link, view.selected)
      ? memoryEdgeGradient(arc.source.body.color, arc.target.body.color, ARC_POINTS)
      : null
  }
}
