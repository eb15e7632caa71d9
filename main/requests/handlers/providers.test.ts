/*
 * Checks when a listing of models gives one to a companion that waits for it. One companion goes
 * through three listings by the handler: during a recovery operation, across a reconnect, and
 * undisturbed. It stays in the waiting list until the last.
 */
import { expect, test, vi } from 'vitest'
import { modelServer, providersFixture } from '../../providers/providers.fixture.ts'
import { MutationGate } from '../../recovery/mutation-gate.ts'
import type { Services } from '../services.ts'
import { providerHandlers } from './providers.ts'

test('a companion that waits for a model gets one with the next listing, but not while a recovery copy is made or with models of another runtime', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const fixture = await providersFixture()
  const recovery = new MutationGate()
  const fences = { isFenced: () => false, isAgentRecoveryFenced: () => false }
  const { listModels } = providerHandlers({ ...fixture, recovery, fences } as unknown as Services)
  const { settings } = fixture
  const agentId = await fixture.newCompanion()
  settings.setAwaitingModel(agentId, true)
  const { baseUrl } = await modelServer()
  await fixture.providers.connectProvider({ providerId: 'openai-compatible', fields: { baseUrl } })
  await fixture.models.listModels(true)

  // The recovery operation lasts as long as the listing inside it, so the gate refuses the
  // adoption. The caller still gets both models, and the refusal shows only as a warning.
  const listed = await recovery.recoveryOperation(async () => listModels())
  expect(listed).toHaveLength(2)
  expect(settings.agentsAwaitingModel()).toEqual([agentId])
  expect(warned).toHaveBeenCalledWith(expect.stringMatching(/^\[agents\] A recovery copy is being created/))

  // The reconnect falls between the handler's two readings of the control generation. The mock
  // serves one call, so the listing after it is real again.
  vi.spyOn(fixture.models, 'listModels').mockImplementationOnce(async () => {
    await fixture.live.connection.reconnect()
    return listed
  })
  await listModels()
  expect(settings.agentsAwaitingModel()).toEqual([agentId])

  expect(await listModels(true)).toEqual(listed)
  expect(settings.agentsAwaitingModel()).toEqual([])
  vi.restoreAllMocks()
})
