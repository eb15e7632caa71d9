// Seen from afar, the crowded parts of large regions fold into clusters: a light, and a badge with their number.
import type { Vector3 } from 'three'
import { categoryName } from '../../graph/memory-names.ts'
import type { CosmosCamera } from '../cosmos-camera.ts'
import type { CosmosRegion } from '../layout/cosmos-layout.ts'
import {
  type DensityAggregate,
  type DensityBranch,
  memoryDensityAggregates,
  memoryDensityTree,
} from '../layout/density.ts'
import { surfaceVisible } from '../layout/visibility.ts'
import { type CosmosScene, type Marker, marker, sprite } from '../scene/cosmos-scene.ts'
import type { CosmosView } from '../scene/cosmos-view.ts'
import { Label } from './label.ts'

const FOLDING_PIXELS = 75
/** Clusters nearer to each other than this are tried again, larger. */
const LEAST_GAP = 52
const GROWTH = 1.45
const TRIES = 8

export interface Cluster {
  branch: DensityBranch
  /** Its centre on the stage. */
  anchor: Vector3
  badge: Label
}

interface ClusterActions {
  /** A badge that was used may vanish with the keyboard in it. */
  keepKeyboard(): void
  browseCategory(name: string): void
}

export class CosmosClusters {
  /** Those of this frame, by their branch's key. */
  clusters = new Map<string, Cluster>()
  /** The files that they stand for. */
  aggregated = new Set<string>()
  lights: Marker[] = []
  /** Branches whose parts had no room for their badges; until the camera is moved. */
  readonly forcedDensity = new Set<string>()
  readonly #densityRoots: DensityBranch[]
  readonly #layer: HTMLElement
  readonly #camera: CosmosCamera
  readonly #actions: ClusterActions

  constructor(regions: CosmosRegion[], layer: HTMLElement, camera: CosmosCamera, actions: ClusterActions) {
    this.#densityRoots = regions.map(({ members, name }) => memoryDensityTree(members, name))
    this.#layer = layer
    this.#camera = camera
    this.#actions = actions
  }

  updateDensity({ visuals, theme }: CosmosScene, view: CosmosView, protectedFiles: ReadonlySet<string>): void {
    const camera = this.#camera
    const foldable = new Set<string>()
    for (const { node, projected } of visuals) {
      camera.project(node.position, projected)
      const takesPart = view.selected === null && (view.category === null || node.group === view.category)
      if (takesPart && surfaceVisible(node.position, camera.position) && camera.shows(projected)) foldable.add(node.id)
    }
    const aggregates = this.#fold(foldable, protectedFiles)

    const former = this.clusters
    this.clusters = new Map()
    this.aggregated = new Set()
    this.lights = []
    for (const { branch, members } of aggregates) {
      const { key, group, center } = branch
      const color = theme.colorOf(group)
      const badge = former.get(key)?.badge ?? this.#badgeOf(branch)
      if (badge.setText(String(members.length))) {
        badge.button.ariaLabel = `Explore ${members.length} files in ${categoryName(group)}. Navigation cluster, not a memory file. Shift Enter opens the searchable category list.`
      }
      badge.setColor(color)
      this.clusters.set(key, { branch, anchor: camera.project(center), badge })
      for (const { id } of members) this.aggregated.add(id)
      const glow = sprite('glow', center, Math.min(0.75, 0.35 + 0.035 * Math.log2(members.length)), 32)
      this.lights.push(
        { ...glow, color, baseOpacity: theme.light ? 0.4 : 0.85 },
        { ...marker('sphere', center, 0.055, 6), color },
      )
    }
    for (const [key, { badge }] of former) if (!this.clusters.has(key)) badge.remove()
  }

  /** Nearer, until it opens into smaller clusters and single files; what can't open further is shown as a list. */
  approachAggregate({ center, radius, group }: DensityBranch): void {
    this.forcedDensity.clear()
    const distance = this.#camera.position.distanceTo(center)
    if (distance < 1.1 || radius < 0.012) {
      this.#actions.browseCategory(group)
      return
    }
    const outward = center.clone().setLength(Math.max(0.9, Math.min(0.48 * distance, 3.5 * radius)))
    this.#camera.moveTo(outward.add(center), center)
  }

  /**
   * Has the branch above this one fold from now on; false when it's left as it is. Neither a branch that reaches beyond the
   * stage nor one that is only passed on the way is folded: it would swallow the very files that the person came near for.
   */
  mergeUpward({ parent }: DensityBranch): boolean {
    const camera = this.#camera
    if (!parent || this.forcedDensity.has(parent.key) || camera.isMoving) return false
    if (!parent.members.every(({ position }) => camera.shows(camera.project(position)))) return false
    this.forcedDensity.add(parent.key)
    return true
  }

  dispose(): void {
    for (const { badge } of this.clusters.values()) badge.remove()
    this.clusters.clear()
  }

  #fold(foldable: ReadonlySet<string>, protectedFiles: ReadonlySet<string>): DensityAggregate[] {
    const camera = this.#camera
    const projectedRadius = ({ radius, center }: DensityBranch) =>
      (radius * camera.focalPixels) / Math.max(0.1, camera.position.distanceTo(center))
    const maximum = camera.position.distanceTo(camera.target) > 6 ? 6 : 16
    const collapsed = new Set(this.clusters.keys())
    let aggregates: DensityAggregate[] = []
    for (let attempt = 0; attempt < TRIES; attempt++) {
      const options = { pixels: FOLDING_PIXELS * GROWTH ** attempt, maximum, forced: this.forcedDensity }
      aggregates = memoryDensityAggregates(
        this.#densityRoots,
        foldable,
        protectedFiles,
        projectedRadius,
        collapsed,
        options,
      )
      const centres = aggregates.map(({ branch }) => camera.project(branch.center))
      const isCrowded = centres.some(a => centres.some(b => a !== b && Math.hypot(a.x - b.x, a.y - b.y) < LEAST_GAP))
      if (!isCrowded) break
    }
    return aggregates
  }

  #badgeOf(branch: DensityBranch): Label {
    const badge = new Label(this.#layer, 'memory-cosmos-cluster')
    const { button } = badge
    button.title = "Approach to reveal individual files. At maximum detail, open the category's searchable file list."
    button.onclick = () => {
      this.#actions.keepKeyboard()
      this.approachAggregate(branch)
    }
    button.onkeydown = event => {
      if (event.key !== 'Enter' || !event.shiftKey) return
      event.preventDefault()
      this.#actions.browseCategory(branch.group)
    }
    return badge
  }
}
