interface Link {
  id: string
  before: Link
  after: Link
}

/**
 * The window's order with every moved result right behind its call; null when they all stand there already.
 * `moved` has the results by the id of their call's message. The order is a ring, so that no move searches it.
 */
export function normalizedOrder(order: string[], moved: ReadonlyMap<string, string[]>): string[] | null {
  if (moved.size === 0) return null
  const ends = { id: '' } as Link
  ends.before = ends
  ends.after = ends
  const links = new Map(order.map(id => [id, putBehind(ends.before, { id } as Link)]))
  let isChanged = false
  for (const [callId, resultIds] of moved) {
    let last = links.get(callId)
    if (!last) continue
    for (const id of new Set(resultIds)) {
      const result = links.get(id)
      if (!result || id === callId) continue
      if (last.after !== result) {
        result.before.after = result.after
        result.after.before = result.before
        putBehind(last, result)
        isChanged = true
      }
      last = result
    }
  }
  if (!isChanged) return null
  const ids: string[] = []
  for (let link = ends.after; link !== ends; link = link.after) ids.push(link.id)
  return ids
}

function putBehind(place: Link, link: Link): Link {
  link.before = place
  link.after = place.after
  place.after.before = link
  place.after = link
  return link
}
