// One bot from its start to its stop: its platform, and the messages that wait for the runtime.
import { setTimeout as wait } from 'node:timers/promises'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import { BUSY_ELSEWHERE, PUT_OFF } from '../channel-reminder.ts'
import { failureText } from '../system/failure-text.ts'
import type { Inbox } from './kept/inbox.ts'
import type { Host, Incoming, Platform, Receiver } from './platforms/platform.ts'

/** A command is answered within 30 s. */
const START_MS = 25_000
const RETRY_MS = [1_000, 5_000, 15_000, 60_000, 300_000]
const BUSY_CHECK_MS = 4_000
const UNDELIVERED = 'Your message couldn’t be passed on. Please try again later.'

export interface BotParts extends Pick<Host, 'token' | 'env' | 'takesOver' | 'directChats' | 'moved'> {
  /** Of the platform, for people. */
  name: string
  inbox: Inbox
  open(host: Host): Promise<Platform>
  /** False for what is surely not for the bot, and so needn't be written down. */
  mayHear(message: Incoming): boolean
  /** `again`: the runtime may have it already. */
  deliver(bot: Bot, message: Incoming, again: boolean): Promise<void>
}

export class Bot {
  /** Fails when the start does. */
  readonly started: Promise<Platform>
  readonly #parts: BotParts
  readonly #ending = new AbortController()
  readonly #orders = new Map<string, OneAtATime>()
  #isUp = false
  #isFinishing = false
  /** Why it doesn't answer though nobody stopped it. */
  #problem: string | null = null

  constructor(parts: BotParts) {
    this.#parts = parts
    this.started = this.#start()
    for (const message of parts.inbox.waiting) this.#passOn(message, true)
  }

  get signal(): AbortSignal {
    return this.#ending.signal
  }

  get running(): boolean {
    return this.#isUp && !this.signal.aborted
  }

  get problem(): string | null {
    return this.#problem
  }

  /** What waits stays on disk for the next start. */
  stop(reason?: Error): void {
    if (this.signal.aborted) return
    if (reason) this.#problem = this.#inWords(reason)
    this.#ending.abort(reason ?? new Error('The bot was stopped.'))
    this.#parts.inbox.save()
  }

  /** Passes nothing further on, and completes when what was on its way has arrived. What comes meanwhile waits on disk. */
  async finish(): Promise<void> {
    this.#isFinishing = true
    await Promise.all([...this.#orders.values()].map(order => order.idle()))
  }

  warn = (error: unknown): void => {
    if (this.signal.aborted) return
    console.error(`${this.#parts.name} bot: ${this.#inWords(error)}`)
  }

  #inWords = (error: unknown) => failureText(error).replaceAll(this.#parts.token, '[token]')

  /** Whether the runtime may not have the message yet. */
  isPassingOn = (message: { chatId: string; messageId: string }) =>
    this.#parts.inbox.waiting.some(({ chatId, id }) => id === message.messageId && chatId === message.chatId)

  /** Work under the same key is done one after another. */
  async inOrder<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    const order = this.#orders.get(key) ?? new OneAtATime()
    this.#orders.set(key, order)
    return order.run(work)
  }

  /** Words of the gateway's own; a failure is only logged. False when the bot ended before they had left. */
  async tell({ chatId, threadId, answers, patience }: Omit<Receiver, 'signal'>, text: string): Promise<boolean> {
    const { signal } = this
    try {
      signal.throwIfAborted()
      const platform = await this.started
      await platform.sendText({ chatId, threadId, answers, patience, signal }, text)
      return true
    } catch (error) {
      this.warn(error)
      return !signal.aborted
    }
  }

  async #start(): Promise<Platform> {
    const { name, token, env, takesOver, inbox, open, mayHear, directChats, moved } = this.#parts
    const { signal, warn } = this
    const timer = setTimeout(() => this.stop(new Error(`${name} did not answer (network: ETIMEDOUT).`)), START_MS)
    const receive: Host['receive'] = (messages, position) => {
      if (signal.aborted) return
      for (const message of inbox.add(messages.filter(mayHear), position)) this.#passOn(message, false)
    }
    // After a stop the file is the next bot's.
    const savePosition = () => {
      if (!signal.aborted) inbox.save()
    }
    const troubled = (error: Error | null) => {
      this.#problem = error && this.#inWords(error)
    }
    const failed = (error: Error) => {
      warn(error)
      this.stop(error)
    }
    try {
      const platform = await open({
        ...{ token, env, takesOver, signal, position: inbox.position },
        ...{ receive, savePosition, directChats, moved, warn, troubled, failed },
      })
      signal.throwIfAborted()
      await unlessAborted(platform.start(), signal)
      this.#isUp = true
      inbox.save()
      return platform
    } catch (error) {
      this.stop(error as Error)
      throw error
    } finally {
      clearTimeout(timer)
    }
  }

  #passOn(message: Incoming, again: boolean): void {
    this.inOrder(`in ${message.chatId} ${message.threadId}`, async () => {
      await this.started
      if (this.#isFinishing) return
      await this.#deliverPatiently(message, again)
      if (!this.signal.aborted) this.#parts.inbox.remove(message)
    }).catch(this.warn)
  }

  async #deliverPatiently(message: Incoming, again: boolean): Promise<void> {
    const { signal } = this
    const isAwaited = message.addressed && !message.fromBot
    let busyChecks = 0
    for (let tries = 0; ; ) {
      signal.throwIfAborted()
      try {
        return await this.#parts.deliver(this, message, again || tries + busyChecks > 0)
      } catch (error) {
        signal.throwIfAborted()
        const failure = failureText(error)
        if (failure === BUSY_ELSEWHERE) {
          // Perhaps it waits for the person there, who comes back in the evening.
          if (++busyChecks === 6 && isAwaited) await this.tell(message, PUT_OFF)
          await wait(BUSY_CHECK_MS, undefined, { signal })
          continue
        }
        this.warn(`A message could not be passed on: ${failure}`)
        // A companion or a chat that is gone doesn't come back.
        if (tries >= RETRY_MS.length || /\bnot found\b/i.test(failure)) break
        await wait(RETRY_MS[tries++], undefined, { signal })
      }
    }
    if (isAwaited) await this.tell(message, UNDELIVERED)
  }
}
