// A handover changes its source: it pauses schedules, stops bots and leads their chats away. With exactly these changes
// taken back, the source has its snapshot's fingerprint; with any other, it hasn't.
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { sha256 } from '../../../system/sha256.ts'
import { snapshotDataFingerprint } from '../../copies/data-fingerprint.ts'
import { isOf } from '../live-system.ts'
import type { HandoverPlan } from '../planning/handover-plan.ts'
import { equal, type Fields, json, object, rows, type SnapshotView } from '../whole-fields.ts'

interface Comparison {
  receipt: RecoveryReceipt
  plan: HandoverPlan
  baseline: SnapshotView
}

type Restorer = (now: unknown, before: unknown) => unknown

export async function sourceFingerprint(comparison: Comparison, capture: SnapshotView, isFenced: boolean) {
  const restorers = isFenced ? { ...NOT_HANDED_OVER, ...ownChanges(comparison) } : NOT_HANDED_OVER
  const replaced = await takenBack(restorers, comparison.baseline, capture)
  const objects = new Map<string, Buffer>()
  const entries = capture.entries.map(entry => {
    if (!Object.hasOwn(replaced, entry.path)) return entry
    const bytes = replaced[entry.path]!
    const hash = sha256(bytes)
    objects.set(hash, bytes)
    return { ...entry, hash, size: bytes.length }
  })
  return snapshotDataFingerprint(entries, async hash => objects.get(hash) ?? capture.readObject(hash))
}

/** What others change around a companion, and what no copy takes over from it. */
const NOT_HANDED_OVER: Record<string, Restorer> = {
  // How much its model takes is told anew by each server and each library.
  'agent.json': (now, before) => ({ ...object(now), llm_config: object(before).llm_config }),
  'extras.json': (now, before) => withToolsBefore(object(now), object(before)),
  // Its look, and all bots' chat modes: the census compares those of its own.
  'tallowmere.json': (_now, before) => before,
}

/** The skills of its own are files of its memory. */
const withToolsBefore = (now: Fields, { skills, connectors }: Fields): Fields => ({ ...now, skills, connectors })

const ownChanges = (comparison: Comparison): Record<string, Restorer> => ({
  'schedules.json': (now, before) => resumed(rows(before, 'Original schedules'), rows(now, 'Current schedules')),
  'extras.json': (now, before) =>
    extrasBefore(comparison, object(before), withToolsBefore(object(now), object(before))),
})

/** The snapshot's bytes, by path, for each piece that differs from them in nothing but what its restorer takes back. */
async function takenBack(restorers: Record<string, Restorer>, baseline: SnapshotView, capture: SnapshotView) {
  const replaced: Record<string, Buffer> = {}
  for (const [path, restore] of Object.entries(restorers)) {
    const entry = baseline.entries.find(entry => entry.path === path)
    // What an earlier version wrote down for a handover lacks the companion's record.
    if (!entry) continue
    const before = await json(baseline, path)
    if (equal(restore(await json(capture, path), before), before))
      replaced[path] = await baseline.readObject(entry.hash)
  }
  return replaced
}

const resumed = (before: Fields[], now: Fields[]) =>
  now.map(schedule => {
    const wasActive = before.some(({ id, status }) => id === schedule.id && status === 'active')
    return wasActive && schedule.status === 'paused' ? { ...schedule, status: 'active' } : schedule
  })

function extrasBefore(comparison: Comparison, before: Fields, now: Fields): Fields {
  const section = (name: string) => [rows(before[name], name), rows(now[name], name)] as const
  const [routesBefore, routes] = section('channelRoutes')
  const [botsBefore, bots] = section('channelBots')
  const movedRoutes = routesBefore.filter(route => !routes.some(other => equal(other, route)))
  const unmovedBots = bots.map(bot => botBefore(comparison, botsBefore, bot))
  return {
    ...now,
    channelRoutes: isWhatRemainsOf(routesBefore, routes) ? routesBefore : routes,
    channelBots: isWhatRemainsOf(botsBefore, unmovedBots) ? botsBefore : bots,
    conversationSettings: chatsBefore(...section('conversationSettings'), movedRoutes),
  }
}

/** What has moved to the copy leaves the source's capture. The census sees to it that it has arrived. */
const isWhatRemainsOf = (before: Fields[], now: Fields[]) =>
  ![...before, ...now].some(item => item.error) && now.every(item => before.some(other => equal(other, item)))

function botBefore({ receipt, plan }: Comparison, before: Fields[], bot: Fields): Fields {
  const planned = plan.accounts.find(known => isOf(known)(bot))
  const original = planned && before.find(isOf(planned))
  if (!planned || !original) return bot
  const { running, binding, ownerAgentId, claimed, chatMode, enabled } = original
  return {
    ...bot,
    enabled,
    ...(bot.running === false && { running }),
    ...(equal(bot.binding, planned.targetBinding) && { binding }),
    ...(bot.ownerAgentId === receipt.target.agentId && { ownerAgentId, claimed }),
    ...(planned.channelId === 'discord' && bot.chatMode === 'main' && { chatMode }),
  }
}

/** A chat is marked with the channel of its route, and one without messages is listed only for its route's sake. */
function chatsBefore(before: Fields[], now: Fields[], movedRoutes: Fields[]): Fields[] {
  const hasLostRoute = (chat: Fields) =>
    movedRoutes.some(({ conversationId }) => conversationId === (chat.main ? 'default' : chat.id))
  const expected = before.flatMap(chat => {
    if (!hasLostRoute(chat)) return [chat]
    const current = now.find(({ id }) => id === chat.id)
    return current ? [{ ...chat, channel: current.channel }] : []
  })
  return equal(expected, now) ? before : now
}
