/*
 * Shows a picture's arcs as one of two line objects: thin ones in a single ink colour, or wide
 * ones with a gradient. Each call of show picks one by the first arc and hides the other. Ordinary
 * arcs are copied into a buffer that is kept and grows, while the selected file's get a new
 * geometry when their gradient changes.
 */
import { BufferAttribute, BufferGeometry, DynamicDrawUsage, LineBasicMaterial, LineSegments } from 'three'
import { LineMaterial } from 'three/addons/lines/LineMaterial.js'
import { LineSegments2 } from 'three/addons/lines/LineSegments2.js'
import { LineSegmentsGeometry } from 'three/addons/lines/LineSegmentsGeometry.js'
import { ARC_POINTS, type Arc, type CosmosPicture } from '../scene/cosmos-scene.ts'
import { Layer, roomFor, SEE_THROUGH } from './webgl-layer.ts'

const ARC_NUMBERS = ARC_POINTS * 3
/**
 * Two ends for each segment: 5 points would make 4 segments and 8 ends.
 */
const ARC_ENDS = (ARC_POINTS - 1) * 2
const ACTIVE_WIDTH = 1.6

/** Joins each point to the next, for lines of equal length that lie in one buffer. */
export function segmentIndex(lines: number, points: number): BufferAttribute {
  // Two lines of 3 points give 0 1, 1 2, 3 4, 4 5. The last point of a line starts no segment, or
  // it would be joined to the next line.
  const ends = new Uint32Array(lines * (points - 1) * 2)
  for (let point = 0, end = 0; point < lines * points; point++) {
    if (point % points === points - 1) continue
    ends[end++] = point
    ends[end++] = point + 1
  }
  return new BufferAttribute(ends, 1)
}

/** The three numbers of both ends of every segment, from those of every point. */
function asSegments(lines: Float32Array[]): Float32Array {
  // Inner points appear twice, as the end of one segment and the start of the next. It serves
  // colours as well as positions.
  const ends = new Float32Array(lines.length * ARC_ENDS * 3)
  let filled = 0
  for (const line of lines) {
    for (let at = 0; at < ARC_NUMBERS - 3; at += 3, filled += 6) ends.set(line.subarray(at, at + 6), filled)
  }
  return ends
}

export class ArcLayer extends Layer {
  readonly #ordinary = this.add(new LineSegments(new BufferGeometry(), new LineBasicMaterial(SEE_THROUGH)))
  /** Those of the selected file: wider, and from one region's colour to the other's. */
  readonly #active = this.add(
    new LineSegments2(
      new LineSegmentsGeometry(),
      new LineMaterial({ ...SEE_THROUGH, vertexColors: true, linewidth: ACTIVE_WIDTH }),
    ),
  )
  /**
   * How many arcs the ordinary buffer can hold; it never shrinks.
   */
  #room = 0
  /** The first gradient of the active arcs; all are made anew together. */
  #shownGradient: Float32Array | null = null

  show({ arcs, arcOpacity: opacity, theme }: CosmosPicture): void {
    // The first arc speaks for the rest, so either all arcs have a gradient or none has.
    const gradient = arcs[0]?.gradient ?? null
    this.#active.visible = gradient !== null
    this.#ordinary.visible = gradient === null && arcs.length > 0
    this.#active.material.opacity = opacity
    this.#ordinary.material.setValues({ color: theme.ink, opacity })
    if (this.#ordinary.visible) this.#fillOrdinary(arcs)
    if (gradient && gradient !== this.#shownGradient) this.#fillActive(arcs)
    // Null after ordinary arcs, so the same selection is filled in again when it returns.
    this.#shownGradient = gradient
  }

  #fillOrdinary(arcs: Arc[]): void {
    const lines = this.#ordinary
    if (arcs.length > this.#room) {
      this.#room = roomFor(arcs.length)
      const position = new BufferAttribute(new Float32Array(this.#room * ARC_NUMBERS), 3).setUsage(DynamicDrawUsage)
      lines.geometry.dispose()
      lines.geometry = new BufferGeometry()
        .setAttribute('position', position)
        .setIndex(segmentIndex(this.#room, ARC_POINTS))
    }
    const position = lines.geometry.getAttribute('position') as BufferAttribute
    for (const [index, { points }] of arcs.entries()) position.array.set(points, index * ARC_NUMBERS)
    // Just the part in use is sent to the graphics card, and the draw range below hides arcs left
    // over from a fuller picture.
    position.addUpdateRange(0, arcs.length * ARC_NUMBERS)
    position.needsUpdate = true
    lines.geometry.setDrawRange(0, arcs.length * ARC_ENDS)
  }

  #fillActive(arcs: Arc[]): void {
    this.#active.geometry.dispose()
    this.#active.geometry = new LineSegmentsGeometry()
      .setPositions(asSegments(arcs.map(({ points }) => points)))
      .setColors(asSegments(arcs.map(({ gradient }) => gradient!)))
  }
}
