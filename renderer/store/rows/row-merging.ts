// A chat's rows come from three sides: shown at once when a message is sent, streamed, and read in pages. Here
// they meet in one list, in which a row that didn't change stays the same object, so that it isn't drawn again.
import { rowIdentity } from '../../../bridge/chat/row-identity.ts'
import { isNameless, wholeCall } from '../../../bridge/chat/whole-call.ts'
import type { ShownRow, ShownUserRow } from './rows.ts'
import { keepSame } from './same-value.ts'

type Rows = readonly ShownRow[]

/** A user's row that stands until the main process tells of the message. */
export const optimisticUserRow = (text: string, otid: string, now: number): ShownUserRow => ({
  kind: 'user',
  key: `user:otid:${otid}`,
  text,
  otid,
  date: new Date(now).toISOString(),
  optimistic: true,
})

/** A result once shown isn't lost to a late copy without it, nor is the name of its call. */
const joined = (incoming: ShownRow, current: ShownRow | undefined): ShownRow =>
  current ? keepSame(current, wholeCall(incoming, current)) : incoming

/** Identity to position. It goes along from each list to the next, so that a streamed row needs no scan. */
const positions = new WeakMap<Rows, Map<string, number>>()

const indexed = (rows: Rows) => new Map(rows.map((row, position) => [rowIdentity(row), position]))

/** Known rows are replaced where they stand, new ones follow in the order of their arrival. */
export function upsertRows(rows: ShownRow[], incoming: Rows): ShownRow[] {
  const index = positions.get(rows) ?? indexed(rows)
  let merged = rows
  const change = () => {
    if (merged === rows) merged = rows.slice()
    return merged
  }
  for (const row of incoming) {
    const identity = rowIdentity(row)
    const position = index.get(identity) ?? merged.length
    const held = merged[position]
    const kept = held ? joined(withDate(row, held), held) : row
    if (kept !== held) change()[position] = kept
    index.set(identity, position)
  }
  positions.delete(rows)
  positions.set(merged, index)
  return merged
}

function withDate(row: ShownRow, held: ShownRow): ShownRow {
  const takesDate =
    row.kind !== 'tool_call' && row.kind !== 'compaction' && !row.date && row.kind === held.kind && held.date
  return takesDate ? { ...row, date: held.date } : row
}

const identities = (rows: Rows) => new Set(rows.map(rowIdentity))

const isUnsent = (row: ShownRow) => row.kind === 'user' && row.optimistic === true

/** Messages on screen that nobody has got yet, so that no page can have them. */
function unsentBeside(page: Rows, current: Rows): ShownRow[] {
  const inPage = identities(page)
  return current.filter(row => isUnsent(row) && !inPage.has(rowIdentity(row)))
}

/**
 * Where the steps begin that a summary in the middle of a reply has left. It keeps the question, and takes the first steps
 * out of the page.
 */
function summarisedUntil(page: Rows, current: Rows, inPage: Set<string>): number {
  if (!page.some(({ kind }) => kind === 'compaction')) return 0
  return current.findIndex(row => row.kind !== 'user' && inPage.has(rowIdentity(row)))
}

/**
 * Joins the newest page with the rows on screen. The page is the truth for the stretch that it covers. Behind the rows that
 * they follow, only messages stay that nobody has got yet, and steps that were summarised.
 */
export function mergeHistory(page: Rows, current: ShownRow[]): ShownRow[] {
  if (page.length === 0) return current
  const inPage = identities(page)
  const isElsewhere = (row: ShownRow) => !inPage.has(rowIdentity(row))
  const overlaps = (row: ShownRow) => !isUnsent(row) && !isElsewhere(row)
  const first = current.findIndex(overlaps)
  if (first === -1) return [...page, ...unsentBeside(page, current)]
  const last = current.findLastIndex(overlaps)

  const held = new Map(current.map(row => [rowIdentity(row), row]))
  const summarised = summarisedUntil(page, current, inPage)
  const staying = new Map<string, ShownRow[]>()
  let before = ''
  for (const [position, row] of current.entries()) {
    if (position < first || position >= last) continue
    const stays = isUnsent(row) || (position < summarised && row.kind !== 'compaction')
    if (!isElsewhere(row)) before = rowIdentity(row)
    else if (stays) staying.set(before, [...(staying.get(before) ?? []), row])
  }
  const merged = [
    ...current.slice(0, first).filter(isElsewhere),
    ...page.flatMap(row => {
      const identity = rowIdentity(row)
      return [joined(row, held.get(identity)), ...(staying.get(identity) ?? [])]
    }),
    ...current.slice(last + 1).filter(isElsewhere),
  ]
  const unchanged = merged.length === current.length && merged.every((row, position) => row === current[position])
  return unchanged ? current : merged
}

/** Whether a page overlaps what the chat is known to hold, or there is nothing that it could miss. */
export function historyConnects(page: Rows, current: Rows): boolean {
  const known = current.filter(row => !isUnsent(row))
  if (page.length === 0 || known.length === 0) return true
  const inPage = identities(page)
  return known.some(row => inPage.has(rowIdentity(row)))
}

/**
 * Older rows before the ones on screen, without those that are there already. A call of which only the result was there
 * moves to where it was made.
 */
export function prependHistory(older: Rows, current: Rows): ShownRow[] {
  const shown = new Map(current.map(row => [rowIdentity(row), row]))
  const heldOf = (row: ShownRow) => shown.get(rowIdentity(row))
  const made = identities(older.filter(row => !isNameless(row) && isNameless(heldOf(row))))
  const isNew = (row: ShownRow) => !heldOf(row) || made.has(rowIdentity(row))
  return [
    ...older.filter(isNew).map(row => wholeCall(row, heldOf(row))),
    ...current.filter(row => !made.has(rowIdentity(row))),
  ]
}
