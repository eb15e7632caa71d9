// Where things lie on the globe: categories on a spiral over the sphere, files as a sunflower within each, links as arcs.
import { MathUtils, Vector3 } from 'three'
import { localeOrder, type MemoryNode, type MemoryWebGraph } from '../../graph/memory-web-graph.ts'

const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5))
const SPHERE_RADIUS = 2.75
/** How far out in its region the last file lies. */
const MEMBER_SPREAD = 0.88
const REGION_TWIST = 0.31
const ARC_LIFT = 0.035

const X = new Vector3(1, 0, 0)
const Y = new Vector3(0, 1, 0)
const Z = new Vector3(0, 0, 1)

export interface PlacedMemoryNode extends MemoryNode {
  position: Vector3
}

export interface CosmosRegion {
  name: string
  /** Ordered by id. */
  members: PlacedMemoryNode[]
  /** The mean of its members, which lies inside the sphere. */
  center: Vector3
  /** Of the patch that it may fill, however few its files are. */
  radius: number
}

export interface CosmosLayout {
  nodes: PlacedMemoryNode[]
  regions: CosmosRegion[]
}

export const byId = (a: MemoryNode, b: MemoryNode) => localeOrder(a.id, b.id)

export const meanPosition = (nodes: PlacedMemoryNode[]) =>
  nodes.reduce((sum, { position }) => sum.add(position), new Vector3()).divideScalar(nodes.length)

/** One of the directions at a right angle to a direction. */
export const anyTangent = (unit: Vector3) =>
  new Vector3().crossVectors(unit, Math.abs(unit.y) < 0.9 ? Y : X).normalize()

export function cosmosLayout({ nodes, groups }: MemoryWebGraph): CosmosLayout {
  const byGroup = Map.groupBy(nodes, ({ group }) => group)
  const names = [...new Set([...groups, ...byGroup.keys()])].filter(name => byGroup.has(name))
  const cap = Math.min(0.62, 1.12 / Math.sqrt(Math.max(1, names.length)))

  const regions = names.map((name, index): CosmosRegion => {
    const z = names.length === 1 ? 1 : 1 - (2 * (index + 0.5)) / names.length
    const azimuth = 0.75 * Math.PI + index * GOLDEN_ANGLE
    const ring = Math.sqrt(1 - z * z)
    const middle = new Vector3(Math.cos(azimuth) * ring, Math.sin(azimuth) * ring, z)
    const tangent = new Vector3().crossVectors(Math.abs(z) > 0.95 ? Y : Z, middle).normalize()
    const bitangent = new Vector3().crossVectors(middle, tangent)

    const members = byGroup
      .get(name)!
      .sort(byId)
      .map((node, place, { length }) => {
        const angle = place * GOLDEN_ANGLE + REGION_TWIST * index
        const spread = length === 1 ? 0 : cap * MEMBER_SPREAD * Math.sqrt((place + 0.5) / length)
        const position = new Vector3()
          .addScaledVector(middle, Math.cos(spread))
          .addScaledVector(tangent, Math.sin(spread) * Math.cos(angle))
          .addScaledVector(bitangent, Math.sin(spread) * Math.sin(angle))
          .multiplyScalar(SPHERE_RADIUS)
        return { ...node, position }
      })
    return { name, members, center: meanPosition(members), radius: SPHERE_RADIUS * Math.sin(cap) }
  })
  return { nodes: regions.flatMap(({ members }) => members), regions }
}

/** Along the great circle, bowing a little off the surface in the middle. */
export function sphericalMemoryArc(start: Vector3, end: Vector3, segments = 48): Vector3[] {
  const from = start.clone().normalize()
  const to = end.clone().normalize()
  const cosine = MathUtils.clamp(from.dot(to), -1, 1)
  const angle = Math.acos(cosine)
  const across = to.addScaledVector(from, -cosine)
  // Between equal or opposite points every way is as good.
  const tangent = across.length() > 1e-7 ? across.normalize() : anyTangent(from)
  const steps = MathUtils.clamp(Math.round(segments), 2, 96)

  const points = [start.clone()]
  for (let step = 1; step < steps; step++) {
    const t = step / steps
    const radius = MathUtils.lerp(start.length(), end.length(), t) + ARC_LIFT * Math.sin(Math.PI * t)
    const point = from.clone().multiplyScalar(Math.cos(angle * t))
    points.push(point.addScaledVector(tangent, Math.sin(angle * t)).multiplyScalar(radius))
  }
  points.push(end.clone())
  return points
}
