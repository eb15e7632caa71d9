// Long stretches of routine tool calls fold into one line that says what the companion did.
import { capitalized } from '../../store/capitalized.ts'
import type { ShownRow, ToolRow } from '../../store/rows/rows.ts'
import { channelReply } from './channel-wording.ts'
import { describeTool } from './tool-wording.ts'

/** The fewest calls that make a run. */
const FOLD_FROM = 4

/** What these gave is worth seeing by itself. */
const NEVER_FOLD = [
  'generate_image',
  'send_gif',
  'ViewImage',
  'view_image',
  'set_my_picture',
  'AskUserQuestion',
  'AskUserQuestionAsync',
  'ask_user_question',
  'voice_message',
]

const PLURAL: Record<string, (count: number) => string> = {
  'Read a file': n => `read ${n} files`,
  'Ran a command': n => `ran ${n} commands`,
  'Edited a file': n => `edited ${n} files`,
  'Wrote a file': n => `wrote ${n} files`,
  'Searched inside files': n => `searched files ${n} times`,
  'Looked through folders': n => `looked through folders ${n} times`,
  'Searched the web': n => `searched the web ${n} times`,
  'Opened a web page': n => `opened ${n} web pages`,
  'Read a note': n => `read ${n} notes`,
  'Updated memory': n => `updated memory ${n} times`,
  'Looked at memory': n => `looked at memory ${n} times`,
}

export type TranscriptSegment =
  | { kind: 'row'; row: ShownRow; index: number }
  /** `rows` are all from `start` to `end`, with the thoughts between the calls. */
  | { kind: 'run'; rows: ShownRow[]; tools: ToolRow[]; start: number; end: number }

function foldable(row: ShownRow): row is ToolRow {
  if (row.kind !== 'tool_call') return false
  const { toolName, toolInput } = row
  return (
    !NEVER_FOLD.includes(toolName) &&
    !/voice|speech|tts|elevenlabs/i.test(toolName) &&
    channelReply(toolName, toolInput) === null
  )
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

function phrase(label: string, count: number): string {
  if (count === 1) return lowerFirst(label)
  return PLURAL[label]?.(count) ?? `${lowerFirst(label)} (${count}×)`
}

export function summarizeRun(tools: readonly ToolRow[]): string {
  const counts = new Map<string, number>()
  for (const { toolName, toolInput } of tools) {
    const { label } = describeTool(toolName, toolInput)
    counts.set(label, (counts.get(label) ?? 0) + 1)
  }
  const phrases = [...counts].sort(([, a], [, b]) => b - a).map(([label, count]) => phrase(label, count))
  if (phrases.length === 1) return capitalized(phrases[0]!)
  const more = phrases.length > 3 ? ', …' : ''
  return `Used ${tools.length} tools · ${phrases.slice(0, 3).join(', ')}${more}`
}
