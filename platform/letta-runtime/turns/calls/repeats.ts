// Keeps a model that goes in circles from doing the same again and again: small ones have made hundreds of equal entries,
// lines and messages for one request.
//
// What counts is whether anything is new, never what a tool is called. News is a call that succeeds in words that had not
// succeeded in this turn, or whose result has words that no result had, as the next page has; most have a new id or time.
// - What our own tools have added isn't added again unless it was removed since, or something else was added there. In a
//   chat the same words aren't said again before others.
// - Every other call is made as the model wishes. When the same has come very often without news it is told so, and later
//   the call isn't made until there are some: one that waits can wait longer, in other words. Text that a tool server may
//   pass on to people is too much earlier.
// - Only several answers in a row of which no call is made end the turn.
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { SENT_IN_PART } from '../../channel-reminder.ts'
import { textOf } from '../../store/message-records.ts'
import type { ToolCallPart } from '../../store/store.ts'
import { fileIn } from '../../tools/memory.ts'
import { pathFrom } from '../../tools/places.ts'
import type { Tool, ToolContext, ToolResult } from '../../tools/tool.ts'
import { CHANNEL_TOOL, SENT_ALREADY, SENT_ENOUGH, UNCONFIRMED } from './channel-tool.ts'

/** When the same call has come so often without news, the model is told so; from `MOST` on it isn't made. */
const TOLD = 20
const MOST = 30
/** A call that the person has denied counts as so many. */
const DENIED = 10
/** One that fails at once counts as so many. What is waited for, in this call or in one between, may fail for long. */
const FAILED = 3
const AT_ONCE_MS = 1_000
/** The same for text that an unknown tool may pass on to people. */
const WORDS = 3
/** So many new words in a result are news; ids and times aren't words. */
const NEWS = 5
const WORD = /(?<![\p{L}\p{N}_+/=-])\p{L}{3,}(?![\p{L}\p{N}_+/=-])/gu
/** Answers in a row. */
const MOST_IN_VAIN = 3
/** To one chat on Telegram or Discord: a long answer in pieces, but no flood. Long work may report as it goes on. */
const MOST_MESSAGES = 30
const ONE_MORE_AFTER_MS = 10_000
const LAST_MESSAGES = 5

const DONE_ALREADY =
  'You have done this very thing in this turn already, and nothing has undone it since, so it wasn’t done again. If more of the same is wanted, put all of it into one call; if not, go on or end your turn.'

const often = (times: string) => `You have made this very call ${times} with nothing new in between`
const TOO_OFTEN = `${often('too often')}, so it wasn’t made again. Do something else, or tell the person what is in the way.`
const TOLD_OFTEN = `[${often('many times')}. If you are waiting for something, wait longer within each call; if not, do something else, or tell the person what is in the way.]`

interface Made {
  call: ToolCallPart
  /** The place that it brought something new to: earlier calls there may be made again after it. */
  newIn: string | undefined
  /** How many new things its own place had with it. Once there are more, the same call may be made again. */
  at: number
  /** In which answer of this turn. */
  answer: number
  /** Of an entry: what the tool said of it, with its id. */
  told?: string
  removedBy?: ToolCallPart
}

export class Repeats {
  private readonly chats = new WeakMap<ToolCallPart, string>()
  /** The chat of those who wait for an answer. */
  private answered: string | undefined
  /** Chats for which the last message was one too many. */
  private readonly unsent = new Set<string>()
  private readonly words = new WeakMap<ToolCallPart, string>()
  private readonly made = new Map<string, Made>()
  /** Calls like one before them, since which nothing else was added to their file. */
  private readonly addAgain = new WeakSet<ToolCallPart>()
  private readonly succeeded = new Set<string>()
  /** The words of all results. */
  private readonly read = new Set<string>()
  /** How often each call came since the last news. */
  private readonly again = new Map<string, number>()
  /** How much was new, by the place: a chat, a file, or what a tool `leaves`. */
  private readonly newThings = new Map<string, number>()
  /** Messages, by their chat. */
  private readonly sent = new Map<string, number>()
  /** Within calls, in ms. */
  private waited = 0
  /** How much that was when a call last failed, by its words. */
  private readonly failedAt = new Map<string, number>()
  private answer = 0
  /** Of the running answer: whether people have got a message since each of them was done. */
  private refusals: boolean[] = []
  /** The answers in a row of which no call was made. */
  private inVain = { answers: 0, isSaid: true }

  /** To be awaited before the calls of an answer: one chat can be named in several ways. */
  async findChats(
    calls: ToolCallPart[],
    tools: Tool[],
    contextFor: (call: ToolCallPart) => ToolContext,
    addressee: object | undefined,
  ): Promise<void> {
    const tool = tools.find(({ name }) => name === CHANNEL_TOOL)
    const chatOf = (call: ToolCallPart) =>
      tool?.leadsTo?.(call.arguments, contextFor(call)).catch(() => undefined) ?? undefined
    const find = async (call: ToolCallPart) => {
      const chat = await chatOf(call)
      if (chat) this.chats.set(call, chat)
    }
    const messages = calls.filter(isMessage)
    if (messages.length > 0 && addressee)
      this.answered ??= await chatOf({
        type: 'toolCall',
        id: 'answer',
        name: CHANNEL_TOOL,
        arguments: { ...addressee },
      })
    await Promise.all(messages.map(find))
  }

  /** Whether it writes to those who wait, as far as that is known. */
  isAnswer = (call: ToolCallPart) =>
    isMessage(call) && (this.answered === undefined || (this.chats.get(call) ?? this.answered) === this.answered)

  /** Why the call isn't made, for the model. To be asked in the order of the calls, and before any of them has ended. */
  refusal(call: ToolCallPart, tool: Tool | undefined, context: ToolContext): string | undefined {
    const words = JSON.stringify(
      isMessage(call) ? this.messageIn(call, context.cwd) : [call.name, whatCounts(call, tool)],
    )
    this.words.set(call, words)
    const before = this.made.get(words)
    const why = this.whyNot(words, call, tool, context)
    if (why) {
      const isDone = why === DONE_ALREADY || why.startsWith(SENT_ALREADY)
      this.refusals.push(isDone && before !== undefined && this.isTold(before))
      return why
    }
    const place = this.placeOf(call, tool, context)
    const isCounted = place !== 'entry' && place !== 'question'
    const newIn = isCounted && !before ? place : undefined
    if (newIn) this.newThings.set(newIn, this.newThingsIn(newIn) + 1)
    if (tool?.leaves === 'removal') this.remove(call)
    this.made.set(words, { call, newIn, at: this.newThingsIn(place), answer: this.answer })
    this.again.set(words, this.timesOf(words) + (mayTellPeople(call, tool) ? WORDS : 1))
    if (isMessage(call)) {
      this.sent.set(this.chatOf(call), this.sentTo(call) + 1)
      this.unsent.delete(this.chatOf(call))
    }
    return undefined
  }

  get hasUnsent(): boolean {
    return this.unsent.size > 0
  }

  /** Whether a message was sent with it or after it, whose readers miss nothing when it isn't done again. */
  private isTold = (done: Made) =>
    [...this.made.values()].some(({ call, answer }) => isMessage(call) && answer >= done.answer)

  /** Entries are known by the id that the tool gave them. */
  private remove(call: ToolCallPart): void {
    const id = String(call.arguments.id ?? '')
    if (id === '') return
    for (const made of this.made.values()) if (made.told?.includes(id)) made.removedBy = call
  }

  private whyNot(words: string, call: ToolCallPart, tool: Tool | undefined, context: ToolContext): string | undefined {
    const before = this.made.get(words)
    const place = this.placeOf(call, tool, context)
    const isAgain = before && place && !before.removedBy && before.at >= this.newThingsIn(place)
    if (isAgain && isMessage(call)) return `${SENT_ALREADY}${this.succeeded.has(words) ? ' It has arrived.' : ''}`
    if (isAgain && tool?.leaves) return DONE_ALREADY
    if (isAgain) this.addAgain.add(call)
    if (isAgain && isStillThere(call, place)) return DONE_ALREADY
    if (isMessage(call) && this.roomFor(call) <= 0) {
      this.unsent.add(this.chatOf(call))
      return SENT_ENOUGH
    }
    return this.timesOf(words) >= MOST ? TOO_OFTEN : undefined
  }

  /** The same when it is the call's turn: one before it in its answer may have added that to a file. */
  lateRefusal(call: ToolCallPart, tool: Tool, context: ToolContext): string | undefined {
    const made = this.made.get(this.words.get(call) ?? '')
    if (!made || !this.addAgain.has(call) || !isStillThere(call, fileOf(call, tool, context))) return undefined
    this.refusals.push(this.isTold(made))
    return DONE_ALREADY
  }

  /** The result as the model gets it. `ms`: how long the call itself took; absent when the person denied it. */
  note(call: ToolCallPart, tool: Tool | undefined, result: ToolResult, ms: number | undefined): ToolResult {
    const words = this.words.get(call)
    // The model's own side has made it.
    if (words === undefined) return result
    if (!isMessage(call)) this.waited += ms ?? 0
    const told = JSON.stringify(result.content)
    const made = this.made.get(words)
    if (result.isError) this.forget(words, call, told)
    else if (made && tool?.leaves === 'entry') made.told = told
    // A model says the same in other words each time.
    const isNew = !result.isError && ((!tool?.asksModel && this.tellsNews(result)) || !this.succeeded.has(words))
    if (isNew) {
      this.succeeded.add(words)
      this.again.clear()
      return this.withRoomLeft(call, result)
    }
    const waited = Math.max(ms ?? 0, this.waited - (this.failedAt.get(words) ?? this.waited))
    if (result.isError) this.failedAt.set(words, this.waited)
    const failed = result.isError && waited < AT_ONCE_MS ? FAILED : 1
    const times = this.timesOf(words) + (ms === undefined ? DENIED : failed) - 1
    this.again.set(words, times)
    return times < TOLD ? this.withRoomLeft(call, result) : withNote(result, TOLD_OFTEN)
  }

  private tellsNews({ content }: ToolResult): boolean {
    const known = this.read.size
    for (const [word] of textOf(content).matchAll(WORD)) this.read.add(word)
    return this.read.size >= known + NEWS
  }

  /** It came to nothing, and may be tried again. */
  private forget(words: string, call: ToolCallPart, told: string): void {
    const made = this.made.get(words)
    if (made?.call !== call || [UNCONFIRMED, SENT_IN_PART].some(sent => told.includes(sent))) return
    this.made.delete(words)
    for (const other of this.made.values()) if (other.removedBy === call) delete other.removedBy
    if (made.newIn) this.newThings.set(made.newIn, this.newThingsIn(made.newIn) - 1)
    if (isMessage(call)) this.sent.set(this.chatOf(call), this.sentTo(call) - 1)
  }

  /** So that the rest still finds its way into the last ones. */
  private withRoomLeft(call: ToolCallPart, result: ToolResult): ToolResult {
    const left = this.roomFor(call)
    if (!isMessage(call) || left > LAST_MESSAGES) return result
    const room = left > 0 ? `${left} more. Put all that is still to be said into that` : 'no more'
    return withNote(result, `[In this turn you can send to this chat ${room}.]`)
  }

  /**
   * To be called when all calls of an answer have ended. Gives the reason when the turn should end; `isSaid`: the model only
   * repeats what was done, and people have got their message since.
   */
  endAnswer(calls: ToolCallPart[]): { name: string; isSaid: boolean } | undefined {
    const { answers, isSaid } = this.inVain
    const isInVain = this.refusals.length === calls.length
    this.inVain = isInVain
      ? { answers: answers + 1, isSaid: isSaid && this.refusals.every(Boolean) }
      : { answers: 0, isSaid: true }
    this.refusals = []
    this.answer++
    // Whoever was asked has answered.
    this.newThings.set('question', this.newThingsIn('question') + 1)
    if (this.inVain.answers < MOST_IN_VAIN) return undefined
    return { name: calls.at(-1)!.name, isSaid: !this.hasUnsent && this.inVain.isSaid }
  }

  private timesOf = (words: string | undefined) => this.again.get(words ?? '') ?? 0

  private newThingsIn = (place: string | undefined) => this.newThings.get(place ?? '') ?? 0

  private roomFor = (call: ToolCallPart) =>
    MOST_MESSAGES + Math.floor(this.waited / ONE_MORE_AFTER_MS) - this.sentTo(call)

  private sentTo = (call: ToolCallPart) => this.sent.get(this.chatOf(call)) ?? 0

  private chatOf(call: ToolCallPart): string {
    const { channel, account_id, chat_id, thread_id } = call.arguments
    return this.chats.get(call) ?? JSON.stringify([channel, account_id, chat_id, thread_id])
  }

  /** Where something new makes sense of the same call again. */
  private placeOf(call: ToolCallPart, tool: Tool | undefined, context: ToolContext): string | undefined {
    if (isMessage(call)) return this.chatOf(call)
    if (tool?.leaves === 'removal' || tool?.leaves === 'nothing') return undefined
    return tool?.leaves ?? (tool && fileOf(call, tool, context))
  }

  /** What people get of it. A file may be another one by now. */
  private messageIn(call: ToolCallPart, cwd: string): unknown[] {
    const { message, media } = call.arguments
    const file = typeof media === 'string' && media !== '' && [media, changedAt(pathFrom(cwd, media))]
    return [this.chatOf(call), String(message ?? '').trim(), file]
  }
}

const withNote = (result: ToolResult, text: string): ToolResult => ({
  ...result,
  content: [...result.content, { type: 'text', text }],
})

/** A reaction is none: the same again changes nothing. */
const isMessage = ({ name, arguments: { action } }: ToolCallPart) =>
  name === CHANNEL_TOOL && !/^\s*react\s*$/i.test(String(action))

/** Nobody here knows what it sends. The name of a key or a place on a screen is no text that anybody reads. */
const mayTellPeople = ({ name, arguments: input }: ToolCallPart, tool: Tool | undefined) =>
  name !== CHANNEL_TOOL &&
  tool?.leaves === undefined &&
  (tool?.kind === 'client' || tool?.changesFiles === true) &&
  Object.values(input).some(value => /\S\s+\S/.test(textIn(value)))

const textIn = (value: unknown) => (typeof value === 'string' ? value : (JSON.stringify(value) ?? ''))

/** The one file that a call of ours changes. */
function fileOf({ arguments: input }: ToolCallPart, { kind, path }: Tool, context: ToolContext): string | undefined {
  if (kind === 'memory')
    return typeof input.path === 'string' ? join(context.memory.folder, fileIn(input, context)) : undefined
  return kind === 'edit' && path ? pathFrom(context.cwd, path(input)) : undefined
}

function changedAt(path: string): number | undefined {
  try {
    return statSync(path).mtimeMs
  } catch {
    return undefined
  }
}

/** Whether its file has every line that the call would only add. */
function isStillThere(call: ToolCallPart, path: string | undefined): boolean {
  const { old_string: old = '', text, new_string: next = text } = call.arguments
  if (!path || typeof old !== 'string' || typeof next !== 'string' || !next.includes(old)) return false
  const before = old.split('\n')
  const added = next.split('\n').filter(line => !before.includes(line))
  try {
    const file = readFileSync(path, 'utf8')
    return added.every(line => file.includes(line))
  } catch {
    return false
  }
}

/** A call stays the same whatever is said of it. */
function whatCounts({ arguments: input }: ToolCallPart, tool: Tool | undefined): [string, unknown][] {
  const { properties = {} } = (tool?.parameters ?? {}) as { properties?: object }
  const isUnknown = (argument: string) => tool?.kind !== 'client' && !Object.hasOwn(properties, argument)
  return Object.entries(input)
    .filter(([argument]) => !tool || !(isUnknown(argument) || tool.besides?.includes(argument)))
    .sort(([one], [other]) => (one < other ? -1 : 1))
}
