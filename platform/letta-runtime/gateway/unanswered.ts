// Whoever writes to a bot hears when the answer takes long, and when none will come. Never why: that is the person's.
import { fieldsOf } from '../../../ground/is-record.ts'
import { PUT_OFF, STOPPED } from '../channel-reminder.ts'
import type { Channel } from './channel.ts'
import { isStillHeard } from './destination.ts'
import type { Origin, Patience } from './platforms/platform.ts'

const NO_ANSWER = 'Your message couldn’t be answered. Please try again later.'
/** Several questions of a sender may end at once. */
const ONCE_IN_MS = 60_000
/** Then nobody waits for a word about it any more. The bot may have been off for long. */
const FORGOTTEN_MS = 7 * 86_400_000

export class Unanswered {
  readonly #channels: Channel[]
  /** Endless while the words wait for a network. */
  readonly #toldAt = new Map<string, number>()
  /** Questions whose sender is just being told, perhaps once there is a network again. */
  readonly #beingTold = new Set<string>()
  /** Questions whose answer is on its way, and whether nothing else will come. */
  readonly #onTheWay = new Map<string, boolean>()

  constructor(channels: Channel[]) {
    this.#channels = channels
  }

  /** Something is sent to whoever asked. Gives what is to be told whether it left. */
  answers({ origin }: { origin?: unknown }): ((hasLeft: boolean) => void) | null {
    const about = origin as Origin
    const asked = this.#channelOf(about)?.asked
    if (!asked?.settle(about)) return null
    const key = JSON.stringify(about)
    this.#onTheWay.set(key, false)
    return hasLeft => {
      const wasLast = this.#onTheWay.get(key)
      this.#onTheWay.delete(key)
      if (hasLeft) return
      asked.reopen(about)
      if (wasLast) this.#end(about)
    }
  }

  /** What the runtime says of somebody's message. */
  note({ origin, state }: { origin: unknown; state: string }): void {
    const about = fieldsOf(origin) as unknown as Origin
    const asked = this.#channelOf(about)?.asked
    if (!asked || !this.#hasBot(about)) return
    if (state === 'waits') {
      if (asked.putOff(about)) void this.#tell(about, PUT_OFF)
    } else if (state === 'unfinished') asked.reopen(about, { isBegun: true })
    else if (state === 'unanswered') this.#end(about)
    else asked.settle(about)
  }

  /** `held`: what the runtime still answers. The rest ended with an earlier one, or while nobody listened. */
  settleLeft(held: Origin[]): void {
    const known = new Set(held.map(origin => JSON.stringify(origin)))
    for (const { asked, bot } of this.#channels) {
      for (const { origin } of asked.all) {
        if (known.has(JSON.stringify(origin)) || bot(origin.accountId)?.isPassingOn(origin)) continue
        this.#end(origin)
      }
    }
  }

  /** Nothing more comes than what is on its way. */
  #end(origin: Origin): void {
    if (!this.#hasBot(origin)) return
    const { asked } = this.#channelOf(origin)!
    const key = JSON.stringify(origin)
    if (this.#onTheWay.has(key)) return void this.#onTheWay.set(key, true)
    const question = asked.find(origin)
    if (!question || question.isSettled || this.#beingTold.has(key)) return
    this.#beingTold.add(key)
    void this.#tellOnce(origin).then(isTold => {
      this.#beingTold.delete(key)
      // Otherwise the bot's next start tells them.
      if (isTold) asked.settle(origin, { isTold })
    })
  }

  /** The question of a bot that is stopped stays open until somebody can be told again. */
  #hasBot = (origin: Origin) => this.#channelOf(origin)?.bot(origin.accountId) !== undefined

  #channelOf = (origin: Origin | undefined) => this.#channels.find(({ id }) => id === origin?.channel)

  /** What a sender had asked by then is told with it; whoever tries again later has to hear of that as well. */
  async #tellOnce(origin: Origin): Promise<boolean> {
    for (const [key, at] of this.#toldAt) if (Date.now() - at >= ONCE_IN_MS) this.#toldAt.delete(key)
    const key = `${origin.accountId} ${origin.chatId} ${origin.threadId} ${origin.senderId}`
    const { at: askedAt = 0, isBegun } = this.#channelOf(origin)!.asked.find(origin) ?? {}
    if (askedAt <= Math.max(this.#toldAt.get(key) ?? 0, Date.now() - FORGOTTEN_MS)) return true
    this.#toldAt.set(key, Number.POSITIVE_INFINITY)
    const isTold = await this.#tell(origin, isBegun ? STOPPED : NO_ANSWER, { leftMs: FORGOTTEN_MS })
    this.#toldAt.set(key, isTold ? Date.now() : 0)
    return isTold
  }

  /** False when that has to wait for the next start of the bot. */
  async #tell(origin: Origin, words: string, patience?: Patience): Promise<boolean> {
    const { accountId, chatId, threadId, chatType, messageId } = origin
    const channel = this.#channelOf(origin)!
    // Whoever was shut out hears nothing more. The chat may have gone to another companion.
    const [route] = channel.routes.ofChat(accountId, chatId)
    if (!route || !isStillHeard(this.#channels, route.agentId, origin)) return true
    const answers = chatType === 'direct' ? undefined : messageId
    const to = { chatId: channel.routes.idNow(accountId, chatId), threadId, answers, patience }
    return (await channel.bot(accountId)?.tell(to, words)) ?? false
  }
}
