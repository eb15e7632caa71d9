/*
 * Sends one scripted message through the local, the remote and the cloud backend in turn, and
 * checks that the turn ends without an error and shows exactly three rows in order: message,
 * reasoning, answer.
 */
import { expect, test } from 'vitest'
import { backendFixture } from '../companions/backend-fixture.ts'
import { withRoad } from './road-fixture.ts'

test.each(['local', 'remote', 'cloud'] as const)('a message gets its answer on the %s backend', async backend => {
  const { newCompanion, say, shown } = withRoad(await backendFixture(backend))
  const agentId = await newCompanion()
  const { chat, end } = await say(agentId, '!think Hm.\n!say Hello there.', { otid: 'mine' })
  expect(end).toEqual({ type: 'turn.finished', conversationId: chat.id })
  expect(shown(chat.id)).toMatchObject([
    { kind: 'user', otid: 'mine' },
    { kind: 'reasoning', text: 'Hm.' },
    { kind: 'assistant', text: 'Hello there.' },
  ])
})
