// The road of a message from a person to a companion: whether it is answered, where it goes, and in which mode.
// Everything is asked as of the moment in which it is passed on, so a change of access counts at once.
import type { Guest } from '../protocol.ts'
import { receivedFolder } from '../received-folder.ts'
import type { Arrival } from './channel.ts'
import type { Origin } from './destination.ts'
import type { Route } from './kept/routes.ts'
import { BotInputs, hears, modeIn } from './listening.ts'
import { notification } from './notification.ts'
import type { Incoming } from './platforms/platform.ts'
import { saveFile } from './received-files.ts'
import type { RuntimeLink } from './runtime-link.ts'

/** Whoever keeps writing while their request waits hears their code this often. */
const REMIND_AFTER_MS = 60_000

/** `room`: the channel whose settings count. */
type Placed = Incoming & { room: string }

export class Intake {
  readonly #runtime: RuntimeLink
  readonly #stateFolder: string
  readonly #botInputs = new BotInputs()
  readonly #codeToldAt = new Map<string, number>()

  constructor(runtime: RuntimeLink, stateFolder: string) {
    this.#runtime = runtime
    this.#stateFolder = stateFolder
  }

  deliver = async (arrival: Arrival, incoming: Incoming, again: boolean): Promise<void> => {
    const { channel, accountId, bot } = arrival
    const { signal } = bot
    const platform = await bot.started
    const message = await placed(arrival, incoming)
    await this.#runtime.whenOpen(signal)
    const first = await this.#routeOf(arrival, message)
    if (!first) return
    if (message.fromBot && !again && !this.#botInputs.admits(`${accountId} ${message.chatId}`, Date.now())) return

    const otid = `${channel.id}-${accountId}-${message.chatId}-${message.id}`
    const folder = receivedFolder(this.#stateFolder, first.agentId)
    const files = await Promise.all(
      message.files.map((file, index) => saveFile(file, { platform, folder, key: `${otid} ${index}`, signal })),
    )
    const route = files.length > 0 ? await this.#routeOf(arrival, message) : first
    if (!route) return
    signal.throwIfAborted()

    const { chatId, threadId, chatType, senderId, room, id: messageId } = message
    const origin: Origin = { channel: channel.id, accountId, chatId, threadId, chatType, senderId, room, messageId }
    const { settings } = channel.accounts.get(accountId)
    const guest: Guest = {
      mode: channel.id === 'discord' ? modeIn(settings, message.serverId, room) : 'standard',
      origin,
    }
    await this.#runtime.request('input', {
      runtime: { agent_id: route.agentId, conversation_id: route.conversationId },
      payload: { kind: 'message', content: notification(channel.id, accountId, message, files), otid, guest, again },
    })
  }

  /** Null: it isn't answered. */
  async #routeOf(arrival: Arrival, message: Placed): Promise<Route | null> {
    const { channel, accountId } = arrival
    const account = channel.accounts.get(accountId)
    const { chatId, threadId, chatType, senderId } = message
    const known = channel.routes.find(accountId, chatId, threadId)
    if (chatType === 'channel' && !hears(account.settings, message, message.room)) return null
    if (chatType === 'direct') {
      const isAdmitted = channel.admits(account, senderId)
      if ((account.dmPolicy ?? 'pairing') === 'pairing' && !(isAdmitted && known)) {
        // On Telegram the approval goes with the chat; on Discord it stays, and would leave the person no way back.
        if (!isAdmitted || channel.id === 'discord') await this.#offerCode(arrival, message)
        return null
      }
      if (!isAdmitted) return null
    }
    const learned = { threadId, chatType, ...(chatType === 'direct' && { senderId }) }
    if (known) return known.chatType ? known : channel.routes.put({ ...known, ...learned })

    const { agentId, conversationId = 'default' } = account
    if (!agentId) throw new Error('The bot has no companion yet.')
    const route = { accountId, chatId, ...learned, agentId, conversationId }
    if (chatType !== 'channel') return channel.routes.put(route)
    const body = { agent_id: agentId, summary: `Discord: #${message.chatName}` }
    const { conversation } = await this.#runtime.request('conversation_create', { body })
    arrival.bot.signal.throwIfAborted()
    // The application may have made one meanwhile.
    const made = channel.routes.find(accountId, chatId, threadId)
    return made ?? channel.routes.put({ ...route, conversationId: (conversation as { id: string }).id })
  }

  async #offerCode({ channel, accountId, bot }: Arrival, message: Incoming): Promise<void> {
    const { senderId, senderName, chatId } = message
    const request = channel.pairings.request({ accountId, senderId, senderName, chatId })
    if (!request || Date.now() - (this.#codeToldAt.get(request.code) ?? 0) < REMIND_AFTER_MS) return
    for (const [code, at] of this.#codeToldAt) if (Date.now() - at >= REMIND_AFTER_MS) this.#codeToldAt.delete(code)
    this.#codeToldAt.set(request.code, Date.now())
    await bot.tell(message, `This bot answers once its owner has approved you. Your pairing code is ${request.code}.`)
  }
}

async function placed({ bot }: Arrival, message: Incoming): Promise<Placed> {
  const { chatId, chatType } = message
  const described = chatType === 'channel' ? await (await bot.started).describe?.(chatId) : undefined
  if (!described) return { ...message, room: chatId }
  const { name, parentId } = described
  return { ...message, chatName: name, threadId: parentId && chatId, room: parentId ?? chatId }
}
