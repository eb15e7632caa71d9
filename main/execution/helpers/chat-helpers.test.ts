/*
 * Takes one chat through three helpers and checks what the feed holds after each: one that
 * finishes within its reply, one in the background while a connection is dropped, and one in the
 * background whose runtime is killed. The feed is handed to the live fixture, so the turns write
 * to the record that the assertions read.
 */
import { expect, test, vi } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { withRoad } from '../../chat/road.fixture.ts'
import { HelperFeed } from '../../live/helper-feed.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { settleHelpers } from './chat-helpers.ts'

test('a helper is seen at work, and its end is known though the connection or the runtime was lost', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const helpers = new HelperFeed()
  const { road, newCompanion, say, send, live, runtimes, event } = withRoad(await liveFixture({ helpers }))
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  const task = (prompt: string, background = false) =>
    `!call Task ${JSON.stringify({ description: 'Look', prompt, run_in_background: background })}\n!say Good.`
  await say(agentId, task('!call Read {}\n!say Found.'))
  expect(helpers.helpersFor(chatId)).toMatchObject([
    {
      status: 'completed',
      description: 'Look',
      toolCalls: 1,
      steps: [{ name: 'Read', failed: true }, { detail: 'Found.' }],
    },
  ])

  await say(agentId, task('!pause 600\n!say Late.', true))
  expect(helpers.hasRunningHelpers(chatId)).toBe(true)
  // Another companion sends this, so it starts no turn in the chat under test; such a turn would
  // make settleHelpers return before it asks the runtime.
  await send(await newCompanion('Robin'), '!drop')
  // One call may get no snapshot, or find the helper still at work, so settling is repeated
  // together with the check.
  await eventually(async () => {
    await settleHelpers(road.execution, chatId)
    expect(helpers.hasRunningHelpers(chatId)).toBe(false)
  })
  expect(helpers.helpersFor(chatId)[0]).toMatchObject({ status: 'completed' })

  await eventually(() => expect(live.turns.size).toBe(0))
  await say(agentId, task('!silent', true))
  // Read before the kill, because the wait counts from it: from 3, it goes on until the generation
  // is 5.
  const before = live.control.controlGeneration()
  process.kill((await runtimes())[0]!.pid, 'SIGKILL')
  await eventually(() => expect(live.control.controlGeneration()).toBe(before + 2))
  await event(({ type }) => type === 'connection')
  await settleHelpers(road.execution, chatId)
  // Index 0 is the newest helper: the earlier ones are completed, and this one has ended without
  // being seen to complete.
  expect(helpers.helpersFor(chatId)[0]).toMatchObject({ status: 'ended' })
})
