// Lays a chat's rows out: folded, parted by days, and in stretches of a few neighbours that are drawn together. With
// each word that streams in all of it is made anew, so whatever didn't change stays the same object.
import { rowIdentity } from '../../../bridge/chat/row-identity.ts'
import type { ShownRow, ToolRow } from '../../store/rows/rows.ts'
import { segmentRows } from '../tool-calls/tool-runs.ts'
import { dayStarts } from './transcript-dates.ts'

const STRETCH = 8

export interface Item {
  /** One, or those of a run. */
  rows: ShownRow[]
  /** The calls of a run. */
  tools?: ToolRow[]
  /** Comes from another side than the row before. */
  apart: boolean
  /** The day that begins with it. */
  day?: string
}

export interface Stretch {
  key: string
  items: Item[]
}

export interface LayoutOptions {
  timeZone: string
  showReasoning: boolean
  showCompactions: boolean
}

const isPerson = ({ kind }: ShownRow) => kind === 'user'

/** `before` is the chat's layout as it was: a stretch once begun begins there again, whatever comes before it. */
export function layOut(rows: ShownRow[], options: LayoutOptions, before: Stretch[] = []): Stretch[] {
  const days = dayStarts(rows, options.timeZone)
  const begun = new Map(before.map(stretch => [stretch.items[0]!.rows[0]!.key, stretch]))
  const stretches: Stretch[] = []
  let items: Item[] = []
  const end = () => {
    if (items.length === 0) return
    const held = begun.get(items[0]!.rows[0]!.key)
    const same =
      held && held.items.length === items.length && held.items.every((item, at) => sameItem(item, items[at]!))
    stretches.push(same ? held : { key: rowIdentity(items[0]!.rows[0]!), items })
    items = []
  }
  const isShown = ({ kind }: ShownRow) =>
    (kind !== 'reasoning' || options.showReasoning) && (kind !== 'compaction' || options.showCompactions)
  let last: ShownRow | undefined
  for (const segment of segmentRows(rows)) {
    const shown = (segment.kind === 'run' ? segment.rows : [segment.row]).filter(isShown)
    const [row] = shown
    if (!row) continue
    if (items.length >= STRETCH || begun.has(row.key)) end()
    const day = days.get(row.key)
    const tools = segment.kind === 'run' ? segment.tools : undefined
    items.push({
      rows: shown,
      apart: !last || isPerson(last) !== isPerson(row),
      ...(tools && { tools }),
      ...(day && { day }),
    })
    last = row
  }
  end()
  return stretches
}

const sameItem = (a: Item, b: Item) =>
  a.apart === b.apart &&
  a.day === b.day &&
  a.rows.length === b.rows.length &&
  a.rows.every((row, at) => row === b.rows[at])
