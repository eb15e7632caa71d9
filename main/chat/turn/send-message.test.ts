/*
 * Sends messages down the whole road, from the request to the finished reply, and checks what the
 * sender gets back and what stays in the chat, the settings and the service. Lines that begin with
 * `!` script the reply, so a message decides its own answer. A `send` settles with the chat, with
 * a `not-submitted` reply when the message surely never left, or by rejecting with an `outcome`.
 * `say` also waits for the reply to end; after a bare `send` a test waits with `finished`.
 */
import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { TestServer } from '../../../platform/letta-runtime/server.fixture.ts'
import { backendFixture } from '../../companions/backend.fixture.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { cloudRoad, sent, withRoad } from '../road.fixture.ts'
import { sendMessage } from './send-message.ts'
import { stopTurn } from './stop-turn.ts'

const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const attachments = [
  { kind: 'image' as const, name: 'dot.png', mediaType: 'image/png' as const, data: dot },
  { kind: 'text' as const, name: 'a.txt', text: 'Notes' },
]

test.each(['local', 'remote', 'cloud'] as const)('a message gets its answer on the %s backend', async backend => {
  const { newCompanion, say, shown, settings } = withRoad(await backendFixture(backend))
  const agentId = await newCompanion()
  const { chat, end } = await say(agentId, '!think Hm.\n!say Hello there.', { otid: 'mine' })
  expect(end).toEqual({ type: 'turn.finished', conversationId: chat.id })
  expect(shown(chat.id)).toMatchObject([
    { kind: 'user', otid: 'mine' },
    { kind: 'reasoning', text: 'Hm.' },
    { kind: 'assistant', text: 'Hello there.' },
  ])
  expect(settings.getSettings().agentId).toBe(agentId)
  // Right after the first: the service may still name this application as the one at work.
  const next = await say(agentId, '!say Again.', { conversationId: null, attachments })
  // The two rows are the message and its answer: attachments get no rows of their own, and nothing
  // of the first chat shows up in the new one.
  expect([next.end.error, shown(next.chat.id).length]).toEqual([undefined, 2])
  expect(shown(next.chat.id)[0]).toMatchObject({
    text: '!say Again.\n\n<attached-image name="dot.png" />\n\n<attached-file name="a.txt">\nNotes\n</attached-file>',
  })
})

test('what cannot reach a server of the person comes back, and says so', async () => {
  const server = await TestServer.start()
  const stored = { backend: 'remote', serverUrl: server.url, serverToken: `raw:${server.token}` }
  const { newCompanion, say, send, eventsOf } = withRoad(await liveFixture({ stored }))
  const agentId = await newCompanion()
  await say(agentId, '!say Hello.')
  await server.end('SIGKILL')
  // The main chat is there already, while `null` asks for a new one. Both sends fail before the
  // message may have left, which makes them `not-submitted` and not an unknown outcome.
  for (const conversationId of [mainChatId(agentId), null]) {
    expect(await send(agentId, 'Still there?', { conversationId })).toMatchObject({
      kind: 'not-submitted',
      error: `Could not reach the Letta server at ${server.url}. Check that it is running and that the URL is correct.`,
    })
  }
  expect(eventsOf('turn.started')).toHaveLength(1)
})

test('of two messages at once one is sent, and a repeated one is never taken for a new one', async () => {
  const { newCompanion, send, finished, shown, live } = withRoad(await liveFixture())
  const agentId = await newCompanion()
  // `sendMessage` reserves the chat before its first await, so the second call finds it held
  // however close the two are. The pause keeps the first reply running for the repeated send
  // below.
  const [first, second] = await Promise.all([
    send(agentId, '!pause 200\n!say One.', { otid: 'one' }),
    send(agentId, '!say Two.', { otid: 'two' }),
  ])
  const busy = 'This chat is still working. Stop it or wait for it to finish.'
  expect(second).toEqual({
    kind: 'not-submitted',
    clientMessageId: 'two',
    conversationId: sent(first).id,
    error: busy,
    reason: 'retry-later',
  })
  // The chat is as busy as before, but `admittedInputs` still holds "one" for it, because "two"
  // was turned away before it could be noted there. The repeated id matches, so the request
  // rejects with `done` and isn't handed back as unsent.
  await expect(send(agentId, '!say One.', { otid: 'one' })).rejects.toMatchObject({ message: busy, outcome: 'done' })
  await finished(sent(first).id)
  expect(shown(sent(first).id)).toMatchObject([
    { kind: 'user', otid: 'one' },
    { kind: 'assistant', text: 'One.' },
  ])
  vi.spyOn(live.connection, 'ensureClient').mockRejectedValueOnce(new Error('Timed out waiting for the session'))
  expect(await send(agentId, 'Late')).toMatchObject({ error: expect.stringContaining('took too long to answer') })
})

test('while another message may have arrived, one surely has not left; only that other stays open', async () => {
  const { newCompanion, send, road } = await cloudRoad()
  const agentId = await newCompanion()
  const held = { agentId, conversationId: 'default', clientMessageId: 'first' }
  road.execution.states.blockExecution(mainChatId(agentId), 'Held.', held)
  expect(await send(agentId, 'Second')).toMatchObject({ kind: 'not-submitted', error: 'Held.' })
  // This attempt doesn't leave either, but its id is that of the pending delivery, which may have
  // arrived. Handing it back as `not-submitted` would invite sending it twice. "Second" has
  // another id and can be given back.
  await expect(send(agentId, 'First', { otid: 'first' })).rejects.toMatchObject({ outcome: 'unknown' })
})

test('a new chat is made and named for its message, and archived when that cannot leave', async () => {
  const { cloud, newCompanion, say, send, live } = await cloudRoad()
  const agentId = await newCompanion()
  const { chat } = await say(agentId, `${'word '.repeat(14)}\n!say Hello.`, { conversationId: null })
  // The first line has 14 times 5, so 70 characters. The first 59 end exactly with the twelfth
  // "word", so `trimEnd` finds nothing to cut, and the dots make the title 62 long.
  expect(chat.title).toBe(`${'word '.repeat(14).slice(0, 59).trimEnd()}...`)

  // By the time this request fails, the chat for "Second" has been made, but its message hasn't
  // left. That is the case in which `prepareOrArchive` puts the chat away.
  const end = cloud.fail('GET /v1/agents/*/runtime-status', { status: 503, detail: 'Not now.' }, 99)
  expect(await send(agentId, 'Second', { conversationId: null })).toMatchObject({
    kind: 'not-submitted',
    error: 'Not now.',
    reason: 'retry-later',
  })
  end()
  const { conversations } = await live.connection.ensureClient()
  // Asked of the service itself: `prepareOrArchive` drops the chat from `live` first and swallows
  // a failed archive request, so local state couldn't show that the archiving worked.
  const titles = async (archiveStatus?: 'archived') =>
    (await conversations.list({ agentId, archiveStatus })).map(({ summary }) => summary)
  expect([await titles(), await titles('archived')]).toEqual([[chat.title], ['Second']])
})

test('what is refused is never sent, and says why', async () => {
  const { newCompanion, say, send, live, fences, events } = withRoad(await liveFixture())
  const [wren, ana] = [await newCompanion('Wren'), await newCompanion('Ana')]
  const { chat } = await say(wren, '!say Hello.', { conversationId: null })
  live.conversations.set('old', { ...chat, id: 'old', history: { of: 'x', part: 1, firstAt: null, lastAt: null } })
  // Drops the `turn.started` of the message above, so that the last check counts the refused sends
  // alone.
  events.length = 0
  const refusals = [
    [
      await send(ana, 'Hello', { conversationId: chat.id }),
      'This chat belongs to another companion. Nothing was sent.',
    ],
    [
      await send(ana, 'Hello', { conversationId: mainChatId(wren) }),
      'This chat belongs to another companion. Nothing was sent.',
    ],
    [await send(wren, 'Hello', { conversationId: 'old' }), expect.stringContaining('kept read-only')],
    [await send(wren, '  '), 'Message is empty.'],
    [
      await send(wren, '', { attachments: [{ kind: 'pdf', name: 'a.pdf', data: 'AAAA' }] }),
      "a.pdf couldn't be read. It may be damaged or password-protected.",
      'unreadable-attachment',
    ],
  ]
  // Raised last on purpose. The fence is the first thing `sendMessage` checks, so put up earlier
  // it would hide the other reasons for which wren's messages are refused.
  fences.fenceAgentForRecovery(wren)
  refusals.push([await send(wren, 'Hello'), expect.stringContaining('fenced for recovery')])
  for (const [reply, error, reason] of refusals) {
    expect(reply).toEqual({
      kind: 'not-submitted',
      clientMessageId: expect.any(String),
      conversationId: expect.any(String),
      error,
      ...(reason && { reason }),
    })
  }
  expect(events.filter(({ type }) => type === 'turn.started')).toEqual([])
})

test('a send that still waits for the runtime can be stopped', async () => {
  const { newCompanion, send, road, events, eventsOf, live, runtimes, finished } = withRoad(await liveFixture())
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  const client = await live.connection.ensureClient()
  const { promise: answer, resolve } = Promise.withResolvers<never>()
  const retrieve = vi.spyOn(client.agents, 'retrieve').mockReturnValue(answer)
  const stopped = send(agentId, 'Hello')
  await eventually(() => expect(retrieve).toHaveBeenCalled())
  // No turn exists yet, so the stop works on the preparation: it ends the send's signal, takes the
  // chat out of `preparingTurns` and emits `turn.finished` by itself.
  await stopTurn(road, chatId)
  expect(eventsOf('turn.finished')).toEqual([{ type: 'turn.finished', conversationId: chatId, stopped: true }])
  // The chat is free again before the stopped send has noticed.
  retrieve.mockRestore()
  const from = events.length
  const next = sent(await send(agentId, '!say Hello.'))
  // Only now does the held request get its answer. The first send must still end as stopped, and
  // its cleanup must not touch the later one: `release` deletes the reservation only if it holds
  // the send's own controller.
  resolve((await client.agents.retrieve(agentId)) as never)
  expect(await stopped).toMatchObject({ kind: 'not-submitted', error: 'This send was stopped.' })
  expect(next.id).toBe(chatId)
  await finished(chatId, from)

  // The same when the runtime doesn't open a session.
  const [runtime] = await runtimes()
  process.kill(runtime!.pid, 'SIGSTOP')
  const opening = vi.spyOn(client, 'resumeSession')
  const waiting = send(agentId, 'Hello')
  await eventually(() => expect(opening).toHaveBeenCalled())
  await stopTurn(road, chatId)
  // The runtime is still frozen here and wakes only on the next line, so the stop can't have
  // depended on an answer from it.
  expect(await waiting).toMatchObject({ kind: 'not-submitted', error: 'This send was stopped.' })
  process.kill(runtime!.pid, 'SIGCONT')
})

test('what waited works where its chat did, and leaves the companion and folder that were chosen since', async () => {
  const { newCompanion, say, settings, folder } = withRoad(await liveFixture())
  const [wren, ana] = [await newCompanion('Wren'), await newCompanion('Ana')]
  await say(wren, '!say Hello.')
  await say(ana, '!say Hello.', { cwd: tmpdir() })
  const { chat } = await say(wren, '!say Again.', { cwd: '' })
  expect(chat.cwd).toBe(folder)
  // Ana and `tmpdir()` were chosen last. Had wren's later message counted as a choice, `agentId`
  // would be wren and `folder` would stand first.
  expect(settings.getSettings()).toMatchObject({ agentId: ana, recentCwds: [tmpdir(), folder] })
})

test('what the application sends by itself leaves the selected companion and folder as they are', async () => {
  const { newCompanion, say, settings, road, folder, finished, eventsOf } = withRoad(await liveFixture())
  const [wren, ana] = [await newCompanion('Wren'), await newCompanion('Ana')]
  await say(wren, '!say Hello.')
  const known = () => eventsOf('settings.updated').map(({ settings }) => settings.recentCwds)
  expect(known()).toEqual([[folder]])
  const input = {
    agentId: ana,
    conversationId: mainChatId(ana),
    text: '!say Reminded.',
    otid: 'auto',
    cwd: '/elsewhere',
  }
  // Called directly because the window's entry point always sends as "human"; only the origin
  // "controller" marks a message of the application itself.
  await finished((await sendMessage(road, input, 'controller')).id)
  expect(settings.getSettings().agentId).toBe(wren)
  expect(known()).toHaveLength(1)
})
