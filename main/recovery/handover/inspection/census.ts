// Compares every live schedule, bot and route with the plan and the snapshot.
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { textOf } from '../../../../ground/is-record.ts'
import { channelBinding, channelConfigFingerprint } from '../../../backup/sources/channel-inventory.ts'
import { sanitizeBackupState } from '../../../backup/sources/sanitize-state.ts'
import { markOf, withoutMark } from '../../../schedules/copy-mark.ts'
import type { Stage } from '../journal/handover-adapter.ts'
import { isOf, type LiveState, type LiveSystem, type OfBot, ownBotRecord } from '../live-system.ts'
import { type HandoverPlan, isFurtherRoute, isInChat } from '../planning/handover-plan.ts'
import { hasFields, INERT_SCHEDULE, isCopyOf, isPending, scheduleConfig } from '../planning/schedule-copies.ts'
import { equal, type Fields, json, object, only, rows, type SnapshotView } from '../whole-fields.ts'

const BINDING_DIVERGED = 'Default listener binding diverged from the recovery receipt'

/**
 * One reading of the live state, together with what it is measured against. The checks of a run
 * share that reading, so they judge the same moment.
 */
export interface Census extends LiveState {
  system: LiveSystem
  receipt: RecoveryReceipt
  plan: HandoverPlan
  baseline: SnapshotView
  stage: Stage
}

/** A sentence for each item that isn't as the handover left it. */
export async function censusBlockers(census: Census): Promise<string[]> {
  const { baseline } = census
  const bots = rows(object(await json(baseline, 'extras.json')).channelBots, 'Original listener configuration')
  const schedules = rows(await json(baseline, 'schedules.json'), 'Original schedules')
  // Chats that a running bot may have added are taken out first, or botsOnRecord would report an
  // unowned route and routes a diverged one. The other checks read no routes and get the census as
  // it is.
  const expected = { ...census, routes: census.routes.filter(route => !mayHaveCome(census, route)) }
  return [
    ...bindings(census),
    ...botsOnRecord(expected, bots),
    ...routes(expected),
    ...sourceSchedules(census, schedules),
    ...targetSchedules(census),
  ]
}

/** While both companions are locked, nothing may keep the source from coming back but a bot that is another's by now. */
export function lockedCopyBlockers({ receipt, plan, accounts }: Census): string[] {
  const known = ['', receipt.source.agentId, receipt.target.agentId]
  // Which conversation a planned bot is bound to doesn't matter here, and bots outside the plan
  // are passed over. Each planned bot bound to a third companion adds its own blocker.
  return accounts
    .filter(account => plan.accounts.some(isOf(account)) && !known.includes(channelBinding(account).agentId))
    .map(() => BINDING_DIVERGED)
}

/** A bot that runs makes routes by itself. */
function mayHaveCome({ receipt, plan, stage }: Census, route: OfBot): boolean {
  // At the stage 'handover' no further route is excused. In a rollback one is, whichever companion
  // it leads to; at other stages only if it leads to the copy.
  if (stage === 'handover' || !isFurtherRoute(plan, route)) return false
  return stage === 'rollback' || route.agent_id === receipt.target.agentId
}

const isOfEither = ({ source, target }: RecoveryReceipt, agentId: unknown) =>
  agentId === source.agentId || agentId === target.agentId

function* bindings({ receipt, plan, accounts }: Census) {
  for (const account of accounts) {
    const binding = channelBinding(account)
    const planned = plan.accounts.find(isOf(account))
    // A planned bot may stand at either end, since the census also runs between the steps of a
    // handover, but its binding must equal one of the two as a whole. A bot outside the plan must
    // lead to neither companion.
    const isExpected = planned
      ? equal(binding, planned.sourceBinding) || equal(binding, planned.targetBinding)
      : !isOfEither(receipt, binding.agentId)
    if (!isExpected) yield BINDING_DIVERGED
  }
}

function* botsOnRecord(census: Census, captured: Fields[]) {
  const { system, receipt, plan, accounts, routes } = census
  for (const bot of plan.accounts) {
    if (!ownBotRecord(system, bot, receipt.source.connection)) {
      yield 'Source channel account is not owned by this connection'
    }
    const listed = accounts.filter(isOf(bot))
    // Activity must be a plain true or false: a bot that is missing from the live list counts as
    // unknown, not as stopped.
    if (typeof only(listed)?.running !== 'boolean') yield 'Source listener activity is unknown'
    const original = only(captured.filter(isOf(bot)))
    if (!original || !listed[0] || !isConfiguredAs(census, listed[0], original)) {
      yield 'Listener configuration diverged from the snapshot'
    }
    const isUnowned = (route: OfBot) => !plan.routes.some(planned => isInChat(planned)(route))
    if (routes.filter(isOf(bot)).some(isUnowned)) yield 'Source account also serves an unowned route'
  }
}

function isConfiguredAs({ system, receipt }: Census, account: OfBot, original: Fields): boolean {
  // Stopping a bot disables it, and binding a Discord bot leads all its channels to the main chat.
  const hasBegun = system.fences.isAgentRecoveryFenced(receipt.source.agentId)
  const chatMode = system.live.settings.channelChatMode(account.accountId)
  // Once the source is fenced, a Discord bot with 'server' in the snapshot passes with 'main' now;
  // before that, or on another channel, the same difference is reported.
  const isOwnMode = hasBegun && account.channelId === 'discord' && chatMode === 'main'
  return (
    original.configFingerprint === channelConfigFingerprint(account) &&
    (hasBegun || original.enabled === account.enabled) &&
    original.name === sanitizeBackupState(account.display_name) &&
    original.dmPolicy === account.dm_policy &&
    equal(original.allowedUsers, account.allowed_users) &&
    (isOwnMode || original.chatMode === chatMode)
  )
}

function* routes({ receipt, plan, routes }: Census) {
  const toEither = routes.filter(route => isOfEither(receipt, route.agent_id))
  for (const route of toEither) {
    const planned = plan.routes.find(planned => isInChat(planned)(route))
    const isToSource = route.agent_id === receipt.source.agentId
    // The conversation has to fit the companion that the route leads to, so a route that names the
    // copy but still has the source's conversation is reported.
    const chat = isToSource ? planned?.sourceConversationId : planned?.targetConversationId
    if (!planned || route.thread_id || route.conversation_id !== chat) {
      yield 'Route mapping diverged from the recovery receipt'
    }
  }
  for (const planned of plan.routes) {
    // A planned chat needs exactly one route to either companion. One led to a third companion was
    // filtered out above and is missing here; a route to each of the two can pass the loop above
    // and is ambiguous here.
    if (!only(toEither.filter(isInChat(planned)))) yield 'Source route disappeared or is ambiguous'
  }
}

function* sourceSchedules({ receipt, tasks }: Census, captured: Fields[]) {
  const own = tasks.filter(task => task.agent_id === receipt.source.agentId)
  const others = (tasks: Fields[], known: Fields[]) => tasks.filter(task => !known.some(({ id }) => id === task.id))
  // Ids are compared both ways: with 1 and 2 in the snapshot and 2 and 3 live, it names 3 as new
  // and 1 as missing. A schedule whose other fields were edited keeps its id and passes.
  const diverged = [...others(own, captured), ...others(captured, own)]
  if (diverged.length > 0) yield `Source schedules diverged: ${diverged.map(named).join(', ')}`
}

/** As the person finds it. */
const named = ({ name }: Fields) => `"${withoutMark(textOf(name)) || 'unnamed'}"`

const SO_GO_BACK = '(change it back or delete it, then try again)'

function* targetSchedules({ receipt, plan, tasks, stage }: Census) {
  const own = tasks.filter(task => task.agent_id === receipt.target.agentId)
  for (const task of own) {
    const copy = plan.scheduleCopies.find(({ sourceId }) => isCopyOf(receipt, sourceId)(task))
    // A one-off that is overdue fires the moment it is resumed.
    const hasKnownStatus = isPending(task) || (stage !== 'handover' && task.status === 'fired')
    const isUnique = only(own.filter(({ name }) => markOf(name) === markOf(task.name)))
    if (!copy || task.conversation_id !== copy.conversationId || !hasKnownStatus || !isUnique) {
      yield `Target has an unowned or changed schedule: ${named(task)} ${SO_GO_BACK}`
      // The configuration is looked up by the copy's sourceId, so a schedule without a known copy
      // must stop here. It gets one of the two messages, not both.
      continue
    }
    const { name, description, ...config } = scheduleConfig(receipt, plan, copy.sourceId)
    // Matching either is enough: a copy that still waits inert, or one that already has the
    // configuration planned for it.
    const isKnown = hasFields(task, INERT_SCHEDULE) || hasFields(task, config)
    if (!isKnown || (task.description ?? '') !== description) {
      yield `Target schedule configuration diverged: ${named(task)} ${SO_GO_BACK}`
    }
  }
}

export function automationOff({ receipt, tasks, accounts, routes }: LiveState & Pick<Census, 'receipt'>) {
  const active = (agentId: string) => tasks.filter(task => task.agent_id === agentId && task.status === 'active')
  // A bot counts as listening unless it is known to be stopped, so an unknown activity keeps
  // automation on. It reaches a companion by its own binding or by a single route.
  const isListening = (agentId: string) =>
    accounts
      .filter(account => account.running !== false)
      .some(
        account =>
          channelBinding(account).agentId === agentId ||
          routes.filter(isOf(account)).some(route => route.agent_id === agentId),
      )
  const { source, target } = receipt
  // The source is off only without active schedules. The copy may have active ones as long as each
  // has the inert time: two at that time still count as off, and a third at another time makes it
  // false.
  return {
    sourceAutomationOff: active(source.agentId).length === 0 && !isListening(source.agentId),
    targetAutomationOff:
      active(target.agentId).every(task => task.scheduled_for === INERT_SCHEDULE.scheduled_for) &&
      !isListening(target.agentId),
  }
}
