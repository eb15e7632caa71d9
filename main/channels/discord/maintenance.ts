// Every few seconds new Discord channels get their routes, and mutes are kept in force.
import { every } from '../../system/every.ts'
import { withoutBotContext } from '../gateway/bot-queue.ts'
import { applyChatMode } from './chat-modes.ts'
import type { DiscordBots } from './discord-bots.ts'
import { syncListening } from './listening.ts'

const EVERY_MS = 5_000

export class DiscordMaintenance {
  readonly #bots: DiscordBots
  /** A task that still waits or runs isn't queued a second time. */
  readonly #underWay = new Set<string>()
  /**
   * Holds the last error text per key, so a failure that repeats every five seconds is printed
   * once; a success deletes it, and the same failure later is printed again.
   */
  readonly #lastWarning = new Map<string, string>()
  #isWatching = false

  constructor(bots: DiscordBots) {
    this.#bots = bots
  }

  /** For a gateway that has just come up. */
  restart(): void {
    this.#bots.reader.forgetListings()
    this.#maintain()
    this.watch()
  }

  watch(): void {
    if (this.#isWatching) return
    this.#isWatching = true
    // The first call may come from within one bot's change. Without this the timer's later rounds
    // would carry that context, and asking for another bot while the change is active would throw.
    withoutBotContext(() => every(this.#bots.clock, EVERY_MS, () => this.#maintain()))
  }

  #maintain(): void {
    const bots = this.#bots
    for (const accountId of Object.keys(bots.settings.channelChatModes())) {
      void this.#run(`mode:${accountId}`, accountId, () => applyChatMode(bots, accountId))
    }
    for (const accountId of bots.settings.discordMutedChannels()) {
      void this.#run(`mute:${accountId}`, accountId, () => syncListening(bots, accountId))
    }
  }

  async #run(key: string, accountId: string, task: () => Promise<void>): Promise<void> {
    const { records, reader, withBot } = this.#bots
    if (this.#underWay.has(key)) return
    // Marked before the wait in `withBot`, so rounds that pass during a long change add nothing.
    this.#underWay.add(key)
    try {
      await withBot(accountId, async () => {
        // Tested inside `withBot`, as owner, `wanted` and the known bot account may have changed
        // during the wait.
        if (records.ownerHere(accountId) && records.get(accountId)?.wanted && reader.botAccount(accountId)) await task()
      })
      this.#lastWarning.delete(key)
    } catch (error) {
      if (this.#lastWarning.get(key) !== String(error)) console.warn(`[channels] ${error}`)
      this.#lastWarning.set(key, String(error))
    } finally {
      this.#underWay.delete(key)
    }
  }
}
