// From the globe's space to a flat canvas: points, and lines cut off where they leave the camera's sight.
import { Matrix4, type PerspectiveCamera, Vector3, Vector4 } from 'three'

/** A line in pixels: x and y in a row. */
export type Stroke = number[]

const isInside = ({ x, y, z, w }: Vector4) => w > 0 && Math.abs(x) <= w && Math.abs(y) <= w && Math.abs(z) <= w

export const isValid = ({ x, y, z, w }: Vector4) => Number.isFinite(x + y + z + w)

/** How far inside each of the six sides of the camera's sight a point lies. */
const margins = ({ x, y, z, w }: Vector4) => [w + x, w - x, w + y, w - y, w + z, w - z]

/** The part of a segment that is in sight. */
function clipped(from: Vector4, to: Vector4): [Vector4, Vector4] | null {
  if (!isValid(from) || !isValid(to)) return null
  const ofEnd = margins(to)
  let [enters, leaves] = [0, 1]
  for (const [side, start] of margins(from).entries()) {
    const end = ofEnd[side]!
    if (start < 0 && end < 0) return null
    if (start < 0) enters = Math.max(enters, start / (start - end))
    if (end < 0) leaves = Math.min(leaves, start / (start - end))
  }
  const ends: [Vector4, Vector4] = [from.clone().lerp(to, enters), from.clone().lerp(to, leaves)]
  return enters <= leaves && ends.every(({ w }) => w > 0) ? ends : null
}

/** The camera's sight in one frame. */
export class FlatView {
  readonly width: number
  readonly height: number
  readonly focalPixels: number
  readonly #matrix: Matrix4
  /** From the globe's centre to the camera. */
  readonly #toEye: Vector3

  constructor(camera: PerspectiveCamera, width: number, height: number) {
    camera.updateMatrixWorld()
    this.width = width
    this.height = height
    this.focalPixels = (height * Math.abs(camera.projectionMatrix.elements[5]!)) / 2
    this.#matrix = new Matrix4().multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse)
    this.#toEye = new Vector3().copy(camera.position).normalize()
  }

  /** Its `w` is the distance in front of the camera. */
  project({ x, y, z }: Vector3): Vector4 {
    return new Vector4(x, y, z, 1).applyMatrix4(this.#matrix)
  }

  projectAt(points: Float32Array, index: number, into = new Vector4()): Vector4 {
    return into.set(points[index * 3]!, points[index * 3 + 1]!, points[index * 3 + 2]!, 1).applyMatrix4(this.#matrix)
  }

  /** Above 0 on the half of the globe that faces the camera. */
  nearnessAt(points: Float32Array, index: number): number {
    const { x, y, z } = this.#toEye
    return points[index * 3]! * x + points[index * 3 + 1]! * y + points[index * 3 + 2]! * z
  }

  x({ x, w }: Vector4): number {
    return (0.5 + (0.5 * x) / w) * this.width
  }

  y({ y, w }: Vector4): number {
    return (0.5 - (0.5 * y) / w) * this.height
  }

  /** Calls `draw` for those of the points that are in sight, as far as the budget goes. */
  eachPoint(points: Float32Array, budget: { left: number }, draw: (point: Vector4, inFront: boolean) => void): void {
    const point = new Vector4()
    for (let index = 0; index < points.length / 3 && budget.left > 0; index++, budget.left--) {
      if (isInside(this.projectAt(points, index, point))) draw(point, this.nearnessAt(points, index) > 0)
    }
  }

  /** A line through every `stride`th point, in its pieces on the near and on the far half of the globe. */
  trace(points: Float32Array, stride: number, budget: { left: number }): { front: Stroke[]; back: Stroke[] } {
    const halves = { front: [] as Stroke[], back: [] as Stroke[] }
    const last = points.length / 3 - 1
    let [from, to] = [this.projectAt(points, 0), new Vector4()]
    /** The half whose last stroke ends where the next segment begins. */
    let open: Stroke[] | null = null
    for (let index = 0; index < last && budget.left > 0; index += stride, budget.left--) {
      const next = Math.min(last, index + stride)
      this.projectAt(points, next, to)
      const half = this.nearnessAt(points, index) + this.nearnessAt(points, next) >= 0 ? halves.front : halves.back
      if (isInside(from) && isInside(to)) {
        if (open !== half) half.push([this.x(from), this.y(from)])
        half.at(-1)!.push(this.x(to), this.y(to))
        open = half
      } else {
        const part = clipped(from, to)
        if (part) half.push(part.flatMap(end => [this.x(end), this.y(end)]))
        open = null
      }
      const passed = from
      from = to
      to = passed
    }
    return halves
  }
}
