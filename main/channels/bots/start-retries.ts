// A bot that should run and didn't start, mostly for want of a network, is tried again until it does.

import { messageOf } from '../../../ground/message-of.ts'
import { withoutBotContext } from '../gateway/bot-queue.ts'
import { boundAgentId } from './account-view.ts'
import { freshAccount } from './accounts.ts'
import type { BotAddress, Bots } from './bots.ts'
import { channelPermissionPatch } from './permission-mode.ts'
import { startCannotSucceed } from './start-failures.ts'

/** The last repeats. */
const START_RETRY_MS = [30_000, 60_000, 120_000, 300_000]

/**
 * Holds at most one waiting try per account. `#cancels` and the shared `startRetries` change
 * together: one calls the timer off, the other holds the time it is due.
 */
export class StartRetries {
  readonly #bots: Bots
  readonly #cancels = new Map<string, () => void>()

  constructor(bots: Bots) {
    this.#bots = bots
  }

  scheduleStartRetry(bot: BotAddress, connection: string, attempt: number, error: unknown): void {
    const { channel_id, account_id } = bot
    this.#cancels.get(account_id)?.()
    this.#cancels.delete(account_id)
    this.#bots.startRetries.delete(account_id)
    // Stands after the clean-up, so that a failure for good also calls off the try that was
    // waiting.
    if (startCannotSucceed(error)) return
    const retry = () => {
      // The timer has fired, so both entries go before the try begins; a failure that may pass
      // puts new ones in.
      this.#cancels.delete(account_id)
      this.#bots.startRetries.delete(account_id)
      withoutBotContext(() => this.#retryStart(bot, connection)).catch(failure => {
        console.warn(`[channels] couldn't start ${channel_id} bot ${account_id}, will try again: ${messageOf(failure)}`)
        this.scheduleStartRetry(bot, connection, attempt + 1, failure)
      })
    }
    // `attempt` counts from 0: 0 waits 30 seconds, 1 waits 60, and 7 is held to index 3, which is
    // 300 seconds.
    const delay = START_RETRY_MS[Math.min(attempt, START_RETRY_MS.length - 1)]!
    this.#cancels.set(account_id, this.#bots.clock.after(delay, retry))
    this.#bots.startRetries.set(account_id, this.#bots.clock.now() + delay)
  }

  cancelStartRetries(): void {
    for (const cancel of this.#cancels.values()) cancel()
    this.#cancels.clear()
    this.#bots.startRetries.clear()
  }

  #retryStart(bot: BotAddress, connection: string): Promise<void> {
    const bots = this.#bots
    const { records } = bots
    const { channel_id, account_id } = bot
    const wantedBy = () =>
      records.connectionKey() === connection && records.get(account_id)?.wanted ? records.ownerHere(account_id) : null
    return bots.withBot(account_id, async () => {
      const account = wantedBy() && (await freshAccount(bots, bot))
      // Asked a second time, because the bot may have been switched off or the connection changed
      // while the account was fetched.
      const owner = wantedBy()
      // Returning resolves the promise, which ends the retries. A bot bound to no companion
      // passes, as the owner fills in; one bound to another companion than its owner doesn't.
      if (!account || !owner || account.running === true || (boundAgentId(account) || owner) !== owner) return
      const patch = { enabled: true, ...channelPermissionPatch(bots, channel_id) }
      await bots.gatewayRequest('channel_account_update', { ...bot, patch })
      await bots.gatewayRequest('channel_account_start', bot)
      console.log(`[channels] ${channel_id} bot ${account_id} started on a later attempt`)
    })
  }
}
