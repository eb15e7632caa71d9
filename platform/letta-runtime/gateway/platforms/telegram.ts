// One Telegram bot. The polling is our own: Telegram forgets a message once a later offset is asked for, and that may
// happen only when the message is on disk.
import { setTimeout as wait } from 'node:timers/promises'
import type { Message, ReactionTypeEmoji, UserFromGetMe } from 'grammy/types'
import { Api, GrammyError, HttpError, InputFile } from 'grammy/web'
import { fetchPatiently } from '../../../../ground/fetch-patiently.ts'
import {
  type Host,
  type IncomingFile,
  NoAnswer,
  networkFailure,
  type OutgoingFile,
  type Platform,
  pauseAfter,
  type Receiver,
  TooMuch,
  withPatience,
} from './platform.ts'
import { fromTelegram, restWithin, sentTogether } from './telegram-messages.ts'

const PUBLIC_API = 'https://api.telegram.org'
const POLL_SECONDS = 30
const ANSWER_MS = 20_000
const UPLOAD_MS = 120_000
const LARGEST_PHOTO = 10 * 1024 * 1024

const MOST_LOOKS = 5
/** A program that was killed may leave one poll behind. */
const CONFLICTS = { most: 3, withinMs: 60_000 }

class InUse extends Error {
  readonly isWebhook: boolean

  constructor(isWebhook: boolean) {
    super(
      isWebhook
        ? 'Another program has this bot’s messages sent to it. Stop and start the bot here to take them back.'
        : 'Another program receives this bot’s messages. End it there, then start the bot here again.',
    )
    this.isWebhook = isWebhook
  }
}

/** A group that has grown has a new id. */
class Moved extends Error {
  readonly to: string

  constructor(to: string) {
    super('Telegram gave this group another id.')
    this.to = to
  }
}

/** Telegram did nothing, and would do nothing if it were asked again. */
class Refused extends Error {}

class TokenRefused extends Error {
  constructor() {
    super('Telegram refused the token (401 Unauthorized).')
  }
}

/** The library names the signal of a package that Node doesn't need. */
type Signal = Parameters<Api['getMe']>[0]

export class Telegram implements Platform {
  readonly limits = { text: 4096, caption: 1024, upload: 50 * 1024 * 1024 }
  readonly showsMarkdown = false
  readonly #host: Host
  readonly #root: string
  readonly #api: Api
  ownName: string | undefined
  #offset: number | undefined

  constructor(host: Host) {
    this.#host = host
    this.#root = (host.env.TELEGRAM_API_BASE?.trim() || PUBLIC_API).replace(/\/+$/, '')
    this.#api = new Api(host.token, { apiRoot: this.#root, fetch: fetchPatiently })
    this.#offset = typeof host.position === 'number' ? host.position : undefined
  }

  async start(): Promise<void> {
    // The token becomes part of every address.
    if (!/^[\w:-]+$/.test(this.#host.token)) throw new TokenRefused()
    const me = await this.#call(signal => this.#api.getMe(signal))
    this.ownName = me.first_name
    // What this brings is asked for again, since a disk without room for it is no reason to stay off.
    await this.#updates(0).catch(async error => {
      // Another program may have left it long ago, and couldn't be ended any more. One that set it lately keeps it, until
      // the person wants the bot here.
      if (!(error instanceof InUse && error.isWebhook && this.#host.takesOver)) throw error
      await this.#call(signal => this.#api.deleteWebhook({}, signal))
      await this.#updates(0)
    })
    void this.#keepPolling(me)
  }

  async #keepPolling(me: UserFromGetMe): Promise<void> {
    const { signal, troubled } = this.#host
    let conflicts: number[] = []
    for (let failures = 0; !signal.aborted; ) {
      try {
        // After a failure without waiting for news, so that it is soon known that Telegram is back.
        await this.#poll(me, failures > 0 ? 0 : POLL_SECONDS)
        failures = 0
        troubled(null)
      } catch (error) {
        if (signal.aborted) return
        if (error instanceof InUse) {
          conflicts = [...conflicts.filter(time => Date.now() - time < CONFLICTS.withinMs), Date.now()]
          if (conflicts.length >= CONFLICTS.most) return this.#host.failed(error)
        } else troubled(error as Error)
        if (error instanceof TokenRefused) return this.#host.failed(error)
        if (failures === 0) this.#host.warn(error)
        // Asked sooner, Telegram only has it wait longer.
        const least = error instanceof TooMuch ? error.waitMs : 0
        await wait(Math.max(pauseAfter(failures++), least), undefined, { signal }).catch(() => {})
      }
    }
  }

  #updates(timeout: number) {
    const asked = { offset: this.#offset, timeout, allowed_updates: ['message' as const] }
    return this.#call(signal => this.#api.getUpdates(asked, signal), timeout * 1000 + ANSWER_MS)
  }

  /** What isn't confirmed yet comes again, with what was still on its way. */
  async #wholeUpdates(timeout: number) {
    let updates = await this.#updates(timeout)
    for (let looks = 0; looks < MOST_LOOKS; looks++) {
      const messages = updates.flatMap(({ message }) => message ?? [])
      if (messages.length === 0) break
      const pause = Math.max(...sentTogether(messages).map(parts => restWithin(parts.at(-1)!)))
      await wait(pause, undefined, { signal: this.#host.signal })
      const count = updates.length
      updates = await this.#updates(0)
      if (updates.length === count) break
    }
    return updates
  }

  async #poll(me: UserFromGetMe, timeout: number): Promise<void> {
    const updates = await this.#wholeUpdates(timeout)
    const messages = updates.flatMap(({ message }) => message ?? [])
    this.#host.signal.throwIfAborted()
    for (const { chat, migrate_to_chat_id: to } of messages) if (to) this.#host.moved(`${chat.id}`, `${to}`)
    const last = updates.at(-1)
    // With nothing left to confirm no offset is needed, and after a quiet week Telegram counts from anywhere.
    const offset = last && last.update_id + 1
    this.#host.receive(
      sentTogether(messages).flatMap(parts => fromTelegram(parts, me) ?? []),
      offset,
    )
    this.#offset = offset
  }

  async download({ source }: IncomingFile, signal: AbortSignal): Promise<Response> {
    const { file_path } = await this.#call(limit => this.#api.getFile(source, limit))
    return fetch(`${this.#root}/file/bot${this.#host.token}/${file_path}`, { signal }).catch(error => {
      throw networkFailure('Telegram', error)
    })
  }

  async sendText(to: Receiver, text: string): Promise<string> {
    const sent = await this.#send(to, (chatId, signal) => this.#api.sendMessage(chatId, text, fieldsOf(to), signal))
    return String(sent.message_id)
  }

  async sendFile(to: Receiver, { name, data }: OutgoingFile, caption: string): Promise<string> {
    const isPhoto = /\.(png|jpe?g|webp)$/i.test(name) && data.length <= LARGEST_PHOTO
    const method = isPhoto ? 'sendPhoto' : /\.(ogg|oga|opus|mp3|m4a)$/i.test(name) ? 'sendVoice' : 'sendDocument'
    const fields = { ...fieldsOf(to), ...(caption && { caption }) }
    // The name stands bare in a header of the form.
    const file = () => new InputFile(data, name.replace(/[\r\n";]/g, '_'))
    const sendAs = (method: 'sendPhoto' | 'sendVoice' | 'sendDocument') =>
      this.#send<Message>(to, (chatId, signal) => this.#api[method](chatId, file(), fields, signal), UPLOAD_MS)
    const sent = await sendAs(method).catch(error => {
      // It may be too long for a picture, or its receiver takes no voice messages. Any file goes as a document.
      if (!(error instanceof Refused) || method === 'sendDocument') throw error
      return sendAs('sendDocument')
    })
    return String(sent.message_id)
  }

  async react(to: Receiver, messageId: string, emoji: string, remove: boolean): Promise<void> {
    // Telegram knows its few emoji without the mark for their coloured form.
    const reaction = { type: 'emoji', emoji: emoji.replaceAll('\uFE0F', '') } as ReactionTypeEmoji
    await this.#send(to, (chatId, signal) =>
      this.#api.setMessageReaction(chatId, Number(messageId), remove ? [] : [reaction], {}, signal),
    )
  }

  async #send<Result>(
    to: Receiver,
    request: (chatId: string, signal: Signal) => Promise<Result>,
    limitMs?: number,
  ): Promise<Result> {
    const sendTo = (id: string) => withPatience(to, () => this.#call(limit => request(id, limit), limitMs))
    return sendTo(to.chatId).catch(error => {
      if (!(error instanceof Moved)) throw error
      this.#host.moved(to.chatId, error.to)
      return sendTo(error.to)
    })
  }

  async #call<Result>(request: (signal: Signal) => Promise<Result>, limitMs = ANSWER_MS): Promise<Result> {
    const limit = new AbortController()
    const timer = setTimeout(() => limit.abort(), limitMs)
    try {
      return await request(AbortSignal.any([this.#host.signal, limit.signal]) as unknown as Signal)
    } catch (error) {
      throw inOurWords(error)
    } finally {
      clearTimeout(timer)
    }
  }
}

const fieldsOf = ({ threadId, answers }: Receiver) => ({
  ...(threadId && { message_thread_id: Number(threadId) }),
  // The question may be deleted by now.
  ...(answers && { reply_parameters: { message_id: Number(answers), allow_sending_without_reply: true } }),
})

function inOurWords(error: unknown): Error {
  if (!(error instanceof GrammyError))
    return networkFailure('Telegram', error instanceof HttpError ? error.error : error)
  // What doesn't have the form of a token is answered with "Not Found".
  if (error.error_code === 401 || error.error_code === 404) return new TokenRefused()
  if (error.error_code === 409) return new InUse(/webhook/i.test(error.description))
  if (error.parameters.migrate_to_chat_id) return new Moved(`${error.parameters.migrate_to_chat_id}`)
  if (error.parameters.retry_after !== undefined) return new TooMuch('Telegram', error.parameters.retry_after * 1000)
  if (error.error_code >= 500) return new NoAnswer('Telegram did not answer properly (network).')
  return new Refused(`Telegram refused: ${error.description}`)
}
