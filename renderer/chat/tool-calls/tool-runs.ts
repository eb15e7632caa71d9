// Long stretches of routine tool calls fold into one line that says what the companion did.
import { capitalized } from '../../store/capitalized.ts'
import type { ShownRow, ToolRow } from '../../store/rows/rows.ts'
import { channelReply } from './channel-wording.ts'
import { knownTool } from './tool-table.ts'
import { SOUND } from './tool-verb.ts'
import { describeTool } from './tool-wording.ts'

/** The fewest calls that make a run. */
const FOLD_FROM = 4

export type TranscriptSegment =
  | { kind: 'row'; row: ShownRow; index: number }
  /** `rows` are all from `start` to `end`, with the thoughts between the calls. */
  | { kind: 'run'; rows: ShownRow[]; tools: ToolRow[]; start: number; end: number }

function foldable(row: ShownRow): row is ToolRow {
  if (row.kind !== 'tool_call') return false
  const { toolName, toolInput } = row
  return knownTool(toolName)?.shows === undefined && !SOUND.test(toolName) && channelReply(toolName, toolInput) === null
}

export function segmentRows(rows: readonly ShownRow[]): TranscriptSegment[] {
  const segments: TranscriptSegment[] = []
  let index = 0
  while (index < rows.length) {
    const tools: ToolRow[] = []
    let next = index
    let end = index
    for (
      let row = rows[next];
      row && (foldable(row) || (tools.length > 0 && row.kind === 'reasoning'));
      row = rows[++next]
    ) {
      if (row.kind !== 'tool_call') continue
      tools.push(row)
      end = next
    }
    if (tools.length >= FOLD_FROM) {
      segments.push({ kind: 'run', rows: rows.slice(index, end + 1), tools, start: index, end })
      index = end + 1
      continue
    }
    // Too few calls to fold: they stand by themselves, and so do the thoughts among them.
    for (const last = Math.max(next, index + 1); index < last; index++) {
      segments.push({ kind: 'row', row: rows[index]!, index })
    }
  }
  return segments
}

const lowerFirst = (text: string) => text.charAt(0).toLowerCase() + text.slice(1)

function phrase(label: string, { count, several }: LikeCalls): string {
  if (count === 1) return lowerFirst(label)
  return several?.(count) ?? `${lowerFirst(label)} (${count}×)`
}

/** Calls that are told of alike. */
interface LikeCalls {
  count: number
  several: ((count: number) => string) | undefined
}

export function summarizeRun(tools: readonly ToolRow[]): string {
  const alike = new Map<string, LikeCalls>()
  for (const { toolName, toolInput } of tools) {
    const { label } = describeTool(toolName, toolInput)
    alike.set(label, { count: (alike.get(label)?.count ?? 0) + 1, several: knownTool(toolName)?.several })
  }
  const phrases = [...alike].sort(([, a], [, b]) => b.count - a.count).map(([label, calls]) => phrase(label, calls))
  if (phrases.length === 1) return capitalized(phrases[0]!)
  const more = phrases.length > 3 ? ', …' : ''
  return `Used ${tools.length} tools · ${phrases.slice(0, 3).join(', ')}${more}`
}
