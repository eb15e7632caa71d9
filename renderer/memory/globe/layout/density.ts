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
  /** Undefined for a whole region. */
  parent: DensityBranch | undefined
  /** None or two, made when first asked for: seen from afar, most of thousands are never looked at. */
  readonly children: DensityBranch[]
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
  function branchOf(members: PlacedMemoryNode[], key: string, parent?: DensityBranch): DensityBranch {
    const center = meanPosition(members)
    const radius = members.reduce((most, { position }) => Math.max(most, position.distanceTo(center)), 0)
    let children: DensityBranch[] | undefined
    return {
      key,
      group,
      members,
      center,
      radius,
      parent,
      get children() {
        const halves = () => (members.length > LARGEST_LEAF ? halvesOf(members) : [])
        children ??= halves().map((half, side) => branchOf(half, `${key}/${side}`, this))
        return children
      },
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
  const along = Float64Array.from(members, ({ position }) => position[axis]).sort()
  const middle = Math.floor(members.length / 2)
  const limit = along[middle]!
  let ties = middle - along.indexOf(limit)
  const lower: PlacedMemoryNode[] = []
  const upper: PlacedMemoryNode[] = []
  for (const node of members) {
    const place = node.position[axis]
    const isLower = place < limit || (place === limit && ties-- > 0)
    ;(isLower ? lower : upper).push(node)
  }
  return [lower, upper]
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
  const countOf = askedOnce(({ members }) => members.reduce((count, node) => count + Number(canFold(node)), 0))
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
