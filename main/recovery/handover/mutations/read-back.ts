// Asks the live system whether a change is in effect. What can't be read is "unknown", never "not-applied".
import type { HandoverOutcome } from '../../../../bridge/records/handover.ts'
import { channelBinding } from '../../../backup/sources/channel-inventory.ts'
import { addressOf } from '../../../channels/bots/bots.ts'
import { approvedSenders } from '../../../channels/bots/pairing-store.ts'
import { accountsOn, type BotId, isOf, ownBotRecord, routesOn, tasksOf } from '../live-system.ts'
import { isInChat } from '../planning/handover-plan.ts'
import { findCopy, hasFields, isPending, scheduleConfig } from '../planning/schedule-copies.ts'
import { only } from '../whole-fields.ts'
import type { HandoverMutation, MutationOf, StepContext } from './mutation.ts'

/** Undefined: it can't be told. */
type Holds = boolean | undefined

/**
 * A read that throws and one that can't decide both end as "unknown". The difference matters to
 * `attempt`: on a repeat it makes a change again only after "not-applied", so a gateway that
 * doesn't answer never leads to a second try.
 */
export async function verify(mutation: HandoverMutation, context: StepContext): Promise<HandoverOutcome> {
  const answer = await holds(mutation, context).catch(() => undefined)
  if (answer === undefined) return 'unknown'
  return answer ? 'applied' : 'not-applied'
}

async function holds(mutation: HandoverMutation, context: StepContext): Promise<Holds> {
  const { fences, live } = context.system
  switch (mutation.kind) {
    case 'fence':
      return fences.isAgentRecoveryFenced(mutation.agentId) === mutation.fenced
    case 'select':
      return live.settings.getSettings().agentId === mutation.agentId
    case 'schedule':
      return scheduleHolds(mutation, context)
    case 'stage-schedule':
    case 'copy-schedule-state':
    case 'configure-schedule':
      return copyHolds(mutation, context)
    default:
      return botHolds(mutation, context)
  }
}

async function scheduleHolds({ id, paused }: MutationOf<'schedule'>, { system, receipt, stage }: StepContext) {
  // Both companions' lists are searched, and the task is then picked by its ID alone.
  const lists = await Promise.all([receipt.source, receipt.target].map(({ agentId }) => tasksOf(system, agentId)))
  const tasks = lists.flat().filter(task => task.id === id)
  // A rollback passes over one that has gone or has fired.
  if (stage === 'rollback' && !tasks.some(isPending)) return true
  const task = only(tasks)
  // With `paused` true, a pending task whose status is "active" gives false, so "not-applied". A
  // task that is no longer pending gives "unknown" here, as only a rollback may pass over it.
  return isPending(task) ? (task?.status === 'paused') === paused : undefined
}

async function copyHolds(mutation: Extract<HandoverMutation, { sourceId: string }>, context: StepContext) {
  const { system, receipt, plan, stage } = context
  const copy = findCopy(receipt, await tasksOf(system, receipt.target.agentId), mutation.sourceId)
  // For staging it is enough that the copy exists. Its fields aren't compared, since
  // `configure-schedule` replaces the inert ones later.
  if (mutation.kind === 'stage-schedule') return copy !== undefined
  if (mutation.kind === 'configure-schedule') {
    return copy !== undefined && hasFields(copy, scheduleConfig(receipt, plan, mutation.sourceId))
  }
  // A copy that was switched on may have fired before it is read back, so "fired" counts as
  // switched on too.
  if (!mutation.paused) return copy?.status === 'active' || copy?.status === 'fired'
  // In a rollback a copy that is no longer pending is as good as paused. On the way forward only
  // "paused" itself counts.
  return copy?.status === 'paused' || (stage === 'rollback' && !isPending(copy))
}

async function botHolds(mutation: Extract<HandoverMutation, BotId>, context: StepContext): Promise<Holds> {
  const { system, stage } = context
  const { settings } = system.live
  const listed = (await accountsOn(system, mutation.channelId)).filter(isOf(mutation))
  // A rollback passes over one that has gone.
  if (stage === 'rollback' && listed.length === 0) return true
  const account = only(listed)
  // Outside a rollback, a bot that the gateway doesn't list leaves the change in doubt, whatever
  // its kind.
  if (!account) return undefined

  switch (mutation.kind) {
    case 'account': {
      const record = ownBotRecord(system, mutation, settings.connectionKey())
      if (!record || typeof account.running !== 'boolean') return undefined
      // The gateway's state and the app's wish must both match. After a stop, `running` false with
      // `wanted` still true is "not-applied"; `bind` asks for the same pair before it moves a bot.
      return account.running === mutation.running && record.wanted === mutation.running
    }
    case 'binding': {
      const { agentId, conversationId } = channelBinding(account)
      if (!agentId) return undefined
      // The owner is noted after the gateway has answered, and a kill may come in between.
      const isOwner = system.channels.botOwner(mutation.accountId).agentId === mutation.agentId
      // If the gateway already names the new companion but the app's owner is still the old one,
      // this is false. A repeat then binds again, which also notes the owner.
      return agentId === mutation.agentId && conversationId === mutation.conversationId && isOwner
    }
    case 'discord-chats': {
      // The bot may have found further servers since it runs again.
      const { mode, serverChats, channelChats } = settings.discordChatTargets(mutation.accountId)
      const { targets } = mutation
      // The mode must be equal, but the saved chats need only be among the present ones: two saved
      // servers still hold when a third has been added.
      return (
        mode === targets.mode &&
        hasFields(serverChats, targets.serverChats) &&
        hasFields(channelChats, targets.channelChats)
      )
    }
    default:
      return routeHolds(mutation, context)
  }
}

async function routeHolds(mutation: MutationOf<'route' | 'remove-route'>, { system, receipt, stage }: StepContext) {
  const { channelId, accountId, chatId } = mutation
  const routes = (await routesOn(system, channelId, accountId)).filter(isInChat(mutation))
  if (mutation.kind === 'remove-route') {
    // Only a route to the target stands in the way. One that leads to another companion doesn't
    // make the removal count as undone.
    if (routes.some(route => route.agent_id === receipt.target.agentId)) return false
    // Only an ID made of digits alone can be a person's. A Telegram group's ID is negative, so
    // "-100123" fails the pattern and no approval is looked for.
    const mustBeForgotten = mutation.forgetPerson && channelId === 'telegram' && /^\d+$/.test(chatId)
    // With the route gone but the person still among the approved senders, the change is
    // "not-applied".
    return !mustBeForgotten || !approvedSenders(system.channels.bots, addressOf(channelId, accountId)).includes(chatId)
  }
  const leadsThere = (route: (typeof routes)[number]) =>
    route.agent_id === mutation.agentId && route.conversation_id === mutation.conversationId
  // Topics may have come to the chat, or it may have been disconnected; neither leaves a doubt that stops a rollback.
  if (stage === 'rollback') return routes.some(route => !route.thread_id && leadsThere(route))
  const route = only(routes)
  // Without a single route to judge by, the result is undefined and so "unknown", not
  // "not-applied".
  return route && leadsThere(route)
}
