/*
 * Sends scripted messages through a fixture road and checks which lent tools wait for the person,
 * and what happens to a reply while its connectors are slow, failing or incomplete. The tests
 * replace the road's connector source or add a lender before they send, then judge by the emitted
 * events and by what the chat shows.
 */
import { expect, test, vi } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { sent, toolNamed, withRoad } from '../road.fixture.ts'
import { sendMessage } from './send-message.ts'
import { stopTurn } from './stop-turn.ts'
import { respondApproval } from './turn-approvals.ts'
import { toolsToLend } from './turn-tools.ts'

test("a connector's tool is put to the person, and one that a room always allows is not", async () => {
  const { newCompanion, send, finished, shown, road, eventsOf } = withRoad(await liveFixture())
  road.connectorToolsFor = async () => [toolNamed('mcp__notes__find')]
  road.toolLenders.push({ toolsFor: () => [toolNamed('get_weather')], alwaysAllowed: ['get_weather'] })
  const agentId = await newCompanion()
  const chat = sent(await send(agentId, '!call get_weather {}\n!say $result\n!call mcp__notes__find {}\n!say $result'))
  // The reply stands still here until respondApproval settles the request, so waiting for its end
  // first would never return. One event for two calls shows that get_weather was let through
  // without asking.
  await eventually(() => expect(eventsOf('approval.requested')).toHaveLength(1))
  const { request } = eventsOf('approval.requested')[0]!
  expect(request.toolName).toBe('mcp__notes__find')
  respondApproval(road, chat.id, request.requestId, { behavior: 'allow' })
  await finished(chat.id)
  expect(JSON.stringify(shown(chat.id))).toMatch(/get_weather ran.*mcp__notes__find ran/s)
})

test('Stop ends the wait for connectors at once, their failure costs no reply, and what begins by itself waits longer', async () => {
  const { newCompanion, send, say, finished, road, events, eventsOf } = withRoad(await liveFixture())
  const agentId = await newCompanion()
  // This promise never settles, so only the abort that Stop brings can end the wait.
  road.connectorToolsFor = vi.fn(() => new Promise<never>(() => {}))
  const sending = send(agentId, '!say Hello')
  // Stop has to arrive while the connectors are being gathered, not before.
  await eventually(() => expect(road.connectorToolsFor).toHaveBeenCalled())
  await stopTurn(road, mainChatId(agentId))
  expect(await sending).toMatchObject({ kind: 'not-submitted' })
  expect(eventsOf('turn.started')).toEqual([])

  // connectorTools catches the rejection and gives an empty list, so the reply goes on without
  // connector tools.
  road.connectorToolsFor = () => Promise.reject(new Error('The settings are gone.'))
  expect((await say(agentId, '!say Hello')).end.error).toBeUndefined()

  const missing = { connector: 'Notes', reason: "It hasn't answered yet." }
  road.connectorToolsFor = async (_agentId, onMissing) => {
    onMissing(missing)
    return []
  }
  await say(agentId, '!say Hello')
  // The reply before this one left a turn.started event too, so the last one is looked at.
  expect(eventsOf('turn.started').at(-1)).toMatchObject({ missingTools: [missing] })

  road.connectorToolsFor = vi.fn(async () => [])
  const conversationId = mainChatId(agentId)
  await toolsToLend(road, agentId, conversationId, true)
  const from = events.length
  await sendMessage(road, { agentId, conversationId, text: '!say Tea?', otid: 'reminder', cwd: '' }, 'controller')
  await finished(conversationId, from)
  // The third argument is isUnattended. Both ways in have to pass true: toolsToLend called
  // directly, and a message sent as 'controller'.
  const isLong = [agentId, expect.any(Function), true]
  expect(vi.mocked(road.connectorToolsFor).mock.calls).toEqual([isLong, isLong])
})
