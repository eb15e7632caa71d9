// Companions on a server of the person's own, behind a line that breaks.

import { existsSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { TestServer } from '../../../platform/letta-runtime/server.fixture.ts'
import { lineTo } from '../../../platform/line.fixture.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { textResult } from '../../tools/agent-tool.ts'
import { sent, withRoad } from '../road.fixture.ts'
import { respondApproval } from './turn-approvals.ts'

/**
 * The stored address names the port of the line, not that of the server, so `line.cut()` parts the
 * applications from a server that goes on running. The result holds the first application's
 * members beside `another`, which opens a further application with the same address and token.
 */
async function ownServer() {
  const server = await TestServer.start()
  const line = await lineTo(Number(new URL(server.url).port))
  const stored = { backend: 'remote', serverUrl: `ws://127.0.0.1:${line.port}`, serverToken: `raw:${server.token}` }
  /** Another application at the same server: a laptop, or somebody else's. */
  const another = async (settings: object = {}) => withRoad(await liveFixture({ stored: { ...stored, ...settings } }))
  return { server, line, another, ...(await another()) }
}

/** Gives the application a tool that says whose it is. */
function lendWeather({ road }: ReturnType<typeof withRoad>, says: string, execute = async () => textResult(says)) {
  const weather = { name: 'get_weather', label: '', description: '', parameters: { type: 'object' }, execute }
  // Because the tool is listed in `alwaysAllowed`, its calls raise no approval, and the tests can
  // count the approvals of other tools by themselves.
  road.toolLenders.push({ toolsFor: () => [weather], alwaysAllowed: ['get_weather'] })
}

test("a companion works in its server's folder, whatever this computer's is called", async () => {
  const { server, newCompanion, say, shown, live, settings, folder } = await ownServer()
  settings.updateSettings({ permissionMode: 'unrestricted' })
  const agentId = await newCompanion()
  // The folder in the message does not exist on this computer. If it were passed on, `pwd` could
  // not give the server's home.
  const { chat } = await say(agentId, '!call Bash {"command":"pwd"}\n!say $result', { cwd: `${folder}/nowhere` })
  // `pwd` may print a path with its symbolic links resolved, so the expected one is resolved too;
  // the chat's own record below keeps the path as the server names it.
  expect(shown(chat.id).at(-1)).toMatchObject({ text: realpathSync(server.home) })
  expect(live.conversations.get(chat.id)?.cwd).toBe(server.home)
  // On an own server `beginReply` skips `rememberCwd`, so the folder of this message must not turn
  // up among the recent ones.
  expect(settings.getSettings().recentCwds).toEqual([])
})

// Four replies are wanted in one chat: three begun by the desktop, two of those by schedule, and
// one by a laptop with other tools and a laxer permission mode. The first stops at a question, so
// the others gather behind it.
test('whatever somebody begins has their tools and their permission mode, also by a schedule', async () => {
  const { server, another, ...desktop } = await ownServer()
  lendWeather(desktop, 'It rains.')
  const agentId = await desktop.newCompanion()
  const chatId = mainChatId(agentId)
  await desktop.live.running.isAtWork()
  const look = '!call get_weather {}\n!say $result'
  const touch = (name: string) => `!call Bash {"command":"touch ${name}"}\n!say Done.`
  // `count` starts at 1, so `refuse(2)` takes the event at index 1. Until that event exists
  // `expect.fail()` throws, which makes `eventually` try again.
  const refuse = async (count: number) => {
    const { request } = await eventually(() => desktop.eventsOf('approval.requested')[count - 1] ?? expect.fail())
    respondApproval(desktop.road, chatId, request.requestId, { behavior: 'deny', message: 'No.' })
  }
  await desktop.send(agentId, touch('asked'))
  await eventually(() => expect(desktop.eventsOf('approval.requested')).toHaveLength(1))

  // The laptop joins while the desktop's question is still open. Its unrestricted mode must not
  // answer that question, nor spare the desktop's schedule one of its own.
  const laptop = await another({ permissionMode: 'unrestricted' })
  lendWeather(laptop, 'The sun shines.')
  await laptop.live.connection.ensureClient()
  await laptop.live.running.isAtWork()
  await desktop.runSchedule(agentId, touch('planned'))
  await desktop.runSchedule(agentId, look)
  // The tools of its session are there from now on.
  await laptop.send(agentId, look)
  await refuse(1)
  // This waits for a second question at the desktop. It comes from the planned `touch`, which
  // would have run unasked under the laptop's mode.
  await refuse(2)
  const said = (text: string) => eventually(() => expect(JSON.stringify(desktop.shown(chatId))).toContain(text))
  await said('The sun shines.')
  await said('It rains.')
  // Bash works in the server's home, so the relative names given to `touch` would have appeared
  // there. Both calls were denied, hence neither file may exist.
  expect(['asked', 'planned'].filter(name => existsSync(join(server.home, name)))).toEqual([])
})

test('what a tool of this computer was asked for before a restart is allowed after it, without a keychain too', async () => {
  const server = await TestServer.start()
  // `open` is called once for each start, so both applications read their settings from the same
  // fixture, as before and after a restart.
  const { keyring, open } = settingsFixture({
    backend: 'remote',
    serverUrl: server.url,
    serverToken: `raw:${server.token}`,
  })
  keyring.state = 'missing'
  const start = async () => {
    const application = withRoad(await liveFixture({ settings: open() }))
    const post = { name: 'post', label: '', description: '', parameters: { type: 'object' } }
    const tool = { ...post, execute: async () => textResult('It is posted.') }
    // Without `alwaysAllowed` the tool has to be approved, which gives the restart an open
    // question to come back to.
    application.road.toolLenders.push({ toolsFor: () => [tool] })
    await application.live.connection.ensureClient()
    // Each start has its own list of events, so index 0 after the restart is the question as it
    // was asked anew, with the id that the answer needs.
    const asked = () => eventually(() => application.eventsOf('approval.requested')[0]?.request ?? expect.fail())
    return { ...application, asked }
  }
  const before = await start()
  const agentId = await before.newCompanion()
  await before.send(agentId, '!call post {}\n!say The tool says: $result')
  await before.asked()
  // The question is left unanswered on purpose: the server still waits for it when the second
  // application connects.
  await before.live.connection.disconnect()
  const after = await start()
  const { requestId } = await after.asked()
  respondApproval(after.road, mainChatId(agentId), requestId, { behavior: 'allow' })
  await eventually(() => expect(JSON.stringify(after.shown(mainChatId(agentId)))).toContain('says: It is posted.'))
})

test.each(['a schedule', 'the person'])(
  'what a tool has done for %s is told, though the line was lost meanwhile',
  async begins => {
    const { server, line, ...desktop } = await ownServer()
    // The tool cuts the line in the midst of its own work and returns once the application has
    // noticed, so its result is ready at a time when it can't be delivered. The line is mended a
    // second after the cut.
    const add = vi.fn(async () => {
      line.cut()
      setTimeout(() => line.mend(), 1000)
      await eventually(() => expect(desktop.live.connection.getConnection().status).not.toBe('ready'))
      return textResult('It is in the calendar.')
    })
    lendWeather(desktop, '', add)
    const agentId = await desktop.newCompanion()
    await desktop.live.running.isAtWork()
    const from = performance.now()
    const script = '!call get_weather {}\n!say The tool says: $result'
    await (begins === 'the person' ? desktop.send(agentId, script) : desktop.runSchedule(agentId, script))
    // The history is read over a separate connection to the server, so the test sees what arrived
    // there and not what the desktop shows.
    const reader = await server.connect()
    await eventually(async () => {
      const messages = await reader.history({ agent_id: agentId, conversation_id: 'default' })
      expect(JSON.stringify(messages)).toContain('The tool says: It is in the calendar.')
    })
    // The time runs from before the message and includes the second without a line, so about 14
    // seconds remain for noticing, connecting and telling.
    expect(performance.now() - from).toBeLessThan(15_000)
    // Connecting again must deliver the result that exists, not run the tool again: a second run
    // would make a second calendar entry.
    expect(add).toHaveBeenCalledOnce()
  },
)

test('a lost server is noticed and found again, and what it waits for is asked again', async () => {
  const { newCompanion, send, line, live, road, eventsOf, event, finished, shown, events } = await ownServer()
  const agentId = await newCompanion()
  const { id } = sent(await send(agentId, '!ask Write {"path":"a"} => Done\n!say Written.'))
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(1))
  line.cut()
  await event(event => event.type === 'connection' && event.state.status === 'error')
  expect(await finished(id)).toMatchObject({
    error: expect.stringMatching(/^The connection was lost before this reply ended/),
    mayGoOn: true,
  })
  // The reply has already ended once with an error. Searching from here on keeps `finished` from
  // finding that end again.
  const from = events.length
  line.mend()
  await eventually(() => expect(live.connection.getConnection().status).toBe('ready'))
  // Index 1 is the question asked after the reconnect. The answer takes its request id from there,
  // not from the first one.
  const again = await eventually(() => eventsOf('approval.requested')[1] ?? expect.fail('Nothing was asked.'))
  respondApproval(road, id, again.request.requestId, { behavior: 'allow' })
  expect((await finished(id, from)).error).toBeUndefined()
  expect(shown(id).at(-1)).toMatchObject({ text: 'Written.' })
})
