// Changes to one bot run one after another, in the order in which they were asked for.
import { AsyncLocalStorage } from 'node:async_hooks'

/** Follows a change through all its steps, also those that it doesn't wait for; they are on their own once it has ended. */
const held = new AsyncLocalStorage<{ accountId: string; active: boolean } | undefined>()

/** For work that belongs to no bot, whichever bot's change set it off. */
export const withoutBotContext = <Result>(work: () => Result): Result => held.run(undefined, work)

export type WithBot = <Result>(accountId: string, work: () => Promise<Result> | Result) => Promise<Result>

export function botQueue(): WithBot {
  const queues = new Map<string, Promise<unknown>>()

  return async (accountId, work) => {
    const holder = held.getStore()
    if (accountId === '' || (holder?.active && holder.accountId === accountId)) return work()
    if (holder?.active) {
      throw new Error(
        `A change to bot ${holder.accountId} must not wait for bot ${accountId}: two bots at once could deadlock.`,
      )
    }
    const context = { accountId, active: true }
    const result = (queues.get(accountId) ?? Promise.resolve()).then(async () => {
      try {
        return await held.run(context, work)
      } finally {
        context.active = false
      }
    })
    const forget = () => queues.get(accountId) === tail && queues.delete(accountId)
    const tail: Promise<unknown> = result.then(forget, forget)
    queues.set(accountId, tail)
    return result
  }
}
