// Telegram or Discord with all that the gateway keeps of it, and its bots that run.
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { stateFolder } from '../open-store.ts'
import { Bot } from './bot.ts'
import { type Account, Accounts, tokenOf } from './kept/accounts.ts'
import { Asked } from './kept/asked.ts'
import { Inbox } from './kept/inbox.ts'
import { Pairings } from './kept/pairings.ts'
import { Retold } from './kept/retold.ts'
import { Routes } from './kept/routes.ts'
import { mayHear } from './listening.ts'
import { type Host, type Incoming, NotYet, newPatience, withPatience } from './platforms/platform.ts'
import { removeFilesOfBot } from './strangers-files.ts'

/** A platform's library is loaded with its first bot. */
const KINDS = {
  telegram: {
    name: 'Telegram',
    tokenHint: { description: 'From @BotFather in Telegram (send /newbot).', placeholder: '123456:ABC-DEF…' },
    open: async (host: Host) => new (await import('./platforms/telegram.ts')).Telegram(host),
  },
  discord: {
    name: 'Discord',
    tokenHint: { description: 'From the Discord Developer Portal, under Bot, then Reset Token.', placeholder: '' },
    open: async (host: Host) => new (await import('./platforms/discord.ts')).Discord(host),
  },
}

export type ChannelId = keyof typeof KINDS
export const CHANNEL_IDS = Object.keys(KINDS) as ChannelId[]

export interface Arrival {
  channel: Channel
  accountId: string
  bot: Bot
}

type Deliver = (arrival: Arrival, message: Incoming, again: boolean) => Promise<void>

export class Channel {
  readonly id: ChannelId
  readonly kind: (typeof KINDS)[ChannelId]
  readonly accounts: Accounts
  readonly routes: Routes
  readonly pairings: Pairings
  readonly retold: Retold
  readonly asked: Asked
  readonly #folder: string
  readonly #env: NodeJS.ProcessEnv
  readonly #deliver: Deliver
  readonly #bots = new Map<string, Bot>()
  /** How long a bot that found no network is tried. Several calls ask for it before one message leaves, and share that time. */
  readonly #triedUntil = new Map<string, number>()

  constructor(id: ChannelId, root: string, env: NodeJS.ProcessEnv, deliver: Deliver) {
    this.id = id
    this.kind = KINDS[id]
    this.#folder = join(root, id)
    this.#env = env
    this.#deliver = deliver
    this.accounts = new Accounts(this.#folder)
    this.routes = new Routes(this.#folder)
    this.pairings = new Pairings(this.#folder)
    this.retold = new Retold(this.#folder)
    this.asked = new Asked(this.#folder)
  }

  /** The bot while it starts or runs. */
  bot = (accountId: string): Bot | undefined => {
    const bot = this.#bots.get(accountId)
    return bot?.signal.aborted ? undefined : bot
  }

  /** Of one that answers there is none, nor of one that the person stopped. */
  problemOf = (accountId: string): string | null => this.#bots.get(accountId)?.problem ?? null

  isRunning = (accountId: string) => this.bot(accountId)?.running ?? false

  /** `takesOver`: the person wants it here, whatever program had it last. */
  async start(accountId: string, takesOver = false): Promise<void> {
    const token = tokenOf(this.accounts.get(accountId))
    if (!token) throw new Error('This bot is missing a token.')
    const bot = this.bot(accountId) ?? this.#newBot(accountId, token, takesOver)
    this.#bots.set(accountId, bot)
    const { ownName } = await bot.started
    this.#triedUntil.delete(accountId)
    const account = this.accounts.find(accountId)
    if (ownName && account && ownName !== account.ownName) this.accounts.change(accountId, { ownName })
  }

  /** For a companion that has something to send: a bot that found no network is tried for a minute, or until there is one. */
  async startMissing(accountId: string, signal: AbortSignal): Promise<void> {
    const isMissing = () => {
      // Meanwhile the person may have stopped it.
      const bot = this.#bots.get(accountId)
      return bot && !bot.running && (!bot.signal.aborted || bot.signal.reason instanceof NotYet)
    }
    if (!isMissing()) return
    const now = performance.now()
    const until = this.#triedUntil.get(accountId) ?? now + newPatience().leftMs
    this.#triedUntil.set(accountId, until)
    await withPatience({ signal, patience: { leftMs: until - now } }, async () => {
      if (isMissing()) await this.start(accountId)
    })
  }

  #newBot(accountId: string, token: string, takesOver: boolean): Bot {
    return new Bot({
      takesOver,
      name: this.kind.name,
      token,
      env: this.#env,
      inbox: new Inbox(this.#inboxPath(accountId)),
      open: this.kind.open,
      mayHear: message => mayHear(this.accounts.get(accountId).settings, message),
      deliver: (bot, message, again) => this.#deliver({ channel: this, accountId, bot }, message, again),
      moved: (chatId, to) => this.routes.move(accountId, chatId, to),
      directChats: () =>
        this.routes.all.flatMap(route => (route.accountId === accountId && route.senderId ? [route.chatId] : [])),
    })
  }

  stop(accountId: string): void {
    this.#bots.get(accountId)?.stop()
    this.#bots.delete(accountId)
  }

  stopAll(): void {
    for (const accountId of this.#bots.keys()) this.stop(accountId)
  }

  /** The account goes last: what is cut off half-way can be asked for again. */
  remove(accountId: string): void {
    this.stop(accountId)
    this.routes.remove(route => route.accountId === accountId)
    this.pairings.forgetBot(accountId)
    this.retold.forgetBot(accountId)
    this.asked.forgetBot(accountId)
    rmSync(this.#inboxPath(accountId), { force: true })
    removeFilesOfBot(stateFolder(), accountId)
    this.accounts.remove(accountId)
  }

  /** Whether this person's direct messages are answered, as of this moment. */
  admits(account: Account, senderId: string): boolean {
    return account.dmPolicy === 'open' || this.knows(account, senderId)
  }

  /** Whether the person has allowed or approved this very sender. */
  knows({ accountId, allowedUsers = [] }: Account, senderId: string): boolean {
    return allowedUsers.includes(senderId) || this.pairings.approvedOn(accountId).includes(senderId)
  }

  /** Whom the person has named as themselves, while they let that one in. Discord tells who made a bot instead. */
  personOn(account: Account): string | null {
    const { personId } = account
    return this.id === 'telegram' && personId && this.knows(account, personId) ? personId : null
  }

  #inboxPath(accountId: string): string {
    return join(this.#folder, 'inboxes', `${encodeURIComponent(accountId)}.json`)
  }
}
