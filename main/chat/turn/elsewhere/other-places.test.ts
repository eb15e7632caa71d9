// Replies at other places, with the real service and real listeners.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createAgentClient } from '#letta-client'
import { eventually } from '../../../../platform/eventually.fixture.ts'
import { placesFixture } from '../../../execution/fixture/places.ts'
import { listExecutionPlaces } from '../../../execution/places/place-facts.ts'
import { sent } from '../../road.fixture.ts'
import { applyPermissionMode } from '../permission-mode.ts'
import { stopTurn } from '../stop-turn.ts'
import { respondApproval } from '../turn-approvals.ts'

/**
 * The reply repeats what the command printed, so the text that is said tells in which folder, and
 * thereby at which place, the tool ran.
 */
const PWD = '!call Bash {"command":"pwd"}\n!say $result'
const ENQUEUE = 'POST /v1/conversations/*/messages/enqueue'

// One chat goes through four stages: at the other computer, while that is offline, after its
// return, and back in the application. The choice of the person stays the same through the first
// three, whatever the connection does.
test('a reply on another computer has that one’s folder and none of our tools, and never falls back to this one', async () => {
  const fixture = await placesFixture({ permissionMode: 'unrestricted' })
  const { agentId, chatId, cloud, computer, move, say, said, send, state, road, live, settings } = fixture
  const toolsFor = vi.fn(() => [])
  // It lends nothing; what counts is whether it is asked at all while the reply runs elsewhere.
  road.toolLenders.push({ toolsFor })
  const desk = await computer()
  expect(await move(desk.placeId)).toMatchObject({ kind: 'destination' })
  const { chat, end } = await say(agentId, PWD)
  expect([end.error, said(), chat.cwd]).toEqual([undefined, [desk.home], desk.home])
  expect(state()).toMatchObject({ provenance: 'selected', selectedConnectionId: desk.connectionId })
  expect(toolsFor).not.toHaveBeenCalled()
  expect((await say(agentId, '!say Again.')).end.error).toBeUndefined()

  await desk.end()
  // The send below is to meet a computer that the service has already given up. Without this wait
  // it could still find the former owner named.
  await eventually(async () => expect(await fixture.owner()).toBeUndefined())
  expect(await send(agentId, '!say Here?')).toMatchObject({
    kind: 'not-submitted',
    error:
      'Desk is offline. Start its Letta listener or explicitly choose another computer. Nothing was sent elsewhere.',
  })
  // It comes back under a new connection.
  const again = await computer()
  // For a moment the service still names the former one.
  cloud.setRuntimeStatus(agentId, 'default', { active_harness: desk.harness })
  // The service names the old connection here, but the chat was placed on the computer, not on a
  // connection. The message has to arrive, and the selected connection has to be the new one.
  expect((await say(agentId, '!say Back.')).end.error).toBeUndefined()
  expect(state().selectedConnectionId).toBe(again.connectionId)

  cloud.setRuntimeStatus(agentId, 'default', null)
  await move('app')
  // At the other computer the chat's folder was desk.home. Moving back has to restore the one from
  // the settings, and the next command shows that the tool really runs there.
  expect(live.conversations.get(chatId)?.cwd).toBe(settings.getConversationCwd(chatId))
  await say(agentId, PWD)
  expect(said().at(-1)).toBe(fixture.folder)
})

// The first reply is asked about, allowed and stopped; the second loses its computer while its
// question is open. Stopping ends a turn, whereas losing the place only holds it.
test('a reply at another place is asked about and stopped here, and held when it is lost there', async () => {
  const fixture = await placesFixture()
  const { agentId, chatId, cloud, computer, move, send, said, finished, road, live, events, eventsOf, passUntil } =
    fixture
  const desk = await computer()
  await move(desk.placeId)
  sent(await send(agentId, '!ask Write {} => Done\n!say $result\n!silent'))
  const { request } = await eventually(() => eventsOf('approval.requested')[0] ?? expect.fail('Nothing was asked.'))
  respondApproval(road, chatId, request.requestId, { behavior: 'allow' })
  await passUntil(() => expect(said()).toEqual(['Done']), 100)
  // Its own computer has the chat, and a read that fails proves nothing.
  cloud.fail('GET /v1/agents/*/runtime-status', { status: 503 })
  // The failing status read must not shake the state: it is still to become confirmed, and the
  // stop after it has to reach the reply that runs there.
  await passUntil(() => expect(fixture.state().status).toBe('confirmed'), 3000)
  await stopTurn(road, chatId)
  expect((await finished(chatId)).error).toBeUndefined()

  // The first reply has finished already. Counting from here keeps its turn.finished out of the
  // check that the lost reply has none.
  const from = events.length
  sent(await send(agentId, '!ask Write {} => Done'))
  await passUntil(() => expect(eventsOf('approval.requested')).toHaveLength(2), 50)
  await desk.end()
  await eventually(() => expect(live.turns.get(chatId)?.handoffBlocked).toBe(true))
  // Nobody could take an answer.
  expect([live.turns.get(chatId)?.approvals.size, eventsOf('approval.resolved')]).toMatchObject([0, { length: 2 }])
  // Whether the lost reply has ended is unknown, so its turn is held and not reported as finished.
  // Moving the chat away is what lets go of it, with one turn.detached.
  expect(events.slice(from).filter(({ type }) => type === 'turn.finished')).toEqual([])
  // Tried again until it succeeds, since the move may still be refused at first.
  await eventually(() => move('app'))
  expect(eventsOf('turn.detached')).toHaveLength(1)
})

// Three replies are each left with an open question and then cut off. The first question comes
// back when the chat is opened, the second when a message is written, the third after only the
// turn's own client was closed.
test('a question at another place is put to whoever opens the chat or writes in it, when nobody else is left', async () => {
  const { agentId, chatId, computer, move, send, said, road, live, eventsOf, execution, passUntil } =
    await placesFixture()
  const desk = await computer()
  await move(desk.placeId)
  // The count runs over the whole test and includes repeats: questions 1 and 2 are the same
  // request put twice, as are 3 and 4, and 5 and 6. The id of the latest is returned, since that
  // is the one to answer after a reconnect.
  const question = (count: number) =>
    passUntil(() => expect(eventsOf('approval.requested')).toHaveLength(count), 500).then(
      () => eventsOf('approval.requested').at(-1)!.request.requestId,
    )
  const allow = (requestId: string) => respondApproval(road, chatId, requestId, { behavior: 'allow' })
  sent(await send(agentId, '!ask Write {} => Opened\n!say $result'))
  await question(1)
  await live.connection.reconnect()
  // Reading the execution stands for opening the chat. After the reconnect nothing else in this
  // stretch would have the question put again.
  await execution.getConversationExecution(chatId)
  const opened = await question(2)
  expect(execution.executionView(chatId).controls).toEqual({ stop: 'available' })
  allow(opened)
  // The watch on the destination has to go together with the reply; one left over would keep
  // following a chat in which nothing runs.
  await passUntil(() => expect([live.lastReplyFor(chatId), live.destinationWatches.size]).toEqual(['Opened', 0]), 500)

  sent(await send(agentId, '!ask Write {} => Written\n!say $result'))
  await question(3)
  await live.connection.reconnect()
  // Not awaited here: the message waits behind the open question, which is answered only on the
  // next line. Awaiting it first would never come to an end.
  const next = send(agentId, '!say Next.')
  allow(await question(4))
  await passUntil(() => expect(said().slice(-2)).toEqual(['Written', 'Next.']), 1000)
  sent(await next)

  // The line is lost, and the reply with it.
  await eventually(() => expect(live.turns.size).toBe(0))
  sent(await send(agentId, '!ask Write {} => Found\n!say $result'))
  await question(5)
  // Only the client of this turn is closed and the connection stays. Nobody opens the chat or
  // writes in it, so the sixth question has to come from the application looking for the reply by
  // itself.
  await live.turns.get(chatId)!.executionClient!.close()
  allow(await question(6))
  await passUntil(() => expect([said().at(-1), live.isHeld(chatId)]).toEqual(['Found', false]), 1000)
  sent(await send(agentId, '!say Free.'))
})

// The chat is placed on another computer while the schedule's reply runs in the same chat here.
// The two must not overlap, so the message for over there waits for the answer to the question
// here.
test('a message for another computer waits while a schedule has a question open here', async () => {
  const { agentId, chatId, computer, move, send, said, road, live, eventsOf, runSchedule, passUntil } =
    await placesFixture()
  await move((await computer()).placeId)
  sent(await send(agentId, '!say Moved.'))
  // The first reply has to be gone entirely, or the wait seen further down could be due to it and
  // not to the schedule.
  await passUntil(() => expect([said(), live.turns.size]).toEqual([['Moved.'], 0]), 1000)
  await runSchedule(agentId, '!ask Write {} => Scheduled\n!say $result')
  const { request } = await eventually(() => eventsOf('approval.requested')[0] ?? expect.fail('Nothing was asked.'))
  // Left pending on purpose: it can go on only after the approval below. Its activity text is the
  // sign that it waits and has not been refused.
  const next = send(agentId, '!say Next.')
  await eventually(() => expect(live.preparingActivity.get(chatId)).toMatch(/^Busy in this chat/))
  respondApproval(road, chatId, request.requestId, { behavior: 'allow' })
  // The order is the point: 'Scheduled' stands before 'Next.' although the message was sent while
  // the schedule was still asking.
  await passUntil(() => expect(said()).toEqual(['Moved.', 'Scheduled', 'Next.']), 1000)
  sent(await next)
})

test('a reply outlives the moment in which its computer is offline', async () => {
  const fixture = await placesFixture()
  const { agentId, chatId, cloud, computer, move, send, said, live, eventsOf, passUntil, hold, owner } = fixture
  const desk = await computer()
  await move(desk.placeId)
  // The line is put into the script and keeps the reply at that point until letGo is called. This
  // way the connection is lost at a known moment, after 'Half' and before the rest.
  const { line, letGo } = hold()
  sent(await send(agentId, `!say Half\n${line}\n!say more.`))
  await passUntil(() => expect(said()).toEqual(['Half']), 50)
  cloud.dropComputer(desk.deviceId)
  // Waits for an owner that is neither missing nor the old connection, that is, until the computer
  // is back under a new one.
  await eventually(async () => expect([undefined, desk.connectionId]).not.toContain(await owner()))
  // It is found again under the new connection, while it still runs.
  await passUntil(() => expect(live.destinationWatch(chatId)?.running).toBe(true), 1000)
  // The turn was let go once and the reply goes on under a watch. A held chat would be wrong here,
  // since the reply was found and still runs.
  expect([eventsOf('turn.detached').length, live.isHeld(chatId)]).toEqual([1, false])
  letGo()
  // What was said before the gap and after it makes one text: 'Half' and 'more.' become
  // 'Halfmore.', with nothing lost and nothing repeated.
  await passUntil(() => expect(said()).toEqual(['Halfmore.']), 50)
})

// The reply ends in one case and fails in the other. Both have to be reported once, the failure
// with its own reason, even though nobody here heard the end as it happened.
test.each([
  ['!say more.', undefined],
  ['!fail No credit', 'No credit'],
])('a reply that ended while its line was lost is over once its answer stands in the chat: %s', async (rest, error) => {
  const { agentId, chatId, cloud, computer, move, send, said, live, eventsOf, passUntil, hold } = await placesFixture()
  const desk = await computer()
  await move(desk.placeId)
  const { line, letGo } = hold()
  sent(await send(agentId, `!say Half\n${line}\n${rest}`))
  await passUntil(() => expect(said()).toEqual(['Half']), 50)
  cloud.dropComputer(desk.deviceId)
  // Let go directly after the computer was dropped, without waiting for its return, so that the
  // rest of the reply falls into the time without a line.
  letGo()
  await passUntil(() => expect(eventsOf('turn.finished')).toHaveLength(1), 50)
  expect([eventsOf('turn.finished')[0]?.error, live.isHeld(chatId)]).toEqual([error, false])
  // A chat that was still held would refuse this, so the message shows that the ended reply left
  // nothing behind.
  sent(await send(agentId, '!say Next.'))
})

// Each case gives the rest of the script, the whole text and the error. On a failure the text that
// was already said stays: 'Half' and not an empty reply.
test.each([
  ['!say more.', 'Halfmore.', undefined],
  ['!fail No credit', 'Half', 'No credit'],
])('a reply is over when its computer says so, also one that had slept: %s', async (rest, whole, error) => {
  const { agentId, chatId, cloud, computer, move, send, said, live, finished, passUntil, hold } = await placesFixture()
  const desk = await computer()
  await move(desk.placeId)
  const { line, letGo } = hold()
  sent(await send(agentId, `!say Half\n${line}\n${rest}`))
  await passUntil(() => expect(said()).toEqual(['Half']), 50)
  // From a computer that sleeps the service hears nothing.
  cloud.setRuntimeStatus(agentId, 'default', null)
  // The missing status alone is enough to hold the turn, although the computer's own line was not
  // cut. The end that comes over that line afterwards has to lift the hold.
  await passUntil(() => expect(live.turns.get(chatId)?.handoffBlocked).toBe(true), 3000)
  letGo()
  expect((await finished(chatId)).error).toBe(error)
  expect([said(), live.isHeld(chatId)]).toEqual([[whole], false])
  sent(await send(agentId, '!say Next.'))
})

// The reply starts while nothing needs permission, loses its line, and is found again when the
// chat is opened. Only then is the stricter mode set, so it has to reach a reply that is no longer
// followed by its original turn.
test('a reply that goes on at another place without its line is shown and stopped here, and asks again once the person wants it to', async () => {
  const fixture = await placesFixture({ permissionMode: 'unrestricted' })
  const { agentId, chatId, cloud, computer, move, send, state, road, live, settings, eventsOf, execution } = fixture
  const { passUntil, hold, modeIsTold } = fixture
  const desk = await computer()
  await move(desk.placeId)
  const { line, letGo } = hold()
  // The hold stands in front of the command. Were it behind, the file would be made under the
  // unrestricted mode before anything could be changed.
  sent(await send(agentId, `${line}\n!call Bash {"command":"touch here"}\n!say Touched.`))
  await eventually(() => expect(state().provenance).toBe('selected'))
  await live.connection.reconnect()
  await execution.getConversationExecution(chatId)
  await passUntil(() => expect(execution.executionView(chatId).controls).toEqual({ stop: 'available' }), 500)
  expect(eventsOf('approval.requested')).toEqual([])
  settings.updateSettings({ permissionMode: 'standard' })
  // The client asks three times.
  cloud.fail('GET /v1/environments', { status: 503 }, 3)
  applyPermissionMode(road)
  await eventually(() =>
    expect(eventsOf('notice')).toMatchObject([{ text: expect.stringMatching(/^Desk can't be reached now/) }]),
  )
  // The reply may go on only after the new mode has arrived over there. Letting go earlier would
  // be a race between the command and the mode.
  await modeIsTold()
  letGo()
  await passUntil(() => expect(eventsOf('approval.requested')).toHaveLength(1), 500)
  await stopTurn(road, chatId)
  await passUntil(() => expect(eventsOf('turn.finished').at(-1)?.stopped).toBe(true), 100)
  // The command was waiting for its answer when the reply was stopped, so it must not have run.
  expect(existsSync(join(desk.home, 'here'))).toBe(false)
})

// The four cases differ in how the helper came to be alone: by time, by the chat's move, by a
// reconnect, or by running in a sandbox. In each the command that was free at the start has to be
// asked about at the end.
test.each(['its session has been closed', 'the chat has left', 'this application was closed', 'it is in a sandbox'])(
  'a permission is taken back from a helper that works alone at another place, when %s',
  async since => {
    const fixture = await placesFixture({ permissionMode: 'unrestricted' })
    const { agentId, chatId, clock, cloud, computer, move, say, road, live, settings, eventsOf, execution } = fixture
    const { passUntil, state, hold, modeIsTold } = fixture
    const desk = await computer()
    await move(since === 'it is in a sandbox' ? 'cloud' : desk.placeId)
    const { line, letGo } = hold()
    const prompt = `${line}\n!call Bash {"command":"touch here"}\n!say Touched.`
    // In the background the reply does not wait for its helper. It ends with its own words while
    // the helper still stands at the hold.
    const task = JSON.stringify({ description: 'Look', prompt, run_in_background: true })
    await say(agentId, `!call Task ${task}\n!say It is on its way.`)
    clock.advance(360_000)
    // Time has closed the helper's session here, so the new mode cannot simply go through a
    // session that is still open.
    expect(live.remoteHelperSessions.size).toBe(0)
    if (since === 'the chat has left') await move('app')
    settings.updateSettings({ permissionMode: 'standard' })
    // In this case nobody calls applyPermissionMode after the change: the reconnect by itself has
    // to bring the stricter mode to the helper.
    if (since === 'this application was closed') await live.connection.reconnect()
    else applyPermissionMode(road)
    await modeIsTold()
    letGo()
    await passUntil(async () => {
      // The chat is opened anew on each try, because the helper's question is seen only by someone
      // who looks.
      await execution.getConversationExecution(chatId)
      expect(eventsOf('approval.requested')).toHaveLength(1)
    }, 500)
    // What another application of the account may do there is another matter.
    const account = { backend: 'cloud', apiKey: cloud.createApiKey(), baseUrl: cloud.apiUrl } as const
    const another = createAgentClient({ ...account, clientId: 'another' })
    // After the chat has moved to the application no connection may be selected any more; then the
    // desk, where the helper still works, is named directly.
    const computerOf = { computer: { connectionId: state().selectedConnectionId ?? desk.connectionId } }
    await another.resumeSession(agentId, computerOf).setPermissionMode('unrestricted')
    await another.close()
    // The other client has its own clientId and sets unrestricted for itself. The question asked
    // here has to stay open, and the command must not run because of it.
    expect(live.destinationWatch(chatId)?.approvals.size).toBe(1)
    expect(existsSync(join(desk.home, 'here'))).toBe(false)
  },
)

test('a helper at another place asks the person, before and after the reply that sent it has ended', async () => {
  const fixture = await placesFixture()
  const { agentId, chatId, clock, computer, move, say, road, live, events, eventsOf, execution } = fixture
  const { finished, passUntil, hold } = fixture
  const desk = await computer()
  await move(desk.placeId)
  // The first argument is a step in front of the command. 'late' and 'never' get a hold there,
  // while 'early' comes to its question at once.
  const helper = (first: string, file: string) => {
    const prompt = `${first}\n!call Bash {"command":"touch ${file}"}\n!say Touched.`
    return `!call Task ${JSON.stringify({ description: 'Look', prompt, run_in_background: true })}`
  }
  const [reply, late, never] = [hold(), hold(), hold()]
  const helpers = `${helper('', 'early')}\n${helper(late.line, 'late')}`
  // Not awaited yet, since the reply stands at its own hold. This gives the first helper time to
  // ask while the reply that sent it still runs.
  const said = say(agentId, `${helpers}\n${reply.line}\n!say They are on their way.`)
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(1))
  reply.letGo()
  await said
  // The second helper goes on only now that the reply has ended, so its question belongs to no
  // running turn.
  late.letGo()
  /** Gives the question of the helper that is to touch the file: that of another one may come first. */
  const asks = (file: string) =>
    eventually(() => {
      const open = [...(live.destinationWatch(chatId)?.approvals.values() ?? [])]
      const its = open.find(({ request }) => JSON.stringify(request).includes(`touch ${file}`))
      return its?.request.requestId ?? expect.fail('Nothing is asked.')
    })
  const isThere = (file: string) => eventually(() => expect(existsSync(join(desk.home, file))).toBe(true))
  for (const file of ['early', 'late']) {
    respondApproval(road, chatId, await asks(file), { behavior: 'allow' })
    await isThere(file)
  }
  await passUntil(() => expect(live.destinationWatches.size).toBe(0), 1000)

  // After so long its session is closed, and whoever opens the chat is asked.
  await say(agentId, `${helper(never.line, 'never')}\n!say It is on its way.`)
  clock.advance(360_000)
  // With neither a session nor a watch left, the question that the helper is about to ask has
  // nobody here to receive it.
  expect([live.remoteHelperSessions.size, live.destinationWatches.size]).toEqual([0, 0])
  never.letGo()
  // Opening the chat is repeated until it finds the helper waiting; right after letGo it may not
  // have come to its question yet.
  await eventually(async () => {
    await execution.getConversationExecution(chatId)
    expect(live.destinationWatches.size).toBe(1)
  })
  await asks('never')
  const from = events.length
  await stopTurn(road, chatId)
  // There is no reply to stop, only the helper. Even so the chat has to report one stopped turn
  // without an error, and afterwards no helper may count as at work.
  expect(await finished(chatId, from)).toEqual({ type: 'turn.finished', conversationId: chatId, stopped: true })
  await passUntil(() => expect([live.destinationWatches.size, live.helpers.countAtWork(chatId)]).toEqual([0, 0]), 1000)
})

test('a reply whose chat is seen at a third place is held', async () => {
  const { agentId, chatId, cloud, computer, move, send, live, said, passUntil } = await placesFixture()
  const desk = await computer()
  await move(desk.placeId)
  sent(await send(agentId, '!say Half\n!silent'))
  await passUntil(() => expect(said()).toEqual(['Half']), 50)
  // Everything is as at the desk except for the connection, which is neither the desk's nor one
  // that this application has chosen.
  const active_harness = { ...desk.harness, connection_id: 'conn-third' }
  await passUntil(() => {
    // Whoever works there says so again and again.
    cloud.setRuntimeStatus(agentId, 'default', { state: 'RUNNING', active_harness })
    expect(live.turns.get(chatId)?.activity).toMatch(/^This conversation moved to another/)
  }, 3000)
})

// The first half shows that the sandbox is kept from one reply to the next, the second that the
// chat can be placed on the listener which this computer itself runs.
test('a chat runs in a sandbox, reply after reply, and on this computer’s listener', async () => {
  const fixture = await placesFixture({
    permissionMode: 'unrestricted',
    reachableComputer: true,
    computerName: 'Study',
  })
  const { agentId, chatId, cloud, move, say, said, state, execution, computerListener } = fixture
  await move('cloud')
  await say(agentId, PWD)
  await say(agentId, PWD)
  // The second reply is compared with the first: both have to name the same folder, so a new
  // sandbox for each reply would fail here.
  expect(said()).toEqual([expect.stringContaining('sandboxes'), said()[0]])

  // The computer can be chosen as a place only once its listener is connected, so the move waits
  // for that.
  await eventually(() => expect(computerListener.computerStatus()).toEqual({ state: 'connected', name: 'Study' }))
  cloud.setRuntimeStatus(agentId, 'default', null)
  await move('this-pc')
  expect((await say(agentId, '!say At home.')).end.error).toBeUndefined()
  await execution.getConversationExecution(chatId)
  expect(state().observed).toMatchObject({ name: 'Study', connectionId: state().selectedConnectionId })
  // Exactly one place may be current, and it has to be the chosen one. Two matches would mean that
  // the sandbox or the application still counts as well.
  const current = (await listExecutionPlaces(execution, chatId)).filter(place => place.current)
  expect(current).toMatchObject([{ id: 'this-pc', name: 'Study', selectedDestination: true }])
})

/**
 * The chat is never moved here. It comes to the desk only because the service names that computer
 * as the one that has it, which is what following an owner means in the tests below.
 */
async function followed() {
  const fixture = await placesFixture()
  const desk = await fixture.computer()
  fixture.cloud.setRuntimeStatus(fixture.agentId, 'default', { active_harness: desk.harness })
  const ends = () => fixture.eventsOf('turn.finished')
  return { ...fixture, desk, ends }
}

test('a message goes to whoever has the chat; a refused one comes back, and a restart finds an accepted one', async () => {
  const fixture = await followed()
  const { agentId, chatId, cloud, move, send, said, state, road, live, execution, passUntil, ends } = fixture
  // A chat that was never placed follows, without the model that was picked here.
  sent(await send(agentId, '!say One.', { model: 'other/model' }))
  // Directly after the handover the message is no longer this application's to stop.
  await expect(stopTurn(road, chatId)).rejects.toThrow('This input belongs to its current destination.')
  await passUntil(() => expect(ends()).toEqual([{ type: 'turn.finished', conversationId: chatId }]), 3000)
  expect([said(), state().pendingDelivery, live.lastReplyFor(chatId)]).toEqual([['One.'], undefined, 'One.'])

  await move('follow')
  // The same model was passed over while the chat had never been placed. Once following is the
  // explicit choice, an override is an error, since the destination would not obey it.
  expect(await send(agentId, 'Hi', { model: 'other/model' })).toMatchObject({
    error: expect.stringContaining('override'),
  })
  fixture.fences.fenceAgentForRecovery(agentId)
  // Allowing manual recovery does not open the way for messages; only lifting the fence does, and
  // without that the sends below would fail too.
  fixture.fences.allowManualRecovery(agentId)
  expect(await send(agentId, 'Hi')).toMatchObject({ error: expect.stringMatching(/^Tools are disabled/) })
  fixture.fences.unfenceAgentForRecovery(agentId)
  cloud.fail(ENQUEUE, { status: 422 })
  expect(await send(agentId, 'Hi')).toMatchObject({ error: 'Letta refused this message (HTTP 422). Nothing was sent.' })
  // A refusal is a clear answer: the message was not taken, so there is nothing to wait for and
  // the chat is not held.
  expect([state().status, live.isHeld(chatId)]).toEqual(['unknown', false])

  sent(await send(agentId, '!fail No credit'))
  // Index 1 is right because the refused messages ended no turn: only 'One.' came before. The
  // service tells that the delivery failed, without the reason from the script.
  await passUntil(() => expect(ends()[1]?.error).toBe('Cloud delivery failed'), 3000)

  // The pause keeps the reply running beyond the reconnect. The run's id in the pending delivery
  // shows that the message had been accepted, and opening the chat then settles it.
  sent(await send(agentId, '!pause 300\n!say Two.'))
  await live.connection.reconnect()
  expect(state().pendingDelivery?.superRunId).toBeDefined()
  await eventually(async () =>
    expect((await execution.getConversationExecution(chatId)).pendingDelivery).toBeUndefined(),
  )

  cloud.setRuntimeStatus(agentId, 'default', null)
  expect(await send(agentId, 'Hi')).toMatchObject({ reason: 'destination-required' })
})

test('an answer that goes on at its destination stands there whole for whoever comes back to it', async () => {
  const { agentId, chatId, send, said, road, live, events, execution, passUntil } = await followed()
  sent(await send(agentId, '!say Half\n!silent'))
  await passUntil(() => expect(said()).toEqual(['Half']), 500)
  await live.connection.reconnect()
  // With the events emptied, the 'Half' expected below has to be told anew from what stands at the
  // destination.
  events.length = 0
  await execution.getConversationExecution(chatId)
  await passUntil(() => expect(said()).toEqual(['Half']), 500)
  await stopTurn(road, chatId)
})

// Three messages are handed over: one is allowed, one is stopped at its question, and one is
// allowed after a reconnect. Each has to leave neither a pending delivery nor a watch behind.
test('whoever hands a message over allows and stops what comes of it, also after a restart', async () => {
  const { agentId, chatId, send, said, state, road, live, eventsOf, execution, passUntil, ends } = await followed()
  // Repeats count as well, so the third message accounts for questions 3 and 4, before and after
  // the reconnect.
  const question = (count: number) =>
    passUntil(() => expect(eventsOf('approval.requested')).toHaveLength(count), 500).then(
      () => eventsOf('approval.requested').at(-1)!.request.requestId,
    )
  const allow = (requestId: string) => respondApproval(road, chatId, requestId, { behavior: 'allow' })
  sent(await send(agentId, '!ask Write {} => Done\n!say $result'))
  allow(await question(1))
  await passUntil(() => expect(ends()).toEqual([{ type: 'turn.finished', conversationId: chatId }]), 1000)
  expect([said(), state().pendingDelivery, live.destinationWatches.size]).toEqual([['Done'], undefined, 0])

  sent(await send(agentId, '!ask Write {} => Twice\n!say $result'))
  await question(2)
  // An open question blocks the chat for further messages, yet the stop has to stay available as a
  // way out.
  expect(execution.executionView(chatId)).toMatchObject({ status: 'blocked', controls: { stop: 'available' } })
  await stopTurn(road, chatId)
  await passUntil(() => expect(ends()[1]).toMatchObject({ stopped: true }), 1000)

  sent(await send(agentId, '!ask Write {} => Again\n!say $result'))
  await question(3)
  await live.connection.reconnect()
  await execution.getConversationExecution(chatId)
  allow(await question(4))
  await passUntil(async () => {
    expect((await execution.getConversationExecution(chatId)).pendingDelivery).toBeUndefined()
    expect([live.lastReplyFor(chatId), live.destinationWatches.size]).toEqual(['Again', 0])
  }, 1000)
})

// In both cases the sender gets no usable answer, but the service has the message once in the
// first and not at all in the second. The last value of each row is that number of copies.
test.each([
  ['was taken', 'drop reply', 'lost track of this reply', 1],
  ['never arrived', { status: 503 }, 'never reached Letta', 0],
] as const)(
  'a message without an answer that %s is not sent again, and its chat is freed',
  async (_, fault, told, count) => {
    const { agentId, cloud, desk, move, send, state, call, clock, passUntil, ends } = await followed()
    cloud.fail(ENQUEUE, fault)
    sent(await send(agentId, '!say Once.', { otid: 'once' }))
    const began = clock.now()
    // The message's own otid is kept as its mark, so that it can be looked for at the service
    // later instead of being sent again.
    expect(state().pendingDelivery).toEqual({ agentId, conversationId: 'default', clientMessageId: 'once' })
    // As long as the outcome is open, the chat may neither move nor take another message: either
    // could lead to a second delivery or a wrong order.
    await expect(move('app')).rejects.toThrow('Delivery is unresolved.')
    expect(await send(agentId, 'Next')).toMatchObject({ reason: 'retry-later' })
    const copies = async () => {
      const { body } = await call(`GET /v1/conversations/default/messages?agent_id=${agentId}`)
      return body.filter((message: { otid?: string }) => message.otid === 'once').length
    }
    await eventually(async () => expect(await copies()).toBe(count))

    await passUntil(() => {
      // Set again on each try so that the desk stays the owner throughout; otherwise the chat
      // might be freed for want of an owner and not because of the search.
      cloud.setRuntimeStatus(agentId, 'default', { active_harness: desk.harness })
      expect(ends()).toMatchObject([{ error: expect.stringContaining(told) }])
    }, 30_000)
    expect(clock.now() - began).toBeGreaterThanOrEqual(120_000)
    // The number of copies is the same as before the wait, 1 or 0, so giving up did not send the
    // message again.
    expect([state().pendingDelivery, await copies()]).toEqual([undefined, count])
  },
)
