/*
 * Writes messages straight into a chat, without a running reply, and asks `endOfAnswer` after each
 * step whether a given message counts as answered. The history grows through the whole test, so
 * each expectation builds on the messages before it.
 */
import { expect, test } from 'vitest'
import { placesFixture } from '../../execution/fixture/places.ts'
import { endOfAnswer } from './released-chat.ts'

test('a message is answered once its whole answer stands in the chat, whoever writes there', async () => {
  const { agentId, chatId, call, live } = await placesFixture()
  let count = 0
  const add = async (role: string, content: unknown, more: object = {}) => {
    // The counter gives each message its own id and a later timestamp than the one before, which
    // settles their order.
    const messages = [{ id: `message-${++count}`, timestamp: count, role, content, ...more }]
    const body = { agent_id: agentId, messages }
    expect((await call('POST /v1/conversations/default/messages', body)).status).toBe(200)
  }
  const is = async (otid: string) => (await endOfAnswer(live, chatId, otid)) !== null
  const done = [{ type: 'text', text: 'Done.' }]
  const toolCall = { type: 'toolCall', id: 'call', name: 'Bash', arguments: {} }

  await add('user', 'One', { otid: 'one' })
  expect(await is('one')).toBe(false)
  // Some models go on talking after a call, while its tool has yet to run.
  await add('assistant', [toolCall, { type: 'text', text: 'One moment.' }])
  expect(await is('one')).toBe(false)
  await add('toolResult', done, { toolCallId: 'call' })
  expect(await is('one')).toBe(false)
  await add('assistant', done)
  expect([await is('one'), await is('two')]).toEqual([true, false])

  await add('user', 'Two', { otid: 'two' })
  await add('assistant', [toolCall])
  expect([await is('one'), await is('two')]).toEqual([true, false])
  // Its computer sleeps, and another one answers somebody else.
  await add('user', 'Three', { otid: 'three' })
  await add('assistant', done)
  // For "two", only what stands before "Three" counts, and that is a bare tool call. The "Done."
  // after it answers "three" alone.
  expect([await is('one'), await is('two'), await is('three')]).toEqual([true, false, true])
})
