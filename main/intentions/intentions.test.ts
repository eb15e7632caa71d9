// From a message to an item and on to a check-in, on the real runtime and gateway.

import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { eventually } from '../../platform/eventually.fixture.ts'
import { startModelServer } from '../../platform/model-server.fixture.ts'
import { listConversationPreviews } from '../chat/history/chat-previews.ts'
import { loadHistory } from '../chat/history/history.ts'
import { stopTurn } from '../chat/turn/stop-turn.ts'
import { never, playModel, type Room, roomFixture } from './fixture/room.ts'
import { FOLLOWUP_TOOL_NAMES } from './turn/followup-tools.ts'
import { DAY_MS, iso } from './wall-clock.ts'

// Four runs of the same path: two backends, each with the room's main chat and with a conversation
// created for the run. Everything below has to hold for chats of both kinds, so the helpers are
// always given the chat's ID.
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
  // This plan is told while follow-ups are still off, so it may cost no model request. It also
  // serves as a control later: it must show up neither in the items nor in the number of messages
  // read.
  expect(room.gatewayRequest).not.toHaveBeenCalled()

  const { status } = await room.switchOn({}, chatId)
  // The scripted reply calls the tool and then speaks what the tool returned. The text shown in
  // the chat therefore proves that the call went all the way through the runtime, not just that
  // the tool was offered.
  await say(wren, '!think Hm.\n!say I look.\n!call list_relevant_followups {}\n!say $result', inChat)
  expect(room.shown(chatId).at(-1)).toMatchObject({ text: expect.stringContaining('Tallowmere intentions controller') })
  await say(wren, 'I have a dentist appointment tomorrow at 3pm', inChat)
  // Noticing may end later than the reply it belongs to, so the item is polled for instead of
  // being expected as soon as `say` returns.
  await expect.poll(async () => (await view(chatId)).items.length).toBe(1)
  const { items, capture, scope } = await view(chatId)
  const [item] = items
  expect(item).toMatchObject({ origin: 'policy_activated', eventAt: expect.stringMatching(/T15:00:00.000Z$/) })
  // Two messages were said since the switch: the scripted tool call and the dentist appointment.
  // The exam came before it and isn't counted. The scan below must leave this number at 2, since
  // `scan` passes over messages that the capture log already has.
  expect(capture).toMatchObject({ available: true, usedToday: 2, archiveFailures: 0 })
  // What was said before it was switched on stays unread, and nothing is read twice.
  expect(await ask.scanFollowups(wren, chatId)).toMatchObject({ proposed: 0 })
  expect((await view(chatId)).capture.usedToday).toBe(2)

  // Deferring to one second ago makes the item due at once, so the test needs no wait until
  // tomorrow. The event count is taken after this change and before the passes, so that only what
  // the passes cause is compared.
  await ask.changeFollowup(wren, chatId, item!.id, item!.revision, 'defer', iso(Date.now() - 1000))
  const from = room.events.length
  await intentions.tickIntentions()
  // The second pass is the real check of "once": after it there is still one attempt and a single
  // pair of started and finished events.
  await intentions.tickIntentions()
  const question = 'You mentioned “I have a dentist appointment tomorrow at 3pm”. How did it go?'
  expect(await view(chatId)).toMatchObject({ status, items: [{ lifecycle: 'awaiting-reply', attemptCount: 1 }] })
  expect(room.events.slice(from).filter(({ type }) => /^turn.(started|finished)/.test(type))).toEqual([
    { type: 'turn.started', conversationId: chatId },
    { type: 'turn.finished', conversationId: chatId },
  ])
  // The claim holds the otid under which the check-in's prompt was sent. The same row must carry
  // it, marked as the controller's, both in what was shown live and in the history loaded
  // afterwards; otherwise the prompt would look like the person's own words after a reload.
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
  // The queue holds one tool call. The first request takes it, and once the queue is empty each
  // further request is answered with "Yes." The summary has spaces around it here and is expected
  // back without them.
  const answers = [{ tool: 'create_followup', input }]
  const { asked } = await playModel(room, () => answers.shift() ?? 'Yes.')
  const tools = () => asked.at(-1)!.tools!.map(tool => tool.function)
  const { status } = await room.switchOn({ proactive: false })
  await say(wren, 'Hello')
  expect(tools().find(({ name }) => name === 'create_followup')!.description).toContain("you can't write first")
  expect((await view()).items).toMatchObject([{ summary: 'The seeds', origin: 'agent_created', adoptedBy: 'agent' }])
  const opened = vi.spyOn(room.client, 'resumeSession')
  await say(wren, 'And now?')
  // The spy is set after the first message, so this finds a session opened for the second one. The
  // six follow-up tools must come first and in the order of their list, before whatever else the
  // session is given.
  const lent = opened.mock.calls.find(([id]) => id === wren)![1]!.tools!
  expect(lent.slice(0, 6).map(({ name }) => name)).toEqual(FOLLOWUP_TOOL_NAMES)
  const { description } = tools().find(({ name }) => name === 'list_relevant_followups')!
  expect(description).toContain('\n- The seeds (no time given; open: Ask)\n')
  const before = tools()
  await say(wren, 'And then?')
  // The items are written into a tool's description, so that text can differ from turn to turn.
  // When nothing was changed in between, the whole tool list must come out the same, order
  // included.
  expect(tools()).toEqual(before)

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
  // The item is kept although the chat no longer counts as private. The count of 3 stands for
  // "Hello", "And now?" and "And then?"; the exam, told after the bot was set up, was not read.
  const { items, audienceReason, capture } = await view()
  expect([items.length, audienceReason, capture.usedToday]).toEqual([1, expect.stringMatching(refusal), 3])

  // Another chat is still private, and its check-in can't reach the bot.
  expect(JSON.stringify(tools())).toContain('MessageChannel')
  const { id } = await room.client.conversations.create(wren, { summary: 'Private' })
  await room.switchOn({}, id)
  await room.keepDue('The interview', id)
  await room.intentions.tickIntentions()
  expect(JSON.stringify(asked.at(-1)!.messages)).toContain('The interview')
  // The companion's ordinary replies do have the MessageChannel tool, as checked above. A check-in
  // is asked with no tools at all, so what is kept in this private chat has no way to the bot.
  expect(asked.at(-1)!.tools ?? []).toEqual([])
  expect((await view(id)).status).toBe(status)
})

// Each row gives a name for the ending, the act that brings it about, and the fields that the
// finished event must carry besides its type and chat. The event is compared exactly, so a row
// without `error` also says that none is told.
test.for<[string, (room: Room) => unknown, { error?: string; unasked?: true; stopped?: true }]>([
  ['Stop', ({ road, main }) => stopTurn(road, main), { stopped: true }],
  [
    'the time limit',
    ({ clock }) => clock.endWaitOf(120_000),
    { error: 'This follow-up took too long and was stopped.', unasked: true },
  ],
  [
    'a new connection',
    ({ live }) => live.connection.reconnect(),
    { error: 'The connection ended during this follow-up. It is not sent again.', unasked: true },
  ],
])('a check-in that %s ends frees its chat, and is never sent again', async ([, end, told]) => {
  const room = await roomFixture()
  const { live, intentions, wren, main } = room
  // The model never answers, so nothing but the row's own act can end the check-in. The pass is
  // not awaited yet: the act must come after the request has gone out, which the wait for `asked`
  // ensures.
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
  expect(room.eventsOf('turn.finished')).toEqual([{ type: 'turn.finished', conversationId: main, ...told }])
  await intentions.tickIntentions()
  expect(await loadHistory(live, main, 10)).toMatchObject({ running: false, activity: null })
  // The request had left, so whether it arrived can't be known. That is kept as "unknown" with its
  // one attempt used, and the pass just before this must not ask again: the model still has one
  // request.
  expect((await room.view()).items).toMatchObject([{ dispatch: 'unknown', attemptCount: 1 }])
  expect([asked.length, live.intentionPreparations.size]).toEqual([1, 0])
  expect(await listConversationPreviews(live, wren, [main])).toEqual([])
})

test('while the runtime is away nothing is asked and nothing warned of, and then what is due comes', async () => {
  const room = await roomFixture()
  const { live, intentions, view } = room
  const { status } = await room.switchOn()
  await room.keepDue('The interview')
  process.kill((await room.runtimes())[0]!.pid, 'SIGKILL')
  // These passes may run before the loss of the runtime is known. `tickIntentions` then pauses for
  // 500 ms when nothing was sent and looks at the connection again before it writes a warning,
  // which is why the status has to stay as it was.
  await intentions.tickIntentions()
  await intentions.tickIntentions()
  await expect.poll(() => live.connection.getConnection().status, { timeout: 20_000 }).toBe('ready')
  expect(await view()).toMatchObject({ status, items: [{ dispatch: 'not-requested', attemptCount: 0 }] })
  await intentions.tickIntentions()
  expect(await view()).toMatchObject({ status, items: [{ dispatch: 'delivered', attemptCount: 1 }] })
})

test('a check-in that finds no network waits for it', async () => {
  const room = await roomFixture()
  const connect = (baseUrl: string) =>
    room.live.control.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl } })
  // Names under .invalid are reserved and never resolve, so the request fails for want of a
  // network. Later the same provider gets a working address, and the pass that is already waiting
  // must finish with its first attempt.
  await connect('http://away.invalid/v1')
  await room.client.agents.update(room.wren, { model: 'openai-compatible/large' })
  await room.switchOn()
  await room.keepDue('The interview')
  const pass = room.intentions.tickIntentions()
  const activity = () => room.eventsOf('turn.activity').at(-1)?.activity
  await expect.poll(activity, { timeout: 10_000 }).toBe('Waiting for the network')
  await connect((await startModelServer(() => 'How was it?')).url)
  await pass
  expect((await room.view()).items).toMatchObject([{ dispatch: 'delivered', attemptCount: 1 }])
})

test('a companion that has nothing to ask about leaves a check-in without a word, and that is no failure', async () => {
  const room = await roomFixture()
  // The answer holds thoughts and no words. It has to end as `noNews`, without an error, and leave
  // no notice about a missing answer in the history.
  await playModel(room, () => '<think>They told me already.</think>')
  await room.switchOn()
  await room.keepDue('The interview')
  await room.intentions.tickIntentions()
  expect(room.eventsOf('turn.finished')).toEqual([{ type: 'turn.finished', conversationId: room.main, noNews: true }])
  expect(JSON.stringify((await loadHistory(room.live, room.main, 10)).rows)).not.toMatch(/No answer came|reminder/)
})

test('a check-in waits while a schedule has the companion at work', async () => {
  const room = await roomFixture()
  const { live, intentions, wren, view } = room
  await room.switchOn()
  await room.keepDue('The interview')
  expect(await live.running.isAtWork()).toBe(false)
  await room.runSchedule(wren, '!say Tea.\n!silent')
  // The pass must find the schedule's reply really running. Without this wait it could come too
  // early and deliver the check-in to an idle companion.
  await eventually(() => expect(live.running.followedReply(room.main)?.activity).toBe('Responding'))
  await intentions.tickIntentions()
  expect((await view()).items).toMatchObject([{ dispatch: 'not-requested', attemptCount: 0 }])
  await stopTurn(room.road, room.main)
  await eventually(async () => expect(await live.running.isAtWork()).toBe(false))
  await intentions.tickIntentions()
  expect((await view()).items).toMatchObject([{ dispatch: 'delivered', attemptCount: 1 }])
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
  // The item is cancelled before the model's answer is let through. The late answer must be
  // dropped: the turn ends with an error, and its text never appears in the chat.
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
  // The slice ends just before the last started event, so its last entry is what was told right
  // before the turn began. Stopping must be on offer by then.
  expect(told.at(-1)).toMatchObject({ type: 'conversation.execution', state: { controls: { stop: 'available' } } })
  expect((await room.view()).items).toMatchObject([{ dispatch: 'delivered' }])

  const runtime = () => road.execution.states.getExecutionState(main).desktopConnectionId
  const ofCheckIn = runtime()
  expect((await say(wren, '!say Here.')).end.error).toBeUndefined()
  expect(runtime()).toBe(ofCheckIn)
})

test('on Ruror Oviva a check-in waits until its chat is this desktop’s', async () => {
  const room = await roomFixture('cloud')
  const { status } = await room.switchOn()
  await room.keepDue('The interview')
  await room.intentions.tickIntentions()
  expect(await room.view()).toMatchObject({ status, items: [{ dispatch: 'not-requested', attemptCount: 0 }] })
  await room.say(room.wren, '!say Hello.')
  await room.intentions.tickIntentions()
  expect((await room.view()).items).toMatchObject([{ dispatch: 'delivered', attemptCount: 1 }])
})

test('another account that is chosen during a check-in hears nothing of it', async () => {
  const room = await roomFixture('cloud')
  const { live, intentions, cloud, settings, wren, main } = room
  await room.say(wren, '!say Hello.')
  const slow = Promise.withResolvers<string>()
  const { asked } = await playModel(room, () => slow.promise)
  const { scope } = await room.switchOn()
  const { id } = await room.keepDue('The interview')
  const pass = intentions.tickIntentions()
  await eventually(() => expect(asked).toHaveLength(1))

  // The reply comes in the moment between the new key and the new connection.
  settings.updateSettings({ apiKey: cloud!.createApiKey('somebody-else') })
  const from = room.events.length
  slow.resolve('How was it?')
  await pass
  await live.connection.reconnect()
  await intentions.tickIntentions()
  expect(room.events.slice(from).filter(({ type }) => /^turn\.(rows|finished)/.test(type))).toEqual([])
  // Read from the store with the old scope, since a scope made now would carry the new account's
  // connection ID. The old item keeps its uncertain attempt, while the view for the new account is
  // empty and switched off.
  expect(intentions.intentionsStore().get(scope, id)).toMatchObject({ dispatch: 'unknown', attemptCount: 1 })
  expect([asked.length, live.isHeld(main), live.intentionPreparations.size]).toEqual([1, false, 0])
  expect(await room.view()).toMatchObject({ items: [], policy: { enabled: false } })
})

test('an archived chat gets its check-in only when it is brought back, and a recorded history has none', async () => {
  const room = await roomFixture()
  const { intentions, client, wren } = room
  const { id } = await client.conversations.create(wren, { summary: 'Plans' })
  const { status } = await room.switchOn({}, id)
  await room.keepDue('The interview', id)
  // Archived comes first: the item must still be unsent after that pass, so that the second one
  // can deliver it.
  for (const [archived, dispatch] of [
    [true, 'not-requested'],
    [false, 'delivered'],
  ] as const) {
    await client.conversations.update(id, { archived })
    await intentions.tickIntentions()
    expect(await room.view(id)).toMatchObject({ status, items: [{ dispatch }] })
  }
  room.serve({ isRecordedHistoryVolume: chatId => chatId === id })
  await expect(room.keepDue('More', id)).rejects.toThrow('kept read-only')
})

const NO_CHANNEL_SERVICE =
  /^Short-term memory needs a private desktop conversation\. The list of channel bots could not/

test('while replies run on another computer, what is due waits', async () => {
  const room = await roomFixture('cloud')
  await room.switchOn()
  await room.keepDue('The interview')
  room.settings.updateSettings({ executionComputer: { deviceId: 'desk', name: 'Desk' } })
  await room.live.connection.reconnect()
  await room.intentions.tickIntentions()
  const audienceReason = expect.stringMatching(NO_CHANNEL_SERVICE)
  expect(await room.view()).toMatchObject({ audienceReason, items: [{ dispatch: 'not-requested' }] })
})

test('on the person’s own server follow-ups are refused, and the chat goes on without them', async () => {
  const room = await roomFixture('remote')
  await expect(room.switchOn()).rejects.toThrow(NO_CHANNEL_SERVICE)
  await expect(room.keepDue('The interview')).rejects.toThrow(NO_CHANNEL_SERVICE)
  expect(await room.view()).toMatchObject({
    audienceReason: expect.stringMatching(NO_CHANNEL_SERVICE),
    policy: { enabled: false },
  })
  expect((await room.say(room.wren, '!say Hello.')).end.error).toBeUndefined()
})

test('a fenced companion gets no check-in, and of a deleted one no word stays', async () => {
  const room = await roomFixture()
  const { intentions, wren, fences, client } = room
  const { status } = await room.switchOn()
  await room.keepDue('A delicate matter')
  fences.fenceAgentForRecovery(wren)
  await intentions.tickIntentions()
  fences.allowManualRecovery(wren)
  // Allowing manual recovery doesn't bring check-ins back: the item is still unsent after this
  // second pass.
  await intentions.tickIntentions()
  expect((await room.view()).items).toMatchObject([{ dispatch: 'not-requested' }])

  // This item lies in another chat of the same companion, so forgetting has to reach all its chats
  // and not just the main one.
  await room.keepDue('A delicate other matter', (await client.conversations.create(wren, { summary: 'Off' })).id)
  await client.agents.delete(wren)
  intentions.forgetCompanion(wren)
  await intentions.tickIntentions()
  expect(intentions.lastStatus).toBe(status)
  const folder = join(room.folder, 'intentions')
  // A deleted SQLite row can leave its bytes in free pages or in a journal, where no query would
  // find them. So the raw files are searched. Latin-1 turns each byte into one character, which
  // lets binary files be read as text, and both summaries contain the word.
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
  // The store is opened once and then kept, so replacing methods on this object reaches each later
  // use. It is done after switching on, which needs a working store.
  Object.assign(room.intentions.intentionsStore(), { getPolicy: broken, isControllerOtid: broken })
  expect((await room.say(wren, '!say Still here.')).end.error).toBeUndefined()
  expect((await loadHistory(live, main, 10)).rows).toHaveLength(2)
  const operations = ['prepare follow-up tools', 'record input marker', 'mark automatic messages']
  // One message and one reading of the history give exactly these three failures, in this order.
  // The thrown message quotes some text, as SQLite's own errors can, and none of that may reach
  // the log.
  expect(logged.mock.calls.map(([, record]) => record.operation)).toEqual(operations)
  expect(JSON.stringify(logged.mock.calls)).not.toContain('secret')
})
