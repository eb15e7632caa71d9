// What can happen to a reply, brought about on the real runtime.

import { expect, test, vi } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { backendFixture } from '../../companions/backend.fixture.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { type Clock, systemClock } from '../../system/clock.ts'
import { cloudRoad, sent, withRoad } from '../road.fixture.ts'
import { stopBeforeRemoval, stopTurn } from './stop-turn.ts'
import { respondApproval } from './turn-approvals.ts'

/**
 * The sentences are spelled out here, so a change of wording in the application fails these tests.
 */
const RESTARTED = 'The Letta runtime restarted. Send your message again.'
const NEVER_ARRIVED = 'Your message never reached Letta. Send it again.'
const LOST = 'The connection was lost before this reply ended. Check the chat before you send again.'

/** Nobody has to sit through the seconds that news of a dead runtime may take. */
const hurried: Clock = { now: Date.now, after: (ms, action) => systemClock.after(Math.min(ms, 150), action) }

/**
 * Reaches each runtime process that the fixture lists at this moment. SIGSTOP freezes a process
 * but leaves its sockets open, SIGCONT wakes it, and SIGKILL ends it at once.
 */
async function signal(fixture: Awaited<ReturnType<typeof liveFixture>>, name: NodeJS.Signals) {
  for (const { pid } of await fixture.runtimes()) process.kill(pid, name)
}

/** The runtime gets the next message and dies before it says so. */
async function dieDuringSend(fixture: Awaited<ReturnType<typeof liveFixture>>) {
  // This has to be the client that `beginReply` gets as well, since the replaced `resumeSession`
  // sits on that object. The replacement serves one call; the messages after it go the usual way.
  const client = await fixture.live.connection.ensureClient()
  const { resumeSession } = client
  vi.spyOn(client, 'resumeSession').mockImplementationOnce((...args) => {
    const session = resumeSession.apply(client, args)
    const { send } = session
    session.send = async (...message) => {
      // The runtime is frozen first, so it can't confirm the message while it is being sent. The
      // sending is not awaited before the kill, because a frozen process would not answer it.
      await signal(fixture, 'SIGSTOP')
      const sending = send.apply(session, message)
      await signal(fixture, 'SIGKILL')
      return sending
    }
    return session
  })
}

test('rows that a retry replaced go with a good end and stay with a bad one', async () => {
  const { newCompanion, say, shown, events, eventsOf } = withRoad(await liveFixture())
  const agentId = await newCompanion()
  const good = await say(agentId, '!say First try.\n!pause 100\n!retry 1 Overloaded\n!say Done.')
  expect(good.end.error).toBeUndefined()
  // Until the window knows of the end, Stop reaches the reply.
  const told = events.slice(0, events.indexOf(good.end)).filter(event => event.type === 'conversation.execution')
  // `good.end` is the very event in the list, so `indexOf` finds it and the slice holds what was
  // told before the end.
  expect(told.at(-1)?.state.controls).toEqual({ stop: 'available' })
  expect(shown(good.chat.id)).toMatchObject([{ kind: 'user' }, { kind: 'assistant', text: 'First try.Done.' }])
  expect(eventsOf('turn.activity').map(({ activity }) => activity)).toContain('Retrying (1/3)')

  // No retry follows this failure, so the text written before it has to stay on the screen.
  const bad = await say(agentId, '!say Well.\n!fail No credit left')
  expect(bad.end.error).toBe('No credit left')
  expect(shown(bad.chat.id).at(-1)).toMatchObject({ text: 'Well.' })
})

test('a reply that is cut off is never taken for a finished one', async () => {
  // A server of the person's own: nobody else tells that it's gone.
  const remote = withRoad(await backendFixture('remote'))
  const wren = await remote.newCompanion()
  expect((await remote.say(wren, '!say Half\n!pause 100\n!drop\n!say more')).end.error).toBe(LOST)

  // The line breaks before the message has left. Who notices first, the connection or the reply, is open.
  const client = await remote.live.connection.ensureClient()
  const { resumeSession } = client
  vi.spyOn(client, 'resumeSession').mockImplementationOnce((...args) => {
    const session = resumeSession.apply(client, args)
    const { send } = session
    session.send = async (...message) => {
      // The client is closed before the real `send` is called, so it's certain that nothing has
      // left.
      await client.close()
      return send.apply(session, message)
    }
    return session
  })
  // The failure can come as the end of a reply or as a rejected send. Both are reduced to their
  // sentence, and the pattern below accepts either wording.
  const unsent = remote.say(wren, '!say Hello.').then(
    ({ end }) => end.error,
    ({ message }) => message,
  )
  expect(await unsent).toMatch(/before (your|this) message left\. Nothing was sent\.$/)

  // This computer's runtime is alive, only the socket is gone.
  const local = withRoad(await liveFixture({ clock: hurried }))
  const ana = await local.newCompanion()
  // The process itself still lives, so the sentence speaks of a lost connection and not of a
  // restarted runtime.
  expect((await local.say(ana, '!say Half\n!pause 100\n!drop\n!say more')).end.error).toBe(LOST)
  expect(local.shown(mainChatId(ana)).at(-1)).toMatchObject({ text: 'Half' })
})

test('a killed runtime ends its reply with its own sentence, and the next message is answered', async () => {
  const onAccount = await cloudRoad()
  for (const fixture of [withRoad(await liveFixture()), onAccount]) {
    const { newCompanion, send, say, shown, finished, live } = fixture
    const agentId = await newCompanion()
    const chatId = mainChatId(agentId)
    // The long pause keeps the reply open; it would last a minute if nothing killed the runtime.
    sent(await send(agentId, '!say Half\n!pause 60000'))
    // The kill has to wait for the first text, else it could hit a message that hasn't been taken
    // yet.
    await eventually(() => expect(shown(chatId).at(-1)).toMatchObject({ text: 'Half' }))
    await signal(fixture, 'SIGKILL')
    expect((await finished(chatId)).error).toBe(RESTARTED)
    // A message during the restart is handed back with a reason instead of an exception, and the
    // one after the reconnect is answered.
    expect(await send(agentId, 'Hello')).toMatchObject({
      kind: 'not-submitted',
      error: 'The Letta runtime is restarting. Try again in a moment.',
    })
    await eventually(() => expect(live.connection.getConnection().status).toBe('ready'))
    // The service takes a while to notice that the old runtime is gone.
    if (fixture === onAccount) onAccount.cloud.setRuntimeStatus(agentId, 'default', null)
    expect((await say(agentId, '!say Whole.')).end.error).toBeUndefined()
  }
})

test('a runtime that dies before it took the message says so too', async () => {
  const fixture = withRoad(await liveFixture())
  const agentId = await fixture.newCompanion()
  await dieDuringSend(fixture)
  // On this computer the reply ends at once although the message may have been received. On the
  // account, the last test below, the same death leaves the message held.
  expect((await fixture.say(agentId, '!say Hello.')).end.error).toBe(RESTARTED)
})

test('Stop ends a reply, its approvals and its tools; a runtime that never confirms gets five seconds', async () => {
  // Time moves only when the test advances this clock, so the limit for stopping can be checked to
  // the millisecond.
  const clock = new ManualClock(Date.now())
  const fixture = withRoad(await liveFixture({ clock }))
  const { newCompanion, send, road, eventsOf, finished, events } = fixture
  // That an end is quiet is said in the second argument of `emit`, not in the event, so the call
  // itself has to be watched.
  const emit = vi.spyOn(road.live, 'emit')
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  sent(await send(agentId, '!say Half\n!ask Write {"path":"a"} => Done\n!say Whole.'))
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(1))
  await stopTurn(road, chatId)
  expect(await finished(chatId)).toEqual({ type: 'turn.finished', conversationId: chatId, stopped: true })
  expect(eventsOf('approval.resolved')).toHaveLength(1)
  // Nobody needs to hear of a reply that they stopped.
  expect(emit).toHaveBeenCalledWith({ type: 'turn.finished', conversationId: chatId, stopped: true }, { quiet: true })

  // Before it has left, it's the message that the person has to know about.
  const early = events.length
  // `send` returns once the reply has started, and the message leaves after that. A stop right
  // behind it therefore comes before the message is gone.
  sent(await send(agentId, 'Wait'))
  await stopTurn(road, chatId)
  expect((await finished(chatId, early)).error).toBe('This was stopped before your message left. Nothing was sent.')

  const from = events.length
  sent(await send(agentId, '!pause 60000'))
  // The stop below must meet a message that has left, or it would end with the sentence about
  // nothing being sent.
  await eventually(() => expect(road.live.turns.get(chatId)?.activity).toBe('Thinking'))
  await signal(fixture, 'SIGSTOP')
  // The first stop is left pending, for the frozen runtime can't confirm it. The second must
  // neither start the limit anew nor announce "Stopping" again.
  const stopping = stopTurn(road, chatId)
  await stopTurn(road, chatId)
  // After 4999 ms the turn still stands; one more makes 5000 and ends it without the runtime.
  clock.advance(4999)
  expect(road.live.turns.size).toBe(1)
  clock.advance(1)
  expect(await finished(chatId, from)).toEqual({ type: 'turn.finished', conversationId: chatId, stopped: true })
  await stopping
  const activities = events.slice(from).flatMap(event => (event.type === 'turn.activity' ? event.activity : []))
  expect(activities.filter(activity => activity === 'Stopping')).toHaveLength(1)
  // A frozen process doesn't react to an ordinary request to end, so it is woken before the
  // fixture is done with it.
  await signal(fixture, 'SIGCONT')
})

test('a runtime that says nothing is given up after ten minutes, in which nobody waits or sleeps', async () => {
  const clock = new ManualClock(Date.now())
  const { newCompanion, send, road, eventsOf } = withRoad(await liveFixture({ clock }))
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  sent(await send(agentId, '!ask Write {"path":"a"} => Done\n!silent'))
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(1))
  // Twenty minutes are twice the limit, but the reply waits for the person here, so they must not
  // count.
  clock.advance(20 * 60_000)
  const turn = road.live.turns.get(chatId)!
  const [approval] = turn.approvals.values()
  // The question is taken off the turn before it's answered, because `takeMessage` holds back the
  // activity of a running tool while `approvals` has entries.
  turn.approvals.clear()
  approval!.answer({ behavior: 'allow' })
  await eventually(() => expect(turn.activity).toBe('Thinking'))
  // Eight hours of a sleeping computer don't count as silence either. After them, 9 minutes are
  // still within the limit, and 90 seconds more make 10.5, which is past it.
  clock.sleep(8 * 3_600_000)
  clock.advance(9 * 60_000)
  expect(eventsOf('turn.finished')).toEqual([])
  clock.advance(90_000)
  expect(eventsOf('turn.finished')).toMatchObject([
    {
      error:
        'No reply came back for 10 minutes. The connection to the runtime may have dropped; send your message again.',
    },
  ])
})

test('a reply that may go on without this application is held until the person decides', async () => {
  const fixture = await cloudRoad(hurried)
  const { newCompanion, send, say, road, live, event, eventsOf } = fixture
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  sent(await send(agentId, '!say Half\n!pause 100\n!drop\n!say more'))
  // Waiting for the held phase makes sure that the missing end below is a decision and not merely
  // a delay.
  await event(({ type, ...fields }) => type === 'turn.activity' && 'phase' in fields && fields.phase === 'held')
  expect(eventsOf('turn.finished')).toEqual([])
  // While the reply is held it may run elsewhere, so neither a stop nor an answer to an approval
  // is accepted from here.
  await expect(stopTurn(road, chatId)).rejects.toThrow('may be continuing on another runtime')
  expect(() => respondApproval(road, chatId, 'any', { behavior: 'deny' })).toThrow('not the old source')

  // Choosing this computer is the person's decision. It is tried again until it is accepted; then
  // the old turn is detached instead of finished, and the chat takes messages again.
  await eventually(() => road.execution.setConversationExecution(chatId, { kind: 'desktop' }))
  expect([eventsOf('turn.detached').length, live.turns.size]).toEqual([1, 0])
  expect((await say(agentId, '!say Back.')).end.error).toBeUndefined()

  // A chat that is deleted takes its held reply with it.
  sent(await send(agentId, '!say Half\n!pause 100\n!drop\n!say more'))
  await eventually(() => expect(live.turns.get(chatId)?.handoffBlocked).toBe(true))
  // Removal must succeed where `stopTurn` refuses, else a held reply would outlive its chat in
  // `live.turns`.
  await stopBeforeRemoval(road, chatId)
  expect(live.turns.size).toBe(0)
})

test('a held reply ends by itself when nothing runs in its chat any more', async () => {
  const clock = new ManualClock(Date.now())
  const { cloud, newCompanion, send, say, shown, live, eventsOf } = await cloudRoad(clock)
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  sent(await send(agentId, '!say Half\n!pause 100\n!drop\n!say more'))
  // The wait has to be registered before the clock moves; time that passes earlier would not count
  // towards it.
  await eventually(() => expect(clock.waits).toContain(3000))
  clock.advance(3000)
  await eventually(() => expect(live.turns.get(chatId)?.handoffBlocked).toBe(true))

  // Else its answer would end it sooner.
  const readable = cloud.fail('GET /v1/conversations/*/messages/page', { status: 403 }, Infinity)
  // Each attempt says again that nothing runs in the chat and lets two minutes pass, until the
  // check that releases the reply has seen it.
  await eventually(async () => {
    cloud.setRuntimeStatus(agentId, 'default', null)
    clock.advance(120_000)
    expect(eventsOf('turn.finished')).toMatchObject([{ error: expect.stringContaining('lost track of this reply') }])
  })
  readable()
  expect((await say(agentId, '!say Back.')).end.error).toBeUndefined()
  // One row is the message whose reply was cut off, the other is "Back.": the release has neither
  // lost the first nor sent it twice.
  expect(shown(chatId).filter(row => row.kind === 'user')).toHaveLength(2)
})

test('a message of uncertain fate is held on Ruror Oviva, never sent again, and released when it surely never ran', async () => {
  const clock = new ManualClock(Date.now())
  const fixture = await cloudRoad(clock)
  const { cloud, newCompanion, send, say, road, live, eventsOf, shown } = fixture
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  await say(agentId, '!say Hello.')

  const turn = () => live.turns.get(chatId)
  await dieDuringSend(fixture)
  sent(await send(agentId, '!say Lost?', { otid: 'lost' }))
  // With an unknown submission the message may or may not have arrived, so the turn stays instead
  // of ending with the runtime.
  await eventually(() => expect(turn()?.submissionUnknown).toBe(true))
  // The pending delivery carries the message's own `otid`, by which it can later be looked for in
  // the chat.
  expect(road.execution.states.getExecutionState(chatId)).toMatchObject({
    status: 'blocked',
    pendingDelivery: { agentId, conversationId: 'default', clientMessageId: 'lost' },
  })
  await expect(stopTurn(road, chatId)).rejects.toThrow('This input belongs to its current destination.')
  // Another message is turned away for now, and the same one, known by its `otid`, is refused as
  // still at work. Neither may lead to a second copy.
  expect(await send(agentId, 'Next')).toMatchObject({ reason: 'retry-later' })
  await expect(send(agentId, '!say Lost?', { otid: 'lost' })).rejects.toThrow('still working')

  const states = () => eventsOf('connection').map(({ state }) => state.status)
  await eventually(() => expect(states().join()).toBe('connecting,ready,connecting,ready'))
  // The dead runtime's claim lapses.
  cloud.setRuntimeStatus(agentId, 'default', null)
  // Each step waits until the next check, 5000 ms ahead, is registered, so the following advance
  // can't run past it.
  for (const ms of [5000, 100_000]) {
    clock.advance(ms)
    await eventually(() => expect(clock.waits).toContain(5000))
  }
  // The one end so far belongs to "Hello.". After 105 seconds the lost message is still held; 30
  // more make 135, and it is given up as never arrived.
  expect(eventsOf('turn.finished')).toHaveLength(1)
  clock.advance(30_000)
  await eventually(() => expect(eventsOf('turn.finished').slice(1)).toMatchObject([{ error: NEVER_ARRIVED }]))
  expect((await say(agentId, '!say Back.')).end.error).toBeUndefined()
  // The two rows are "Hello." and "Back."; a third would mean that the lost message had been sent
  // after all.
  expect(shown(chatId).filter(row => row.kind === 'user')).toHaveLength(2)
})
