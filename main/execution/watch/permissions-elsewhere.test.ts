import { expect, onTestFinished, test } from 'vitest'
import { connectComputer } from '../../../platform/cloud/fixture/computer.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { placesFixture } from '../fixture/places.ts'

test('a computer is told the permission mode in the chats that were left there, as soon as it is online', async () => {
  const { live, cloud, call, agentId, execution, settings, clock } = await placesFixture()
  await live.connection.ensureClient()
  const { body: chat } = await call('POST /v1/conversations', { agent_id: agentId })
  execution.states.selectExecution(chat.id, { kind: 'computer', deviceId: 'study', name: 'Study' })
  execution.states.recordSelectedExecution(chat.id, 'conn-former')
  settings.updateSettings({ permissionMode: 'acceptEdits' })
  void execution.permissions.applyMode()
  const study = await connectComputer(cloud, call, 'study')
  onTestFinished(study.end)
  await eventually(() => {
    clock.advance(30_000)
    expect(study.seen).toContainEqual(expect.objectContaining({ type: 'runtime_start', conversation_id: chat.id }))
    const modes = study.seen.filter(({ type }) => type === 'change_device_state').map(({ mode }) => mode)
    expect(modes).toEqual(['acceptEdits', 'acceptEdits'])
  })
})
