/*
 * Asks admissionOwner who has a conversation, against a cloud that the test starts itself and
 * whose runtime-status answer it replaces before each question. Clear evidence comes first, then
 * replies that must be refused, shifted clocks, a reply with two statuses and failing status
 * codes. Refusals that may pass later have to be AdmissionUnsettled.
 */
import { expect, onTestFinished, test } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { startCloud } from '../../../platform/cloud/index.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { AdmissionUnsettled, admissionOwner, isBusyElsewhere } from './ownership.ts'

test('who has a conversation is believed only with clear and fresh evidence', async () => {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const stored = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` }
  const { newCompanion, live } = await liveFixture({ stored })
  const agent_id = await newCompanion()
  const now = Date.now()
  const idle = { conversation_id: 'default', state: 'IDLE', active_run_ids: [], active_harness: null }
  const busy = { ...idle, state: 'RUNNING', active_run_ids: ['run'], active_harness: { connection_id: 'conn-1' } }
  // The case's fields come last and so override the defaults. JSON drops undefined ones, so such a
  // field is missing from the reply rather than null.
  const ask = (reply: object, headers = {}) => {
    const text = JSON.stringify({ agent_id, snapshot_at: now, ...reply })
    cloud.fail('GET /v1/agents/*/runtime-status', { text, headers })
    return admissionOwner(live, mainChatId(agent_id))
  }
  expect(await ask({ statuses: [idle] })).toBeNull()
  // Activity an hour old does no harm, because ownerIn prefers the fresh snapshot_at and falls
  // back to last_activity_at only without one.
  expect(await ask({ statuses: [{ ...busy, last_activity_at: now - 3_600_000 }] })).toBe('conn-1')
  for (const [reply, refusal] of [
    [{ agent_id: 'other', statuses: [idle] }, 'Cannot verify execution ownership'],
    [{ statuses: [idle, idle] }, 'missing, conflicting or stale'],
    [{ statuses: [{ ...idle, has_conflicting_listeners: true }] }, 'missing, conflicting or stale'],
    [{ snapshot_at: now - 130_000, statuses: [idle] }, 'missing, conflicting or stale'],
    [{ snapshot_at: undefined, statuses: [{ ...busy, last_activity_at: now - 130_000 }] }, 'ownership is stale'],
    [{ statuses: [{ ...idle, active_harness: undefined }] }, 'no verified listener identity'],
  ] as const) {
    const failure = await ask(reply).catch(error => error)
    expect([failure instanceof AdmissionUnsettled, failure.message]).toEqual([true, expect.stringContaining(refusal)])
  }

  // A computer whose clock is ten minutes off goes by the service's.
  for (const there of [now + 600_000, now - 600_000]) {
    const headers = { date: new Date(there).toUTCString() }
    expect(await ask({ snapshot_at: there, statuses: [busy] }, headers)).toBe('conn-1')
    await expect(ask({ snapshot_at: there - 130_000, statuses: [idle] }, headers)).rejects.toThrow('or stale')
  }

  const scope = { agent_id, conversation_id: 'default' }
  // Two statuses would make admissionOwner refuse, but isBusyElsewhere judges by the first alone.
  expect(await isBusyElsewhere(live, { agent_id, statuses: [busy, idle] }, scope)).toBe(true)
  // A 401 is rethrown as it came, since the person has to mend it; a 429 is wrapped as worth
  // another try.
  for (const [status, passes] of [
    [401, false],
    [429, true],
  ] as const) {
    cloud.fail('GET /v1/agents/*/runtime-status', { status })
    const failure = await admissionOwner(live, mainChatId(agent_id)).catch(error => error)
    expect([status, failure instanceof AdmissionUnsettled]).toEqual([status, passes])
  }
})
