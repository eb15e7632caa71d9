// Notices a model that goes in circles, and keeps it from doing the same again and again.
//
// One rule says which call isn't made: one that the turn has made before in the same words, when it could only leave the
// same once more. What it answers says nothing of that, since most answers have a new id or time in them. So
// - what adds something (an entry, a note, a message) is never made again;
// - what changes files or notes is, after something new was changed, which it may undo;
// - a command and a question are, in a later answer: by then the model has read what they came to, and may be waiting;
// - all else always is, such as "next page" or a look. Its result tells whether anything came of it.
import { hash } from 'node:crypto'
import { statSync } from 'node:fs'
import type { ToolCallPart } from '../store/store.ts'
import { pathFrom } from '../tools/places.ts'
import type { Tool, ToolResult } from '../tools/tool.ts'
import { changesSomething } from './call-order.ts'
import { CHANNEL_TOOL, SENT_ALREADY, SENT_ENOUGH, UNCONFIRMED } from './channel-tool.ts'

/** So many repeated calls in a row, without a new one between them. Looking again may be waiting; failing again isn't. */
const TOLD = { failed: 2, done: 4 }
const MOST = { failed: 6, done: 20 }
/** Answers in a row that bring nothing but calls which aren't made. */
const MOST_REFUSED = 2
/** In one chat on Telegram or Discord: a long answer in pieces, but no flood. */
const MOST_MESSAGES = 15

const DONE_ALREADY =
  'You have made this very call in this turn already, so it wasn’t made again. If more of the same is wanted, put all of it into one call; if not, go on or end your turn.'

interface Made {
  call: ToolCallPart
  answer: number
  /** As many as the turn had counted by then. */
  changes: number
}

export class Repeats {
  /** Set while the turn should end. `isSent`: people have got what the model goes on sending. */
  stuck: { name: string; isSent: boolean } | null = null
  /** By its words. */
  private readonly made = new Map<string, Made>()
  /** Calls that changed files or notes, each counted once. */
  private changes = 0
  /** Messages, by the chat that they went to. */
  private readonly sent = new Map<string, number>()
  /** Each call with its result, and the answer that made it first. */
  private readonly seen = new Map<string, number>()
  private answer = 0
  private inARow = 0
  /** The answers in a row that had a call refused. */
  private refused = new Set<number>()

  nextAnswer(): void {
    this.answer++
  }

  /** Why the call isn't made, for the model. To be asked in the order of the calls, and before any of them has ended. */
  refusal(call: ToolCallPart, tool: Tool, cwd: string): string | undefined {
    const isMessage = call.name === CHANNEL_TOOL
    const words = JSON.stringify([call.name, whatCounts(call.arguments, tool), isMessage && fileSent(call, cwd)])
    const before = this.made.get(words)
    const chat = chatOf(call)
    const sent = this.sent.get(chat) ?? 0
    let why: string | undefined
    if (before && this.isNeedless(before, tool)) why = isMessage ? SENT_ALREADY : DONE_ALREADY
    else if (isMessage && sent >= MOST_MESSAGES) why = SENT_ENOUGH
    if (why) {
      this.refused.add(this.answer)
      if (this.refused.size >= MOST_REFUSED) this.stuck = { name: call.name, isSent: isMessage }
      return why
    }
    if (!before && changesSomething(tool)) this.changes++
    this.made.set(words, { call, answer: this.answer, changes: this.changes })
    if (isMessage) this.sent.set(chat, sent + 1)
    return undefined
  }

  private isNeedless({ call, answer, changes }: Made, tool: Tool): boolean {
    const again = whenAgain(call, tool)
    if (again === 'never' || again === 'always') return again === 'never'
    return changes === this.changes && (again === 'after a change' || answer === this.answer)
  }

  /** The result as the model gets it. */
  note(call: ToolCallPart, tool: Tool | undefined, result: ToolResult): ToolResult {
    const { name } = call
    if (result.isError && !JSON.stringify(result.content).includes(UNCONFIRMED)) this.forget(call)
    const counting = result.isError ? result.content.map(withoutPassing) : result.content
    const mark = hash('sha256', JSON.stringify([name, whatCounts(call.arguments, tool), counting]))
    const first = this.seen.get(mark)
    if (first === undefined) {
      this.inARow = 0
      this.refused.clear()
      this.stuck = null
    }
    if (first === undefined || first === this.answer) {
      this.seen.set(mark, this.answer)
      return result
    }
    this.inARow++
    const kind = result.isError ? 'failed' : 'done'
    if (this.inARow >= MOST[kind]) this.stuck = { name, isSent: false }
    if (this.inARow < TOLD[kind]) return result
    const text =
      '[You have made this very call before, with this very result. Making it again changes nothing: do something else, or tell the person what is in the way.]'
    return { ...result, content: [...result.content, { type: 'text', text }] }
  }

  /** It came to nothing, and may be tried again. */
  private forget(call: ToolCallPart): void {
    for (const [words, made] of this.made) {
      if (made.call !== call) continue
      this.made.delete(words)
      if (call.name === CHANNEL_TOOL) this.sent.set(chatOf(call), this.sent.get(chatOf(call))! - 1)
    }
  }
}

const chatOf = ({ arguments: { channel, account_id, chat_id } }: ToolCallPart) =>
  JSON.stringify([channel, account_id, chat_id])

/** A file may be another one by now. */
function fileSent({ arguments: { media } }: ToolCallPart, cwd: string): unknown {
  if (typeof media !== 'string') return undefined
  try {
    const { mtimeMs, size } = statSync(pathFrom(cwd, media))
    return [mtimeMs, size]
  } catch {
    return undefined
  }
}

const ADDS = /(?:^|_)(?:add|append|create|insert|publish|reply|send|submit)(?:_|$)/
/** Some of these name things too, as in "get_post". */
const MAY_ADD = /(?:^|_)(?:book|buy|comment|invite|make|new|order|pay|post|remember|schedule)(?:_|$)/
const LOOKS = /(?:^|_)(?:check|fetch|find|get|list|look|read|search|show|status|view)(?:_|$)/

/** When a call may be made once more. Of somebody else's tool only its name tells, or an argument such as `mode`. */
function whenAgain(
  { name, arguments: input }: ToolCallPart,
  { kind, changesFiles }: Tool,
): 'never' | 'after a change' | 'in a later answer' | 'always' {
  // Whoever reacts in the same way again changes nothing.
  if (name === CHANNEL_TOOL) return input.emoji ? 'always' : 'never'
  // Our own question doesn't wait for its answer.
  if (name === 'AskUserQuestion') return 'never'
  const own = name.slice(name.lastIndexOf('__') + 1).replace(/(?<=[a-z\d])(?=[A-Z])/g, '_')
  const words = own.toLowerCase().replaceAll('-', '_')
  if (ADDS.test(words) || (MAY_ADD.test(words) && !LOOKS.test(words))) return 'never'
  if (Object.values(input).some(value => value === 'append' || value === 'create')) return 'never'
  if (kind === 'edit' || kind === 'memory') return 'after a change'
  // A mod may throw dice.
  return (kind === 'run' && !changesFiles) || words.startsWith('ask_') ? 'in a later answer' : 'always'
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
    // Names come first, since one may begin like a time: 5min81x4
    String.raw`\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}`,
    String.raw`[\\/]te?mp[\\/]+[\w.-]+|\btmp[._-]?\w{6,}`,
    String.raw`(?<![a-z\d])(?=[a-z\d]{8})[a-z]*\d+[a-z]+\d+[a-z\d]*`,
    // 12:03:44.5 and 12:03, but no line and column behind a file's name
    String.raw`(?<![\d:.])\d{1,2}:\d{2}(?::\d{2}(?:[.,]\d+)?|(?![\d:]))`,
    // 0.123s, 3 min 4 s, 0m0.004s
    String.raw`(?<![\d.])(?:\d+(?:[.,]\d+)?\s?(?:[nµu]s|ms|s|sec(?:ond)?s?|m|min(?:ute)?s?|h|hours?)(?![a-z])\s?)+`,
    // Since 1970, in seconds or smaller parts
    String.raw`(?<!\d)1\d{9}(?:\d{3}){0,3}(?:\.\d+)?(?!\d)`,
    String.raw`\bpid[ :=#]{0,2}\d+|(?:\bprocess |\(node:)\d{3,}(?!\d| of|/)|\bline \d+: +\d+(?= )`,
  ].join('|'),
  'gi',
)

const withoutPassing = (part: ToolResult['content'][number]) =>
  part.type === 'text' ? part.text.replace(PASSING, '0') : part
