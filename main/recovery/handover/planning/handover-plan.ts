// What has to move, and where to: the source's schedules, bots and routes as its snapshot has them.
import type { ChannelId } from '../../../../bridge/records/channels.ts'
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import type { ScheduleInput } from '../../../../bridge/requests/schedules.ts'
import { textOf } from '../../../../ground/is-record.ts'
import { type BotId, isOf, type OfBot } from '../live-system.ts'
import { type Fields, json, object, only, rows, type SnapshotView } from '../whole-fields.ts'

export interface Binding {
  agentId: string
  conversationId: string
}

/**
 * `originallyRunning` is the answer of the activity callback, not the `running` that the snapshot
 * recorded.
 */
export interface PlannedBot extends BotId {
  sourceBinding: Binding
  targetBinding: Binding
  originallyRunning: boolean
}

interface PlannedRoute extends BotId {
  chatId: string
  sourceConversationId: string
  targetConversationId: string
}

/**
 * `conversationId` is already the copy's chat, while `sourceId` still names the source's schedule.
 * `config` leaves out agent and chat, since those are what differs between the two.
 */
export interface ScheduleCopy {
  sourceId: string
  conversationId: string
  active: boolean
  config: Required<Omit<ScheduleInput, 'agentId' | 'conversationId'>>
}

export interface HandoverPlan {
  /** The ids of those that were active. */
  sourceSchedules: string[]
  accounts: PlannedBot[]
  routes: PlannedRoute[]
  scheduleCopies: ScheduleCopy[]
}

/** A bot with whether it ran when the snapshot was taken. */
export type CapturedBot = BotId & { running: unknown }

/** Says of each bot, in their order, whether it ran before the handover. */
type Activity = (bots: CapturedBot[]) => Promise<boolean[]>

/**
 * An incomplete row throws, so a plan is either whole or not made at all. `activity` is asked
 * last, once the inventory has passed, because an answer like that of `botActivity` is kept on
 * disk and would outlive a failed plan.
 */
export async function makePlan(
  receipt: RecoveryReceipt,
  view: SnapshotView,
  activity: Activity,
): Promise<HandoverPlan> {
  const schedules = rows(await json(view, 'schedules.json'), 'Source schedules')
  const extras = object(await json(view, 'extras.json'))
  const routes = rows(extras.channelRoutes, 'Source routes').map(route => plannedRoute(receipt, route))
  const captured = rows(extras.channelBots, 'Source listeners')
  const bots = captured.map(bot => plannedBot(receipt, bot))
  // Each bot and each route has to match exactly one planned bot. Holding the bots against their
  // own list finds duplicates; holding the routes against it finds those whose bot is missing.
  if (![...bots, ...routes].every(item => only(bots.filter(isOf(item))))) {
    throw new Error('Source listener inventory is incomplete or ambiguous')
  }
  // `bots` was mapped from `captured` without dropping any, so the same index means the same bot.
  // The answers are paired by index as well, so the callback has to keep the order.
  const running = await activity(bots.map((bot, index) => ({ ...bot, running: captured[index]!.running })))
  // With A active, B paused and C cancelled, `sourceSchedules` holds A, `scheduleCopies` holds A
  // and B, and C is dropped.
  return {
    sourceSchedules: schedules.filter(({ status }) => status === 'active').map(({ id }) => textOf(id)),
    accounts: bots.map((bot, index) => ({ ...bot, originallyRunning: running[index]! })),
    routes,
    scheduleCopies: schedules
      .filter(({ status }) => status === 'active' || status === 'paused')
      .map(schedule => scheduleCopy(receipt, schedule)),
  }
}

/** The copy's chat for one of the source's. */
function mapping({ source, mappings }: RecoveryReceipt, conversation: string): string {
  // For a source agent `a1`, the values '', `default` and `main:a1` all mean its main chat and
  // need no entry in the receipt. Any other id must have exactly one conversation mapping with a
  // destination, or the plan fails.
  if (['', 'default', `main:${source.agentId}`].includes(conversation)) return 'default'
  const found = only(mappings.filter(({ kind, originalId }) => kind === 'conversation' && originalId === conversation))
  if (!found?.destinationId) throw new Error('Recovered conversation mapping is missing or ambiguous')
  return found.destinationId
}

function plannedRoute(receipt: RecoveryReceipt, route: Fields): PlannedRoute {
  if (route.error) throw new Error('Source route capture was incomplete')
  if (![route.channelId, route.accountId, route.chatId].every(textOf) || route.threadId) {
    throw new Error('Source route identity is incomplete or threaded route updates are unsupported')
  }
  // A route without a conversation id ends up as `default` on both sides: here through the
  // fallback, and in `mapping` through the empty text.
  return {
    channelId: route.channelId as ChannelId,
    accountId: textOf(route.accountId),
    chatId: textOf(route.chatId),
    sourceConversationId: textOf(route.conversationId) || 'default',
    targetConversationId: mapping(receipt, textOf(route.conversationId)),
  }
}

function plannedBot(receipt: RecoveryReceipt, bot: Fields): Omit<PlannedBot, 'originallyRunning'> {
  const { source, target } = receipt
  const binding = object(bot.binding)
  const conversationId = textOf(binding.conversationId)
  // Unlike a route, a bot without a conversation id is refused and not given `default`. So is a
  // bot bound to another agent, since the plan would move it away from that one.
  if (!textOf(bot.channelId) || !textOf(bot.accountId) || binding.agentId !== source.agentId || !conversationId) {
    throw new Error('Source listener has an unknown or shared default binding')
  }
  return {
    channelId: bot.channelId as ChannelId,
    accountId: textOf(bot.accountId),
    sourceBinding: { agentId: source.agentId, conversationId },
    targetBinding: { agentId: target.agentId, conversationId: mapping(receipt, conversationId) },
  }
}

function scheduleCopy(receipt: RecoveryReceipt, schedule: Fields): ScheduleCopy {
  const { id, agentId, recurring, prompt, scheduledFor } = schedule
  // `recurring` and `prompt` are tested by type, because `false` and an empty prompt are valid
  // values.
  const isWhole = textOf(id) && textOf(schedule.cron) && typeof recurring === 'boolean' && typeof prompt === 'string'
  if (!isWhole || agentId !== receipt.source.agentId) throw new Error('Source schedule configuration is incomplete')
  return {
    sourceId: textOf(id),
    conversationId: mapping(receipt, textOf(schedule.conversationId)),
    active: schedule.status === 'active',
    config: {
      name: textOf(schedule.name),
      description: textOf(schedule.description),
      cron: textOf(schedule.cron),
      timezone: textOf(schedule.timezone),
      recurring,
      prompt,
      scheduledFor: typeof scheduledFor === 'string' ? scheduledFor : null,
    },
  }
}

/**
 * One bot can have routes to several chats, so the chat id has to match too. Topics are ignored: a
 * route to a topic of this chat matches as well, which is why `isFurtherRoute` looks at
 * `thread_id` first.
 */
export const isInChat = (chat: BotId & { chatId: string }) => (route: OfBot) =>
  isOf(chat)(route) && route.chat_id === chat.chatId

/** A route that one of the planned bots has got since: to another chat, or to a topic of a known one. */
export const isFurtherRoute = ({ accounts, routes }: HandoverPlan, route: OfBot) =>
  accounts.some(isOf(route)) && (Boolean(route.thread_id) || !routes.some(planned => isInChat(planned)(route)))
