// What is seen of the globe, how large and how bright.
import { MathUtils, type Vector3 } from 'three'
import type { MemoryLink } from '../../graph/memory-web-graph.ts'

/** What faces the camera less than this counts as the far side. */
const FACING_THRESHOLD = 0.12

/** The cosine between the directions of a point and of the camera from the globe's centre. */
export const surfaceFacing = (point: Vector3, camera: Vector3) =>
  point.dot(camera) / (point.length() * camera.length() || 1)

export const surfaceVisible = (point: Vector3, camera: Vector3, protectedFile = false) =>
  protectedFile || surfaceFacing(point, camera) > FACING_THRESHOLD

/** Names appear as the camera comes near, and from farther away in the explored region. */
export function memoryLabelOpacity(distance: number, facing: number, protectedLabel = false, categoryFocused = false) {
  if (protectedLabel) return 1
  const near = MathUtils.clamp((7 - distance * (categoryFocused ? 0.65 : 1)) / 3, 0, 1)
  return near * near * MathUtils.clamp((facing - FACING_THRESHOLD) / 0.7, 0, 1)
}

/** The scale, at most `base`, at which a marker of radius `radiusFactor` stays within so many pixels. */
export function boundedVisualScale(
  base: number,
  viewDepth: number,
  focalPixels: number,
  radiusFactor: number,
  maxRadiusPixels: number,
): number {
  if (!Number.isFinite(viewDepth) || viewDepth <= 0 || focalPixels <= 0) return 0
  return Math.min(base, (maxRadiusPixels * viewDepth) / (focalPixels * radiusFactor))
}

/** Many lights together give no more than `budget` of them would. */
export const glowEnergyGain = (count: number, budget: number) => Math.min(1, budget / Math.max(1, count))

/** The ids of a few evenly spread files, which carry their region's cloud. */
export function sampleCloudMembers(nodes: { id: string }[], limit = 8): string[] {
  const count = Math.min(nodes.length, limit)
  const step = count > 1 ? (nodes.length - 1) / (count - 1) : 0
  return Array.from({ length: count }, (_, index) => nodes[Math.round(index * step)]!.id)
}

export const isSelectedMemoryLink = ({ source, target }: MemoryLink, selected: string | null) =>
  source === selected || target === selected

/** The selected file and those linked to it. */
export function directMemoryNeighborhood(edges: MemoryLink[], selected: string | null): Set<string> {
  if (selected === null) return new Set()
  const own = edges.filter(edge => isSelectedMemoryLink(edge, selected))
  return new Set([selected, ...own.map(({ source, target }) => (source === selected ? target : source))])
}

export const focusedMemoryVisible = (id: string, selected: string | null, neighborhood: ReadonlySet<string>) =>
  selected === null || neighborhood.has(id)
