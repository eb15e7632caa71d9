// Each region is halved again and again; a part that is small on the screen folds into one counted cluster.
import type { Vector3 } from 'three'
import { byId, meanPosition, type PlacedMemoryNode } from './cosmos-layout.ts'

const LARGEST_LEAF = 3
const SMALLEST_FOLDING_REGION = 24
const SMALLEST_CLUSTER = 4
/** A folded branch stays folded a little longer, so that nothing flickers at the threshold. */
const STAYS_FOLDED = 1.35
const GROWTH = 1.4
const PASSES = 16

export interface DensityBranch {
  /** The way to it from its region; the same in every frame. */
  key: string
  group: string
  /** Ordered by id. */
  members: PlacedMemoryNode[]
  center: Vector3
  radius: number
  /** None or two. */
  children: DensityBranch[]
}

export interface DensityAggregate {
  branch: DensityBranch
  /** Those of the branch's files that are folded. */
  members: PlacedMemoryNode[]
}

export function memoryDensityTree(
  nodes: PlacedMemoryNode[],
  group: string,
  key = JSON.stringify(group),
): DensityBranch {
  function branchOf(members: PlacedMemoryNode[], key: string): DensityBranch {
    const center = meanPosition(members)
    const radius = members.reduce((most, { position }) => Math.max(most, position.distanceTo(center)), 0)
    const halves = members.length > LARGEST_LEAF ? halvesOf(members) : []
    return {
      key,
      group,
      members,
      center,
      radius,
      children: halves.map((half, side) => branchOf(half, `${key}/${side}`)),
    }
  }
  return branchOf(nodes.toSorted(byId), key)
}

/** Split across their widest extent. Both halves keep the order that they had, which also settles ties. */
function halvesOf(members: PlacedMemoryNode[]): PlacedMemoryNode[][] {
  const least = members[0]!.position.clone()
  const most = least.clone()
  for (const { position } of members) {
    least.min(position)
    most.max(position)
  }
  const { x, y, z } = most.sub(least)
  const axis = x >= y && x >= z ? 'x' : y >= z ? 'y' : 'z'
  const along = members.toSorted((a, b) => a.position[axis] - b.position[axis])
  const lower = new Set(along.slice(0, Math.floor(members.length / 2)))
  return [members.filter(node => lower.has(node)), members.filter(node => !lower.has(node))]
}

interface FoldingOptions {
  /** The radius on screen up to which a branch folds. */
  pixels?: number
  /** With more clusters than this, larger ones are tried. */
  maximum?: number
  /** The keys of branches that fold whatever their size. */
  forced?: ReadonlySet<string>
}

export function memoryDensityAggregates(
  roots: DensityBranch[],
  visible: ReadonlySet<string>,
  protectedFiles: ReadonlySet<string>,
  projectedRadius: (branch: DensityBranch) => number,
  previous: ReadonlySet<string> = new Set(),
  { pixels = 75, maximum = 8, forced }: FoldingOptions = {},
): DensityAggregate[] {
  const canFold = ({ id }: PlacedMemoryNode) => visible.has(id) && !protectedFiles.has(id)
  const radiusOf = askedOnce(projectedRadius)
  const countOf: (branch: DensityBranch) => number = askedOnce(({ members, children }) =>
    children.length === 0 ? members.filter(canFold).length : countOf(children[0]!) + countOf(children[1]!),
  )
  const regions = roots.filter(
    root => root.members.length >= SMALLEST_FOLDING_REGION && countOf(root) >= SMALLEST_CLUSTER,
  )

  function foldedIn(branch: DensityBranch, threshold: number): DensityBranch[] {
    if (countOf(branch) < SMALLEST_CLUSTER) return []
    const limit = previous.has(branch.key) ? threshold * STAYS_FOLDED : threshold
    if (forced?.has(branch.key) || radiusOf(branch) <= limit) return [branch]
    return branch.children.flatMap(child => foldedIn(child, threshold))
  }

  let folded: DensityBranch[] = []
  for (let pass = 0; pass < PASSES; pass++) {
    folded = regions.flatMap(root => foldedIn(root, pixels * GROWTH ** pass))
    if (folded.length <= Math.max(maximum, regions.length)) break
  }
  return folded.map(branch => ({ branch, members: branch.members.filter(canFold) }))
}

function askedOnce(ask: (branch: DensityBranch) => number): (branch: DensityBranch) => number {
  const answers = new Map<DensityBranch, number>()
  return branch => {
    if (!answers.has(branch)) answers.set(branch, ask(branch))
    return answers.get(branch)!
  }
}
