/*
 * Follows one background helper on another computer while the source of its news changes. At first
 * the session of the reply hears it, so no observer is opened; once that session is gone, looking
 * up where the chat runs opens one, and choosing the desktop closes it. With neither source, the
 * helper is recorded as unobserved, not as ended.
 */
import { expect, test } from 'vitest'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { placesFixture } from '../fixture/places.ts'

const sendsHelper = `!call Task ${JSON.stringify({ description: 'Look', prompt: '!silent', run_in_background: true })}\n!say Good.`

test('helpers at another place are heard through the reply’s session, and then through an observer', async () => {
  const executionComputer = { deviceId: 'device-desk', name: 'Desk' }
  const fixture = await placesFixture({ executionComputer, permissionMode: 'unrestricted' })
  const { agentId, cloud, clock, computer, say, live, execution } = fixture
  const desk = await computer()
  // A new chat goes to the computer of the settings.
  const { chat } = await say(agentId, sendsHelper, { conversationId: null })
  const statuses = () => live.helpers.helpersFor(chat.id).map(({ status }) => status)
  const look = async () => {
    cloud.setRuntimeStatus(agentId, chat.id, { active_harness: desk.harness })
    await execution.getConversationExecution(chat.id)
    return live.remoteHelperObservers.get(chat.id)
  }
  expect([await look(), live.remoteHelperSessions.size, statuses()]).toEqual([undefined, 1, ['running']])
  // Six minutes later the session is no longer kept, and no observer exists until the next look.
  clock.advance(360_000)
  expect([live.remoteHelperSessions.size, statuses()]).toEqual([0, ['unobserved']])

  const observer = await look()
  await eventually(() => expect(statuses()).toEqual(['running']))
  // The same object comes back, because an unchanged owner keeps its observer instead of
  // connecting again.
  expect(await look()).toBe(observer)
  await execution.setConversationExecution(chat.id, { kind: 'desktop' })
  expect([live.remoteHelperObservers.size, statuses()]).toEqual([0, ['unobserved']])
})
