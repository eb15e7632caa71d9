// From a message to an item and on to a check-in, on the real runtime and gateway.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { startModelServer } from '../../e2e/fixture/model-server.ts'
import { listConversationPreviews } from '../chat/history/chat-previews.ts'
import { loadHistory } from '../chat/history/history.ts'
import { eventually } from '../chat/road.fixture.ts'
import { stopTurn } from '../chat/turn/stop-turn.ts'
import { roomFixture } from './fixture/room.ts'
import { FOLLOWUP_TOOL_NAMES } from './turn/followup-tools.ts'
import { DAY_MS, iso } from './wall-clock.ts'

type Room = Awaited<ReturnType<typeof roomFixture>>

const never = () => new Promise<string>(() => {})

/** Wren thinks with a model whose answers the test gives. */
async function playModel({ live, client, wren }: Room, answer: Parameters<typeof startModelServer>[0]) {
  const server = await startModelServer(answer)
  await live.control.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: server.url } })
  await client.agents.update(wren, { model: 'openai-compatible/large' })
  return server
}

test.for([
  ['local', 'main'],
  ['local', 'named'],
  ['cloud', 'main'],
  ['cloud', 'named'],
] as const)('%s, %s chat: a plan is noticed, and asked about once', async ([backend, kind]) => {
  const room = await roomFixture(backend)
  const { live, intentions, ask, wren, client, say, view } = room
  const chatId = kind === 'main' ? room.main : (await client.conversations.create(wren, { summary: 'Plans' })).id
  const inChat = { conversationId: chatId }
  await say(wren, 'I have an exam tomorrow at 9am', inChat)
  expect(room.gatewayRequest).not.toHaveBeenCalled()

  const { status } = await room.switchOn({}, chatId)
  await say(wren, '!think Hm.\n!say I look.\n!call list_relevant_followups {}\n!say $result', inChat)
  expect(room.shown(chatId).at(-1)).toMatchObject({ text: expect.stringContaining('Tallowmere intentions controller') })
  await say(wren, 'I have a dentist appointment tomorrow at 3pm', inChat)
  await expect.poll(async () => (await view(chatId)).items.length).toBe(1)
  const { items, capture, scope } = await view(chatId)
  const [item] = items
  expect(item).toMatchObject({ origin: 'policy_activated', eventAt: expect.stringMatching(/T15:00:00.000Z$/) })
  expect(capture).toMatchObject({ available: true, usedToday: 2, archiveFailures: 0 })
  // What was said before it was switched on stays unread, and nothing is read twice.
  expect(await ask.scanFollowups(wren, chatId)).toMatchObject({ proposed: 0 })
  expect((await view(chatId)).capture.usedToday).toBe(2)

  await ask.changeFollowup(wren, chatId, item!.id, item!.revision, 'defer', iso(Date.now() - 1000))
  const from = room.events.length
  await intentions.tickIntentions()
  await intentions.tickIntentions()
  const question = 'You mentioned “I have a dentist appointment tomorrow at 3pm”. How did it go?'
  expect(await view(chatId)).toMatchObject({ status, items: [{ lifecycle: 'awaiting-reply', attemptCount: 1 }] })
  expect(room.events.slice(from).filter(({ type }) => /^turn.(started|finished)/.test(type))).toEqual([
    { type: 'turn.started', conversationId: chatId },
    { type: 'turn.finished', conversationId: chatId },
  ])
  const { otid } = intentions.intentionsStore().getClaim(scope, item!.id)!
  const checkIn = [{ kind: 'user', otid, source: 'controller' }, { text: question }]
  expect(room.shown(chatId).slice(-2)).toMatchObject(checkIn)
  expect((await loadHistory(live, chatId, 100)).rows.slice(-2)).toMatchObject(checkIn)
  expect(live.lastReplyFor(chatId)).toBe(question)

  // The next reply has its tools again.
  const { revision } = (await view(chatId)).items[0]!
  await say(wren, `!call resolve_followup {"id":"${item!.id}","revision":${revision}}\n!say Good.`, inChat)
  expect((await view(chatId)).items).toEqual([])
})

test('a companion is shown what is kept and keeps things itself, until a bot reaches the chat', async () => {
  const room = await roomFixture()
  const { wren, say, view, channels } = room
  const expiresAt = iso(Date.now() + DAY_MS)
  const input = { summary: ' The seeds ', action: 'Ask', eventAt: null, notBefore: null, expiresAt }
  const answers = [{ tool: 'create_followup', input }]
  const { asked } = await playModel(room, () => answers.shift() ?? 'Yes.')
  const tools = () => asked.at(-1)!.tools!.map(tool => tool.function)
  await room.switchOn()
  await say(wren, 'Hello')
  expect((await view()).items).toMatchObject([{ summary: 'The seeds', origin: 'agent_created', adoptedBy: 'agent' }])
  await say(wren, 'And now?')
  expect(
    tools()
      .slice(0, 6)
      .map(({ name }) => name),
  ).toEqual(FOLLOWUP_TOOL_NAMES)
  expect(tools()[0]!.description).toContain('\n- The seeds (no time given; open: Ask)\n')
  expect(tools()[0]!.description).toContain('Elapsed since previous message')

  await channels.setupChannel({
    channelId: 'telegram',
    agentId: wren,
    name: 'Pip',
    access: 'open',
    config: { token: room.telegram.newBot().token },
  })
  await say(wren, 'I have an exam tomorrow at 9am')
  expect(JSON.stringify(tools())).not.toMatch(/followup|seeds/)
  const refusal = /^Short-term memory needs a private desktop conversation\. This companion has a Telegram/
  await expect(room.keepDue('More')).rejects.toThrow(refusal)
  const { items, audienceReason, capture } = await view()
  expect([items.length, audienceReason, capture.usedToday]).toEqual([1, expect.stringMatching(refusal), 2])

  // Another chat is still private, and its check-in can't reach the bot.
  expect(JSON.stringify(tools())).toContain('MessageChannel')
  const { id } = await room.client.conversations.create(wren, { summary: 'Private' })
  await room.switchOn({}, id)
  await room.keepDue('The interview', id)
  await room.intentions.tickIntentions()
  expect(JSON.stringify(asked.at(-1)!.messages)).toContain('The interview')
  expect(asked.at(-1)!.tools ?? []).toEqual([])
})

test('a malformed or silent model keeps nothing, and its conversation is archived all the same', async () => {
  const room = await roomFixture()
  const { wren, say, view, live, client } = room
  const answers = ['Sure! Here you go: {"decisions": [']
  const { asked } = await playModel(room, () => answers.shift() ?? never())
  await client.agents.update(wren, { model: 'built-in/companion' })
  await room.switchOn({ semanticModel: 'openai-compatible/large' })
  const reason = async () => (await view()).capture.reason

  await say(wren, 'I have an exam tomorrow at 9am')
  await expect.poll(reason).toMatch(/Last time: The classification failed \(.+\)\. Nothing was recorded\.$/)
  expect(asked[0]!.tools ?? []).toEqual([])
  expect(JSON.stringify(asked[0]!.messages)).not.toContain('Wren')
  await say(wren, 'I have a meeting tomorrow at 9am')
  await eventually(() => expect(asked).toHaveLength(2))
  room.clock.endWaitOf(45_000)
  await expect.poll(reason).toMatch(/Last time: The classification took too long/)

  await room.intentions.tickIntentions()
  expect(await view()).toMatchObject({ items: [], capture: { usedToday: 2, archiveFailures: 0 } })
  const query = { agent_id: wren, archive_status: 'all', include_hidden: true }
  const { conversations } = await live.control.request('conversation_list', { query })
  const check = { archived: true, summary: expect.stringMatching(/^Tallowmere short-term memory check \w{8}$/) }
  expect(conversations).toMatchObject([check, check])
})

test.for<[string, (room: Room) => unknown, string | undefined]>([
  ['Stop', ({ road, main }) => stopTurn(road, main), undefined],
  ['the time limit', ({ clock }) => clock.endWaitOf(120_000), 'This follow-up took too long and was stopped.'],
  [
    'a new connection',
    ({ live }) => live.connection.reconnect(),
    'The connection ended during this follow-up. It is not sent again.',
  ],
])('a check-in that %s ends frees its chat, and is never sent again', async ([, end, error]) => {
  const room = await roomFixture()
  const { live, intentions, wren, main } = room
  const { asked } = await playModel(room, never)
  await room.switchOn()
  await room.keepDue('The interview')
  const pass = intentions.tickIntentions()
  await eventually(() => expect(asked).toHaveLength(1))
  expect(asked[0]!.tools ?? []).toEqual([])
  expect(await loadHistory(live, main, 10)).toMatchObject({ running: true, activity: 'Following up on an intention' })
  expect(await room.send(wren, 'Hello')).toMatchObject({ kind: 'not-submitted' })

  await end(room)
  await pass
  expect(room.eventsOf('turn.finished')).toEqual([{ type: 'turn.finished', conversationId: main, error }])
  await intentions.tickIntentions()
  expect(await loadHistory(live, main, 10)).toMatchObject({ running: false, activity: null })
  expect((await room.view()).items).toMatchObject([{ dispatch: 'unknown', attemptCount: 1 }])
  expect([asked.length, live.intentionPreparations.size]).toEqual([1, 0])
  expect(await listConversationPreviews(live, wren, [main])).toEqual([])
})

test('a check-in ends when its item is changed while a slow model writes', async () => {
  const room = await roomFixture()
  const slow = Promise.withResolvers<string>()
  const { asked } = await playModel(room, () => slow.promise)
  await room.switchOn()
  await room.keepDue('The interview')
  const pass = room.intentions.tickIntentions()
  await eventually(() => expect(asked).toHaveLength(1))
  const { id, revision } = (await room.view()).items[0]!
  await room.ask.changeFollowup(room.wren, room.main, id, revision, 'cancel', undefined)
  slow.resolve('How was it?')
  await pass
  expect(room.eventsOf('turn.finished')).toMatchObject([{ error: expect.stringContaining('changed or switched off') }])
  expect(JSON.stringify(room.shown(room.main))).not.toContain('How was it?')
})

test('on Ruror Oviva a check-in after a restart can be stopped, and the chat stays this desktop’s', async () => {
  const room = await roomFixture('cloud')
  const { live, road, wren, main, say } = room
  await say(wren, '!say Hello.')
  await live.connection.reconnect()
  await room.switchOn()
  await room.keepDue('The interview')
  const from = room.events.length
  await room.intentions.tickIntentions()
  const told = room.events.slice(
    from,
    room.events.findLastIndex(({ type }) => type === 'turn.started'),
  )
  expect(told.at(-1)).toMatchObject({ type: 'conversation.execution', state: { controls: { stop: 'available' } } })
  expect((await room.view()).items).toMatchObject([{ dispatch: 'delivered' }])

  const runtime = () => road.execution.states.getExecutionState(main).desktopConnectionId
  const ofCheckIn = runtime()
  expect((await say(wren, '!say Here.')).end.error).toBeUndefined()
  expect(runtime()).toBe(ofCheckIn)
})

test('a check that outlives its connection keeps nothing, and is not archived on the next one', async () => {
  const room = await roomFixture()
  const { wren, live, intentions } = room
  const { asked } = await playModel(room, never)
  await room.client.agents.update(wren, { model: 'built-in/companion' })
  const { scope } = await room.switchOn({ semanticModel: 'openai-compatible/large' })
  await room.say(wren, 'I have an exam tomorrow at 9am')
  await eventually(() => expect(asked).toHaveLength(1))
  await live.connection.reconnect()
  const left = () => intentions.intentionsStore().unreconciledClassifierJobs(scope)
  await expect.poll(left).toMatchObject([{ state: 'archive-failed' }])
  expect(await room.view()).toMatchObject({ items: [], status: expect.stringContaining('could not be archived') })
})

test('a fenced companion gets no check-in, and of a deleted one no word stays', async () => {
  const room = await roomFixture()
  const { intentions, wren, fences, client } = room
  const { status } = await room.switchOn()
  await room.keepDue('A delicate matter')
  fences.fenceAgentForRecovery(wren)
  await intentions.tickIntentions()
  fences.allowManualRecovery(wren)
  await intentions.tickIntentions()
  expect((await room.view()).items).toMatchObject([{ dispatch: 'not-requested' }])

  await room.keepDue('A delicate other matter', (await client.conversations.create(wren, { summary: 'Off' })).id)
  await client.agents.delete(wren)
  intentions.forgetCompanion(wren)
  await intentions.tickIntentions()
  expect(intentions.lastStatus).toBe(status)
  const folder = join(room.folder, 'intentions')
  for (const file of readdirSync(folder)) expect(readFileSync(join(folder, file), 'latin1')).not.toContain('delicate')
})

test('with a broken database a chat is still read and answered', async () => {
  const room = await roomFixture()
  const { wren, main, live } = room
  await room.switchOn()
  const logged = vi.spyOn(console, 'error')
  const broken = () => {
    throw Object.assign(new Error('near "a secret": malformed'), { code: 'ERR_SQLITE_ERROR', errcode: 11 })
  }
  Object.assign(room.intentions.intentionsStore(), { getPolicy: broken, isControllerOtid: broken })
  expect((await room.say(wren, '!say Still here.')).end.error).toBeUndefined()
  expect((await loadHistory(live, main, 10)).rows).toHaveLength(2)
  const operations = ['prepare follow-up tools', 'record input marker', 'mark automatic messages']
  expect(logged.mock.calls.map(([, record]) => record.operation)).toEqual(operations)
  expect(JSON.stringify(logged.mock.calls)).not.toContain('secret')
})
