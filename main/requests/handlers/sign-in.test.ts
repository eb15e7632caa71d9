/*
 * Checks that a sign-out during an unanswered message leaves a note in the account that no answer
 * came. The fake sign-out clears the stored key, waits for the last work, and only then revokes
 * the key.
 */
import { expect, test } from 'vitest'
import { callerOf } from '../../../platform/cloud/fixture/caller.ts'
import { cloudRoad } from '../../chat/road.fixture.ts'
import type { Services } from '../services.ts'
import { signInHandlers } from './sign-in.ts'

test('a question whose answer a sign-out cuts off says in the account that none came', async () => {
  const { cloud, live, settings, send, event, newCompanion } = await cloudRoad()
  const agentId = await newCompanion()
  const { apiKey } = settings.getConnectionConfig()
  // A second key, because the first is revoked before the messages are read.
  const later = callerOf(cloud, cloud.createApiKey())
  await send(agentId, '!silent')
  // Waits until the turn has produced rows, so the sign-out has something to cut off.
  await event(({ type }) => type === 'turn.rows')

  const lettaSignIn = {
    async signOutOfLetta(lastWork: () => Promise<void>) {
      settings.updateSettings({ apiKey: '' })
      await lastWork()
      cloud.revoke(apiKey)
    },
  }
  await signInHandlers({ settings, live, lettaSignIn } as unknown as Services).signOutOfLetta()
  const { body } = await later(`GET /v1/conversations/default/messages?agent_id=${agentId}&order=asc&limit=100`)
  expect(JSON.stringify(body)).toContain('No answer came')
})
