/*
 * Runs whole turns against a test server to check whose application lends tools and who may allow
 * calls that run on its computer. The prompts are small scripts: `!call` runs a tool and `!say
 * $result` makes its result the reply, so the final text tells whether the tool was there and who
 * carried it out. The clients play the application by answering `tools_wanted` and
 * `external_tool_call` frames over their sockets. Positions in a client's `frames` divide one turn
 * from the next, so they have to be taken before the step whose frames are awaited.
 */
import { expect, test } from 'vitest'
import type { Scope } from '../protocol/frames.ts'
import { type TestClient, TestServer, textOf } from '../server.fixture.ts'

/**
 * With `needsNoPermission` the call runs without a `control_request`, which nobody in the tests
 * that lend this tool would answer.
 */
const DIARY = { name: 'diary', description: '', parameters: { type: 'object' }, needsNoPermission: true }

/** Answers the next time that tools are wanted for the chat, and its next call. */
async function lend(client: TestClient, runtime: Scope, from: number): Promise<void> {
  const wanted = await client.frame(({ type }) => type === 'tools_wanted', from)
  expect(wanted.runtime).toEqual(runtime)
  client.socket.send(JSON.stringify({ type: 'tools_lent', request_id: wanted.request_id, tools: [DIARY] }))
  const call = await client.frame(({ type }) => type === 'external_tool_call', from)
  const content = [{ type: 'text', text: 'Tea at four.' }]
  // The call's own fields go back with the result, its request id among them; `type` stands after
  // the spread so that it replaces the call's.
  client.socket.send(JSON.stringify({ ...call, type: 'external_tool_result', content, is_error: false }))
}

const ended = (client: TestClient, from: number) => client.frame(({ type }) => type === 'turn_finished', from)

test('a schedule has the application’s tools, also one that was due before the application came', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const task = { ...chat, name: 'Tea', prompt: '!call diary {}\n!say $result', cron: '', recurring: false }
  const add = (scheduled_for: string) => client.request('cron_add', { ...task, scheduled_for })

  // No application has come to this server yet, so the turn goes on without borrowed tools and the
  // call itself fails.
  await add(new Date().toISOString())
  await ended(client, 0)
  expect(textOf(client.frames)).toBe('There is no tool named "diary".')

  await client.request('lend_tools')
  // Taken before the schedule is added: from 0, `ended` would find the first turn again.
  const from = client.frames.length
  await add(new Date().toISOString())
  await lend(client, chat, from)
  await ended(client, from)
  expect(textOf(client.frames.slice(from))).toBe('Tea at four.')

  // The due time is fixed before the server ends, and the pause afterwards is as long, so the
  // schedule falls due while no server runs.
  await add(new Date(Date.now() + 1500).toISOString())
  await server.end()
  await new Promise(resolve => setTimeout(resolve, 1500))
  const again = await (await TestServer.start({ home: server.home })).connect()
  await again.open(chat)
  // The application comes only after the start with the old `home`. The overdue schedule has to
  // wait for it, or the reply would be the missing-tool sentence again.
  await again.request('lend_tools')
  await lend(again, chat, 0)
  await ended(again, 0)
  expect(textOf(again.frames)).toBe('Tea at four.')
})

test('what runs on somebody’s computer is allowed by them alone, also for good and after a lost line', async () => {
  const server = await TestServer.start()
  const mail = { ...DIARY, name: 'mail', needsNoPermission: false, changesFiles: false }
  const decision = { behavior: 'allow', updated_input: null }
  /** Runs the tool there. */
  async function come(key: string): Promise<TestClient> {
    const client = await server.connect(server.token, key)
    // Each client signs its result with its own key, so the reply shows on whose computer the call
    // ran.
    client.socket.on('message', data => {
      const frame = JSON.parse(String(data))
      const content = [{ type: 'text', text: `Sent by ${key}.` }]
      if (frame.type === 'external_tool_call')
        client.socket.send(JSON.stringify({ ...frame, type: 'external_tool_result', content, is_error: false }))
    })
    await client.request('lend_tools')
    return client
  }
  const ana = await come('Ana')
  const chat = await ana.newChat()
  const bo = await come('Bo')
  await bo.request('runtime_start', { ...chat, preserve_skill_sources: true })
  // Stops at the open permission request and gives back the fitting answer unsent, so that a test
  // can choose who sends it.
  const ask = async (client: TestClient) => {
    const from = client.frames.length
    await client.request('runtime_external_tools_update', { runtime: chat, tools: [mail] })
    const payload = { kind: 'message', content: '!call mail {}\n!say $result' }
    await client.request('input', { runtime: chat, payload })
    const { request_id, request } = await client.frame(({ type }) => type === 'control_request', from)
    const [{ id }] = (request as { permission_suggestions: { id: string }[] }).permission_suggestions as [
      { id: string },
    ]
    // Choosing a suggestion allows the tool for good, not just this call.
    const given = { ...decision, selected_permission_suggestion_ids: [id] }
    return { runtime: chat, payload: { kind: 'approval_response', request_id, decision: given } }
  }

  const answer = await ask(ana)
  expect((await bo.request('recover_approvals', { runtime: chat })).recovered).toBe(0)
  // A refused answer leaves the request pending, which Ana's later one relies on.
  expect((await bo.ask('input', answer)).success).toBe(false)
  expect(bo.frames.filter(({ type }) => type === 'control_request')).toEqual([])
  ana.socket.close()
  const again = await come('Ana')
  await again.request('runtime_start', { ...chat, preserve_skill_sources: true })
  expect((await again.request('recover_approvals', { runtime: chat })).recovered).toBe(1)
  // The answer made before the line was lost still fits, because a repeated request keeps its old
  // id.
  await again.request('input', answer)
  await ended(again, 0)
  expect(textOf(again.frames)).toBe('Sent by Ana.')

  // Ana's "always" is none of Bo's.
  await ended(bo, 0)
  // Ana's turn must have ended for Bo first; otherwise its `turn_finished` would pass for that of
  // his own turn.
  const from = bo.frames.length
  // `ask` waits for a new `control_request`, so this would hang if Ana's lasting permission
  // covered Bo's tool.
  await bo.request('input', await ask(bo))
  await ended(bo, from)
  expect(textOf(bo.frames.slice(from))).toBe('Sent by Bo.')
})

test('the answer to a helper’s report has the tools of whoever sent the helper, and nobody else’s', async () => {
  const server = await TestServer.start()
  const ana = await server.connect(server.token, 'Ana')
  const chat = await ana.newChat()
  const bo = await server.connect(server.token, 'Bo')
  await bo.open(chat)
  await Promise.all([ana, bo].map(client => client.request('lend_tools')))
  const task = JSON.stringify({ description: 'Count', prompt: '!say Three.', run_in_background: true })
  // Both take each part once, so the result can't hang on who connected or lent first.
  for (const [sender, other] of [
    [ana, bo],
    [bo, ana],
  ] as const) {
    const from = [sender, other].map(({ frames }) => frames.length) as [number, number]
    // Its own session offers none, so its application is asked for each turn and for the helper.
    const answer = (data: unknown) => {
      const { type, request_id } = JSON.parse(String(data))
      if (type === 'tools_wanted')
        sender.socket.send(JSON.stringify({ type: 'tools_lent', request_id, tools: [DIARY] }))
    }
    sender.socket.on('message', answer)
    await sender.say(chat, `!call Task ${task}\n!say Sent.`)
    // A turn without `otids` answers no client's message; here that is the one begun by the
    // helper's report.
    const isAnswered = ({ type, otids }: { type: string; otids?: unknown }) =>
      type === 'turn_finished' && (otids as []).length === 0
    await sender.frame(isAnswered, sender.frames.length)
    const wanted = [sender, other].map(
      ({ frames }, index) => frames.slice(from[index]).filter(({ type }) => type === 'tools_wanted').length,
    )
    // Three for the sender: the turn of the message, the helper, and the turn that answers its
    // report.
    expect(wanted).toEqual([3, 0])
    sender.socket.off('message', answer)
  }
})
