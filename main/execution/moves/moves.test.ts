// Running chats are moved between real listeners, and followed there.

import { expect, test, vi } from 'vitest'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { loadHistory } from '../../chat/history/history.ts'
import type { MessageRoad } from '../../chat/message-road.ts'
import { sent } from '../../chat/road.fixture.ts'
import { stopBeforeRemoval, stopTurn } from '../../chat/turn/stop-turn.ts'
import { respondApproval } from '../../chat/turn/turn-approvals.ts'
import { placesFixture } from '../fixture/places.ts'
import { listExecutionPlaces } from '../places/place-facts.ts'
import { inspectNativeTeleport } from './agent-moves.ts'

/**
 * The star stands for the agent and the conversation together, as in the path that a later test
 * calls itself. Both patterns tell cloud.fail which requests are to go wrong.
 */
const TELEPORT = 'POST /v1/environments/runtimes/*/teleport'
const RECEIPT = 'GET /v1/environments/runtimes/*/teleports/*'
/**
 * The reply asks for an approval and, once allowed, says the tool's result. So each run of this
 * script that is allowed adds one 'Done' to what was said.
 */
const ASKS = '!ask Write {} => Done\n!say $result'
/**
 * The longest wait on the fixture's clock that still counts as a lease. The sandbox test counts
 * waits above 120,000 ms and up to this value.
 */
const LEASE_MS = 240_000

/** A chat whose reply runs in this application, and waits for the person. */
async function running(env?: NodeJS.ProcessEnv) {
  const fixture = await placesFixture()
  const { agentId, chatId, send, road, execution, eventsOf } = fixture
  const desk = await fixture.computer('Desk', env)
  // Index of the first request that nobody has allowed yet. The events keep the old requests too,
  // so after one allow() the next asked() waits for the second event.
  let answered = 0
  const asked = () =>
    eventually(() => eventsOf('approval.requested')[answered]?.request ?? expect.fail('Nothing was asked.'))
  // From here the reply hangs on its approval, so a test that starts with this fixture has a turn
  // in progress until it calls allow().
  sent(await send(agentId, ASKS))
  await asked()
  return {
    ...fixture,
    desk,
    asked,
    // The count goes up after the answer, as asked() must still find the request that is being
    // answered. Calling this with no open request waits for the next one.
    async allow() {
      respondApproval(road, chatId, (await asked()).requestId, { behavior: 'allow' })
      answered += 1
    },
    // Counts all the turns that have finished since the fixture began, not since the last call. A
    // reply after moved() is therefore the second, and one end too many fails as well.
    ended: (count: number) => eventually(() => expect(eventsOf('turn.finished')).toHaveLength(count)),
    stop: () => execution.executionView(chatId).controls?.stop,
  }
}

/**
 * The order matters: the move is asked for during the reply, the approval lets that reply end, and
 * only then can the chat land. Callers start with one finished turn and one answered request.
 */
async function moved(env?: NodeJS.ProcessEnv) {
  const fixture = await running(env)
  await fixture.move(fixture.desk.placeId)
  await fixture.allow()
  await fixture.ended(1)
  await fixture.reaches('attached')
  return fixture
}

test('a running chat moves when its reply is done, and its approvals and Stop move with it', async () => {
  const fixture = await running()
  const { agentId, chatId, desk, move, allow, ended, said, state, stop, road, live, eventsOf, writeFromAfar } = fixture
  // The request is accepted at once, but the chat stays at its source for as long as the reply
  // here is unfinished.
  expect(await move(desk.placeId)).toMatchObject({
    kind: 'moved',
    move: { phase: 'waiting-source', location: 'source' },
  })
  await expect(move('cloud')).rejects.toThrow('already moving to Desk')
  await expect(stopTurn(road, chatId)).rejects.toThrow("is moving to Desk. Stop can't be relied on")
  expect(stop()).toBe('unavailable')
  await allow()
  await ended(1)
  // A queued message doesn't wait for the next look at the receipt, and is shown once though two sessions hear it.
  sent(await fixture.send(agentId, ASKS))
  // The choice is saved when the record first becomes 'connecting'. The look that catchUp takes
  // before a message leaves can bring that about without waiting for the 2000 ms poll.
  expect(state().selected).toEqual({ kind: 'computer', deviceId: desk.deviceId, name: 'Desk' })
  await allow()
  await ended(2)
  await expect(stopTurn(road, chatId)).rejects.toThrow("Nothing is running on this conversation's destination")

  await writeFromAfar(ASKS)
  const { requestId } = await fixture.asked()
  // This application didn't send that message, yet its history has to show the reply as running,
  // with the same request that the event told of.
  expect(await loadHistory(live, chatId, 10)).toMatchObject({ running: true, approvals: [{ requestId }] })
  await allow()
  await ended(3)
  // The text before and after the retry belongs to one reply: it is heard as 'Firsttry' and ends
  // one turn, the fourth.
  await writeFromAfar('!say First\n!retry 1\n!say try')
  await ended(4)
  // The next reply begins before the failed one has told of its end.
  await writeFromAfar('!pause 500\n!fail No credit')
  await writeFromAfar('!say Half\n!silent')
  await ended(5)
  await fixture.passUntil(() => expect(said()).toContain('Half'), 50)
  // The script falls silent after 'Half', so without this Stop the sixth end would not come.
  await stopTurn(road, chatId)
  await ended(6)
  await fixture.say(agentId, '!say Last.')

  expect(said()).toEqual(['Done', 'Done', 'Done', 'Firsttry', 'Half', 'Last.'])
  const errors = eventsOf('turn.finished').map(({ error }) => error)
  // Seven turns, but six texts: the fifth failed before it said anything, and its error must not
  // spill over to the turn that began before its end was told.
  expect(errors).toEqual([undefined, undefined, undefined, undefined, 'No credit', undefined, undefined])
  // A message heard by two sessions would raise these numbers if it were counted twice. Only the
  // three runs of the asking script make requests.
  expect([eventsOf('turn.started').length, eventsOf('approval.requested').length]).toEqual([7, 3])
})

test('a reply ends with its chat, also while that moves', async () => {
  const { agentId, chatId, send, road, said, move, computer, reaches, passUntil } = await placesFixture()
  const desk = await computer()
  // The reply doesn't end by itself, so the move below has to wait until the chat's removal stops
  // it.
  sent(await send(agentId, '!say Half\n!silent'))
  await passUntil(() => expect(said()).toEqual(['Half']), 50)
  await move(desk.placeId)
  await stopBeforeRemoval(road, chatId)
  // Nothing holds it back any more.
  await reaches('attached')
})

test('a helper’s question outlives its reply also where the chat has moved', async () => {
  const { agentId, chatId, say, live, eventsOf, allow, asked, hold } = await moved()
  // Running in the background lets the main reply finish while the helper still waits for its
  // answer.
  const task = { description: 'Look', prompt: '!call Bash {"command":"touch here"}', run_in_background: true }
  const { line, letGo } = hold()
  const said = say(agentId, `!call Task ${JSON.stringify(task)}\n${line}\n!say It is on its way.`)
  // One request is left over from moved(), so a second one is the helper's. The reply is let go
  // only then, which makes sure that the question came first.
  await eventually(() => expect(eventsOf('approval.requested').length).toBeGreaterThan(1))
  letGo()
  await said
  const { requestId } = await asked()
  // The reply is over by now, but the watch must keep the request, or the person could no longer
  // answer it.
  await eventually(() => expect(live.destinationWatch(chatId)?.approvals.has(requestId)).toBe(true))
  await allow()
  await eventually(() =>
    expect([live.helpers.countAtWork(chatId), live.destinationWatch(chatId)?.running]).toEqual([0, false]),
  )
})

test('a schedule in a chat that has moved runs here, where it is allowed and stopped', async () => {
  const { agentId, chatId, road, live, runSchedule, asked, allow, ended, said, passUntil } = await moved()
  await runSchedule(agentId, '!call Bash {"command":"true"}\n!say Ran.\n!silent')
  const { requestId } = await asked()
  expect(await loadHistory(live, chatId, 10)).toMatchObject({ running: true, approvals: [{ requestId }] })
  await allow()
  await passUntil(() => expect(said()).toContain('Ran.'), 50)
  await stopTurn(road, chatId)
  await ended(2)
  // Stop ended the scheduled turn here. The watch of the destination is separate and has to
  // survive that.
  expect(live.destinationWatch(chatId)).toBeDefined()
})

test('a reconnect finds the open approval again, and leaves the place that was chosen since', async () => {
  const { agentId, chatId, cloud, desk, move, send, reaches, ended, state, stop, live, road, execution, ...fixture } =
    await moved()
  await fixture.writeFromAfar(ASKS)
  await fixture.asked()
  // A disconnect drops the polls, leases and watches. After the connect, resumeMoveWatching adopts
  // a recent move again if it is unobserved and has no watch.
  await live.connection.reconnect()
  await reaches('attached', 0)
  // One request from moved(), one from before the reconnect, and the same open one told again
  // afterwards.
  await eventually(() => expect(fixture.eventsOf('approval.requested')).toHaveLength(3))
  await fixture.allow()
  await ended(3)

  cloud.setRuntimeStatus(agentId, 'default', null)
  await move('app')
  await live.connection.reconnect()
  await reaches('attached', 0)
  // Attaching again doesn't select the place again: the consent is recorded only when a move goes
  // from a phase in flight to 'connecting'.
  expect(state().selected).toEqual({ kind: 'desktop' })

  await desk.end()
  await reaches('unobserved', 0)
  const error = 'Tallowmere stopped hearing from the destination.'
  // Being left behind doesn't erase the error. The record keeps both, and current() passes both
  // on.
  expect(execution.moves.current(chatId)).toMatchObject({ error, leftBehind: true })
  await expect(stopTurn(road, chatId)).rejects.toThrow('This conversation is running on Desk.')
  fixture.clock.advance(1)
  sent(await send(agentId, '!silent'))
  expect(stop()).toBe('available')
  await stopTurn(road, chatId)
  await ended(4)
})

test('a second move that cannot be followed ends the watch of the first', async () => {
  const { chatId, live, computer, move, reaches, stop } = await moved()
  const attic = await computer('Attic')
  await move(attic.placeId)
  await attic.end()
  await reaches('unobserved')
  // The record now belongs to the move to Attic, so the watch on Desk must not linger and report
  // for a place the chat has left.
  expect([live.destinationWatch(chatId), stop()]).toEqual([undefined, 'at-destination'])
})

test('a message that is written while its idle chat moves runs where the chat goes', async () => {
  // Without approvals the shell command below runs at once, and its output can tell where it ran.
  const { agentId, cloud, computer, move, say, said } = await placesFixture({ permissionMode: 'unrestricted' })
  const [desk, attic] = [await computer(), await computer('Attic')]
  await move(desk.placeId)
  await say(agentId, '!say There.')
  // The receipt tells of the arrival a little later.
  const moving = move(attic.placeId)
  // Two looks at the receipt fail, so the arrival is not yet known when the message is written. It
  // must wait for the answer and not run on Desk.
  cloud.fail(RECEIPT, { status: 503 }, 2)
  await moving
  await say(agentId, '!call Bash {"command":"pwd"}\n!say $result')
  expect(said().at(-1)).toBe(attic.home)
})

test('a message that was written for a place which goes away runs nowhere else', async () => {
  const { agentId, desk, move, send, allow, ended } = await running()
  await move(desk.placeId)
  // Desk goes away while the reply still holds the move back, so there is nowhere to land once
  // that reply ends.
  await desk.end()
  await allow()
  await ended(1)
  expect(await send(agentId, '!say Here?')).toMatchObject({
    kind: 'not-submitted',
    error: "This chat couldn't be moved to Desk. Nothing was sent.",
  })
  // The refusal holds for the one message that was meant for Desk. The next one runs, and makes
  // the second finished turn.
  sent(await send(agentId, '!say Here.'))
  await ended(2)
})

test.each(['has a new connection', 'was there all the time'])(
  'a destination that was lost is news only until the chat has gone on: it %s',
  async since => {
    const { agentId, chatId, desk, computer, reaches, say, execution } = await moved()
    await say(agentId, '!say There.')
    const isNew = since === 'has a new connection'
    // Either the computer itself goes away, or it stays and only the watches here are ended.
    if (isNew) await desk.end()
    else execution.destinations.endAll('The line was lost.')
    await reaches('unobserved', 0)
    // The loss alone leaves the move as news. It is left behind when a next reply begins, unless
    // the move is attached under that reply's connection or has failed.
    expect(execution.moves.current(chatId)?.leftBehind).toBeUndefined()
    if (isNew) await computer('Desk')
    await say(agentId, '!say Back.')
    expect(execution.moves.current(chatId)?.leftBehind).toBe(true)
  },
)

test('a reply at the destination outlives a crash of this application’s runtime', async () => {
  const { chatId, writeFromAfar, asked, allow, ended, runtimes, eventsOf } = await moved()
  await writeFromAfar(ASKS)
  await asked()
  // Processes with a computer name in their command are the destination's and stay alive. Killing
  // the rest cuts off this application while the reply waits over there.
  for (const { pid, command } of await runtimes())
    if (!command.includes('--computer-name')) process.kill(pid, 'SIGKILL')
  const lost = expect.objectContaining({ status: 'connecting', activeRemoteConversationIds: [chatId] })
  await eventually(() => expect(eventsOf('connection').map(({ state }) => state)).toContainEqual(lost))
  await allow()
  await ended(2)
  expect(eventsOf('turn.finished')[1]?.error).toBeUndefined()
})

test('Stop ends only the message that waits for a busy destination', async () => {
  const { agentId, chatId, road, live, send, stop, asked, allow, ended, events, writeFromAfar } = await moved()
  await writeFromAfar(ASKS)
  const request = await asked()
  // Not awaited, since it settles only when the destination is free or the message is stopped.
  const waiting = send(agentId, 'Next')
  await eventually(() => expect(live.preparingActivity.has(chatId)).toBe(true))
  expect(stop()).toBe('available')
  await stopTurn(road, chatId)
  // The open request is announced last, so that the person can still answer the reply which Stop
  // did not touch.
  expect(events.at(-1)).toEqual({ type: 'approval.requested', conversationId: chatId, request })
  expect(await waiting).toMatchObject({ kind: 'not-submitted' })
  await allow()
  await ended(3)
  expect(live.lastReplyFor(chatId)).toBe('Done')
})

test('a Stop that the destination never confirms is not passed off as one', async () => {
  const { chatId, road, live, clock, execution, eventsOf, writeFromAfar } = await moved({
    COMPUTER_LISTENER_FAULT: 'abort never',
  })
  await writeFromAfar('!silent')
  // Stop is refused until the reply from afar has been noticed here, so it is tried until it goes
  // through.
  await eventually(() => stopTurn(road, chatId))
  clock.advance(5000)
  const error = expect.stringMatching(/^Desk did not confirm that it stopped/)
  expect(eventsOf('turn.finished')[1]).toMatchObject({ error })
  expect(execution.moves.current(chatId)).toMatchObject({ phase: 'unobserved', error })
  // With no confirmation nothing is known of the destination, so the watch is dropped along with
  // the claim to observe it.
  expect(live.destinationWatches.size).toBe(0)
})

test('a move whose answer was lost lands all the same, and one that never began is given up', async () => {
  const { chatId, cloud, desk, move, allow, reaches, state, clock, execution, computer, ended } = await running()
  const attic = await computer('Attic')
  // The service gets the request but its answer is lost, so the move has no id yet and can only be
  // found again by later looks.
  cloud.fail(TELEPORT, 'drop reply')
  expect(await move(desk.placeId)).toMatchObject({ move: { phase: 'unconfirmed', moveId: null } })
  await allow()
  await ended(1)
  await reaches('attached', 10_000)
  // The connection that was acknowledged as the chat landed, saved together with the selected
  // place.
  expect(state().moveFrom).toEqual({ connectionId: desk.connectionId })

  cloud.fail(TELEPORT, { status: 503 })
  await move(attic.placeId)
  const began = clock.now()
  // The end of the earlier watch is none of this move's business.
  await desk.end()
  await reaches('failed', 10_000)
  expect(execution.moves.current(chatId)?.error).toBe('Letta never confirmed this move.')
  // An unconfirmed move may still turn up, so it isn't given up before 150 seconds have passed on
  // the fixture's clock.
  expect(clock.now() - began).toBeGreaterThanOrEqual(150_000)
})

test.each([
  ['a disconnect', ({ live }: MessageRoad) => live.connection.disconnect()],
  ['the removal of its chat', stopBeforeRemoval],
])('a move to a sandbox keeps one lease, through a second asking, until %s', async (_, end) => {
  const { chatId, cloud, move, allow, reaches, state, clock, passUntil, said, agentId, say, ended, ...fixture } =
    await running()
  // A lease shows itself as a long wait on the clock. Shorter waits, such as the 2000 ms poll,
  // fall outside the range.
  const leases = () => clock.waits.filter(ms => ms > LEASE_MS / 2 && ms <= LEASE_MS).length
  /** A sandbox needs some looks until it is online. */
  async function moveToSandbox() {
    const moving = move('cloud')
    const isOver = vi.fn()
    // Handling both outcomes ends the waiting on a refusal too. The promise itself is still
    // returned, so the caller sees the rejection.
    moving.then(isOver, isOver)
    await passUntil(() => expect(isOver).toHaveBeenCalled(), 250)
    return moving
  }
  cloud.fail(TELEPORT, { status: 409, detail: 'Not now.' })
  await expect(moveToSandbox()).rejects.toThrow('Not now.')
  expect(leases()).toBe(0)

  cloud.fail(TELEPORT, 'drop reply')
  expect(await moveToSandbox()).toMatchObject({ move: { phase: 'unconfirmed' } })
  cloud.fail('POST /v1/agents/*/sandboxes', { status: 500 })
  expect(await move('cloud')).toMatchObject({ move: { phase: 'waiting-source' } })
  // The second asking joins the move that was already under way. Two leases here would mean that
  // one of them could be left running after the end.
  expect(leases()).toBe(1)
  await allow()
  await ended(1)
  await reaches('attached')
  expect([state().selected.kind, leases()]).toEqual(['cloud', 1])
  await say(agentId, '!say In the sandbox.')
  expect(said().at(-1)).toBe('In the sandbox.')
  const places = await listExecutionPlaces(fixture.execution, chatId)
  expect(places.filter(({ kind }) => kind === 'computer').map(({ name }) => name)).toEqual(['Desk'])
  await end(fixture.road, chatId)
  expect(leases()).toBe(0)
})

test('a move that is refused, hangs or fails leaves the chat where it was', async () => {
  const { chatId, cloud, desk, move, reaches, state, stop, settings, execution, road, ended } = await running()
  cloud.setComputerVersion(desk.deviceId, '0.34.9')
  await expect(move(desk.placeId)).rejects.toThrow('Desk runs Letta 0.34.9, which is older')
  cloud.setComputerVersion(desk.deviceId, '0.35.0')
  await expect(move('computer:gone')).rejects.toThrow('no longer available')
  // The move has to be saved before it counts: if that fails, no record remains and the chat can
  // be moved again.
  vi.spyOn(settings, 'saveConversationMoves').mockImplementationOnce(() => expect.fail('Disk full'))
  await expect(move(desk.placeId)).rejects.toThrow('Disk full')
  expect(execution.moves.current(chatId)).toBeNull()

  cloud.setMoveFault('stay starting')
  await move(desk.placeId)
  // Two unreadable answers must not end the poll. A failed look is swallowed, and the next one
  // tries again.
  cloud.fail(RECEIPT, { text: '<html>' }, 2)
  await reaches('starting')
  cloud.setMoveFault({ error: 'No room there.' })
  await reaches('failed')
  expect(execution.moves.current(chatId)).toMatchObject({ error: 'No room there.', location: 'source' })
  // The move failed before it was 'connecting', so no new place was saved, and Stop still reaches
  // the reply here.
  expect([state().selected.kind, stop()]).toEqual(['default', 'available'])
  await stopTurn(road, chatId)
  await ended(1)
})

test('a companion moves itself: only a receipt that the service knows from this reply counts', async () => {
  const { agentId, chatId, desk, call, allow, ended, reaches, state, live, execution, stop } = await running()
  const path = `/v1/environments/runtimes/${agentId}/default/teleport`
  const { body: receipt } = await call(`POST ${path}`, { targetConnectionId: desk.connectionId, idempotencyKey: 'own' })
  const turn = live.turns.get(chatId)!
  // This turn starts 1 ms after the receipt was made, so the receipt can't come from it and is
  // ignored.
  const later = { ...turn, startedAt: receipt.createdAt + 1 }
  await inspectNativeTeleport(execution, later, JSON.stringify(receipt))
  // The id is real but the device differs from what the service has on record, so this one doesn't
  // count either.
  await inspectNativeTeleport(execution, turn, JSON.stringify({ ...receipt, targetDeviceId: 'forged' }))
  expect(execution.moves.current(chatId)).toBeNull()

  // The same receipt is also recognised inside the output of a command.
  await inspectNativeTeleport(execution, turn, JSON.stringify({ stdout: JSON.stringify(receipt) }))
  expect([execution.moves.current(chatId)?.phase, stop()]).toEqual(['waiting-source', 'available'])
  expect(turn.activity).toMatch(/^Native handoff requested/)
  await allow()
  await ended(1)
  await reaches('attached')
  // Consent is recorded only for moves that were begun from this application, so a companion's own
  // move leaves the person's choice as it was.
  expect(state().selected.kind).toBe('default')
})

test('a receipt in the result of a tool is noticed, and a move that has arrived holds the reply', async () => {
  const { agentId, chatId, cloud, desk, call, allow, ended, send, live, execution } = await running()
  // The first reply ends before the request, so nothing holds the move back and it has arrived by
  // the time the tool shows its receipt.
  await allow()
  await ended(1)
  const request = { targetConnectionId: desk.connectionId, idempotencyKey: 'own' }
  const { body: receipt } = await call(`POST /v1/environments/runtimes/${agentId}/default/teleport`, request)
  cloud.setRuntimeStatus(agentId, 'default', null)
  sent(await send(agentId, `!call Teleport {} => ${JSON.stringify(receipt)}\n!silent`))
  await eventually(() => expect(live.turns.get(chatId)?.activity).toMatch(/^Native handoff reached its destination/))
  expect(execution.moves.current(chatId)).toMatchObject({ phase: 'unobserved', place: { name: 'Desk' } })
})

test('a chat that a bot answers in is not moved, nor one whose routes cannot be read', async () => {
  const route = (channelId: string, conversationId: string, enabled = true) => ({ channelId, conversationId, enabled })
  const inspectChannelRoutes = vi.fn()
  const hasBotOnRecord = vi.fn(() => true)
  const { chatId, execution, move } = await placesFixture(
    { channelsUsed: true },
    { inspectChannelRoutes, hasBotOnRecord },
  )
  const refusal = async () =>
    (await listExecutionPlaces(execution, chatId)).find(({ id }) => id === 'cloud')?.moveBlocked

  inspectChannelRoutes.mockResolvedValue([
    route('telegram', ''),
    route('discord', 'default'),
    route('slack', 'default', false),
  ])
  // Slack is missing from the message because its route is switched off.
  expect(await refusal()).toMatch(/^Discord and Telegram is connected to this chat/)
  await move('app')
  // Bound between the list and the choice.
  inspectChannelRoutes.mockResolvedValueOnce([route('telegram', 'conv-other')])
  await expect(move('cloud')).rejects.toThrow('is connected to this chat')
  // The refused move leaves the choice made just before, 'app', in place.
  expect(execution.states.conversationTarget(chatId).kind).toBe('desktop')
  inspectChannelRoutes.mockRejectedValue(new Error('No gateway'))
  expect(await refusal()).toContain("couldn't verify this chat's channel routes")
  // Routes that can't be read block a move only while a bot is on record. Without one, the same
  // failure blocks nothing.
  hasBotOnRecord.mockReturnValue(false)
  expect(await refusal()).toBeUndefined()
})
