// From where a file or a region is seen well.
import { MathUtils, Vector3 } from 'three'
import { anyTangent } from './cosmos-layout.ts'

/** Vertical, in degrees. */
export const FIELD_OF_VIEW = 42
const CANDIDATES = 32
/** The globe with its atmosphere, and a margin. */
const FRAMED_RADIUS = 2.98 * 1.08

/** The tangent of half the angle that the stage's narrower side spans. */
const halfSpan = (aspect: number, fov: number) =>
  Math.tan(MathUtils.degToRad(fov / 2)) * MathUtils.clamp(aspect, 0.15, 1)

/** A little to one side of the file: the side from which none of its arcs is seen edge-on as a straight line. */
export function memorySelectionCamera(
  point: Vector3,
  neighbors: Vector3[],
  aspect: number,
  fov = FIELD_OF_VIEW,
): Vector3 {
  const normal = point.clone().normalize()
  const tangent = anyTangent(normal)
  const bitangent = new Vector3().crossVectors(normal, tangent)
  const planes = neighbors
    .map(neighbor => new Vector3().crossVectors(normal, neighbor.clone().normalize()))
    .filter(plane => plane.length() > 1e-6)
    .map(plane => plane.normalize())

  let best = { score: Number.NEGATIVE_INFINITY, direction: normal }
  for (let candidate = 0; candidate < CANDIDATES; candidate++) {
    const angle = (candidate * Math.PI) / 16 + 0.35
    const direction = new Vector3()
      .addScaledVector(normal, 0.76)
      .addScaledVector(tangent, 0.65 * Math.cos(angle))
      .addScaledVector(bitangent, 0.65 * Math.sin(angle))
    const bends = planes.map(plane => Math.abs(plane.dot(direction)))
    const score =
      bends.length === 0
        ? -candidate
        : bends.reduce((a, b) => Math.min(a, b)) + bends.reduce((a, b) => a + b) / bends.length
    if (score > best.score) best = { score, direction }
  }
  return best.direction.setLength(FRAMED_RADIUS / Math.sin(Math.atan(halfSpan(aspect, fov))))
}

/** How far from a region's centre the camera stands to show all of it. */
export const focusDistance = (radius: number, aspect: number, fov = FIELD_OF_VIEW) =>
  Math.max(3.4, (radius * 1.55) / halfSpan(aspect, fov))
