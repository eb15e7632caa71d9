// What schedules and others have the companions answer, on the real runtime.
import { expect, test, vi } from 'vitest'
import { UNANSWERED } from '#letta-client'
import { mainChatId } from '../../../../bridge/chat/main-chat.ts'
import { MAY_STAY_QUIET } from '../../../../ground/marks/schedule-message.ts'
import { eventually } from '../../../../platform/eventually.fixture.ts'
import { startModelServer } from '../../../../platform/model-server.fixture.ts'
import { liveFixture } from '../../../live/live.fixture.ts'
import { textResult } from '../../../tools/agent-tool.ts'
import { listConversationPreviews } from '../../history/chat-previews.ts'
import { chatsAtWork } from '../../history/history.ts'
import { plainConversations, toolNamed, withRoad } from '../../road.fixture.ts'
import { applyPermissionMode } from '../permission-mode.ts'
import { stopBeforeRemoval, stopTurn } from '../stop-turn.ts'
import { respondApproval } from '../turn-approvals.ts'

/**
 * Gives a test one new companion on a live fixture and checks that nothing is at work yet, so a
 * later true from isAtWork stems from the test itself. chatId is that companion's main chat, and
 * runsSchedule has the agent filled in.
 */
async function household() {
  const fixture = withRoad(await liveFixture())
  const agentId = await fixture.newCompanion()
  expect(await fixture.live.running.isAtWork()).toBe(false)
  const runsSchedule = (prompt: string) => fixture.runSchedule(agentId, prompt)
  return { ...fixture, agentId, chatId: mainChatId(agentId), runsSchedule }
}

test('a scheduled reply is shown, asks for its permission, and tells of its end', async () => {
  const { live, agentId, chatId, eventsOf, finished, road, runsSchedule, shown } = await household()
  // The lines of the prompt direct the reply step by step: words, a tool that asks, words again.
  // The rows expected below follow that order.
  await runsSchedule('!say Let me see.\n!ask Write {"path":"a"} => Done\n!say The tea is ready.')
  const { request } = await eventually(() => eventsOf('approval.requested')[0] ?? expect.fail('Nothing was asked.'))
  // An open permission counts as work, but only for the companion that asks; another agent id
  // stays idle.
  expect([await live.running.isAtWork(agentId), await live.running.isAtWork('agent-other')]).toEqual([true, false])
  respondApproval(road, chatId, request.requestId, { behavior: 'allow' })
  expect((await finished(chatId)).error).toBeUndefined()
  // lastReplyFor holds the last words alone, not "Let me see." A single start shows that the reply
  // went on after the permission instead of beginning anew.
  expect([live.lastReplyFor(chatId), eventsOf('turn.started').length]).toEqual(['The tea is ready.', 1])
  await eventually(() =>
    expect(shown(chatId).map(row => row.kind)).toEqual(['user', 'assistant', 'tool_call', 'assistant']),
  )
  expect(await live.running.isAtWork()).toBe(false)
})

/** With a tool that is always allowed and one that asks. */
async function equipped() {
  const house = await household()
  const { road, eventsOf, chatId } = house
  // This tool is in no alwaysAllowed list, so calling it raises approval.requested; get_weather is
  // listed by its lender and runs unasked.
  road.connectorToolsFor = async () => [toolNamed('mcp__notes__find')]
  road.toolLenders.push({ toolsFor: () => [toolNamed('get_weather')], alwaysAllowed: ['get_weather'] })
  // Answers the first permission the fixture has recorded, not the newest one, so it serves one
  // question per test. It returns the tool's name for the test to check which tool asked.
  async function allowNext() {
    const { request } = await eventually(() => eventsOf('approval.requested')[0] ?? expect.fail('Nothing was asked.'))
    respondApproval(road, chatId, request.requestId, { behavior: 'allow' })
    return request.toolName
  }
  return { ...house, allowNext }
}

/**
 * $results stands for what both calls gave back, one per line: "get_weather ran", then
 * "mcp__notes__find ran".
 */
const both = '!call get_weather {}\n!call mcp__notes__find {}\n!say $results'

test('a scheduled reply has the tools that the person’s own replies have, and asks as they do', async () => {
  const { allowNext, chatId, eventsOf, finished, road, runsSchedule, shown } = await equipped()
  // Wraps the function that equipped() put on the road and still calls it, so it has to come after
  // equipped() and before the schedule runs.
  const gather = vi.spyOn(road, 'connectorToolsFor')
  await runsSchedule(both)
  expect(await allowNext()).toBe('mcp__notes__find')
  expect((await finished(chatId)).error).toBeUndefined()
  expect(eventsOf('approval.requested')).toHaveLength(1)
  expect(shown(chatId).at(-1)).toMatchObject({ text: 'get_weather ran\nmcp__notes__find ran' })
  // It waits for slow connectors as it begins, and not again with each call.
  expect(gather.mock.calls.map(([, , isUnattended]) => isUnattended)).toEqual([true, false, false])
})

// With others its model, or the provider, would have to read the whole chat anew.
test('a schedule offers the very tools of the person’s replies, and a question there is put for later', async () => {
  const { agentId, chatId, events, finished, live, runsSchedule, say } = await equipped()
  const question = { questions: [{ question: 'Tea?', options: [{ label: 'Yes' }, { label: 'No' }] }] }
  // Only a request whose last message ends in "Ask." gets the question tool. Once that tool has
  // its result, the last message is the result, so the model says "Well." and the reply ends.
  const { asked, url: baseUrl } = await startModelServer(({ messages }) =>
    String(messages.at(-1)!.content).endsWith('Ask.') ? { tool: 'ask_user_question', input: question } : 'Well.',
  )
  await live.control.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl } })
  await say(agentId, 'Hello', { model: 'openai-compatible/large' })
  // The greeting has already left a turn.finished in events. Looking only from here on makes
  // finished wait for the schedule's end.
  const from = events.length
  await runsSchedule('Ask.')
  await finished(chatId, from)
  // Three requests are expected: the greeting, the schedule, and the one that carries the
  // question's result. Names are compared in order, so a mere reordering of the tools fails too.
  const [first, ...others] = asked.map(({ tools }) => tools!.map(({ function: { name } }) => name))
  expect(others).toEqual([first, first])
  // The question got its result without the person: the last message sent to the model is the
  // UNANSWERED text.
  expect(asked.at(-1)!.messages.at(-1)!.content).toBe(UNANSWERED)
})

test('a helper keeps its tools when the reply that sent it has ended', async () => {
  const { allowNext, agentId, chatId, eventsOf, say, shown } = await equipped()
  // The pause puts the helper's first call after the end of the reply that sent it, which is why
  // no permission has been asked when say returns.
  const task = { description: 'Look', prompt: `!pause 500\n${both}`, run_in_background: true }
  await say(agentId, `!call Task ${JSON.stringify(task)}\n!say It is on its way.`)
  expect(eventsOf('approval.requested')).toEqual([])
  expect(await allowNext()).toBe('mcp__notes__find')
  // The rows are searched as JSON, where a line break is written as a backslash and an n; hence
  // the doubled backslash.
  await eventually(() => expect(JSON.stringify(shown(chatId))).toContain('get_weather ran\\nmcp__notes__find ran'))
  expect(eventsOf('approval.requested')).toHaveLength(1)
})

test('a helper’s question outlives the reply, also while another helper keeps its session open', async () => {
  const { agentId, chatId, allowNext, road, say, shown, eventsOf } = await equipped()
  // Until this is resolved the slow tool does not return, which keeps the first helper at work for
  // as long as the test needs.
  const held = Promise.withResolvers<void>()
  const slow = { ...toolNamed('slow'), execute: () => held.promise.then(() => textResult('slow ran')) }
  road.toolLenders.push({ toolsFor: () => [slow], alwaysAllowed: ['slow'] })
  // JSON.stringify escapes the line breaks within the helper's prompt, so the whole call remains
  // one line of the outer prompt and the helper's own steps are not taken for the reply's.
  const helper = (prompt: string) =>
    `!call Task ${JSON.stringify({ description: 'Look', prompt: `${prompt}\n!say $result`, run_in_background: true })}`
  // The slow tool is always allowed, so only the second helper asks. It does so after 300 ms, well
  // within the 1500 ms that the reply pauses.
  const both = [helper('!call slow {}'), helper('!pause 300\n!call mcp__notes__find {}')]
  await say(agentId, `${both.join('\n')}\n!pause 1500\n!say They are on their way.`)
  // It was asked before that end, and stays open over it.
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(2))
  // Both events tell of the one question. allowNext answers with the id from the first, so that id
  // must still be good after the reply's end.
  expect(await allowNext()).toBe('mcp__notes__find')
  await eventually(() => expect(JSON.stringify(shown(chatId))).toContain('mcp__notes__find ran'))
  // Released only after the other helper has reported, so the first one was at work all through
  // the question and its answer.
  held.resolve()
  await eventually(() => expect(JSON.stringify(shown(chatId))).toContain('slow ran'))
})

test('a helper’s question outlives the reply also right after one that somebody else began', async () => {
  const { live, agentId, chatId, road, say, shown, finished, runsSchedule } = await equipped()
  // A reply that the person did not begin has to be over just before the person's own starts; that
  // order is what this test is about.
  await runsSchedule('!say First.')
  await finished(chatId)
  const task = { description: 'Look', prompt: '!call mcp__notes__find {}\n!say $result', run_in_background: true }
  await say(agentId, `!call Task ${JSON.stringify(task)}\n!pause 700\n!say It is on its way.`)
  // Reads the question from the reply now followed rather than from past events, so an id turns up
  // only while the question is really open there. The approvals are keyed by request id.
  const open = () => live.running.followedReply(chatId)?.approvals.keys().next().value
  const requestId = await eventually(() => open() ?? expect.fail('Nothing is asked.'))
  respondApproval(road, chatId, requestId, { behavior: 'allow' })
  await eventually(() => expect(JSON.stringify(shown(chatId))).toContain('mcp__notes__find ran'))
})

test('the questions of two helpers outlive each reply that comes in between', async () => {
  const { agentId, chatId, road, say, shown, runsSchedule } = await equipped()
  const prompt = '!call mcp__notes__find {}\n!say $result'
  const helper = `!call Task ${JSON.stringify({ description: 'Look', prompt, run_in_background: true })}`
  await say(agentId, `${helper}\n${helper}\n!say They are on their way.`)
  const open = () => road.live.running.followedReply(chatId)?.approvals.keys().toArray() ?? []
  await eventually(() => expect(open()).toHaveLength(2))
  // Two replies pass over the open questions, one from a schedule and one from the person.
  await runsSchedule('!say Tea.')
  await say(agentId, '!say Hm.')
  // The first round finds both questions still open after those replies and answers one; the
  // second waits until one is left and answers that.
  for (const left of [2, 1]) {
    // The first report is answered before the second question is.
    await eventually(() => expect(open()).toHaveLength(left))
    respondApproval(road, chatId, open()[0]!, { behavior: 'allow' })
  }
  // Counts the occurrences over all rows, since two equal reports could not be told apart by their
  // text.
  const reports = () => JSON.stringify(shown(chatId)).match(/mcp__notes__find ran/g)
  await eventually(() => expect(reports()).toHaveLength(2))
})

test('a heartbeat is news once its companion has something to say', async () => {
  const { agentId, chatId, events, finished, live, runsSchedule } = await household()
  const atHome = async () => (await listConversationPreviews(live, agentId, [chatId])).map(({ text }) => text)
  // Thinking leaves no assistant words, and no tool is called, so isLeftAtThat holds and the end
  // carries noNews.
  await runsSchedule(`${MAY_STAY_QUIET}\n!think Nothing to do.`)
  expect(await finished(chatId)).toEqual({ type: 'turn.finished', conversationId: chatId, noNews: true })
  expect(await atHome()).toEqual([])
  const from = events.length
  // The same mark with words after it: lastWords finds "It snows.", so noNews is absent and the
  // preview appears.
  await runsSchedule(`${MAY_STAY_QUIET}\n!say It snows.`)
  expect(await finished(chatId, from)).toEqual({ type: 'turn.finished', conversationId: chatId })
  expect(await atHome()).toEqual(['It snows.'])
})

test.each([
  ['AskUserQuestion', { questions: [] }],
  ['mcp__voices__voice_message', { text: 'How was your day?' }],
])('a heartbeat is news also when its companion speaks only with %s', async (name, input) => {
  // Nothing is said in words here, so only the tool row can make it news. AskUserQuestion is in
  // the SHOWS list; the voice message has to count through spokenWords.
  const { chatId, finished, runsSchedule } = await household()
  await runsSchedule(`${MAY_STAY_QUIET}\n!call ${name} ${JSON.stringify(input)} => Done`)
  expect(await finished(chatId)).toEqual({ type: 'turn.finished', conversationId: chatId })
})

test('the answer to somebody on Telegram is no news here', async () => {
  const { chatId, finished, runsSchedule } = await household()
  // The prompt lacks the MAY_STAY_QUIET mark and the reply has words, so isLeftAtThat is false
  // here; noNews has to come from the channel notification.
  await runsSchedule('<channel-notification source="telegram">\n!say Hello, stranger.\n</channel-notification>')
  expect(await finished(chatId)).toEqual({ type: 'turn.finished', conversationId: chatId, noNews: true })
})

test('a schedule’s failure is told as one of which the person has asked nothing', async () => {
  const { chatId, finished, runsSchedule } = await household()
  await runsSchedule('!say Hm.\n!fail No credit left')
  // unasked comes along with the error, and the runtime's own words need only be contained in it.
  expect(await finished(chatId)).toMatchObject({ error: expect.stringContaining('No credit left'), unasked: true })
})

test('a chat that is archived while its schedule asks for a permission stays away', async () => {
  const { live, agentId, road, eventsOf, runSchedule } = await household()
  const client = await live.connection.ensureClient()
  const { id } = await client.conversations.create(agentId, { summary: 'Garden' })
  // The hook stops the chat's reply before the chat is removed, and so brings about the late end
  // that this test watches.
  const conversations = plainConversations(live, chatId => stopBeforeRemoval(road, chatId))
  expect(await conversations.listConversations(agentId)).toHaveLength(2)
  await runSchedule(agentId, '!ask Write {"path":"a"} => Done', id)
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(1))
  // Its end then has to ask the runtime what chat this is, and comes after the archiving.
  live.conversations.delete(id)
  await conversations.archiveConversation(id)
  const told = eventsOf('conversation.updated').length
  // An event that must not come cannot be awaited, so a fixed time is given to the late end.
  // showNewest should find the chat archived and emit nothing.
  await new Promise(resolve => setTimeout(resolve, 1500))
  expect(eventsOf('conversation.updated').slice(told)).toEqual([])
  expect(live.conversations.has(id)).toBe(false)
})

test('a reply whose line was lost is found again, and shown to its end', async () => {
  const { live, agentId, chatId, eventsOf, say, shown, hold } = await household()
  const { line, letGo } = hold()
  const { end } = await say(agentId, `!say Half\n!pause 100\n!drop\n${line}\n!say more.`)
  expect(end.error).toMatch(/^The connection was lost/)
  // The held reply may go on only once it is followed again; let go earlier, it could end before
  // anybody had found it.
  await eventually(() => expect(live.running.followedReply(chatId)).toBeDefined())
  letGo()
  const ends = () => eventsOf('turn.finished')
  // The first end is the one with the lost connection, so it is skipped. The reply found again
  // adds exactly one more, without an error.
  await eventually(() => expect(ends().slice(1)).toEqual([{ type: 'turn.finished', conversationId: chatId }]))
  // What came before and after the loss stands in one row, with "Half" neither missing nor
  // doubled.
  await eventually(() => expect(shown(chatId)).toMatchObject([{ kind: 'user' }, { text: 'Halfmore.' }]))
})

test('a helper that works on after its reply is known, and stopped', async () => {
  const { live, agentId, chatId, road, say } = await household()
  // After its words the helper falls silent and does not end by itself, so it is still at work
  // when the reply is over.
  const task = { description: 'Look', prompt: '!say Hm.\n!silent', run_in_background: true }
  await say(agentId, `!call Task ${JSON.stringify(task)}\n!say It is on its way.`)
  await eventually(() => expect(live.helpers.countAtWork(chatId)).toBe(1))
  // No turn is left, yet the companion is at work: the helper alone accounts for it.
  expect([await live.running.isAtWork(agentId), live.turns.size]).toEqual([true, 0])
  expect(chatsAtWork(live)).toMatchObject([{ conversationId: chatId, running: false, helpers: 1 }])
  await stopTurn(road, chatId)
  await eventually(() => expect(live.helpers.countAtWork(chatId)).toBe(0))
  expect(await live.running.isAtWork(agentId)).toBe(false)
})

test('a chat whose helper is stopped while it asks for a permission is idle again', async () => {
  const { live, agentId, chatId, road, say, eventsOf, finished } = await household()
  const task = { description: 'Look', prompt: '!call Bash {"command":"true"}', run_in_background: true }
  await say(agentId, `!call Task ${JSON.stringify(task)}\n!say It is on its way.`)
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(1))
  await stopTurn(road, chatId)
  await finished(chatId)
  // What the runtime notes of it is no reply.
  await eventually(() => expect(JSON.stringify(eventsOf('turn.rows'))).toContain('The helper was stopped.'))
  // The count is taken after the helper's note has arrived. A third start would mean that the note
  // was treated as a reply.
  expect([live.running.followedReply(chatId), eventsOf('turn.started').length]).toEqual([undefined, 2])
})

test('what begins by itself has the permission mode of now, in every chat', async () => {
  const { say, agentId, eventsOf, finished, road, chatId, runsSchedule, settings } = await household()
  // The setting is written first, because applyPermissionMode is handed only the road and not the
  // mode.
  const change = (permissionMode: 'standard' | 'unrestricted') => {
    settings.updateSettings({ permissionMode })
    applyPermissionMode(road)
  }
  const write = '!call Bash {"command":"true"}'
  change('unrestricted')
  await runsSchedule(write)
  await finished(chatId)
  await say(agentId, write)
  expect(eventsOf('approval.requested')).toEqual([])

  change('standard')
  // The same command in the same chat now asks, though it ran unasked a moment ago. The list was
  // empty until here, so its first entry is this request.
  await runsSchedule(write)
  const { request } = await eventually(() => eventsOf('approval.requested')[0] ?? expect.fail('Nothing was asked.'))
  respondApproval(road, chatId, request.requestId, { behavior: 'deny' })
})

test('a scheduled reply that dies with the runtime says so', async () => {
  const { live, chatId, finished, runsSchedule, runtimes } = await household()
  await runsSchedule('!say Half\n!silent')
  // Waits until the reply is followed and writing, so that the kill cuts off a reply already under
  // way.
  await eventually(() => expect(live.running.followedReply(chatId)?.activity).toBe('Responding'))
  // SIGKILL leaves a process no chance to report anything, so the error has to be worded on this
  // side.
  for (const { pid } of await runtimes()) process.kill(pid, 'SIGKILL')
  expect((await finished(chatId)).error).toBe('The Letta runtime restarted, so this reply was cut off.')
})

test('a scheduled reply is stopped', async () => {
  const { live, chatId, eventsOf, finished, road, runsSchedule } = await household()
  await runsSchedule('!say Well.\n!silent')
  await eventually(() => expect(live.running.followedReply(chatId)?.activity).toBe('Responding'))
  await stopTurn(road, chatId)
  // Stopping is told as stopped and not as an error, and it begins no second reply.
  expect([await finished(chatId), eventsOf('turn.started').length]).toEqual([
    { type: 'turn.finished', conversationId: chatId, stopped: true },
    1,
  ])
  expect(await live.running.isAtWork()).toBe(false)
})
