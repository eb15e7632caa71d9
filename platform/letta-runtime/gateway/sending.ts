// Carries out a call of `MessageChannel`. It is done only once the platform has taken it.
import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { SENT_IN_PART } from '../channel-reminder.ts'
import type { Json } from '../protocol/frames.ts'
import type { ChannelCallFrame } from '../protocol/pushed-frames.ts'
import type { ChannelCallResult } from '../protocol/requests.ts'
import { failureText } from '../system/failure-text.ts'
import type { Channel } from './channel.ts'
import { type Destination, destinationOf, given, idIn, mayReport, SWITCHED_OFF } from './destination.ts'
import { NoAnswer, newPatience, type Platform, type Receiver } from './platforms/platform.ts'

type Outcome = Pick<ChannelCallResult, 'outcome' | 'text' | 'chat' | 'name'>

/**
 * Steps are functions, so making a plan sends nothing: a missing field or file is refused before
 * the platform hears of it.
 */
interface Plan {
  /** Each is one request to the platform; it gives the id of a message that was sent. */
  steps: (() => Promise<unknown>)[]
  done: string
}

/**
 * Failures come back as an outcome with their text and not as a rejection. `chat` and `name` are
 * filled in only for a look, which sends nothing.
 */
export async function carryOut(channels: Channel[], call: ChannelCallFrame, stopped: AbortSignal): Promise<Outcome> {
  try {
    const to = await destinationOf(channels, call, stopped)
    if (call.only_look) {
      const { schedule } = call.only_look
      const mayGo = schedule === undefined || (await mayReport(schedule, to))
      // As JSON the four parts stay apart whatever characters they hold, so two places can't run
      // together into one key.
      const chat = JSON.stringify([to.channel.id, to.account.accountId, to.chatId, to.threadId])
      return { outcome: mayGo ? 'done' : 'refused', text: '', chat, name: nameOfChat(to) }
    }
    const bot = to.channel.bot(to.account.accountId)
    if (!bot) throw new Error(SWITCHED_OFF)
    // Either the bot or the turn can end the sending.
    const signal = AbortSignal.any([bot.signal, stopped])
    const sent = (id: unknown) => {
      if (!call.heard_strangers || typeof id !== 'string') return
      try {
        const { accountId } = to.account
        to.channel.retold.add({ accountId, chatId: to.chatId, id }, to.origin?.senderId)
      } catch (error) {
        // The message has left all the same.
        bot.warn(error)
      }
    }
    // The plan is made and followed inside one task under the chat's key. The `await` matters:
    // without it a rejection would pass by the `catch` below.
    return await bot.inOrder(`out ${to.chatId}`, async () =>
      follow(await planOf(await bot.started, to, call.input, signal), signal, sent),
    )
  } catch (error) {
    // A look that throws still counts as done, but it carries no `chat`; only `mayReport` turns a
    // look into a refusal.
    return { outcome: call.only_look ? 'done' : 'refused', text: failureText(error) }
  }
}

/** Anybody can take a friend's name, or give it to a group. */
function nameOfChat({ channel, account, chatId }: Destination): string | undefined {
  const [route] = channel.routes.ofChat(account.accountId, chatId)
  if (!route?.name) return undefined
  if (route.chatType === 'channel') return `#${route.name}`
  return `${route.name} · ${route.chatType === 'group' ? 'group' : (route.handle ?? chatId)}`
}

async function follow({ steps, done }: Plan, stopped: AbortSignal, sent: (id: unknown) => void): Promise<Outcome> {
  for (const [index, step] of steps.entries()) {
    try {
      stopped.throwIfAborted()
      sent(await step())
    } catch (error) {
      // `index` is the number of steps that went through: when the second of three fails, the text
      // says that the first 1 of 3 had been sent. The steps after it are not tried.
      const before = index > 0 ? ` The first ${index} of ${steps.length} ${SENT_IN_PART}` : ''
      // Without an answer the platform may have taken the message, so it can't be called refused.
      return { outcome: error instanceof NoAnswer ? 'unknown' : 'refused', text: `${failureText(error)}${before}` }
    }
  }
  return { outcome: 'done', text: done }
}

async function planOf(platform: Platform, place: Destination, input: Json, signal: AbortSignal): Promise<Plan> {
  const { origin } = place
  const { name } = place.channel.kind
  const message = given(input.message)
  const to = {
    ...place,
    signal,
    patience: newPatience(),
    answers: origin?.chatType === 'direct' ? undefined : origin?.messageId,
  }
  // Only the first request answers the message that asked; what follows it goes out without that
  // link.
  const rest = { ...to, answers: undefined }
  const texts = (first: Receiver) =>
    piecesOf(message, platform.limits.text, platform.showsMarkdown).map(
      (piece, index) => () => platform.sendText(index === 0 ? first : rest, piece),
    )
  switch (given(input.action).toLowerCase() || 'send') {
    case 'send':
    case 'reply':
    case 'message':
      if (message === '') throw new Error('"message" is missing.')
      return { steps: texts(to), done: `${name} took the message.` }
    case 'react': {
      const messageId = idIn(input, 'message_id') || origin?.messageId
      const emoji = given(input.emoji)
      if (!messageId || !emoji) throw new Error('A reaction needs "emoji" and "message_id".')
      const remove = input.remove === true
      const alone = message && ' Your “message” wasn’t sent: that takes a call with the action "send".'
      const done = `${name} took the ${remove ? 'removal of the ' : ''}reaction.${alone}`
      return { steps: [() => platform.react(to, messageId, emoji, remove)], done }
    }
    case 'upload-file': {
      // As it stands: the runtime has judged this very path.
      const path = typeof input.media === 'string' ? input.media : ''
      const file = {
        name: basename(given(input.filename) || path),
        data: await contentOf(path, platform.limits.upload),
      }
      // A text too long for a caption follows the file as messages of its own, and the file then
      // goes with an empty caption.
      const fits = message.length <= platform.limits.caption
      const upload = () => platform.sendFile(to, file, fits ? message : '')
      return { steps: [upload, ...(fits ? [] : texts(rest))], done: `${name} took the file ${path}` }
    }
    default:
      throw new Error('"action" must be "send", "react" or "upload-file".')
  }
}

async function contentOf(path: string, largest: number): Promise<Buffer> {
  if (path === '') throw new Error('"media" is missing: the path of the file.')
  const found = await stat(path).catch(() => null)
  if (!found?.isFile()) throw new Error(`There is no file ${path}.`)
  // The size is checked before the file is read, so one that is too large doesn't get into memory.
  if (found.size > largest) throw new Error(`The file is larger than ${largest / 1024 / 1024} MB.`)
  return readFile(path)
}

const FENCE = '```'

/**
 * Cut between paragraphs, else lines, else words, and never through a character. Where Markdown is shown, a block of code
 * is closed at a cut and goes on in the next piece as one: its signs would vanish as formatting.
 */
function piecesOf(text: string, longest: number, showsMarkdown: boolean): string[] {
  const hasCode = showsMarkdown && text.includes(FENCE)
  // Keeps four characters free for a line break and the closing fence: a limit of 4096 leaves
  // 4092.
  const room = hasCode ? longest - FENCE.length - 1 : longest
  const pieces: string[] = []
  let rest = text
  while (rest.length > longest) {
    // Takes the last gap of the best kind, if it lies in the second half of the room, so that an
    // early paragraph break doesn't make a tiny piece. With room for 4096, a break at 4000 is
    // taken and one at 1000 is passed over.
    const gap = ['\n\n', '\n', ' '].map(gap => rest.lastIndexOf(gap, room)).find(at => at > room / 2)
    // Without a gap the cut is hard. If it would fall between the two halves of a surrogate pair,
    // it moves one unit back.
    const end = gap ?? (/[\uD800-\uDBFF]/.test(rest[room - 1]!) ? room - 1 : room)
    const piece = rest.slice(0, end)
    rest = rest.slice(end).replace(/^(\n+| )/, '')
    const parts = piece.split(FENCE)
    // An even number of parts means an odd number of fences, so the piece ends inside a block. One
    // fence gives two parts.
    const isCut = hasCode && parts.length % 2 === 0
    pieces.push(isCut ? `${piece}\n${FENCE}` : piece)
    if (!isCut) continue
    const [language] = /^[\w+#-]{0,20}(?=\n)/.exec(parts.at(-1)!) ?? ['']
    // If the rest begins with the block's own closing fence, that one is dropped, since the added
    // fence has closed the block. Otherwise the block opens again with its language: a piece cut
    // after "```ts" and some lines goes on with "```ts".
    rest = rest.startsWith(FENCE) ? rest.slice(FENCE.length).trimStart() : `${FENCE}${language}\n${rest}`
  }
  return [...pieces, rest].filter(piece => piece.trim() !== '')
}
