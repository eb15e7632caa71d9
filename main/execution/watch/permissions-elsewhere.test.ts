/*
 * Calls applyMode while a chat is recorded at a computer that is not connected yet, then connects
 * that computer and looks at the frames it was sent. The clock of the fixture is moved by hand, so
 * the retry needs no real waiting. One run uses a mode that is set in the left chat, the other
 * uses unrestricted, which must not be set there.
 */
import { expect, onTestFinished, test } from 'vitest'
import { connectComputer } from '../../../platform/cloud/fixture/computer.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { placesFixture } from '../fixture/places.ts'

test.each(['acceptEdits', 'unrestricted'] as const)(
  'a listener that keeps a mode for each chat is told %s in those that were left there, unless it allows everything',
  async permissionMode => {
    const { live, cloud, call, agentId, execution, settings, clock } = await placesFixture()
    await live.connection.ensureClient()
    const { body: chat } = await call('POST /v1/conversations', { agent_id: agentId })
    execution.states.selectExecution(chat.id, { kind: 'computer', deviceId: 'study', name: 'Study' })
    execution.states.recordSelectedExecution(chat.id, 'conn-former')
    settings.updateSettings({ permissionMode })
    // Kept without awaiting, because it settles only after a later round has reached the computer.
    const told = execution.permissions.applyMode()
    const study = await connectComputer(cloud, call, 'study')
    onTestFinished(study.end)
    const seen = (wanted: string) => study.seen.filter(({ type }) => type === wanted)
    await eventually(() => {
      // Each poll moves the clock by the full pause between two rounds, so a waiting retry comes
      // due.
      clock.advance(30_000)
      // One session is for the chat that was left there, the other for the agent's own id, which
      // is not among those chats.
      expect(seen('runtime_start')).toHaveLength(2)
    })
    await told
    expect(seen('runtime_start').map(({ client_info }) => client_info.permission_mode)).toEqual(
      Array(2).fill(permissionMode),
    )
    // The session on the agent's id begins with the mode but sets nothing, so acceptEdits shows up
    // once and not twice.
    expect(seen('change_device_state').map(({ mode }) => mode)).toEqual(
      permissionMode === 'unrestricted' ? [] : ['acceptEdits'],
    )
  },
)
