// Notices a model that goes in circles: calls that were made before, in the same words and with the same result.
import { hash } from 'node:crypto'
import type { ToolCallPart } from '../store/store.ts'
import type { Tool, ToolResult } from '../tools/tool.ts'
import { CHANNEL_TOOL, UNCONFIRMED } from './channel-tool.ts'

/** So many repeated calls in a row, without a new one between them. Looking again may be waiting; failing again isn't. */
const TOLD = { failed: 2, done: 4 }
const MOST = { failed: 6, done: 20 }
const MOST_OF_A_FILE = 3

export class Repeats {
  /** Set once the turn should end. */
  stuckWith: string | null = null
  /** Each call with its result, and the answer that made it first. */
  private readonly seen = new Map<string, number>()
  /** How often people were sent something, or may have been. */
  private readonly sent = new Map<string, number>()
  private answer = 0
  private inARow = 0

  nextAnswer(): void {
    this.answer++
  }

  /** Looking again does no harm; but people read each message. A file may be another one by now. */
  wasSent(call: ToolCallPart, tool: Tool): boolean {
    const times = this.sent.get(JSON.stringify(whatCounts(call.arguments, tool))) ?? 0
    return call.name === CHANNEL_TOOL && times >= (call.arguments.action === 'upload-file' ? MOST_OF_A_FILE : 1)
  }

  /** The result as the model gets it. */
  note(call: ToolCallPart, tool: Tool | undefined, result: ToolResult): ToolResult {
    const { name } = call
    const said = JSON.stringify(result.content)
    const reached = !result.isError || said.includes(UNCONFIRMED)
    if (name === CHANNEL_TOOL && reached && !call.arguments.emoji) {
      const what = JSON.stringify(whatCounts(call.arguments, tool))
      this.sent.set(what, result.isError ? MOST_OF_A_FILE : (this.sent.get(what) ?? 0) + 1)
    }
    const counting = result.isError ? result.content.map(withoutPassing) : result.content
    const mark = hash('sha256', JSON.stringify([name, whatCounts(call.arguments, tool), counting]))
    const first = this.seen.get(mark)
    if (first === undefined) this.inARow = 0
    if (first === undefined || first === this.answer) {
      this.seen.set(mark, this.answer)
      return result
    }
    this.inARow++
    const kind = result.isError ? 'failed' : 'done'
    if (this.inARow >= MOST[kind]) this.stuckWith = name
    if (this.inARow < TOLD[kind]) return result
    const text =
      '[You have made this very call before, with this very result. Making it again changes nothing: do something else, or tell the person what is in the way.]'
    return { ...result, content: [...result.content, { type: 'text', text }] }
  }
}

/** A call stays the same whatever is said of it. */
function whatCounts(input: Record<string, unknown>, tool: Tool | undefined): [string, unknown][] {
  const { properties = {} } = (tool?.parameters ?? {}) as { properties?: object }
  const isUnknown = (argument: string) => tool?.kind !== 'client' && !Object.hasOwn(properties, argument)
  return Object.entries(input)
    .filter(([argument]) => !tool || !(isUnknown(argument) || tool.besides?.includes(argument)))
    .sort(([one], [other]) => (one < other ? -1 : 1))
}

/**
 * What a failure may tell anew each time: the time, how long it took, its process, a name made up for it. Any other
 * number may say how far something has come.
 */
const PASSING = new RegExp(
  [
    // 12:03:44.5 and 12:03, but no line and column behind a file's name
    String.raw`(?<![\d:.])\d{1,2}:\d{2}(?::\d{2}(?:[.,]\d+)?|(?![\d:]))`,
    // 0.123s, 3 min 4 s, 0m0.004s
    String.raw`(?<![\d.])(?:\d+(?:[.,]\d+)?\s?(?:[nµu]s|ms|s|sec(?:ond)?s?|m|min(?:ute)?s?|h|hours?)(?![a-z])\s?)+`,
    // Since 1970, in seconds or smaller parts
    String.raw`(?<!\d)1\d{9}(?:\d{3}){0,3}(?:\.\d+)?(?!\d)`,
    String.raw`\bpid[ :=#]{0,2}\d+|(?:\bprocess |\(node:)\d{3,}(?!\d| of|/)|\bline \d+: +\d+(?= )`,
    String.raw`\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}`,
    String.raw`[\\/]te?mp[\\/]+[\w.-]+|\btmp[._-]?\w{6,}`,
    String.raw`(?<![a-z\d])(?=[a-z\d]{8})[a-z]*\d+[a-z]+\d+[a-z\d]*`,
  ].join('|'),
  'gi',
)

const withoutPassing = (part: ToolResult['content'][number]) =>
  part.type === 'text' ? part.text.replace(PASSING, '0') : part
