/*
 * Checks the geometry of the globe with small cases whose results can be worked out by hand.
 * Regions and files are placed first, then arcs, camera, folding and label boxes are tried, mostly
 * at the limits where a rule changes its answer. Sample graphs feed the layout, whose regions in
 * turn feed the density trees; the other tests make their own points and boxes.
 */
import { Vector3 } from 'three'
import { expect, test } from 'vitest'
import { sampleGraph } from '../../fixture/graph.ts'
import { focusDistance, memorySelectionCamera } from './camera-places.ts'
import { cosmosLayout, sphericalMemoryArc } from './cosmos-layout.ts'
import { type DensityBranch, memoryDensityAggregates, memoryDensityTree } from './density.ts'
import { placeClusterBadge, placeLabel, placeRegionHeading, retainLabelBoxes } from './label-boxes.ts'
import { memoryLabelOpacity, sampleCloudMembers } from './visibility.ts'

const FRONT = new Vector3(0, 0, 2.75)
/**
 * Adding 0 turns -0 into 0, which `toEqual` would tell apart.
 */
const rounded = (point: Vector3) => point.toArray().map(value => Math.round(value * 1000) / 1000 + 0)

test('regions lie on a spiral with the largest in front, and their files on the sphere within them', () => {
  expect(rounded(cosmosLayout(sampleGraph({ a: 1 })).nodes[0]!.position)).toEqual([0, 0, 2.75])
  const { regions } = cosmosLayout(sampleGraph({ a: 1, b: 30, c: 1, d: 1 }))
  expect(regions.map(({ name }) => name)).toEqual(['b', 'a', 'c', 'd'])
  // The second of four regions has z = 1 - 2 · 1.5 / 4 = 0.25, and 0.25 · 2.75 rounds to 0.688.
  // With a single file, the centre is that file's position.
  expect(rounded(regions[1]!.center)).toEqual([0.117, -2.66, 0.688])
  const { members, center, radius } = regions[0]!
  // Four regions give a cap of 1.12 / √4 = 0.56, below the limit of 0.62.
  expect(radius).toBeCloseTo(2.75 * Math.sin(0.56))
  expect(members.every(({ position }) => Math.abs(position.length() - 2.75) < 1e-9)).toBe(true)
  expect(members.at(-1)!.position.angleTo(center)).toBeCloseTo(0.88 * 0.56, 1)
  // Eight of 30 files lie 29 / 7 ≈ 4.14 places apart, rounded: the fifth is at 16.57, hence 17.
  expect(sampleCloudMembers(members).map(id => Number(id.slice(2, 5)))).toEqual([0, 4, 8, 12, 17, 21, 25, 29])
})

test('an arc bows off the surface, even between equal or opposite points', () => {
  for (const end of [FRONT, FRONT.clone().negate(), new Vector3(0, 2.75, 0)]) {
    const points = sphericalMemoryArc(FRONT, end)
    expect([points.length, points[0], points.at(-1)]).toEqual([49, FRONT, end])
    // Point 24 of 48 steps is halfway, where the lift is full: 2.75 + 0.035.
    expect(points[24]!.length()).toBeCloseTo(2.785)
  }
  expect([500, 0].map(segments => sphericalMemoryArc(FRONT, FRONT, segments).length)).toEqual([97, 3])
})

test('the camera stands where no link of the selected file is seen edge-on', () => {
  const alone = memorySelectionCamera(FRONT, [], 1)
  expect(alone.length()).toBeCloseTo(8.98)
  // A neighbour at the same point spans no plane and is dropped, and an aspect of 3 counts as 1.
  expect(memorySelectionCamera(FRONT, [FRONT], 3)).toEqual(alone)
  const beside = memorySelectionCamera(FRONT, [new Vector3(2.75, 0, 0)], 1).normalize()
  // The arc lies in the plane y = 0, so the best view is the one farthest from it, up to about
  // 0.65.
  expect(Math.abs(beside.y)).toBeGreaterThan(0.64)
  expect([focusDistance(0.1, 1), focusDistance(2, 0.1)]).toEqual([3.4, focusDistance(2, 0.15)])
  const opacities = [
    memoryLabelOpacity(4, 0.12),
    memoryLabelOpacity(5.5, 0.82),
    memoryLabelOpacity(6.15, 0.82, false, true),
  ]
  expect(opacities.map(opacity => opacity.toFixed(2))).toEqual(['0.00', '0.25', '1.00'])
})

test('what folds: large regions, four free files at least, and a little longer what was folded', () => {
  const { regions, nodes } = cosmosLayout(sampleGraph({ a: 24, b: 23 }))
  const roots = regions.map(({ members, name }) => memoryDensityTree(members, name))
  const ids = nodes.map(({ id }) => id)
  /** Each file counts as 4 pixels of radius. */
  const radius = ({ members }: DensityBranch) => members.length * 4
  const fold = ({ guarded = [] as string[], previous = [] as string[], ...options }) =>
    memoryDensityAggregates(roots, new Set(ids), new Set(guarded), radius, new Set(previous), options).map(
      ({ branch, members }) => `${branch.key} ${members.length}`,
    )
  // All 24 files measure 96 pixels, over the limit of 75, but a half measures 48. Region b is one
  // file short of folding at all.
  expect(fold({})).toEqual(['"a"/0 12', '"a"/1 12'])
  // Folded before, the region may reach 75 · 1.35 = 101.25, and 96 is within that.
  expect(fold({ previous: ['"a"'] })).toEqual(['"a" 24'])
  // Two clusters are too many, so the next pass raises the limit to 75 · 1.4 = 105.
  expect(fold({ maximum: 1 })).toEqual(['"a" 24'])
  expect(fold({ pixels: 1, forced: new Set(['"a"']), guarded: ids.slice(0, 20) })).toEqual(['"a" 4'])
  // Forcing doesn't override the minimum: three free files are too few.
  expect(fold({ forced: new Set(['"a"']), guarded: ids.slice(0, 21) })).toEqual([])
})

test('labels give way upward first, keep off the edges, and headings search the stage', () => {
  const box = { x: 100, y: 100, width: 80, height: 20 }
  expect(placeLabel(box, [{ ...box, x: 180 }], 400, 300)).toEqual(box)
  expect(placeLabel(box, [box], 400, 300)?.y).toBe(64)
  expect(placeLabel({ ...box, x: 11 }, [], 400, 300)).toBeUndefined()
  const column = { x: 100, y: 0, width: 80, height: 300 }
  expect(placeLabel(box, [column], 400, 300)).toBeUndefined()
  // The left column ends at 92, short of the obstacle at 100. Its rows start at 12 and step by 18,
  // and 102 is the nearest to 100.
  expect(placeRegionHeading(box, [column], 400, 300)).toMatchObject({ x: 12, y: 102 })
  expect(placeRegionHeading({ ...box, width: 377 }, [], 400, 300)).toBeUndefined()
  // Above the anchor the badge would leave the top, and to the lower right the side, so the fourth
  // offset wins.
  expect(placeClusterBadge({ x: 380, y: 20 }, 30, 30, [], 400, 300)).toMatchObject({ x: 338, y: 28 })
  const previous = new Map(Object.entries({ first: box, over: { ...box, x: 110 }, blocked: { ...box, y: 200 } }))
  // Earlier entries have precedence: `over` collides with the box just kept, `blocked` with the
  // blocker.
  expect([...retainLabelBoxes(previous, [{ ...box, y: 210 }], 400, 300).keys()]).toEqual(['first'])
})
