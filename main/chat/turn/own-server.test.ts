// Companions on a server of the person's own, behind a line that breaks.

import { realpathSync } from 'node:fs'
import { expect, test } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { TestServer, textOf } from '../../../platform/letta-runtime/server.fixture.ts'
import { lineTo } from '../../../platform/line.fixture.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { textResult } from '../../tools/agent-tool.ts'
import { sent, withRoad } from '../road.fixture.ts'
import { respondApproval } from './turn-approvals.ts'

async function ownServer() {
  const server = await TestServer.start()
  const line = await lineTo(Number(new URL(server.url).port))
  const stored = { backend: 'remote', serverUrl: `ws://127.0.0.1:${line.port}`, serverToken: `raw:${server.token}` }
  return { server, line, ...withRoad(await liveFixture({ stored })) }
}

test("a companion works in its server's folder, whatever this computer's is called", async () => {
  const { server, newCompanion, say, shown, live, settings, folder } = await ownServer()
  settings.updateSettings({ permissionMode: 'unrestricted' })
  const agentId = await newCompanion()
  const { chat } = await say(agentId, '!call Bash {"command":"pwd"}\n!say $result', { cwd: `${folder}/nowhere` })
  expect(shown(chat.id).at(-1)).toMatchObject({ text: realpathSync(server.home) })
  expect(live.conversations.get(chat.id)?.cwd).toBe(server.home)
  expect(settings.getSettings().recentCwds).toEqual([])
})

test('the person’s tools are there for their schedules, and not for others who use the server', async () => {
  const { server, live, newCompanion, road, runSchedule, finished, shown } = await ownServer()
  const execute = async () => textResult('It rains.')
  const weather = { name: 'get_weather', label: '', description: '', parameters: { type: 'object' }, execute }
  road.toolLenders.push({ toolsFor: () => [weather], alwaysAllowed: ['get_weather'] })
  const agentId = await newCompanion()
  await live.running.isAtWork()
  const script = '!call get_weather {}\n!say $result'
  await runSchedule(agentId, script)
  await finished(mainChatId(agentId))
  expect(shown(mainChatId(agentId)).at(-1)).toMatchObject({ text: 'It rains.' })
  const other = await server.connect()
  const said = await other.say({ agent_id: agentId, conversation_id: 'default' }, script)
  expect(textOf(said)).toBe('There is no tool named "get_weather".')
})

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
  const from = events.length
  line.mend()
  await eventually(() => expect(live.connection.getConnection().status).toBe('ready'))
  const again = await eventually(() => eventsOf('approval.requested')[1] ?? expect.fail('Nothing was asked.'))
  respondApproval(road, id, again.request.requestId, { behavior: 'allow' })
  expect((await finished(id, from)).error).toBeUndefined()
  expect(shown(id).at(-1)).toMatchObject({ text: 'Written.' })
})
