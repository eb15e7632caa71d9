// The changes that each step is made of, in their order.
import type { HandoverAction } from '../../../../bridge/records/handover.ts'
import type { RecoveryCapability } from '../../../../bridge/records/recovery.ts'
import { textOf } from '../../../../ground/is-record.ts'
import { channelBinding } from '../../../backup/sources/channel-inventory.ts'
import type { DiscordChatTargets } from '../../../settings/channel-settings.ts'
import { type BotId, isOf, type LiveState, type OfBot, readLiveState } from '../live-system.ts'
import { isFurtherRoute, isInChat } from '../planning/handover-plan.ts'
import { findCopy, isPending } from '../planning/schedule-copies.ts'
import type { HandoverMutation, StepContext } from './mutation.ts'

/** What a handover wipes out and no snapshot holds. It is saved before the first change, for the rollback. */
export interface SourceBefore {
  /** By account id. Binding a Discord bot makes it forget them. */
  discordChats: Record<string, DiscordChatTargets>
  /** The source is itself a copy that was opened by hand: a rollback mustn't give it tools. */
  manualOnly: boolean
}

export function sourceBefore({ system, receipt, plan }: StepContext): SourceBefore {
  const bots = plan.accounts.filter(({ channelId }) => channelId === 'discord')
  const chats = bots.map(({ accountId }) => [accountId, system.live.settings.discordChatTargets(accountId)])
  return {
    discordChats: Object.fromEntries(chats),
    manualOnly: system.fences.isManualOnlyRecovery(receipt.source.agentId),
  }
}

const botIdOf = ({ channelId, accountId }: BotId) => ({ channelId, accountId })

const fence = (agentId: string, fenced: boolean): HandoverMutation => ({ kind: 'fence', agentId, fenced })

const turned = (bots: BotId[], running: boolean): HandoverMutation[] =>
  bots.map(bot => ({ kind: 'account', ...botIdOf(bot), running }))

export async function mutations(
  action: HandoverAction,
  context: StepContext,
  approved: RecoveryCapability[],
  before: SourceBefore | undefined,
): Promise<HandoverMutation[]> {
  const { system, receipt, plan } = context
  switch (action) {
    case 'fence-source':
      return [
        fence(receipt.source.agentId, true),
        ...plan.sourceSchedules.map(id => ({ kind: 'schedule', id, paused: true }) as const),
        ...turned(plan.accounts, false),
      ]
    case 'configure-target':
      return configureTarget(context, await readLiveState(system, plan.accounts))
    case 'select-target':
      return [{ kind: 'select', agentId: receipt.target.agentId }]
    case 'enable-target':
      return enableTarget(context, approved)
    case 'fence-target':
      return fenceTarget(context, await readLiveState(system, plan.accounts))
    case 'restore-source':
      return restoreSource(context, await readLiveState(system, plan.accounts), before)
  }
}

function configureTarget(context: StepContext, state: LiveState): HandoverMutation[] {
  const { receipt, plan } = context
  const list: HandoverMutation[] = []
  for (const { sourceId } of plan.scheduleCopies) {
    // A rollback has left what an earlier handover made.
    if (!copyOf(context, state, sourceId)) list.push({ kind: 'stage-schedule', sourceId })
    list.push({ kind: 'copy-schedule-state', sourceId, paused: true }, { kind: 'configure-schedule', sourceId })
  }
  for (const bot of plan.accounts) list.push({ kind: 'binding', ...botIdOf(bot), ...bot.targetBinding })
  for (const route of plan.routes) {
    const to = { agentId: receipt.target.agentId, conversationId: route.targetConversationId }
    list.push({ kind: 'route', ...botIdOf(route), chatId: route.chatId, ...to })
  }
  return list
}

function enableTarget({ receipt, plan }: StepContext, approved: RecoveryCapability[]): HandoverMutation[] {
  const active = plan.scheduleCopies.filter(copy => copy.active)
  const running = plan.accounts.filter(bot => bot.originallyRunning)
  return [
    ...(approved.includes('manual') ? [fence(receipt.target.agentId, false)] : []),
    ...(approved.includes('schedules')
      ? active.map(({ sourceId }) => ({ kind: 'copy-schedule-state', sourceId, paused: false }) as const)
      : []),
    ...(approved.includes('channels') ? turned(running, true) : []),
  ]
}

const remainingBots = ({ plan }: StepContext, { accounts }: LiveState) =>
  plan.accounts.filter(bot => accounts.some(isOf(bot)))

function copyOf({ receipt }: StepContext, { tasks }: LiveState, sourceId: string) {
  const own = tasks.filter(task => task.agent_id === receipt.target.agentId)
  return findCopy(receipt, own, sourceId)
}

function fenceTarget(context: StepContext, state: LiveState): HandoverMutation[] {
  const pending = context.plan.scheduleCopies.filter(({ sourceId }) => isPending(copyOf(context, state, sourceId)))
  const { agentId } = context.receipt.target
  /** One that never left the old companion may just be answering for it. */
  const hasMoved = (bot: BotId) =>
    state.accounts.some(account => isOf(bot)(account) && channelBinding(account).agentId === agentId) ||
    state.routes.some(route => isOf(bot)(route) && route.agent_id === agentId)
  return [
    fence(agentId, true),
    ...pending.map(({ sourceId }) => ({ kind: 'copy-schedule-state', sourceId, paused: true }) as const),
    ...turned(remainingBots(context, state).filter(hasMoved), false),
  ]
}

function restoreSource(context: StepContext, state: LiveState, before: SourceBefore | undefined): HandoverMutation[] {
  const { receipt, plan } = context
  const { agentId } = receipt.source
  // One that runs has never moved, or is back already.
  const isUp = (bot: BotId) => state.accounts.some(account => isOf(bot)(account) && account.running === true)
  const remaining = remainingBots(context, state)
  const bots = remaining.filter(bot => !isUp(bot))
  /** The gateway can neither move nor remove the routes of a chat that has several. */
  const hasTopics = (chat: BotId & { chatId: string }) => state.routes.filter(isInChat(chat)).length > 1
  const chatOf = (route: OfBot) => ({ ...botIdOf(route), chatId: textOf(route.chat_id) })
  const toCopy = state.routes.filter(route => route.agent_id === receipt.target.agentId && bots.some(isOf(route)))
  const stuck = toCopy.map(chatOf).filter(hasTopics)
  const list: HandoverMutation[] = []

  for (const chat of toCopy.filter(route => isFurtherRoute(plan, route)).map(chatOf)) {
    // A person who stays approved is sent no new pairing code, without which the chat can't be connected again.
    const forgetPerson = state.accounts.find(isOf(chat))?.dm_policy === 'pairing'
    if (!hasTopics(chat)) list.push({ kind: 'remove-route', ...chat, forgetPerson })
  }
  for (const bot of bots) list.push({ kind: 'binding', ...botIdOf(bot), ...bot.sourceBinding })
  for (const bot of bots) {
    const targets = before?.discordChats[bot.accountId]
    if (targets) list.push({ kind: 'discord-chats', ...botIdOf(bot), targets })
  }
  for (const route of plan.routes.filter(route => bots.some(isOf(route)) && !hasTopics(route))) {
    const to = { agentId, conversationId: route.sourceConversationId }
    list.push({ kind: 'route', ...botIdOf(route), chatId: route.chatId, ...to })
  }
  // The fence goes before anything starts: else one bot that can't start would keep the source locked.
  list.push(
    { kind: 'select', agentId },
    { kind: 'fence', agentId, fenced: false, ...(before?.manualOnly && { manualOnly: true }) },
  )
  for (const id of plan.sourceSchedules) {
    const isDone = copyOf(context, state, id)?.status === 'fired'
    if (isPending(state.tasks.find(task => task.id === id)) && !isDone)
      list.push({ kind: 'schedule', id, paused: false })
  }
  // Also one that is up: a stop that the gateway never heard of has left it as one that isn't wanted.
  const starting = remaining.filter(bot => bot.originallyRunning && !stuck.some(isOf(bot)))
  return [...list, ...turned(starting, true)]
}
