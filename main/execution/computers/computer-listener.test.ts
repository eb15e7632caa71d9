// The real listener under its supervisor.

import type { ChildProcess } from 'node:child_process'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { endProcessTree } from '../../../ground/programs/process-tree.ts'
import { callerOf } from '../../../platform/cloud/fixture/caller.ts'
import { startCloud } from '../../../platform/cloud/index.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { ComputerListener } from './computer-listener.ts'

const identity = { name: 'Study', deviceId: 'device-study', account: 'one' }

async function fixture() {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const { program, runtimes } = await liveFixture()
  const clock = new ManualClock()
  // The spy ends processes for real unless a test makes a call fail, and it keeps the child it was
  // given, which the last test needs.
  const endProcess = vi.fn((child: ChildProcess | number) => endProcessTree(child))
  const listener = new ComputerListener(program, clock, endProcess)
  onTestFinished(() => {
    // The order matters: computerListenerStopped rejects unless the shutdown was called before it.
    // The returned promise keeps the process from outliving its test.
    listener.shutdownComputerListener()
    return listener.computerListenerStopped()
  })
  const states: string[] = []
  // This subscriber throws at every status. The one added after it must still get them all,
  // because #publish catches what each subscriber throws.
  listener.onComputerStatus(() => expect.fail('One that fails hinders nobody.'))
  listener.onComputerStatus(({ state }) => states.push(state))
  const env = { LETTA_BASE_URL: cloud.apiUrl, LETTA_API_KEY: cloud.createApiKey() }
  const shows = (status: object) => eventually(() => expect(listener.computerStatus()).toMatchObject(status))
  return { cloud, clock, listener, endProcess, states, env, shows, runtimes }
}

test('one listener lives at a time, and only a changed configuration replaces it', async () => {
  const { listener, states, env, shows, runtimes } = await fixture()
  listener.setComputerListener({ env }, true, identity)
  // The process has been started but hasn't reported that it is online, and until then there is no
  // identity to give.
  expect(listener.connectedDesktopIdentity()).toBeNull()
  await shows({ state: 'connected' })
  // These are new objects with equal contents. Configurations are compared by value, so the
  // listener goes on and its launch number stays 1.
  listener.setComputerListener({ env: { ...env } }, true, { ...identity })
  expect(listener.connectedDesktopIdentity()).toEqual({ deviceId: 'device-study', account: 'one', launch: 1 })

  listener.setComputerListener({ env }, true, { ...identity, name: 'Attic' })
  await shows({ state: 'connected', name: 'Attic' })
  // The second launch is the only process left, since a successor starts only after the one before
  // has exited.
  expect([listener.connectedDesktopIdentity()?.launch, (await runtimes()).length]).toEqual([2, 1])
  listener.setComputerListener(null, false, null)
  await shows({ state: 'off', name: null })
  // Each replacement shows "reconnecting" while the old process ends. After its exit comes
  // "starting" if a listener is still wanted, otherwise "off". A status equal to the last one
  // isn't published again.
  expect(states.join()).toBe('starting,connected,reconnecting,starting,connected,reconnecting,off')
  expect(await runtimes()).toEqual([])
})

test('a listener at work gets its new name when it is done', async () => {
  const { cloud, listener, env, shows } = await fixture()
  const backend = { env: { ...env, BUILT_IN_SCRIPTS: '1' } }
  const call = callerOf(cloud)
  listener.setComputerListener(backend, true, identity)
  await shows({ state: 'connected' })
  const { connectionId: connection_id } = (await call(`GET /v1/environments/devices/${identity.deviceId}`)).body
  const agent_id = (await call('POST /v1/agents', { name: 'Ada', model: 'built-in/companion' })).body.id
  const active_harness = {
    connection_id,
    device_id: identity.deviceId,
    connection_name: 'Study',
    managed_sandbox: false,
  }
  // The agent is bound to this listener's connection before the message is queued.
  cloud.setRuntimeStatus(agent_id, 'default', { active_harness })
  const messages = [{ role: 'user', content: [{ type: 'text', text: '!pause 1500\n!say Done.' }] }]
  await call('POST /v1/conversations/default/messages/enqueue', { agent_id, client_message_id: 'one', messages })
  await shows({ state: 'working' })
  listener.setComputerListener(backend, true, { ...identity, name: 'Attic' })
  // While the listener works, the old name stays in the wanted configuration, so nothing differs
  // and nothing restarts. The new name is kept aside until the listener reports "connected" again,
  // and only then is it replaced.
  expect(listener.computerStatus()).toEqual({ state: 'working', name: 'Study' })
  await shows({ state: 'connected', name: 'Attic' })
  const said = (await call(`GET /v1/conversations/default/messages?agent_id=${agent_id}`)).body
  // The reply is complete, so the restart for the new name didn't cut off the turn.
  expect(JSON.stringify(said)).toContain('Done.')
})

test('a refused sign-in is told, and a new one reaches the same listener', async () => {
  const { cloud, listener, env, shows } = await fixture()
  const unsubscribe = vi.fn()
  const signedIn = (token: string) => ({ env, credentials: { current: () => token, subscribe: () => unsubscribe } })
  // The good API key beside it is not used.
  listener.setComputerListener(signedIn('revoked'), true, identity)
  await shows({ state: 'error', error: 'The account refused the sign-in or API key of this computer.' })
  // Both calls have credentials, so the configurations are equal and no restart follows. The
  // credentials object is a new one, though, so it is bound in place of the old and its token is
  // sent to the running process.
  listener.setComputerListener(signedIn(cloud.createApiKey()), true, identity)
  await shows({ state: 'connected' })
  expect([listener.connectedDesktopIdentity()?.launch, unsubscribe.mock.calls.length]).toEqual([1, 1])
})

test('a listener that keeps ending is started ever later, and one that was long online at once', async () => {
  const { clock, listener, env, shows, runtimes } = await fixture()
  listener.setComputerListener({ env: { ...env, COMPUTER_LISTENER_FAULT: 'start exit 3' } }, true, identity)
  // The process ends before it was ever online, so the delay doubles with each start: 2, 4, then 8
  // seconds.
  for (const ms of [2000, 4000, 8000]) {
    await shows({ state: 'reconnecting', error: 'The Letta listener stopped (3).' })
    expect(clock.waits).toEqual([ms])
    clock.advance(ms)
  }
  // Without the fault in its env the configuration has changed, and that replacement sets the
  // delay back to 2 seconds.
  listener.setComputerListener({ env }, true, identity)
  // Being online for 60,000 ms isn't yet longer than the limit, so the second delay still doubles
  // to 4000. One millisecond more resets it to 2000 before the restart is scheduled.
  for (const [online, next] of [
    [0, 2000],
    [60_000, 4000],
    [60_001, 2000],
  ] as const) {
    await shows({ state: 'connected' })
    clock.advance(online)
    // A process killed by a signal has no exit code, which is why the error says "signal" where a
    // number would stand.
    process.kill((await runtimes())[0]!.pid, 'SIGKILL')
    await shows({ state: 'reconnecting', error: 'The Letta listener stopped (signal).' })
    expect(clock.waits).toEqual([next])
    clock.advance(next)
  }
})

test('a listener that says what is wrong is quoted, and one that ignores the polite signal is killed', async () => {
  const { listener, env, shows, runtimes } = await fixture()
  const COMPUTER_LISTENER_FAULT = 'start error No licence; stop ignore'
  listener.setComputerListener({ env: { ...env, COMPUTER_LISTENER_FAULT } }, true, identity)
  // The text comes through standard error and can arrive after the error state, so the status may
  // show a general sentence first; shows keeps looking until the quoted one is there.
  await shows({ state: 'error', error: 'No licence' })
  listener.shutdownComputerListener()
  await listener.computerListenerStopped()
  expect(await runtimes()).toEqual([])
})

test('a listener that does not end blocks its successor and the quit, until its input ends', async () => {
  const { listener, endProcess, env, shows } = await fixture()
  await expect(listener.computerListenerStopped()).rejects.toThrow('must be shut down before')
  listener.setComputerListener({ env }, true, identity)
  await shows({ state: 'connected' })
  // Only this one call rejects, and it doesn't reach the process, which therefore lives on.
  endProcess.mockRejectedValueOnce(new Error('Still there.'))
  listener.setComputerListener({ env }, true, { ...identity, account: 'two' })
  await shows({ state: 'error', error: expect.stringContaining('replacement and shutdown are blocked') })
  listener.shutdownComputerListener()
  // The shutdown doesn't try to end the process a second time, because its termination has already
  // begun. Waiting for it gives the same failure again.
  await expect(listener.computerListenerStopped()).rejects.toThrow('shutdown and installation are blocked')

  // As when the application is killed.
  ;(endProcess.mock.calls[0]![0] as ChildProcess).stdin!.end()
  // The exit clears the launch even though ending it had failed, and with nothing wanted any more
  // the status becomes "off".
  await shows({ state: 'off' })
  // After the shutdown this call is ignored, although the old process is gone and a configuration
  // is given.
  listener.setComputerListener({ env }, true, identity)
  expect(listener.computerStatus().state).toBe('off')
})
