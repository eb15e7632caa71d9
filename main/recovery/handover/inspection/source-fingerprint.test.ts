/*
 * Checks which changes to a companion leave its fingerprint as it was and which make it count as
 * another. A small companion is built, a case alters it in place, and viewOf turns it into hashed
 * JSON pieces that sourceFingerprint reads like a capture. The plan comes from the unaltered
 * baseline, and altered views are compared with that baseline's fingerprint, with the source
 * fenced or not. The last cases expect that an unusable snapshot gives no plan.
 */
import { expect, test } from 'vitest'
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { sha256 } from '../../../system/sha256.ts'
import { snapshotDataFingerprint } from '../../copies/data-fingerprint.ts'
import { makePlan } from '../planning/handover-plan.ts'
import type { Fields, SnapshotView } from '../whole-fields.ts'
import { sourceFingerprint } from './source-fingerprint.ts'

const mappings = [{ kind: 'conversation', originalId: 'chat', destinationId: 'its-copy' }]
/**
 * The cast lets the receipt hold just what planning and comparing need here. Only 'chat' has a
 * mapping, so a route to 'other' can't be planned.
 */
const receipt = { source: { agentId: 'source' }, target: { agentId: 'copy' }, mappings } as RecoveryReceipt

/**
 * Built anew at each call, so what one case alters doesn't reach the next.
 */
function companion() {
  const pip = { channelId: 'discord', accountId: 'pip' }
  const schedule = { agentId: 'source', cron: '0 8 * * *', recurring: true, prompt: 'Water' }
  const state = { running: true, enabled: true, chatMode: 'server', dmPolicy: 'pairing', ownerAgentId: 'source' }
  return {
    agent: { model: 'ollama/qwen3', llm_config: { handle: 'ollama/qwen3', context_window: 32_768 } },
    native: { version: 1, runtimeVersion: '0.34.36' },
    schedules: ['active', 'paused'].map((status, index) => ({ ...schedule, id: `s${index}`, status })),
    routes: [{ ...pip, chatId: '1', conversationId: 'chat' }] as Fields[],
    bots: [{ ...pip, ...state, binding: { agentId: 'source', conversationId: 'default' } }],
    chats: [
      { id: 'chat', title: 'Garden', channel: 'discord' as string | null },
      { id: 'other', title: 'Other', channel: null },
    ],
    skills: [] as Fields[],
    connectors: [{ id: 'almanac' }],
    surroundings: { look: null as Fields | null, channelChatModes: { pip: 'server' } as Fields },
  }
}

type Companion = ReturnType<typeof companion>

/**
 * The change works on the object itself and its result is dropped, so a case may return an
 * assignment, a push or an array of several steps.
 */
function viewOf(change: (companion: Companion) => unknown = () => {}): SnapshotView {
  const now = companion()
  change(now)
  const pieces = Object.entries({
    'agent.json': now.agent,
    'native-state/manifest.json': now.native,
    'schedules.json': now.schedules,
    'extras.json': {
      ...{ channelRoutes: now.routes, channelBots: now.bots, conversationSettings: now.chats },
      ...{ skills: now.skills, connectors: now.connectors },
    },
    'tallowmere.json': now.surroundings,
  }).map(([path, value]) => ({ path, bytes: Buffer.from(JSON.stringify(value)) }))
  return {
    entries: pieces.map(({ path, bytes }) => ({ path, hash: sha256(bytes), size: bytes.length, kind: 'json' })),
    readObject: async hash => pieces.find(({ bytes }) => sha256(bytes) === hash)!.bytes,
  }
}

const planOf = (view: SnapshotView) => makePlan(receipt, view, async bots => bots.map(() => true))

const bot = (fields: object) => (now: Companion) => Object.assign(now.bots[0]!, fields)
/**
 * What leading a bot to the copy alters; stopping it comes on top in the case that needs it.
 */
const rebound = { binding: { agentId: 'copy', conversationId: 'default' }, ownerAgentId: 'copy', chatMode: 'main' }

// The flag tells whether a fenced source gets its old fingerprint back. Schedule s0 was active and
// may be paused, but s1 was paused before, so making it active isn't taken back, nor is the status
// 'fired'.
test.each<[string, boolean, (now: Companion) => unknown]>([
  ['a paused schedule', true, now => (now.schedules[0]!.status = 'paused')],
  ['a stopped, rebound bot', true, bot({ ...rebound, running: false, enabled: false })],
  ['a moved route, and its mark', true, now => [now.routes.pop(), (now.chats[0]!.channel = null)]],
  ['a moved route, and its chat', true, now => [now.routes.pop(), now.chats.shift()]],
  ['a resumed schedule', false, now => (now.schedules[1]!.status = 'active')],
  ['a fired schedule', false, now => (now.schedules[0]!.status = 'fired')],
  ['a bot that is open to all', false, bot({ ...rebound, dmPolicy: 'open' })],
  ['a third owner', false, bot({ ownerAgentId: 'third' })],
  ['a further route', false, now => now.routes.push({ ...now.routes[0], chatId: '2' })],
  ['a chat gone while its route stays', false, now => now.chats.shift()],
  ['another chat gone', false, now => [now.routes.pop(), now.chats.pop()]],
  ['a renamed chat', false, now => [now.routes.pop(), (now.chats[0]!.title = 'New')]],
])("%s is a handover's own change: %s", async (_what, isOwn, change) => {
  const baseline = viewOf()
  const comparison = { receipt, baseline, plan: await planOf(baseline) }
  const original = await sourceFingerprint(comparison, baseline, false)
  // With the fence, the handover's own changes are taken back before hashing. Without it, the next
  // line expects even those to count, as no handover has begun.
  expect((await sourceFingerprint(comparison, viewOf(change), true)) === original).toBe(isOwn)
  expect(await sourceFingerprint(comparison, viewOf(change), false)).not.toBe(original)
})

test('neither a later runtime nor a model that takes more by now makes another companion, and another model does', async () => {
  const baseline = viewOf()
  const comparison = { receipt, baseline, plan: await planOf(baseline) }
  const fingerprintAfter = (change?: (now: Companion) => unknown) =>
    sourceFingerprint(comparison, viewOf(change), false)
  const original = await fingerprintAfter()
  // As the receipts of the first copies have it.
  expect(await snapshotDataFingerprint(baseline.entries)).toBe(original)
  expect(await fingerprintAfter(now => (now.native.runtimeVersion = '0.35.0'))).toBe(original)
  // llm_config is put back whole from the baseline, so windows of 32768 and 40960 give the same
  // hash. The model stands beside it and isn't put back, so the next line sees a difference.
  expect(await fingerprintAfter(now => (now.agent.llm_config.context_window = 40_960))).toBe(original)
  expect(await fingerprintAfter(now => (now.agent.model = 'ollama/gemma3'))).not.toBe(original)
})

test.each<[string, (now: Companion) => unknown]>([
  ['a skill for all companions', now => now.skills.push({ id: 'tea', source: 'global' })],
  ['a connector that the copy has by now', now => now.connectors.pop()],
  ["another companion's bot", now => (now.surroundings.channelChatModes.foreign = 'main')],
  ['a colour', now => (now.surroundings.look = { accent: '#336699' })],
])('%s makes no other companion, neither before a handover nor in it', async (_what, change) => {
  const baseline = viewOf()
  const comparison = { receipt, baseline, plan: await planOf(baseline) }
  const original = await snapshotDataFingerprint(baseline.entries)
  expect(await sourceFingerprint(comparison, viewOf(change), false)).toBe(original)
  // Both kinds of change can meet in extras.json here. In a handover its restorer takes the place
  // of the ordinary one, so it must put back skills and connectors as well as routes, or the two
  // together would leave a difference.
  const inHandover = viewOf(now => [change(now), now.routes.pop(), (now.chats[0]!.channel = null)])
  expect(await sourceFingerprint(comparison, inHandover, true)).toBe(original)
})

test.each<[string, (now: Companion) => unknown]>([
  ['Source route capture was incomplete', now => now.routes.push({ error: 'No' })],
  ['threaded route updates are unsupported', now => (now.routes[0]!.threadId = '4')],
  ['Recovered conversation mapping is missing', now => (now.routes[0]!.conversationId = 'other')],
  ['unknown or shared default binding', bot(rebound)],
  ['Source listener inventory is incomplete', now => now.bots.pop()],
  ['Source schedule configuration is incomplete', now => (now.schedules[1]!.cron = '')],
])('no plan: %s', async (message, change) => {
  // A plan is refused as a whole rather than made without the faulty item; toThrow needs only a
  // part of the message to match.
  await expect(planOf(viewOf(change))).rejects.toThrow(message)
})
