// Writes names and badges over the globe in every frame: the most important first, and none over another.
import { MathUtils, Vector2, type Vector2Like, Vector3 } from 'three'
import type { CosmosCamera } from '../cosmos-camera.ts'
import type { CosmosRegion, PlacedMemoryNode } from '../layout/cosmos-layout.ts'
import {
  grown,
  type LabelBox,
  placeClusterBadge,
  placeLabel,
  placeRegionHeading,
  retainLabelBoxes,
  SCREEN_MARGIN,
} from '../layout/label-boxes.ts'
import { memoryLabelOpacity, surfaceFacing, surfaceVisible } from '../layout/visibility.ts'
import type { CosmosScene } from '../scene/cosmos-scene.ts'
import type { CosmosView } from '../scene/cosmos-view.ts'
import type { CosmosClusters } from './clusters.ts'
import type { Label } from './label.ts'
import { isFile, type Named, type NameLabels } from './name-labels.ts'

/**
 * The cut comes before any label is fetched or measured, so it limits that work in each frame too.
 */
const MOST_CANDIDATES = 240
/**
 * Counts names and headings; the badges of clusters aren't held to it.
 */
const MOST_PLACED = 100
const FAINTEST = 0.12
/** How far outside the stage a named point may lie, sideways and above or below. */
const ANCHOR_REACH = [90, 60] as const
/** Nearer to the stage's edge than this, a point may have no room beside it. */
const EDGE = 48
/**
 * Lower than any file's priority, so headings take the room that file names leave.
 */
const HEADING_PRIORITY = 60
const OBSTACLES = '.memory-cosmos-toolbar > *, .memory-cosmos-footnote > *'

interface Candidate {
  named: Named
  anchor: Vector3
  opacity: number
  priority: number
  isProtected: boolean
}

interface Surroundings {
  stage: HTMLElement
  camera: CosmosCamera
  regions: CosmosRegion[]
  names: NameLabels
  clusters: CosmosClusters
  /** Asks for another frame. */
  request(): void
}

/**
 * The first rule that fits wins: a selected file under the pointer gets 130, not 120. Highlighted
 * files still come before core ones.
 */
function priorityOf({ id, kind }: PlacedMemoryNode, view: CosmosView): number {
  if (id === view.focusedFile || id === view.hoveredFile) return 130
  if (id === view.selected) return 120
  if (view.neighbours.has(id)) return 110
  if (view.highlighted.has(id)) return 105
  return kind === 'core' ? 80 : 70
}

export class LabelPlacement {
  readonly #around: Surroundings
  /** While the camera stands still labels keep their places, so that pointing at one doesn't shuffle the others. */
  #previousLabelBoxes = new Map<Label, LabelBox>()
  /**
   * The camera's place, its rotation and the stage's size at the last update. A change in any of
   * them makes the kept boxes worthless.
   */
  #labelCameraKey = ''

  constructor(around: Surroundings) {
    this.#around = around
  }

  forgetSizes(): void {
    for (const label of this.#around.names.all) label.forgetSize()
    for (const { badge } of this.#around.clusters.clusters.values()) badge.forgetSize()
  }

  forgetBoxes(): void {
    this.#previousLabelBoxes.clear()
  }

  /**
   * Reads the projected points and the clusters that CosmosClusters.updateDensity leaves behind,
   * so that has to run earlier in the same frame. Room is given away in three rounds: protected
   * files, then cluster badges, then everything else by priority. Each box that is given away
   * blocks the later ones.
   */
  updateLabels(scene: CosmosScene, view: CosmosView, protectedFiles: ReadonlySet<string>): void {
    const { camera, names, clusters, request } = this.#around
    const { width, height, lens } = camera
    const candidates = this.#candidates(scene, view, protectedFiles).map(candidate => ({
      ...candidate,
      label: names.labelOf(candidate.named, view, scene.theme),
    }))
    // All measuring comes before all moving: the page is laid out once.
    for (const { label } of candidates) label.measure()
    for (const { badge } of clusters.clusters.values()) badge.measure()
    const occupied = this.#obstacles()

    const cameraKey = [...lens.position, ...lens.quaternion, width, height].join()
    if (cameraKey !== this.#labelCameraKey) this.forgetBoxes()
    this.#labelCameraKey = cameraKey
    const retained = retainLabelBoxes(this.#previousLabelBoxes, occupied, width, height)
    // All kept boxes are reserved before any new label looks for room, so a newcomer can't push
    // out one that was there. A box blocks its place even if its label is no longer a candidate;
    // that label is hidden below and its box is forgotten for the next frame.
    for (const box of retained.values()) occupied.push(grown(box, 5, 4))

    const placed = new Map<Label, LabelBox>()
    const place = (candidate: Candidate & { label: Label }) => {
      const { label, named, isProtected, opacity } = candidate
      if (placed.size >= MOST_PLACED) return
      // Protected files are placed with the search for headings, not with the one for ordinary
      // file names.
      const search = isProtected || !isFile(named) ? placeRegionHeading : placeLabel
      const box = retained.get(label) ?? search(this.#wantedBox(candidate, label), occupied, width, height)
      // A label without room is simply not noted as placed, and the sweep at the end hides it.
      if (!box) return
      label.show(box, opacity)
      placed.set(label, box)
      // A kept box is among the occupied ones already.
      if (!retained.has(label)) occupied.push(grown(box, 5, 4))
    }

    for (const candidate of candidates) if (candidate.isProtected) place(candidate)
    for (const { branch, anchor, badge } of clusters.clusters.values()) {
      const size = badge.measure()
      const beside = (point: Vector2Like) => placeClusterBadge(point, size.width, size.height, occupied, width, height)
      let box = beside(anchor)
      // When the parent branch will fold instead, this badge gets no box and is hidden, and
      // another frame is asked for to show the merged cluster. Otherwise the anchor is pulled
      // inside the stage: with a width of 800, an x of 830 becomes 752. A box found at the first
      // try stays, because of the ??= below.
      if (!box && clusters.mergeUpward(branch)) request()
      // A cluster whose centre has left the stage still counts its files from the edge.
      else
        box ??= beside({
          x: MathUtils.clamp(anchor.x, EDGE, width - EDGE),
          y: MathUtils.clamp(anchor.y, EDGE, height - EDGE),
        })
      if (box) {
        badge.show(box)
        occupied.push(grown(box, 3))
      } else {
        badge.hide()
      }
    }
    for (const candidate of candidates) if (!candidate.isProtected) place(candidate)
    // Covers labels of earlier frames too, such as those of files that have since left the stage
    // or gone into a cluster.
    for (const label of names.all) if (!placed.has(label)) label.hide()
    this.#previousLabelBoxes = placed
  }

  /** In the order in which they get their places. */
  #candidates({ visuals }: CosmosScene, view: CosmosView, protectedFiles: ReadonlySet<string>): Candidate[] {
    const { camera, regions, clusters } = this.#around
    const { selected, category, neighbours } = view
    const eye = camera.position
    const found: Candidate[] = []

    for (const { node, projected: anchor } of visuals) {
      const { id, position, group } = node
      // With a file selected, only the files in the view's neighbours take part, whatever the
      // category. Without one, the category decides, and null lets every file in.
      const isConcerned = selected === null ? category === null || group === category : neighbours.has(id)
      // A file within a cluster is counted by its badge and gets no name of its own.
      if (!isConcerned || clusters.aggregated.has(id) || !camera.shows(anchor, ...ANCHOR_REACH)) continue
      const isProtected = protectedFiles.has(id)
      const opacity = memoryLabelOpacity(
        eye.distanceTo(position),
        surfaceFacing(position, eye),
        isProtected,
        group === category,
      )
      if (opacity >= FAINTEST)
        found.push({ named: node, anchor, opacity, isProtected, priority: priorityOf(node, view) })
    }
    // Headings are for the whole globe only: once a file or a category is chosen there are none. A
    // region also needs at least one member on the visible side.
    for (const region of selected === null && category === null ? regions : []) {
      const anchor = camera.project(region.center)
      if (
        !camera.shows(anchor, ...ANCHOR_REACH) ||
        !region.members.some(({ position }) => surfaceVisible(position, eye))
      )
        continue
      found.push({ named: region, anchor, opacity: 1, isProtected: false, priority: HEADING_PRIORITY })
    }
    // Protected files come first so that the cut can't drop them in favour of others. The sort is
    // stable, so files of equal priority keep the order of the visuals.
    return found
      .sort((a, b) => Number(b.isProtected) - Number(a.isProtected) || b.priority - a.priority)
      .slice(0, MOST_CANDIDATES)
  }

  /** A file's name stands under it; a heading beside its region, away from the middle of the globe. */
  #wantedBox({ named, anchor }: Candidate, label: Label): LabelBox {
    const { camera } = this.#around
    const { height } = label.measure()
    // Without this limit a long name on a narrow stage would make the upper bound of the clamp
    // below smaller than the lower one.
    const width = Math.min(label.measure().width, camera.width - 2 * SCREEN_MARGIN)
    if (isFile(named)) return { x: anchor.x - width / 2, y: anchor.y + 16, width, height }

    const middle = camera.project(new Vector3())
    const outward = new Vector2(anchor.x - middle.x, anchor.y - middle.y)
    // A region almost exactly in the middle has no clear direction, and its heading would jump
    // about with tiny movements. It goes straight up instead, as y grows downwards on the stage.
    if (outward.length() < 4) outward.set(0, -1)
    // Nine tenths of the region's radius in pixels, plus a gap of 32. A radius of 0.5 with 800
    // focal pixels at distance 4 gives 90 + 32 = 122 pixels from the anchor to the middle of the
    // heading.
    outward.setLength((0.9 * named.radius * camera.focalPixels) / camera.position.distanceTo(named.center) + 32)
    return {
      x: MathUtils.clamp(anchor.x + outward.x - width / 2, SCREEN_MARGIN, camera.width - width - SCREEN_MARGIN),
      y: MathUtils.clamp(anchor.y + outward.y - height / 2, SCREEN_MARGIN, camera.height - height - SCREEN_MARGIN),
      width,
      height,
    }
  }

  /** The controls that lie over the stage. */
  #obstacles(): LabelBox[] {
    const { stage } = this.#around
    // Rectangles come relative to the window, while labels are placed relative to the stage, so
    // the stage's corner is taken off each one.
    const origin = stage.getBoundingClientRect()
    // The controls are looked up from the stage's parent, so they may lie beside the stage;
    // without a parent there are no obstacles.
    return [...(stage.parentElement?.querySelectorAll(OBSTACLES) ?? [])].map(control => {
      const { x, y, width, height } = control.getBoundingClientRect()
      return grown({ x: x - origin.x, y: y - origin.y, width, height }, 5)
    })
  }
}
