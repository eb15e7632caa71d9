// All that is drawn, as plain records. Either renderer reads them: WebGL in a handful of batches, however many files there are.
import { Color, Vector3 } from 'three'
import { isSkill } from '../../graph/memory-names.ts'
import type { MemoryLink } from '../../graph/memory-web-graph.ts'
import { type CosmosLayout, type PlacedMemoryNode, sphericalMemoryArc } from '../layout/cosmos-layout.ts'
import { sampleCloudMembers } from '../layout/visibility.ts'
import { type Atmosphere, buildAtmosphere } from './atmosphere.ts'
import type { CosmosTheme } from './cosmos-theme.ts'

export const RING = { inner: 0.085, outer: 0.096 }
export const ARC_POINTS = 49
/** How much of a sprite's size its light may reach. */
const SPRITE_REACH = 0.8

/** How much of the way to the next file a body's radius may take. */
const BODY_SHARE = 0.2

const WHITE = new Color()

/** Something round that is drawn at a point. Glows and clouds are sprites: their scale is their size. */
export interface Marker {
  shape: 'sphere' | 'octahedron' | 'ring' | 'glow' | 'cloud'
  position: Vector3
  /** At scale 1. */
  radius: number
  /** Its radius on screen never passes this. */
  maxPixels: number
  color: Color
  /** What the choices and the theme make of it. */
  baseScale: number
  baseOpacity: number
  /** What is left of those in this frame. */
  scale: number
  opacity: number
}

export interface FileVisual {
  node: PlacedMemoryNode
  /** In this frame: pixels of the stage, and a depth that is in sight from -1 to 1. */
  projected: Vector3
  /** The largest radius at which its body keeps clear of those around it. */
  room: number
  body: Marker
  glow: Marker
  cloud: Marker | null
  ring: Marker
}

export class Arc {
  readonly link: MemoryLink
  readonly source: FileVisual
  readonly target: FileVisual
  /** Only of an arc that touches the selected file: the colour of each point. The others are drawn in ink. */
  gradient: Float32Array | null = null
  #points: Float32Array | undefined

  constructor(link: MemoryLink, source: FileVisual, target: FileVisual) {
    this.link = link
    this.source = source
    this.target = target
  }

  /** As x, y and z in a row. Most arcs of a large memory are never in sight, and never asked for them. */
  get points(): Float32Array {
    if (this.#points) return this.#points
    const points = new Float32Array(ARC_POINTS * 3)
    const along = sphericalMemoryArc(this.source.node.position, this.target.node.position, ARC_POINTS - 1)
    for (const [index, point] of along.entries()) point.toArray(points, index * 3)
    this.#points = points
    return points
  }
}

export interface CosmosScene {
  theme: CosmosTheme
  atmosphere: Atmosphere
  /** In the layout's order. */
  visuals: FileVisual[]
  edges: Arc[]
}

/** One frame of the scene: only what is in sight. */
export interface CosmosPicture extends Pick<CosmosScene, 'theme' | 'atmosphere'> {
  atmosphereGain: number
  markers: Marker[]
  /** With a file selected, those that touch it; else the ordinary ones. */
  arcs: Arc[]
  arcOpacity: number
}

export function marker(shape: Marker['shape'], position: Vector3, radius: number, maxPixels: number): Marker {
  return { shape, position, radius, maxPixels, color: WHITE, baseScale: 1, baseOpacity: 1, scale: 1, opacity: 1 }
}

export function sprite(shape: 'glow' | 'cloud', position: Vector3, size: number, maxPixels: number): Marker {
  const made = marker(shape, position, SPRITE_REACH, maxPixels)
  made.baseScale = size
  return made
}

function visualOf(node: PlacedMemoryNode, room: number, cloudSize: number | null): FileVisual {
  const { position } = node
  const isCore = node.kind === 'core'
  return {
    node,
    projected: new Vector3(),
    room,
    body: isSkill(node)
      ? marker('octahedron', position, 0.047, 6)
      : marker('sphere', position, isCore ? 0.052 : 0.039, 6),
    glow: sprite('glow', position, isCore ? 0.36 : 0.25, 28),
    cloud: cloudSize === null ? null : sprite('cloud', position, cloudSize, 160),
    ring: marker('ring', position, RING.outer, 14),
  }
}

export function buildScene({ regions }: CosmosLayout, links: MemoryLink[], theme: CosmosTheme): CosmosScene {
  const visuals = regions.flatMap(({ members, radius }) => {
    const clouded = new Set(sampleCloudMembers(members))
    const spacing = radius * Math.sqrt(Math.PI / members.length)
    return members.map(node => visualOf(node, BODY_SHARE * spacing, clouded.has(node.id) ? 1.7 * radius : null))
  })
  const byId = new Map(visuals.map(visual => [visual.node.id, visual]))
  const edges = links.flatMap(link => {
    const [source, target] = [byId.get(link.source), byId.get(link.target)]
    return source && target ? [new Arc(link, source, target)] : []
  })
  return { theme, atmosphere: buildAtmosphere(), visuals, edges }
}
