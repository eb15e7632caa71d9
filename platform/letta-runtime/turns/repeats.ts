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
import { SENT_IN_PART } from '../channel-reminder.ts'
import type { ToolCallPart } from '../store/store.ts'
import { pathFrom } from '../tools/places.ts'
import type { Tool, ToolResult } from '../tools/tool.ts'
import { changesSomething } from './call-order.ts'
import { CHANNEL_TOOL, SENT_ALREADY, SENT_ENOUGH, UNCONFIRMED } from './channel-tool.ts'

/**
 * So often a call may come to the same again, without anything new in between. Looking again may be waiting; failing again
 * isn't, unless a number has changed: that may be the time, or how far something has come.
 */
const MOST = { failed: 6, done: 20, alike: 30 }
const TOLD = { failed: 2, done: 4, alike: 4 }
/** Answers in a row that bring nothing but calls which aren't made. */
const MOST_REFUSED = 2
/** In one chat on Telegram or Discord: a long answer in pieces, but no flood. */
const MOST_MESSAGES = 15

const DONE_ALREADY =
  'You have made this very call in this turn already, so it wasn’t made again. If more of the same is wanted, put all of it into one call; if not, go on or end your turn.'

const SAME_AGAIN =
  '[You have made this very call before, and it came to the same. If you are waiting for something, give it more time; if not, do something else, or tell the person what is in the way.]'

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
  /** How often each of these came again since the last new one. */
  private readonly again = new Map<string, number>()
  private answer = 0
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
    const told = JSON.stringify(result.content)
    if (result.isError && ![UNCONFIRMED, SENT_IN_PART].some(words => told.includes(words))) this.forget(call)
    const words = JSON.stringify([call.name, whatCounts(call.arguments, tool)])
    const outcomes: [keyof typeof MOST, string][] = result.isError
      ? [
          ['failed', told],
          ['alike', withoutNumbers(told)],
        ]
      : [['done', told]]
    const marks = outcomes.map(([kind, outcome]) => ({ kind, mark: hash('sha256', `${kind} ${words} ${outcome}`) }))
    if (!this.seen.has(marks.at(-1)!.mark)) {
      this.again.clear()
      this.refused.clear()
      this.stuck = null
    }
    const counts = marks.map(({ kind, mark }) => ({ kind, times: this.count(mark) }))
    if (counts.some(({ kind, times }) => times >= MOST[kind])) this.stuck = { name: call.name, isSent: false }
    if (!counts.some(({ kind, times }) => times >= TOLD[kind])) return result
    return { ...result, content: [...result.content, { type: 'text', text: SAME_AGAIN }] }
  }

  private count(mark: string): number {
    const first = this.seen.get(mark) ?? this.answer
    this.seen.set(mark, first)
    // Within one answer nobody has seen the first yet.
    if (first === this.answer) return 0
    const times = (this.again.get(mark) ?? 0) + 1
    this.again.set(mark, times)
    return times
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
  if (name === CHANNEL_TOOL) return /^\s*react\s*$/i.test(String(input.action)) ? 'always' : 'never'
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

/** Nor of names that are made up for each call, which mostly have a number in them. */
const withoutNumbers = (text: string) => text.replace(/[\w./\\-]+/g, word => (/\d|te?mp/i.test(word) ? '0' : word))
