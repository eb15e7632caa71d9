/*
 * Follows a tool call from the question it raises to its answer and the rest of the reply. An
 * `approval.requested` event carries the request, `respondApproval` answers it by its id, and
 * `approval.resolved` tells that it is settled. The same questions are also met by a stop, a lost
 * connection, a changed permission mode and a recovery copy. Where a question is expected, the
 * tests use `send` and not `say`, which would wait for a reply that can't end before it is
 * answered.
 */
import { expect, test } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { backendFixture } from '../../companions/backend.fixture.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { sent, withRoad } from '../road.fixture.ts'
import { applyPermissionMode } from './permission-mode.ts'
import { stopTurn } from './stop-turn.ts'
import { respondApproval } from './turn-approvals.ts'

test('tools wait for the person, several at once, and get the answer', async () => {
  const { newCompanion, send, finished, shown, road, eventsOf } = withRoad(await backendFixture('remote'))
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  const script = '!ask Write {"path":"a"} => Written\n!ask Bash {"command":"ls"} => Listed\n!say $results'
  sent(await send(agentId, script))
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(2))
  const [write, bash] = eventsOf('approval.requested').map(({ request }) => request)
  expect(write).toMatchObject({ toolName: 'Write', input: { path: 'a' }, toolCallId: expect.any(String) })
  // The call stands in the chat before the question about it comes up.
  expect(shown(chatId).filter(row => row.kind === 'tool_call')).toHaveLength(2)

  respondApproval(road, chatId, bash!.requestId, { behavior: 'deny' })
  // A second answer to a settled request has no effect: the denial stands, and `approval.resolved`
  // comes once for it.
  respondApproval(road, chatId, bash!.requestId, { behavior: 'allow' })
  const suggestionIds = write!.suggestions.map(({ id }) => id)
  respondApproval(road, chatId, write!.requestId, { behavior: 'allow', updatedInput: { path: 'b' }, suggestionIds })
  expect((await finished(chatId)).error).toBeUndefined()
  // In the order of the answers, not of the questions: Bash was asked second but answered first.
  expect(eventsOf('approval.resolved').map(({ requestId }) => requestId)).toEqual([bash!.requestId, write!.requestId])
  expect(JSON.stringify(shown(chatId))).toMatch(/Denied by the user\..*Written/s)
})

test('a companion asks a question in the middle of its reply and goes on with the answer', async () => {
  const { newCompanion, send, finished, shown, road, eventsOf, live } = withRoad(await liveFixture())
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  const questions = [{ question: 'Tea?', options: [{ label: 'Yes' }, { label: 'No' }] }]
  const ask = `!call ask_user_question ${JSON.stringify({ questions })}`
  sent(await send(agentId, `${ask}\n!say $result\n${ask}\n!say $result`))
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(1))
  const { request } = eventsOf('approval.requested')[0]!
  expect(request).toMatchObject({ toolName: 'AskUserQuestion', input: { questions }, suggestions: [] })
  expect(live.turns.get(chatId)?.activity).toBe('Waiting for your answer')
  // The answer travels as changed tool input, keyed by the text of the question. The spaces around
  // "Yes" are there to be trimmed; the transcript below has the bare word.
  const updatedInput = { questions, answers: { 'Tea?': ' Yes ' } }
  respondApproval(road, chatId, request.requestId, { behavior: 'allow', updatedInput })

  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(2))
  // Stops the reply while its second question is open. `stopTurn` settles the open approvals
  // itself, so nobody has to answer, and the answer to the first question stays in the chat.
  await stopTurn(road, chatId)
  expect(await finished(chatId)).toEqual({ type: 'turn.finished', conversationId: chatId, stopped: true })
  expect(shown(chatId)).toContainEqual(
    expect.objectContaining({ text: expect.stringContaining('The user answered:\n- Tea?\n  Answer: Yes') }),
  )
})

test('an approval that was open when the connection ended is asked again before the next message', async () => {
  const { newCompanion, send, shown, road, eventsOf, live } = withRoad(await backendFixture('remote'))
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  sent(await send(agentId, '!ask Write {"path":"a"} => Written\n!say $result'))
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(1))
  await live.connection.reconnect()
  expect(eventsOf('turn.finished')[0]?.error).toMatch(/^Tallowmere restarted its connection/)

  sent(await send(agentId, '!say Next.'))
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(2))
  // Index 1 is the question as it was asked again. The first request belonged to the turn that
  // ended with the connection.
  respondApproval(road, chatId, eventsOf('approval.requested')[1]!.request.requestId, { behavior: 'allow' })
  await eventually(() => expect(eventsOf('turn.finished')).toHaveLength(2))
  expect(eventsOf('turn.finished')[1]?.error).toBeUndefined()
  const said = shown(chatId).flatMap(row => (row.kind === 'assistant' ? row.text : []))
  // The old tool call is carried through first, and only then is the new message answered. Both
  // happen before the second `turn.finished`.
  expect(said).toEqual(['Written', 'Next.'])
})

test('the permission mode holds for the reply that runs, for a question that waits, and for the next', async () => {
  const { newCompanion, say, send, finished, road, events, eventsOf, settings } = withRoad(await liveFixture())
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  // The pause leaves time to change the mode after the reply has begun but before it calls Write.
  sent(await send(agentId, '!pause 300\n!call Write {"file_path":"a.txt","content":"Hello"}\n!say $result'))
  await eventually(() => expect(road.live.turns.get(chatId)?.activity).toBe('Thinking'))
  settings.updateSettings({ permissionMode: 'unrestricted' })
  applyPermissionMode(road)
  await finished(chatId)
  await say(agentId, '!call Write {"file_path":"b.txt","content":"Hello"}')
  expect(eventsOf('approval.requested')).toEqual([])

  // No `applyPermissionMode` this time: nothing is running, and the next send has to take the mode
  // from the settings.
  settings.updateSettings({ permissionMode: 'strict' })
  const from = events.length
  sent(await send(agentId, '!call Write {"file_path":"b.txt","content":"Hello"}'))
  const title = 'Write: replace all of b.txt'
  await eventually(() => expect(eventsOf('approval.requested')).toMatchObject([{ request: { title } }]))
  // Loosening the mode settles the waiting question without any `respondApproval`, and the reply
  // runs on to its end.
  settings.updateSettings({ permissionMode: 'unrestricted' })
  applyPermissionMode(road)
  expect((await finished(chatId, from)).error).toBeUndefined()
  expect(eventsOf('approval.resolved')).toHaveLength(1)
})

test('a stricter mode that is chosen while the session opens holds for that reply', async () => {
  const fixture = withRoad(await liveFixture({ stored: { permissionMode: 'acceptEdits' } }))
  const { newCompanion, send, road, live, event, settings } = fixture
  const agentId = await newCompanion()
  const client = await live.connection.ensureClient()
  const { resumeSession } = client
  // Changes the mode at the last moment before the session opens, when `args` have already been
  // put together under "acceptEdits". Without a later correction the session would run with the
  // looser mode.
  client.resumeSession = (...args) => {
    settings.updateSettings({ permissionMode: 'strict' })
    applyPermissionMode(road)
    return resumeSession.apply(client, args)
  }
  sent(await send(agentId, '!call Write {"file_path":"a.txt","content":"Hello"}'))
  // Waits for either event, so that a Write that goes through unasked shows up as `turn.finished`
  // and fails the next check, instead of running into the time limit.
  const first = await event(({ type }) => type === 'approval.requested' || type === 'turn.finished', 30_000)
  expect(first.type).toBe('approval.requested')
})

test('with a recovery copy the person chats, but it has no tools', async () => {
  const { newCompanion, say, shown, fences, eventsOf } = withRoad(await liveFixture())
  const agentId = await newCompanion()
  fences.fenceAgentForRecovery(agentId)
  // The fence alone would refuse the message outright. This lets the person write again, but the
  // tool call still ends in an error without a question being asked.
  fences.allowManualRecovery(agentId)
  const { chat } = await say(agentId, '!call Write {"file_path":"a.txt","content":"Hello"}\n!say Here I am.')
  expect(eventsOf('approval.requested')).toEqual([])
  expect(shown(chat.id)).toContainEqual(expect.objectContaining({ result: expect.objectContaining({ isError: true }) }))
})
