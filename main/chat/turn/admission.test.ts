// On Ruror Oviva a conversation may be somebody else's, or nobody knows whose.

import { expect, test, vi } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { listExecutionPlaces } from '../../execution/places/place-facts.ts'
import { cloudRoad, sent } from '../road.fixture.ts'
import { stopTurn } from './stop-turn.ts'

/**
 * An owner that is neither this application nor a sandbox. Some tests below use it as it is,
 * others replace only its connection_id.
 */
const harness = { connection_id: 'conn-nas', device_id: 'nas', connection_name: 'NAS', managed_sandbox: false }

test('a chat that another computer holds is taken from it only when the person chose this application', async () => {
  const { cloud, newCompanion, say, road } = await cloudRoad()
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  cloud.setRuntimeStatus(agentId, 'default', { active_harness: harness })
  expect(await road.execution.getConversationExecution(chatId)).toMatchObject({
    status: 'confirmed',
    observed: { connectionId: 'conn-nas' },
    canMoveExecution: true,
    controls: { stop: 'unavailable' },
  })
  // With requireUnowned the choice is refused as long as conn-nas has the chat, so whoever asks
  // only for a free chat can't take one away.
  await expect(
    road.execution.setConversationExecution(chatId, { kind: 'desktop' }, { requireUnowned: true }),
  ).rejects.toThrow('Nothing was changed or sent')

  // Without that option the same choice goes through. It is the consent that admit looks for when
  // the owner is somebody else, so the message after it is answered without an error.
  await road.execution.setConversationExecution(chatId, { kind: 'desktop' })
  expect((await say(agentId, '!say Here.')).end.error).toBeUndefined()
})

test("what the application's own runtime has, also under the name that it had before, is here", async () => {
  const { cloud, newCompanion, send, say, road, live } = await cloudRoad()
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  await say(agentId, '!say Hello.')
  // Read before the reconnect, so that the loop can name an owner by the connection that the
  // application had until then.
  const { desktopConnectionId } = road.execution.states.getExecutionState(chatId)
  await live.connection.reconnect()
  // The first chat has had a reply here, the one of Ana has not. So the earlier connection has to
  // be recognised without the help of a last reply too.
  for (const id of [agentId, await newCompanion('Ana')]) {
    cloud.setRuntimeStatus(id, 'default', { active_harness: { ...harness, connection_id: desktopConnectionId! } })
    expect(await road.execution.getConversationExecution(mainChatId(id))).toMatchObject({
      requiresDestination: false,
      canFollowCurrentOwner: false,
    })
    const places = await listExecutionPlaces(road.execution, mainChatId(id))
    expect(places[0]).toEqual({ id: 'app', kind: 'app', name: 'Run in this app', online: true, current: false })
    sent(await send(id, '!say Still here.'))
  }
})

test('a message waits until another application has let go of the chat, and is never handed to it', async () => {
  const { cloud, newCompanion, send, road, live, finished } = await cloudRoad()
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  const other = { active_harness: { ...harness, connection_id: 'app-server-other' } }
  cloud.setRuntimeStatus(agentId, 'default', other)
  expect(await road.execution.getConversationExecution(chatId)).toMatchObject({
    requiresDestination: false,
    canFollowCurrentOwner: false,
  })
  expect((await listExecutionPlaces(road.execution, chatId))[0]).toMatchObject({ id: 'app' })
  // Such an owner can't be followed even on request, which leaves two ways: wait for it, as the
  // next send does, or take the chat, as the end of this test does.
  await expect(road.execution.setConversationExecution(chatId, { kind: 'follow-owner' })).rejects.toThrow('No verified')
  // Not awaited, since the send stays in preparation until the status is cleared below; awaiting
  // it here would hang the test.
  const sending = send(agentId, '!say Here.')
  await eventually(() => expect(live.preparingActivity.get(chatId)).toMatch(/^Busy in this chat/))
  cloud.setRuntimeStatus(agentId, 'default', null)
  sent(await sending)
  expect((await finished(chatId)).error).toBeUndefined()

  // Whoever has called the chat here needn't wait.
  cloud.setRuntimeStatus(agentId, 'default', other)
  await road.execution.setConversationExecution(chatId, { kind: 'desktop' })
  sent(await send(agentId, '!say At once.'))
})

test('a chat that is busy elsewhere keeps the message until it is free, or until the person stops it', async () => {
  const { cloud, newCompanion, send, finished, road, eventsOf } = await cloudRoad()
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  const busy = { state: 'RUNNING', active_run_ids: ['run'], active_harness: harness }
  cloud.setRuntimeStatus(agentId, 'default', busy)
  // Both sends have to be seen waiting before the test goes on. If the chat were stopped or freed
  // earlier, the send might never have met it as busy, and the test would prove nothing about the
  // wait.
  const waits = () => eventually(() => expect(road.live.preparingActivity.get(chatId)).toMatch(/^Busy in this chat/))

  const stopped = send(agentId, 'Hello')
  await waits()
  // Even the person's own choice doesn't take a chat in the middle of a run. In the first test the
  // same call succeeds because that owner has no active run.
  await expect(road.execution.setConversationExecution(chatId, { kind: 'desktop' })).rejects.toThrow(
    'Wait for this chat',
  )
  // Stop is offered here for the waiting message. In the first test, where conn-nas held the chat
  // and nothing was being sent, it was unavailable.
  expect(eventsOf('conversation.execution').at(-1)?.state.controls).toEqual({ stop: 'available' })
  // Stop doesn't wait for a service that is slow to say whether the chat is still busy.
  const slow = Promise.withResolvers<Response>()
  // Only the next request gets this promise, which is never resolved. If Stop waited for the
  // answer, stopTurn below would not return.
  const asking = vi.spyOn(globalThis, 'fetch').mockReturnValueOnce(slow.promise)
  // The stop has to fall while the question is open, so the test first waits until the request was
  // made. Restoring fetch afterwards leaves that one request hanging.
  await eventually(() => expect(asking).toHaveBeenCalled())
  asking.mockRestore()
  await stopTurn(road, chatId)
  expect(await stopped).toMatchObject({
    kind: 'not-submitted',
    error: "Not sent: you stopped it while this chat was busy somewhere else. It's back in the message box.",
  })

  // The stopped send may have left events of its own, so the end of the second message is counted
  // from here: exactly one more has to come.
  const from = eventsOf('turn.finished').length
  const sending = send(agentId, '!say At last.')
  await waits()
  cloud.setRuntimeStatus(agentId, 'default', null)
  sent(await sending)
  await eventually(() => expect(eventsOf('turn.finished')).toHaveLength(from + 1))
  expect((await finished(chatId)).error).toBeUndefined()
  expect(eventsOf('turn.activity').map(({ activity }) => activity)).toContain('Starting')
})

test('whoever takes the chat at the last moment keeps it', async () => {
  const { cloud, newCompanion, send, finished, live, shown } = await cloudRoad()
  const agentId = await newCompanion()
  const client = await live.connection.ensureClient()
  const { resumeSession } = client
  // The owner appears while the session is being resumed: admit has already found the chat free,
  // and validate has yet to ask again. It is validate that fails with this error.
  vi.spyOn(client, 'resumeSession').mockImplementationOnce((...args) => {
    cloud.setRuntimeStatus(agentId, 'default', { active_harness: harness })
    // The method was taken off its object, so it needs the client handed back as its this.
    return resumeSession.apply(client, args)
  })
  const chat = sent(await send(agentId, '!say Hello.'))
  // The send itself was accepted, so the refusal reaches the person as the error of the turn's
  // end, and no row of the message stays in the chat.
  expect((await finished(chat.id)).error).toMatch(/^Execution ownership changed before sending/)
  expect(shown(chat.id)).toEqual([])
})

test('a chat whose place cannot be read says so, and recovers', async () => {
  const { cloud, newCompanion, road } = await cloudRoad()
  const chatId = mainChatId(await newCompanion())
  const { execution } = road
  const end = cloud.fail('GET /v1/agents/*/runtime-status', { status: 503 }, 9)
  // The 503 doesn't make this call throw. It resolves to an unknown status whose detail says why,
  // and the readings after end() find the chat idle again.
  const unread = await execution.getConversationExecution(chatId)
  expect(unread).toMatchObject({ status: 'unknown', detail: expect.stringContaining('temporarily unavailable') })
  end()
  // Of two reads at once only the later one counts.
  const [early, late] = await Promise.all([1, 2].map(() => execution.getConversationExecution(chatId)))
  // The overtaken reading must not permit a move, although the service gave no reason against one.
  expect([early!.canMoveExecution, late!.canMoveExecution]).toEqual([false, true])
  expect(late).toMatchObject({ requiresDestination: false, detail: 'Conversation is idle; no active harness.' })
  // Choices follow the rule of the reads: the earlier of two at once is rejected, the later
  // carried out. With Promise.all that rejection would hide the outcome of the second.
  const choices = [1, 2].map(() => execution.setConversationExecution(chatId, { kind: 'desktop' }))
  const [first, second] = await Promise.allSettled(choices)
  expect([first!.status, second!.status]).toEqual(['rejected', 'fulfilled'])
})
