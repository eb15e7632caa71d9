// Dreaming: a helper reads what was said lately and keeps in the memory what will matter. It works beside the chat,
// which stays idle.

import { DREAM_PREFIX, isDream } from '../../../ground/marks/dream-commit.ts'
import { isByHand } from '../../../ground/marks/hand-commit.ts'
import { answersIn } from '../../../ground/marks/question-answers.ts'
import { wordsOfCall } from '../../../ground/marks/sent-words.ts'
import { withoutReminders } from '../../../ground/marks/system-reminders.ts'
import type { Connection } from '../audience.ts'
import { withoutEcho } from '../models/asking/endless.ts'
import { localTime } from '../models/local-time.ts'
import { CutOff, ModelFailure, plainText } from '../models/model.ts'
import type { Scope } from '../protocol/frames.ts'
import type { Guest } from '../protocol/requests.ts'
import type { Runtime } from '../runtime.ts'
import { holdsSecret } from '../store/memory/memory-review.ts'
import { textOf, writtenAt } from '../store/message-records.ts'
import { estimateTokens } from '../store/message-size.ts'
import { type Memory, type MemoryCommit, NotFound, type Store, type StoredMessage } from '../store/store.ts'
import { holdsStrangers, senderOf } from '../stranger-mark.ts'
import type { ChatLoop } from './chat-loop.ts'
import { LATEST } from './closing-off.ts'
import { fairShare, shortenedText } from './context/fit-messages.ts'
import { GivenUp } from './converse.ts'
import type { Input } from './input.ts'
import { connectedModel, windowOf } from './new-exchange.ts'
import type { Mark, Marks } from './reflections.ts'
import { answeredBy, heard, isReport, withoutStrangers } from './strangers-words.ts'
import { sendHelper } from './subagents.ts'

/** Of what is read at once, in characters. */
const MAX_TEXT = 60_000
/** Each costs a long question; what is left waits for the next reply. */
const MOST_PIECES = 4
const MOST_CORRECTED = 20
/** Of what a restored copy makes up for: its companion may have had its dreams switched off for years. */
const MOST_MADE_UP_MS = 60 * 86_400_000

interface Dream {
  runtime: Runtime
  loop: ChatLoop
  from: Connection | null
  client?: string
  /** Whose message set it off: it may do no more than their turn. */
  guest?: Guest | undefined
  args: string
  /** Absent: the end of this chat. */
  unread?: Unread
}

interface Unread {
  chats: Marks
  /** The last message of a piece that couldn't be read. It is tried alone, so that no more than it is passed over. */
  stuckTo: string | undefined
  /** After each piece: what is still to be read, the oldest first. */
  left(lines: Line[]): void
  /** Gives whether to pass over a piece that fails for what it holds. */
  passesOver(piece: Line[]): boolean
}

interface Reading {
  agent_id: string
  /** By conversation: from where on; null: what a question to the model holds. */
  chats: Record<string, Mark | null>
  /** Whether to read what guests began, or the rest; undefined: all. */
  isGuest: boolean | undefined
  /** What the longest line may have, in tokens. */
  longest: number
}

interface Line {
  conversation_id: string
  mark: Mark
  at: number
  text: string
}

const reminder = (...lines: string[]) => ['<system-reminder>', ...lines, '</system-reminder>'].join('\n')

const quoted = (text: string) => text.replace(/^/gm, '> ')

/** On the person's command; one that is under way comes first. */
export const dreamNow = (call: Dream) =>
  call.runtime.reflections.oneAtATime(call.loop.scope.agent_id, () => dream(call), call.loop.closing.signal)

async function dream({ runtime, loop, from, client, guest, args, unread }: Dream): Promise<string> {
  const { store } = runtime
  const { scope } = loop
  const focus = args.replace(/^(?:--instructions?(?:=|\s+)|-i\s+|--\s+)/, '').replace(/^(["'])(.*)\1$/s, '$2')
  const { merge, merge_instructions } = runtime.reflections.of(scope.agent_id)
  const agent = await store.retrieveAgent(scope.agent_id)
  const conversation = await store.retrieveConversation(scope)
  await runtime.models.refresh()
  // Half of the model's size, at four characters a token.
  const most = Math.min(MAX_TEXT, 2 * windowOf(runtime, agent, conversation))
  const lines = await linesOf(store, {
    agent_id: agent.id,
    chats: unread?.chats ?? { [scope.conversation_id]: null },
    isGuest: unread && guest !== undefined,
    longest: most / 4,
  })
  const pieces = piecesOf(lines, most, unread?.stuckTo)
  if (pieces.length === 0) {
    unread?.left([])
    return 'There is nothing to reflect on yet.'
  }
  const { signal } = loop.closing
  const isChecked = merge === 'explicit'
  const pass = (description: string, prompt: string, mayWrite: boolean) =>
    sendHelper(
      runtime,
      loop,
      {
        ...{ agent, conversation, from, guest, signal },
        client: client ?? from?.client ?? '',
        unseen: true,
        toolset: mayWrite ? 'mind' : 'reading',
        commitPrefix: DREAM_PREFIX,
      },
      { type: 'reflection', description, prompt, background: true },
    )
  const task = isChecked
    ? 'Then write down each change that your memory needs, and why: the file, the old text and the new. Change nothing yet: another pass checks your list first.'
    : 'Then say in one or two sentences what you changed.'
  /** The latest commit of a reflection: what the chats note meanwhile doesn't tell whether this one wrote anything. */
  const latestNote = async () => {
    const commits = await store.memory(agent.id).history({ limit: 100 })
    return commits.find(({ message }) => isDream(message))?.sha
  }
  const before = await latestNote()
  const began = Math.min(...lines.map(({ at }) => at))
  // A tenth of the model's size.
  const corrected = await correctedSince(began, store.memory(agent.id), most / 20)
  const reflect = async (said: string) => {
    const report = await pass(
      'Reflection',
      reminder(
        `Reflect on the conversation below. Compare it with your memory; keep what will matter later, correct what has turned out wrong, leave out what passes. ${task}`,
        ...(focus ? ['Look at this above all:', focus] : []),
        ...corrected,
        '',
        quoted(said),
      ),
      !isChecked,
    )
    if (!isChecked) return report
    return await pass(
      'Reflection, checked',
      reminder(
        'You have reflected on the conversation below, and want to change your memory as the list behind it says. Check each change: whether the conversation bears it out, where it belongs, whether it fits what your memory has already. Mend or drop what doesn’t hold, and make the changes that do. Then say in one or two sentences what you changed.',
        ...(merge_instructions ? [merge_instructions] : []),
        ...corrected,
        '',
        quoted(said),
        '',
        'The list:',
        report,
      ),
      true,
    )
  }
  const reports: string[] = []
  const now = unread ? pieces.slice(0, MOST_PIECES) : pieces.slice(-MOST_PIECES)
  for (const [index, piece] of now.entries()) {
    const noted = await latestNote()
    try {
      reports.push(await reflect(inWords(piece)))
    } catch (error) {
      // One that noted something and then went in circles has read it, and would only note the same again.
      const isRead = error instanceof GivenUp && (await latestNote()) !== noted
      const isStuck =
        error instanceof GivenUp || error instanceof CutOff || (error instanceof ModelFailure && error.isOfQuestion)
      if (!unread || !(isRead || isStuck)) throw error
      if (!isRead && !unread.passesOver(piece)) {
        // The next reply has it tried again.
        unread.left(pieces.slice(index).flat())
        throw error
      }
      runtime.log(
        `A reflection went on behind a piece that ${isRead ? 'was read in part' : 'can’t be read'}: ${error.message}`,
      )
    }
    unread?.left(pieces.slice(index + 1).flat())
  }
  const report = reports.join('\n\n')
  // Small models claim changes that they haven't made.
  return (await latestNote()) === before ? `${report}\n\n(No note was changed.)` : report
}

/** Else what the person took out of a note would come back, since it still stands in the chat. */
async function correctedSince(ms: number, memory: Memory, tokens: number): Promise<string[]> {
  const commits = await memory.history({ limit: 100 })
  // Git knows whole seconds. Skills come and go with many files, and aren't what was said.
  const isOwn = ({ message, timestamp }: MemoryCommit) =>
    isByHand(message) && !message.includes(' skills/') && Date.parse(timestamp) > ms - 1000
  const own = commits.filter(isOwn).slice(0, MOST_CORRECTED)
  if (own.length === 0) return []
  const told = await Promise.all(
    own.map(async ({ sha, message, timestamp }) =>
      [`- ${localTime(Date.parse(timestamp))}: ${message}`, ...changedLines(await memory.diff(sha))].join('\n'),
    ),
  )
  // A long text that they put in hides no line that they took out elsewhere.
  const most = fairShare(told.map(estimateTokens), tokens)
  return [
    'Your person has changed notes of yours by hand. Keep what else is new, as ever; but what they wrote holds against all that was said before it, and what they took out, behind a minus sign, stays out unless it was said again later:',
    ...told.map(change => shortenedText(change, most)),
  ]
}

/** As git shows them. The chat still says what was taken out, and a note without it looks as if it had never been kept. */
const changedLines = (diff: string) =>
  diff
    .split('\n')
    .filter(line => /^[-+](?!([-+])\1 ).*[\p{L}\p{N}]/u.test(line) && !holdsSecret(line))
    .map(line => `  ${line}`)

/** What the person answered, and where, may be a stranger's words. */
const withoutQuotes = (text: string) =>
  text.replace(senderOf(text), tag => tag.replace(/ (?:reply_to|chat_title|forwarded_from)="[^"]*"/g, ''))

/** What is "tomorrow" in a message is read days later. */
const speakerOf = (message: StoredMessage) => {
  if (message.metadata?.compaction) return 'Summary of earlier messages'
  if (message.role === 'assistant') return answeredBy(message)
  return `${heard(message).by}, ${localTime(writtenAt(message))}`
}

/** Of what tools give back, only the person's answers to a question are anybody's words. */
const isSaid = (message: StoredMessage) =>
  message.role !== 'toolResult' || answersIn(message.toolName, plainText(message)) !== null

/** With what the companion said on Telegram or Discord, or aloud, which stands in its calls. */
function wordsOf(message: StoredMessage): string {
  if (message.role !== 'assistant') return heard(message).words
  const words = message.content.map(part => {
    if (part.type === 'toolCall') return wordsOfCall(part.name, part.arguments)
    return part.type === 'text' ? part.text : null
  })
  return words.filter(said => said !== null).join('\n')
}

/** What was said, in the order of the chats. */
async function linesOf(store: Store, { agent_id, chats, isGuest, longest }: Reading): Promise<Line[]> {
  const lines: Line[] = []
  for (const [conversation_id, from] of Object.entries(chats)) {
    const chat: Scope = { agent_id, conversation_id }
    try {
      // All that a question to the model would hold, since what strangers said may be told again much later.
      const active = await store.activeMessages(chat, LATEST)
      const said = from ? await saidFrom(store, chat, from.turn) : active
      const ids = new Set(said.map(({ id }) => id))
      const readable = new Set(withoutStrangers([...active.filter(({ id }) => !ids.has(id)), ...said]))
      const first = Math.max(
        0,
        said.findIndex(({ id }) => id === from?.message),
      )
      let turn = from?.turn ?? ''
      let isOthers = false
      for (const [index, message] of said.entries()) {
        const { id, role } = message
        if (role === 'user' && !isReport(message)) {
          turn = id
          isOthers = isGuest !== undefined && isGuest !== (senderOf(textOf(message.content)) !== '')
        }
        if (index < first || isOthers || !isSaid(message) || !readable.has(message)) continue
        const words = withoutQuotes(withoutReminders(wordsOf(message)))
        const spoken = role === 'assistant' ? withoutEcho(words) : words
        const text = shortenedText(`${speakerOf(message)}: ${spoken}`, longest)
        if (spoken !== '') lines.push({ conversation_id, mark: { turn, message: id }, at: writtenAt(message), text })
      }
    } catch (error) {
      // The chat was deleted since it was listed.
      if (!(error instanceof NotFound)) throw error
    }
  }
  return lines
}

/** Without what may be large and isn't read. */
async function saidFrom(store: Store, chat: Scope, messageId: string): Promise<StoredMessage[]> {
  const said: StoredMessage[] = []
  for await (const message of store.messagesFrom(chat, messageId)) {
    if (message.role === 'user') said.push({ ...message, content: textOf(message.content) })
    else if (isSaid(message) || holdsStrangers(message)) said.push(message)
  }
  return said
}

function piecesOf(lines: Line[], most: number, endsAt: string | undefined): Line[][] {
  const pieces: Line[][] = []
  let room = 0
  for (const line of lines) {
    if (line.text.length > room) {
      pieces.push([])
      room = most
    }
    pieces.at(-1)!.push(line)
    room = line.mark.message === endsAt ? 0 : room - line.text.length
  }
  return pieces
}

const inWords = (lines: Line[]) =>
  [...Map.groupBy(lines, ({ conversation_id }) => conversation_id).values()]
    .map(chat => chat.map(({ text }) => text).join('\n\n'))
    .join('\n\n(Another chat:)\n\n')

/**
 * A copy restored from a backup has the chats and the notes of its companion, and no marks of what is still to be read:
 * that may be weeks, since one that was opened by hand has no tools and keeps nothing.
 */
async function saidSinceLastDream(store: Store, agent_id: string): Promise<Marks> {
  const marks: Marks = {}
  // In an account another computer may have the marks.
  if (store.backend !== 'local') return marks
  const commits = await store.memory(agent_id).history({ limit: 100 })
  const dream = commits.find(({ message }) => isDream(message))
  if (!dream) return marks
  const since = Math.max(Date.parse(dream.timestamp), Date.now() - MOST_MADE_UP_MS)
  const main = await store.retrieveConversation({ agent_id, conversation_id: 'default' })
  for (const { id, last_message_at } of [main, ...(await store.listConversations(agent_id, { limit: 1000 }))]) {
    if (last_message_at === null || Date.parse(last_message_at) < since) continue
    for await (const message of store.messagesFrom({ agent_id, conversation_id: id }, '')) {
      if (message.role !== 'user' || writtenAt(message) < since) continue
      marks[id] = { turn: message.id, message: message.id }
      break
    }
  }
  return marks
}

/** After a reply: counts it, and gives the reflection that the settings ask for now. */
export async function reflectionDue(
  runtime: Runtime,
  loop: ChatLoop,
  {
    client,
    guest,
    ...reply
  }: Pick<Input, 'client' | 'guest'> & { id: string; isWhole: boolean; wasSummarised: boolean },
): Promise<(() => Promise<void>) | undefined> {
  const { store, reflections } = runtime
  const { scope } = loop
  const agent = await store.retrieveAgent(scope.agent_id)
  const conversation = await store.retrieveConversation(scope)
  const isChosen = reflections.stored(agent.id) !== undefined
  // A helper agent has no life of its own, and the built-in model nothing to think with.
  const isCompanion = !agent.hidden && !agent.tags.includes('role:subagent') && !conversation.hidden
  // It may have been disconnected since it answered, and the reply counts all the same.
  const model = connectedModel(runtime, agent, conversation)
  if (!isChosen && !(isCompanion && (!model || model.limits))) return undefined
  const isGuest = guest !== undefined
  const earlier = reflections.isNew(agent.id, isGuest) ? await saidSinceLastDream(store, agent.id) : {}
  reflections.count(scope, { ...reply, isGuest }, earlier)
  // What was said waits for a model that can keep it.
  if (!reply.isWhole || model?.limits?.takesTools === false || !reflections.isDue(agent.id, isGuest)) return undefined
  const reflectIfDue = async () => {
    // Another may have read it meanwhile.
    if (reflections.isDue(agent.id, isGuest)) await reflect(runtime, loop, client, guest)
  }
  return () => reflections.oneAtATime(agent.id, reflectIfDue, loop.closing.signal)
}

async function reflect(runtime: Runtime, loop: ChatLoop, client: string, guest: Guest | undefined): Promise<void> {
  const { agent_id } = loop.scope
  const isGuest = guest !== undefined
  const { reflections } = runtime
  const { signal } = loop.closing
  const { unread: chats, stuck } = reflections.begin(agent_id, isGuest)
  const unread: Unread = {
    chats,
    stuckTo: stuck?.to,
    left(lines) {
      const marks: Marks = {}
      for (const { conversation_id, mark } of lines) marks[conversation_id] ??= mark
      reflections.done(agent_id, isGuest, Object.keys(chats), marks)
    },
    passesOver: piece => reflections.failed(agent_id, isGuest, piece[0]!.mark.message, piece.at(-1)!.mark.message),
  }
  try {
    await dream({ runtime, loop, from: null, client, guest, args: '', unread })
  } finally {
    // At home it takes minutes, and people quit every day.
    if (!signal.aborted) reflections.ended(agent_id, isGuest)
  }
}
