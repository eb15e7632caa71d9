// Who may send a bot direct messages, and the people who ask to.

import {
  CHANNEL_IDS,
  type ChannelAccess,
  type ChannelAccount,
  type ChannelId,
} from '../../../bridge/records/channels.ts'
import type { ChannelPairing } from '../../../bridge/requests/channels.ts'
import { fieldsOf, listOf, textOf } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { toAccount } from './account-view.ts'
import { findAccount } from './accounts.ts'
import { addressOf, type BotAddress, type Bots, mainChatOf, withOwnedBot } from './bots.ts'
import { approvedSenders, revokeApprovals } from './pairing-store.ts'
import { accountRoutes } from './routes.ts'

/**
 * Compares the new list with the present one, has the gateway save the policy and the list, and
 * takes back approvals so that nobody gets in by an older one. In the other modes whoever goes off
 * the list loses their approval; under "just me" everyone outside the list does.
 */
export function setChannelAccess(
  bots: Bots,
  bot: BotAddress,
  access: ChannelAccess,
  allowedUsers: string[],
  agentId: string,
): Promise<ChannelAccount> {
  return withOwnedBot(bots, bot.account_id, agentId, 'have its access changed', async () => {
    const account = await findAccount(bots, bot)
    const before = account?.allowedUsers ?? []
    const removed = before.filter(id => !allowedUsers.includes(id))
    const isJustMe = access === 'just-me'
    // With "just me" and an empty list, a sole approved person is taken on: approvals of [7] and a
    // list of [] give an allowed list of [7] and the policy `allowlist`.
    const adopted = isJustMe && allowedUsers.length === 0 ? onlyApproved(bots, bot, removed) : []
    const allowed = [...allowedUsers, ...adopted]
    // While nobody is allowed, "just me" goes on pairing: the first who is approved becomes the one.
    const dm_policy = access === 'open' ? 'open' : isJustMe && allowed.length > 0 ? 'allowlist' : 'pairing'
    // Comes before the update, so that approvals which can't be revoked stop the change while the
    // old setting still stands.
    if (!isJustMe && removed.length > 0) await revokeApprovals(bots, bot, id => removed.includes(id))
    // Whoever was approved before may be a friend, and is let in without being taken for the person.
    const person = adopted.length > 0 && { person_id: account?.personId ?? null }
    // Spreading `false` adds nothing, so `person_id` is sent only along with an adopted person,
    // and then with the value that it had, or null.
    const patch = { dm_policy, allowed_users: allowed, ...person }
    const changed = await bots.gatewayRequest('channel_account_update', { ...bot, patch })
    // Recorded once the gateway has taken the patch, and before `toAccount` reads it: while the
    // policy is still `pairing`, this setting alone tells a "just me" bot from an ordinary one.
    bots.settings.setChannelJustMe(bot.account_id, isJustMe)
    if (isJustMe) {
      // Wider than `removed`: someone approved in another mode may not have been on the list at
      // all. The update is already saved by now, so the error has to say so.
      await revokeApprovals(bots, bot, id => !allowed.includes(id)).catch(error => {
        throw new Error(
          `The new setting was saved, but people approved earlier can still message this bot. ${messageOf(error)}`,
        )
      })
    }
    return toAccount(bots, changed.account, agentId)
  })
}

/** The person says which direct chat on Telegram is their own. It lets them in too. */
export function nameOwnChat(bots: Bots, bot: BotAddress, chatId: string, agentId: string): Promise<ChannelAccount> {
  return withOwnedBot(bots, bot.account_id, agentId, 'have its access changed', async () => {
    if (!(await accountRoutes(bots, bot)).some(route => route.chat_id === chatId)) {
      throw new Error('That chat is no longer connected. Reopen Channels to see what is.')
    }
    // The chat is taken out and then put in front, so it stands there once: [5, 7] with chat 7
    // becomes [7, 5].
    const others = ((await findAccount(bots, bot))?.allowedUsers ?? []).filter(id => id !== chatId)
    const patch = { allowed_users: [chatId, ...others], person_id: chatId }
    const { account } = await bots.gatewayRequest('channel_account_update', { ...bot, patch })
    return toAccount(bots, account, agentId)
  })
}

/** The one person who was ever approved is "me", unless they were just taken off the list. */
function onlyApproved(bots: Bots, bot: BotAddress, removed: string[]): string[] {
  try {
    // Two approvals of the same person count as one. With two different people nobody can tell
    // which is "me", so neither is adopted.
    const approved = [...new Set(approvedSenders(bots, bot))]
    return approved.length === 1 && !removed.includes(approved[0]!) ? approved : []
  } catch {
    // If the approvals can't be read, nobody is adopted and the bot goes on pairing.
    return []
  }
}

/**
 * Asks for each bot that the companion owns on this connection; `botsOwnedBy` leaves out one that
 * is being moved. One failed request fails the whole list.
 */
export async function listPairings(bots: Bots, channelId: ChannelId, agentId: string): Promise<ChannelPairing[]> {
  const waitingOn = async (accountId: string) => {
    const { pending } = await bots.gatewayRequest('channel_pairings_list', addressOf(channelId, accountId))
    const declined = bots.settings.declinedPairings()
    return listOf(pending)
      .map(fieldsOf)
      .filter(request => request.account_id === accountId && !declined.includes(textOf(request.code)))
      .map(request => ({
        channelId,
        accountId,
        code: textOf(request.code),
        senderId: textOf(request.sender_id),
        senderName: textOf(request.sender_name) || textOf(request.sender_id),
        chatId: textOf(request.chat_id),
        expiresAt: textOf(request.expires_at) || null,
      }))
  }
  return (await Promise.all(bots.records.botsOwnedBy(agentId).map(waitingOn))).flat()
}

export async function declinePairing({ settings, gatewayRequest }: Bots, code: string): Promise<void> {
  // Written down first: from then on `listPairings` hides the code, even if no channel takes the
  // decline.
  settings.declinePairingCode(code)
  // The gateway keeps a few places for those who ask. On which bot this one did isn't known here.
  await Promise.allSettled(
    CHANNEL_IDS.map(channel_id => gatewayRequest('channel_pairing_decline', { channel_id, code })),
  )
}

export async function approvePairing(bots: Bots, bot: BotAddress, code: string, agentId: string): Promise<void> {
  const { records, settings } = bots
  const { channel_id, account_id } = bot
  if (!account_id) {
    throw new Error(
      "Which bot that request arrived at wasn't named, so it can't be approved. Reopen Channels and try again.",
    )
  }
  await withOwnedBot(bots, account_id, agentId, 'be paired', async () => {
    // Fetched anew, so a code that has been declined or is no longer waiting is refused, whatever
    // the screen still shows.
    const waiting = await listPairings(bots, channel_id, agentId)
    const request = waiting.find(request => request.code === code && request.accountId === account_id)
    if (!request) {
      throw new Error(
        "That request isn't waiting on this bot any more — it may have expired, or been approved already. Reopen Channels to see who's waiting.",
      )
    }
    // The owner may have changed while the list was awaited, so it is looked at again before
    // anything is bound.
    if (records.botOwner(account_id).agentId !== agentId) {
      throw new Error(
        "This bot changed companion while that request was being approved, so nothing was approved. Reopen Channels to see who's waiting now.",
      )
    }
    records.assertBotOwnedBy(account_id, agentId, 'be paired')
    await bots.gatewayRequest('channel_pairing_bind', { ...bot, code, runtime: mainChatOf(agentId) })
    if (!request.senderId || !settings.channelJustMe(account_id)) return
    const allowed = (await findAccount(bots, bot))?.allowedUsers ?? []
    // The new person joins those already allowed. `setChannelAccess` then turns the policy to
    // `allowlist`, and from the next stranger on nobody can ask to pair.
    await setChannelAccess(bots, bot, 'just-me', [...new Set([...allowed, request.senderId])], agentId)
  })
}
