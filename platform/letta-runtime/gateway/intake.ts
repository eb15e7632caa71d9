// The road of a message from a person to a companion: whether it is answered, where it goes, and in which mode.
// Everything is asked as of the moment in which it is passed on, so a change of access counts at once.
import type { Guest } from '../protocol/requests.ts'
import { receivedFolder, strangersFolder } from '../received-folder.ts'
import type { Arrival } from './channel.ts'
import { MAKER, openerOf } from './groups.ts'
import type { Route } from './kept/routes.ts'
import { BotInputs, hears, modeIn } from './listening.ts'
import { notification, withNames } from './notification.ts'
import { ANOTHER_CHAT, type Incoming, type IncomingFile, type Origin, type Platform } from './platforms/platform.ts'
import { type ReceivedFile, saveFile } from './received-files.ts'
import type { RuntimeLink } from './runtime-link.ts'
import { removeOldest } from './strangers-files.ts'

/** Whoever keeps writing and isn't answered hears why this often. */
const REMIND_AFTER_MS = 60_000
const CLOSED_GROUP = 'This bot answers here once its owner, or somebody they approved, has spoken to it here.'
/**
 * Added on Telegram as long as it isn't known which sender is the owner, because the owner's own
 * message may then fail to open the group.
 */
const UNNAMED_OWNER = ' If you are its owner, first choose “This is me” beside your own chat with it, in Channels.'

const TOO_MANY_ASK = 'Too many people are asking to talk to this bot just now. Please try again tomorrow.'

/** `room`: the channel whose settings count. */
type Placed = Incoming & { room: string; fromMaker: boolean }

/**
 * `deliver` is the way in and the other methods serve it. Routes, accounts and pairings belong to
 * the channel of the arrival; what is kept here is only for holding back bots and repeated
 * reminders.
 */
export class Intake {
  readonly #runtime: RuntimeLink
  readonly #stateFolder: string
  readonly #botInputs = new BotInputs()
  /**
   * When each reminder was last sent, by account, chat and wording. A different wording in the
   * same chat is therefore told at once.
   */
  readonly #toldAt = new Map<string, number>()

  constructor(runtime: RuntimeLink, stateFolder: string) {
    this.#runtime = runtime
    this.#stateFolder = stateFolder
  }

  /**
   * An arrow function, so that it keeps its `this` when handed on as a callback. It ends quietly
   * when a message isn't answered, and rejects when the bot is stopped or the runtime doesn't take
   * it.
   */
  deliver = async (arrival: Arrival, incoming: Incoming, again: boolean): Promise<void> => {
    const { channel, accountId, bot } = arrival
    const { signal } = bot
    const platform = await bot.started
    const chatId = channel.routes.idNow(accountId, incoming.chatId)
    const message = await placed(platform, { ...incoming, chatId })
    // Waiting comes before the first look at access, so that what the person changed in the
    // meantime counts.
    await this.#runtime.whenOpen(signal)
    const first = await this.#routeOf(arrival, message)
    if (!first) return
    // Comes after the route, so that bots that aren't answered use up nothing. A message delivered
    // again isn't held against the limit a second time.
    if (message.fromBot && !again && !this.#botInputs.admits(`${accountId} ${message.chatId}`, Date.now())) return

    // Built from the id as it came in, not the current one: a message delivered again keeps its
    // `otid` even if its group has moved in between.
    const otid = `${channel.id}-${accountId}-${incoming.chatId}-${message.id}`
    const files = await this.#save(arrival, message, first, otid)
    // Saving files can take long, and access may be withdrawn meanwhile, so it is asked again.
    // Without files the first answer stands.
    const route = files.length > 0 ? await this.#routeOf(arrival, message) : first
    if (!route) return
    signal.throwIfAborted()

    const { threadId, chatType, serverId, senderId, room, id: messageId } = message
    const place = { channel: channel.id, accountId, chatId, threadId, chatType, serverId, room }
    const account = channel.accounts.get(accountId)
    const isQuestion = message.addressed && !message.fromBot
    const origin: Origin = { ...place, senderId, messageId, wasKnown: channel.knows(account, senderId), isQuestion }
    const known = isKnown(arrival, message)
    const guest: Guest = { mode: modeIn(channel.id, account.settings, message, known), known, origin }
    const { answeredId, answeredOwnId, forwardedId } = message
    const knows = (id: string) => isKnown(arrival, placedBy(id, platform))
    const isRetold =
      answeredOwnId !== undefined && channel.retold.has({ accountId, chatId, id: answeredOwnId }, senderId)
    // An answer to the bot's own message counts too if that message retold something, since the
    // quoted words may then come from somebody else.
    const quotesStranger = isRetold || (answeredId !== undefined && !knows(answeredId))
    // A forward whose origin has no id, such as that of a hidden user, counts as a stranger's.
    const forwardsStranger = message.forwardedFrom !== undefined && !(forwardedId !== undefined && knows(forwardedId))
    const named = (words: string) => withNames(words, message, id => !known || knows(id))
    const text = named(message.text)
    const replyTo = message.replyTo && named(message.replyTo)
    // To a known writer's message the stranger's chosen name isn't added, as it would stand among
    // words that the person has approved.
    const forwardedFrom = known && forwardsStranger ? ANOTHER_CHAT : message.forwardedFrom
    const received = { ...message, text, replyTo, forwardedFrom, isKnown: known, quotesStranger, forwardsStranger }
    const content = notification(channel.id, accountId, received, files)
    // Noted before the request, so that it is there should the companion answer quickly, and
    // withdrawn below if the runtime doesn't take the message.
    if (isQuestion) channel.asked.add(origin)
    const payload = { kind: 'message', content, otid, guest, again, sent_at: message.sentAt }
    const runtime = { agent_id: route.agentId, conversation_id: route.conversationId }
    try {
      await this.#runtime.request('input', { runtime, payload })
    } catch (error) {
      channel.asked.withdraw(origin)
      throw error
    }
  }

  async #save(arrival: Arrival, message: Placed, route: Route, otid: string): Promise<ReceivedFile[]> {
    if (message.files.length === 0) return []
    const { accountId, bot } = arrival
    const { signal } = bot
    const platform = await bot.started
    const ofChat = receivedFolder(this.#stateFolder, route.agentId, route.conversationId)
    const ofStrangers = strangersFolder(ofChat, { accountId, chatId: message.chatId })
    // A file without an owner is the sender's. Both must be known: Bo's picture in Ana's question
    // goes to the strangers' folder, and so does Ana's picture in a question from Bo.
    const isTrusted = ({ ownerId = message.senderId }: IncomingFile) =>
      isKnown(arrival, message) && isKnown(arrival, placedBy(ownerId, platform))
    // The results keep the order of the files, and the index in the key tells several files of one
    // message apart. One that rejects ends the whole delivery.
    const files = await Promise.all(
      message.files.map((file, index) => {
        const folder = isTrusted(file) ? ofChat : ofStrangers
        return saveFile(file, { platform, folder, key: `${otid} ${index}`, signal })
      }),
    )
    // Only a stranger's file can have made that folder grow. Failing to tidy up is just a warning,
    // since the message itself can still go on.
    if (!message.files.every(isTrusted)) await removeOldest(this.#stateFolder).catch(bot.warn)
    return files
  }

  /** Null: it isn't answered. */
  async #routeOf(arrival: Arrival, message: Placed): Promise<Route | null> {
    const { channel, accountId } = arrival
    const account = channel.accounts.get(accountId)
    const { chatId, threadId, chatType, serverId, senderId } = message
    const known = channel.routes.find(accountId, chatId, threadId)
    // Comes first, so that talk in a server that isn't meant for the bot brings neither a reminder
    // nor a new conversation.
    if (chatType === 'channel' && !hears(account.settings, message, message.room)) return null
    let openedBy: string | undefined
    if (chatType === 'direct') {
      const isAdmitted = channel.admits(account, senderId)
      // Pairing is the rule where none is set, and needs both: being admitted and having a route.
      // Somebody approved whose route was removed is not answered.
      if ((account.dmPolicy ?? 'pairing') === 'pairing' && !(isAdmitted && known)) {
        // On Telegram the approval goes with the chat; on Discord it may stay, and would leave the person no way back.
        if (!isAdmitted || channel.id === 'discord') await this.#offerCode(arrival, message)
        return null
      }
      if (!isAdmitted) return null
    } else {
      // An opener who still counts stays, and the present sender becomes one only where there is
      // none. So a stranger is answered in a group that Ana opened, but can't open one.
      openedBy = message.fromMaker
        ? MAKER
        : (openerOf(channel, account, message) ?? (channel.knows(account, senderId) ? senderId : undefined))
      if (!openedBy) {
        if (message.addressed && !message.fromBot) {
          const isNamed = channel.id !== 'telegram' || channel.personOn(account) !== null
          await this.#remind(arrival, message, CLOSED_GROUP + (isNamed ? '' : UNNAMED_OWNER))
        }
        return null
      }
    }
    const name = chatType === 'direct' ? message.senderName : message.chatName
    const handle = chatType === 'direct' ? message.senderHandle : undefined
    const whose = chatType === 'direct' ? { senderId, handle } : { serverId, openedBy }
    const learned = { threadId, chatType, name, ...whose }
    if (known) {
      // Nothing is written as long as all of this is the same. A new name or opener, or a route
      // that has no chat type yet, is put once with what was learned.
      const isSame = known.chatType && known.openedBy === openedBy && known.name === name && known.handle === handle
      return isSame ? known : channel.routes.put({ ...known, ...learned })
    }

    const { agentId, conversationId = 'default' } = account
    if (!agentId) throw new Error('The bot has no companion yet.')
    const route = { accountId, chatId, ...learned, agentId, conversationId }
    // Direct chats and groups share the conversation of the account; each Discord channel gets its
    // own.
    if (chatType !== 'channel') return channel.routes.put(route)
    const body = { agent_id: agentId, summary: `Discord: #${message.chatName}` }
    const { conversation } = await this.#runtime.request('conversation_create', { body })
    // The bot may have been stopped while the conversation was made, and then no route may be kept
    // for it.
    arrival.bot.signal.throwIfAborted()
    // The application may have made one meanwhile.
    const made = channel.routes.find(accountId, chatId, threadId)
    // The order matters: a route made meanwhile wins over the new conversation, and what this
    // message tells of names and opener wins over both.
    return channel.routes.put({ ...route, conversationId: (conversation as { id: string }).id, ...made, ...learned })
  }

  async #offerCode(arrival: Arrival, message: Incoming): Promise<void> {
    const { channel, accountId } = arrival
    const { senderId, senderName, chatId } = message
    // There are three outcomes: declined people hear nothing, no request means that too many are
    // waiting, and otherwise the code is told.
    const request = channel.pairings.request({ accountId, senderId, senderName, chatId })
    if (request?.isDeclined) return
    if (!request) return this.#remind(arrival, message, TOO_MANY_ASK)
    const words = `This bot answers once its owner has approved you. Your pairing code is ${request.code}.`
    await this.#remind(arrival, message, words)
  }

  async #remind({ accountId, bot }: Arrival, message: Incoming, words: string): Promise<void> {
    // Old entries go first, so one that is still there is less than a minute old. Told at 0
    // seconds, a chat hears nothing at 30 and is told again at 60.
    for (const [key, at] of this.#toldAt) if (Date.now() - at >= REMIND_AFTER_MS) this.#toldAt.delete(key)
    const key = `${accountId} ${message.chatId} ${words}`
    if (this.#toldAt.has(key)) return
    // Noted before the sending, so that a second message arriving meanwhile doesn't bring the same
    // words twice. A failed attempt counts as well.
    this.#toldAt.set(key, Date.now())
    await bot.tell(message, words)
  }
}

/** Whether the person has allowed or approved the sender, or is it. */
const isKnown = ({ channel, accountId }: Arrival, { fromMaker, senderId }: Pick<Placed, 'fromMaker' | 'senderId'>) =>
  fromMaker || channel.knows(channel.accounts.get(accountId), senderId)

const placedBy = (senderId: string, { makerId }: Platform) => ({ senderId, fromMaker: senderId === makerId })

/**
 * Finds the channel whose settings count. A thread T under channel P gets `room` P and `threadId`
 * T, while a channel without a parent is its own room and has no thread. Where nothing is
 * described, the chat is its own room.
 */
async function placed(platform: Platform, incoming: Incoming): Promise<Placed> {
  const { chatId, chatType, senderId } = incoming
  const message = { ...incoming, ...placedBy(senderId, platform) }
  const described = chatType === 'channel' ? await platform.describe?.(chatId) : undefined
  if (!described) return { ...message, room: chatId }
  const { name, parentId } = described
  return { ...message, chatName: name, threadId: parentId && chatId, room: parentId ?? chatId }
}
