// What the companion is doing, in friendly words that change while it takes long.
import type { ActivityPhase } from '../../../bridge/records/chat.ts'
import { capitalized } from '../../store/capitalized.ts'
import type { ShownRow } from '../../store/rows/rows.ts'
import { asToolInput, type ToolInput } from './tool-input.ts'
import { toolVerb } from './tool-verb.ts'

const ROTATE_EVERY_S = 7
const SHOW_SECONDS_AFTER_S = 3
const LONG_AFTER_S = 40
const MAX_LINE = 72
/** A line is never cut to less than this for the sake of a whole word. */
const SHORTEST_CUT = 24

type Phase = ActivityPhase | 'other'

/** The first of each list is shown first. */
const PHRASES: Partial<Record<Phase, string[]>> = {
  starting: ['Waking up…', 'Clearing the throat…', 'Stretching…', 'Reading the room…'],
  thinking: [
    'Thinking…',
    'Mulling it over…',
    'Chewing on that…',
    'Connecting the dots…',
    'Pondering…',
    'Gathering thoughts…',
    'Brewing an answer…',
    'Lost in thought, the good kind…',
  ],
  writing: ['Writing…', 'Typing…', 'Putting it into words…', 'Nearly there…'],
  approval: ['Waiting for your say-so…', 'Ready when you are…'],
  question: ['Waiting for your answer…', 'Over to you…'],
  stopping: ['Wrapping up…', 'Putting the pen down…'],
}

const LONG_THINKING = [
  "Still thinking… this one's chewy",
  'Deep in it…',
  'Taking the scenic route…',
  'Worth the wait, hopefully…',
  'Still at it, promise…',
]

/** What the main process says of a turn. */
export interface Activity {
  label: string
  phase?: ActivityPhase | null
  detail?: string | null
}

/** "Starting" is the window's own word, until the main process says what the turn does. */
export const phaseOf = ({ label, phase }: Activity): Phase => phase ?? (label === 'Starting' ? 'starting' : 'other')

/** The companion itself is at work, and waits for nobody. */
export const isWorking = (phase: Phase) => ['starting', 'thinking', 'writing', 'tool', 'retry'].includes(phase)

function runningTool(rows: readonly ShownRow[]): { name: string; input: ToolInput } | undefined {
  const last = rows.findLast(row => row.kind === 'tool_call')
  return last && !last.result ? { name: last.toolName, input: asToolInput(last.toolInput) } : undefined
}

/** Two equal keys mean the same doing, whose time goes on. */
export function activityKey(activity: Activity, rows: readonly ShownRow[]): string {
  const phase = phaseOf(activity)
  if (phase === 'tool') return `tool:${runningTool(rows)?.name ?? ''}`
  return phase === 'retry' || phase === 'other' ? `${phase}:${activity.label}` : phase
}

export function firstClause(text: string): string {
  const end = text.search(/[.;](?=\s|$)/)
  const clause = (end > 0 ? text.slice(0, end) : text).trim()
  if (clause.length <= MAX_LINE) return clause
  const space = clause.lastIndexOf(' ', MAX_LINE)
  return `${clause.slice(0, space > SHORTEST_CUT ? space : MAX_LINE).trimEnd()}…`
}

const trail = (line: string) => (/[…?!]$/.test(line) ? line : `${line}…`)

/** The words still say what began, and don't change for the sake of change yet. */
export const isFirstPhrase = (seconds: number) => seconds < ROTATE_EVERY_S

/** `offset` makes two waits in a row read differently. */
export function describeActivity(
  activity: Activity,
  rows: readonly ShownRow[],
  seconds: number,
  offset: number,
): { text: string; detail?: string | null } {
  const { label, detail } = activity
  const phase = phaseOf(activity)
  const oneOf = (phrases: string[]) =>
    phrases[isFirstPhrase(seconds) ? 0 : (Math.floor(seconds / ROTATE_EVERY_S) + offset) % phrases.length]!

  if (phase === 'tool') {
    const tool = runningTool(rows)
    const idle = label === 'Running command' ? 'running a command' : 'working on it'
    const verb = tool ? toolVerb(tool.name, tool.input) : idle
    return {
      text: oneOf([`${capitalized(verb)}…`, `Still ${verb}…`, `Busy ${verb}…`]),
      detail,
    }
  }
  if (phase === 'retry') return { text: trail(label), detail }
  if (phase === 'thinking' && seconds >= LONG_AFTER_S) return { text: oneOf(LONG_THINKING), detail }
  const phrases = PHRASES[phase]
  if (phrases) return { text: oneOf(phrases), detail }
  const line = firstClause(label)
  return { text: trail(line), detail: detail || (line === label.trim() ? null : label) }
}

/** "42s", "1m 05s". */
export const secondsLabel = (seconds: number) =>
  seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${String(seconds % 60).padStart(2, '0')}s`

/** Nothing for the first moments. */
export const elapsedLabel = (seconds: number) => (seconds < SHOW_SECONDS_AFTER_S ? undefined : secondsLabel(seconds))
