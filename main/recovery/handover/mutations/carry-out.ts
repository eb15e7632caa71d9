// Makes one change. That its request answered proves nothing: it is read back afterwards.
import { textOf } from '../../../../ground/is-record.ts'
import { addressOf } from '../../../channels/bots/bots.ts'
import { forgetPerson, personOnTelegram } from '../../../channels/bots/disconnect.ts'
import { accountsOn, cutoverChannelRequest, isOf, type LiveSystem, tasksOf } from '../live-system.ts'
import type { Binding } from '../planning/handover-plan.ts'
import { findCopy, INERT_SCHEDULE, scheduleConfig } from '../planning/schedule-copies.ts'
import { only } from '../whole-fields.ts'
import type { HandoverMutation, MutationOf, StepContext } from './mutation.ts'

/**
 * What a case returns is no verdict: `attempt` drops it and reads the change back through
 * `verify`. A throw is different, since `attempt` then answers "unknown" without reading anything
 * back, and `apply` stops the step there.
 */
export async function carryOut(mutation: HandoverMutation, { system, receipt, plan }: StepContext): Promise<unknown> {
  const { live, fences, schedules, channels } = system
  // The target's tasks are read anew at each call, so a copy that `stage-schedule` has just made
  // is found by the changes that follow it. They know only the source's ID, as the copy's own ID
  // doesn't exist yet when the list of changes is built.
  const copyOf = async (sourceId: string) => findCopy(receipt, await tasksOf(system, receipt.target.agentId), sourceId)

  switch (mutation.kind) {
    case 'fence':
      if (mutation.fenced) return fences.fenceAgentForRecovery(mutation.agentId)
      if (mutation.manualOnly) return fences.allowManualRecovery(mutation.agentId)
      return fences.unfenceAgentForRecovery(mutation.agentId)
    case 'select':
      return live.settings.setAgentId(mutation.agentId)
    case 'schedule':
      return schedules.setSchedulePaused(mutation.id, mutation.paused)
    case 'stage-schedule': {
      // Adding a second time would leave two copies of one schedule. `configureTarget` therefore
      // lists this change only where no copy was found.
      if (await copyOf(mutation.sourceId)) throw new Error('Recovery schedule already exists; no allocation retry')
      const config = scheduleConfig(receipt, plan, mutation.sourceId)
      // `INERT_SCHEDULE` is spread last so that its fields win over those of the original. The
      // real configuration comes with `configure-schedule`, after the copy has been paused.
      return live.control.request('cron_add', { ...config, agent_id: receipt.target.agentId, ...INERT_SCHEDULE })
    }
    case 'copy-schedule-state': {
      const copy = await copyOf(mutation.sourceId)
      if (!copy) throw new Error('Recovery schedule missing')
      return schedules.setSchedulePaused(textOf(copy.id), mutation.paused)
    }
    case 'configure-schedule': {
      const copy = await copyOf(mutation.sourceId)
      // A copy that is missing stops here too, because its status is then undefined.
      if (copy?.status !== 'paused') {
        throw new Error('Recovery schedule must be paused before restoring its original time')
      }
      const config = scheduleConfig(receipt, plan, mutation.sourceId)
      return live.control.request('cron_update', { task_id: copy.id, ...config })
    }
    case 'account':
      return channels.setRecoveryBotRunning(mutation.channelId, mutation.accountId, mutation.running)
    case 'binding':
      return channels.withBot(mutation.accountId, () => bind(system, mutation))
    case 'route': {
      const route = { ...addressOf(mutation.channelId, mutation.accountId), chat_id: mutation.chatId }
      return channels.withBot(mutation.accountId, () =>
        cutoverChannelRequest(system, 'channel_route_update', { ...route, runtime: runtimeOf(mutation) }),
      )
    }
    case 'remove-route':
      return channels.withBot(mutation.accountId, () => removeRoute(system, mutation))
    // This has to come after the bot's `binding`, which makes a Discord bot forget its chats;
    // `restoreSource` lists them in that order.
    case 'discord-chats':
      return channels.withBot(mutation.accountId, () =>
        live.settings.restoreDiscordChatTargets(mutation.accountId, mutation.targets),
      )
  }
}

const runtimeOf = ({ agentId, conversationId }: Binding) => ({ agent_id: agentId, conversation_id: conversationId })

async function bind(system: LiveSystem, binding: MutationOf<'binding'>): Promise<void> {
  const { live, channels } = system
  const { channelId, accountId, agentId } = binding
  const account = only((await accountsOn(system, channelId)).filter(isOf(binding)))
  const record = channels.bots.records.get(accountId)
  // Both sides must say false outright: the gateway that the bot doesn't run, and the app's record
  // that it isn't wanted. A missing account or record is refused as well, and so is a bot at rest
  // that is still wanted.
  if (account?.running !== false || record?.wanted !== false) {
    throw new Error('Listener must be verified stopped before rebinding')
  }
  if (record.transfer) throw new Error('Listener has an unfinished move to another agent; resolve it before handover')
  // The targets are chats of the companion that the bot leaves.
  if (channelId === 'discord') live.settings.forgetDiscordChatTargets(accountId)
  const bot = addressOf(channelId, accountId)
  await cutoverChannelRequest(system, 'channel_account_bind', { ...bot, runtime: runtimeOf(binding) })
  // The owner changes only once the gateway has accepted the binding. If the request throws, the
  // app still names the old companion.
  channels.setBotOwner(accountId, agentId)
}

async function removeRoute(system: LiveSystem, removal: MutationOf<'remove-route'>): Promise<void> {
  const { bots, botOwner } = system.channels
  const { channelId, accountId, chatId } = removal
  const bot = addressOf(channelId, accountId)
  // The person first: after a kill, it is by the route that this change is found to be still needed.
  const personId = removal.forgetPerson && channelId === 'telegram' ? personOnTelegram(chatId) : null
  if (personId) await forgetPerson(bots, bot, personId, botOwner(accountId).agentId ?? '')
  await cutoverChannelRequest(system, 'channel_route_remove', { ...bot, chat_id: chatId })
}
