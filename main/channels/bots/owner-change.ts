// Gives a bot to a companion: claimed, moved, or put right after a move that was cut off. It is off before its owner
// changes, and a move is on record before its steps, so whatever stops it leaves a way to finish or undo it.

import type { ChannelAccount } from '../../../bridge/records/channels.ts'
import type { BotReassignPreview, Reassignment } from '../../../bridge/requests/channels.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { boundAgentId, toAccount } from './account-view.ts'
import { findAccount, freshAccount } from './accounts.ts'
import { type BotTransfer, UNFINISHED_MOVE } from './bot-records.ts'
import { addressOf, type BotAddress, type Bots, mainChatOf } from './bots.ts'
import { channelPermissionPatch, takesChannelPermissionMode } from './permission-mode.ts'
import { accountRoutes, assertChatsCanMove, type GatewayRoute } from './routes.ts'
import { friendlyChannelError } from './start-failures.ts'
import { stopAndDisable } from './switching.ts'

/**
 * Runs each change of owner inside the bot's turn in withBot: test the records, stop the bot, bind
 * it at the gateway, then write down the new owner. A claim changes the binding alone and so
 * refuses a bot with chats of other companions. A move also leads every chat over through
 * pointBotAt, under a transfer record that is cleared last. While that record stands, claims and
 * new moves are refused, and resumeChannelBotMove is the way on in either direction.
 */
const NO_COMPANION = 'No companion was named for this bot.'

/** It is left switched off. */
export async function claimChannelBot(bots: Bots, bot: BotAddress, agentId: string): Promise<ChannelAccount> {
  const { records } = bots
  const { channel_id, account_id } = bot
  if (!agentId) throw new Error(NO_COMPANION)
  if (!account_id) throw new Error("Which bot to claim wasn't named. Reopen Channels and try again.")
  // Tested here to fail without waiting, again once the bot's turn comes, and a third time after
  // the gateway was read, because the records may have changed during each wait.
  assertClaimable(bots, account_id, agentId)
  return bots.withBot(account_id, async () => {
    assertClaimable(bots, account_id, agentId)
    const account = await findAccount(bots, bot, agentId)
    if (!account) throw new Error('That bot is no longer set up here.')
    // The gateway can have the bot bound to a companion while the records name no owner. A bot
    // bound to nobody, or to the claimant already, passes.
    if (account.boundAgentId && account.boundAgentId !== agentId) {
      throw new Error(
        "This bot's messages go to another companion, so claiming it here would split it in two: its chats would stay with that companion while anything new came here. Claim it for the companion it answers as now, then move it to this one — moving brings its chats with it.",
      )
    }
    // Claiming leaves the routes as they are, so one that leads to another companion would stay
    // there.
    assertNoForeignChats(await accountRoutes(bots, bot), agentId)
    assertClaimable(bots, account_id, agentId)
    // Set before the stop, so that even if stopping fails the records no longer ask for the bot to
    // run.
    records.change(account_id, { wanted: false })
    await stopBeforeOwnerChange(bots, bot, 'claimed')
    await bots.gatewayRequest('channel_account_bind', { ...bot, runtime: mainChatOf(agentId) })
    // The binding is read back rather than assumed. The comparisons with false are strict, so an
    // account that is gone or doesn't say whether it is on fails as well.
    const bound = await freshAccount(bots, bot)
    const isOff = bound?.running === false && bound.enabled === false
    if (!isOff || bound.channel_id !== channel_id || boundAgentId(bound) !== agentId) {
      throw new Error("The stopped bot's binding wasn't confirmed, so it hasn't been claimed.")
    }
    // Written last: a failure in an earlier step leaves the recorded owner as it was, and the
    // claim can be made again.
    records.setBotOwner(account_id, agentId, { channelId: channel_id, wanted: false, transfer: null })
    return toAccount(bots, bound, agentId)
  })
}

/**
 * An owner equal to the claimant passes, so a companion may claim its own bot again.
 */
function assertClaimable({ records }: Bots, accountId: string, agentId: string): void {
  const owner = records.botOwner(accountId)
  if (owner.transfer) throw new Error(UNFINISHED_MOVE)
  records.assertNotElsewhere(accountId)
  if (owner.agentId && owner.agentId !== agentId) {
    throw new Error(
      'This bot already belongs to another companion. Reassign it instead, so its existing chats move with it.',
    )
  }
}

function assertNoForeignChats(routes: GatewayRoute[], agentId: string): void {
  const foreign = routes.filter(route => route.agent_id !== agentId)
  if (foreign.length === 0) return
  // Counts companions, not chats: three foreign chats, two with one companion and one with
  // another, give "3 chats going to other companions".
  const others = new Set(foreign.map(route => route.agent_id)).size > 1 ? 'other companions' : 'another companion'
  const [chats, those, belong, the, them, reach] =
    foreign.length === 1
      ? ['a chat', 'that chat', 'that chat belongs', 'the chat', 'it', 'it reaches']
      : [`${foreign.length} chats`, 'those chats', 'those chats belong', 'the chats', 'them', 'they reach']
  throw new Error(
    `This bot already has ${chats} going to ${others}, so claiming it here would leave ${those} answering as someone else. Claim it for the companion ${belong} to and then move it here, which brings ${the} along — or disconnect ${them} first, from the Channels page of the companion ${reach}.`,
  )
}

export async function previewChannelBotReassign(
  bots: Bots,
  bot: BotAddress,
  toAgentId: string,
): Promise<BotReassignPreview> {
  const { records } = bots
  const { channel_id: channelId, account_id: accountId } = bot
  if (!toAgentId) throw new Error(NO_COMPANION)
  // reassignChannelBot calls this while it already holds the same bot's turn, so withBot must let
  // such a nested call through; if it queued it, the move would wait for itself.
  return bots.withBot(accountId, async () => {
    const { agentId: fromAgentId, transfer } = records.botOwner(accountId)
    if (transfer) throw new Error(UNFINISHED_MOVE)
    if (!fromAgentId) {
      throw new Error(
        "This bot isn't assigned to a companion yet, so there's nothing to move. Claim it for a companion instead.",
      )
    }
    if (fromAgentId === toAgentId) throw new Error('That bot already belongs to this companion.')
    records.assertHere(accountId)
    const connection = records.connectionKey()
    const routes = await accountRoutes(bots, bot)
    assertChatsCanMove(routes)
    // Chats outside a main chat lose their conversation in the move. With five routes of which two
    // are on 'default', movingRoutes is 5 and resetChats is 3.
    const resetChats = routes.filter(route => route.conversation_id !== 'default').length
    // Taken from what the records want, not from what the gateway is doing now; a bot without a
    // record counts as not running.
    const running = records.get(accountId)?.wanted === true
    return {
      channelId,
      accountId,
      fromAgentId,
      toAgentId,
      connection,
      movingRoutes: routes.length,
      resetChats,
      running,
    }
  })
}

/** `input` holds the owner and the connection that the person was shown. */
export function reassignChannelBot(bots: Bots, input: Reassignment): Promise<ChannelAccount> {
  const { channelId, accountId, fromAgentId, toAgentId, connection } = input
  const bot = addressOf(channelId, accountId)
  return bots.withBot(accountId, async () => {
    // Repeats all the tests of the preview at the moment of the move. Its running value must be
    // taken before the stop, since the steps below record the bot as not wanted.
    const preview = await previewChannelBotReassign(bots, bot, toAgentId)
    if (preview.fromAgentId !== fromAgentId || preview.connection !== connection) {
      throw new Error(
        'This bot has changed since you were shown that: it belongs to someone else now, or Tallowmere is connected somewhere else. Reopen Channels and look again before moving it.',
      )
    }
    await stopBeforeOwnerChange(bots, bot, 'moved')
    // Asked again after the stop, because chats may have been added while the bot was still
    // answering.
    assertChatsCanMove(await accountRoutes(bots, bot))
    const startedAt = new Date(bots.clock.now()).toISOString()
    const transfer: BotTransfer = { fromAgentId, toAgentId, stage: 'bind', startedAt }
    // Nothing has been bound yet, so the old owner still holds the bot. If a later step up to the
    // final setBotOwner fails, this record stays behind and can be finished or undone.
    markTransfer(bots, accountId, fromAgentId, transfer)
    await pointBotAt(bots, bot, toAgentId, transfer)
    // Clears the transfer before the bot is started: if the start fails, the move is still
    // complete and the bot is merely off, with nothing to resume.
    bots.records.setBotOwner(accountId, toAgentId, { connection, wanted: preview.running, transfer: null })
    if (preview.running) await switchBackOn(bots, bot)
    const moved = await findAccount(bots, bot, toAgentId)
    if (!moved)
      throw new Error('The bot moved, but the runtime no longer lists it. Reopen Channels to see where it is.')
    return moved
  })
}

async function switchBackOn(bots: Bots, bot: BotAddress): Promise<void> {
  const { channel_id } = bot
  const patch = { enabled: true, ...channelPermissionPatch(bots, channel_id) }
  await bots.gatewayRequest('channel_account_update', { ...bot, patch }).catch(error => {
    // A channel without a permission mode has no old mode to answer under, so a failed update is
    // passed over and the start is still tried.
    if (!takesChannelPermissionMode(channel_id)) return
    throw new Error(
      `The bot now belongs to the other companion, but it wasn't switched back on: Tallowmere couldn't tell it which permission mode to answer under, so it was left off rather than answering under the one it had before. ${friendlyChannelError(channel_id, error)}`,
    )
  })
  await bots.gatewayRequest('channel_account_start', bot).catch(error => {
    throw new Error(
      `The bot now belongs to the other companion, but it didn't start again: ${friendlyChannelError(channel_id, error)}`,
    )
  })
}

/** Either way all its chats end in a main chat, and it is left switched off. */
export function resumeChannelBotMove(bots: Bots, bot: BotAddress, action: 'finish' | 'undo'): Promise<ChannelAccount> {
  const { records } = bots
  const { account_id } = bot
  return bots.withBot(account_id, async () => {
    const { transfer } = records.botOwner(account_id)
    if (!transfer) throw new Error("There's no unfinished move on this bot.")
    records.assertHere(account_id)
    // For a move from A to B, finish aims at B and undo at A. Both then run the same steps from
    // the beginning, whatever stage was reached.
    const target = action === 'finish' ? transfer.toAgentId : transfer.fromAgentId
    if (!target) {
      throw new Error(
        action === 'undo'
          ? "This bot didn't belong to a companion before the move, so there's nothing to put it back to. Finish the move instead; you can reassign it afterwards."
          : "That unfinished move doesn't say which companion to put the bot with. Reassign it from Channels instead.",
      )
    }
    await stopBeforeOwnerChange(bots, bot, 'moved')
    await pointBotAt(bots, bot, target, transfer)
    // Until this line the transfer stays on record, so a resume that fails can itself be resumed,
    // in the same direction or the other.
    records.setBotOwner(account_id, target, { wanted: false, transfer: null })
    const settled = await findAccount(bots, bot, target)
    if (settled) return settled
    throw new Error('That was sorted out, but the runtime no longer lists the bot. Reopen Channels to see where it is.')
  })
}

async function stopBeforeOwnerChange(bots: Bots, bot: BotAddress, word: 'claimed' | 'moved'): Promise<void> {
  await stopAndDisable(bots, bot).catch(error => {
    // The reason is set inside a sentence that adds its own full stop, so "Timed out." goes in as
    // "Timed out".
    const why = messageOf(error).replace(/\.$/, '')
    throw new Error(`The bot couldn't be switched off, so it hasn't been ${word}: ${why}. Try again in a moment.`)
  })
  // A stop that raised no error isn't proof enough: the account is looked up afterwards, and one
  // that is gone or still running ends the change before anything is bound.
  const account = await findAccount(bots, bot)
  if (!account) throw new Error('That bot is no longer set up here. Reopen Channels to see what is.')
  if (account.running) throw new Error(`The bot is still answering, so it hasn't been ${word}. Try again in a moment.`)
}

/**
 * The holder is whoever the bot is bound to at that point: the old owner before the bind, the
 * target after it.
 */
function markTransfer({ records }: Bots, accountId: string, holder: string, transfer: BotTransfer): void {
  records.setBotOwner(accountId, holder, { owner: 'tallowmere', wanted: false, transfer })
}

/** May be repeated. A conversation belongs to one companion, so every chat goes to the main chat of the new one. */
async function pointBotAt(bots: Bots, bot: BotAddress, target: string, transfer: BotTransfer): Promise<void> {
  const runtime = mainChatOf(target)
  await bots.gatewayRequest('channel_account_bind', { ...bot, runtime })
  // Only the stage and the holder change. Both ends of the move stay as first recorded, even
  // during an undo, so either direction remains open.
  markTransfer(bots, bot.account_id, target, { ...transfer, stage: 'routes' })
  bots.settings.forgetDiscordChatTargets(bot.account_id)
  // The routes are read afresh, so a repeat covers those already led over too and gives them the
  // same target again. If the third of five fails, two have moved and the stage still says
  // 'routes'.
  for (const { chat_id } of await accountRoutes(bots, bot)) {
    await bots.gatewayRequest('channel_route_update', { ...bot, chat_id, runtime })
  }
}
