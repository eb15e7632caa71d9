// The registry and the sandboxes of a service that answers oddly.
import { expect, onTestFinished, test } from 'vitest'
import { HurriedClock } from '../../../bridge/hurried-clock.fixture.ts'
import { startCloud } from '../../../platform/cloud/index.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { resolveCloudDestination } from './cloud-sandbox.ts'
import { prepareRemoteExecution } from './prepared-execution.ts'
import { listExecutionComputers } from './registry.ts'

/**
 * Each test gets a stub service of its own, closed when the test ends, with settings that point at
 * it. `answer` queues a body for a path, and several bodies for one path are used up in the order
 * in which they were queued.
 */
async function account() {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const { live } = await liveFixture({ stored: { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: 'raw:key' } })
  const answer = (path: string, body: object, times = 1) =>
    cloud.fail(`GET ${path}`, { text: JSON.stringify(body) }, times)
  return { live, answer }
}

test('each device is listed once, by its best registration, over all pages', async () => {
  const { live, answer } = await account()
  const page = (has_next_page: boolean, connections: object[], times?: number) =>
    answer('/v1/environments', { connections, has_next_page }, times)
  // The last record has no device, so it isn't listed, but its id still serves as the cursor for
  // the second page.
  page(true, [
    { id: '1', deviceId: 'a', name: 'Z online', status: 'online', connectionId: 'conn-1', lastSeenAt: 1 },
    { id: '2', deviceId: 'b', name: 'older', lastSeenAt: 5, connectedAt: -3 },
    { id: '3', name: 'no device' },
  ])
  // Device a keeps its online record although 9 is later than 1. For device b all the `lastSeenAt`
  // values tie at 5, a `connectedAt` of 0 beats the invalid -3, and of the ids 6 and 5 the smaller
  // one wins.
  page(false, [
    { id: '4', deviceId: 'a', name: 'seen later', status: 'offline', lastSeenAt: 9 },
    { id: '6', deviceId: 'b', name: 'larger id', lastSeenAt: 5, connectedAt: 0 },
    { id: '5', deviceId: 'b', name: 'B newer', lastSeenAt: 5, connectedAt: 0 },
  ])
  expect((await listExecutionComputers(live)).map(({ name }) => name)).toEqual(['B newer', 'Z online'])
  // The same page comes twice and promises more: the second time its cursor "1" was already used,
  // which has to end the loop.
  page(true, [{ id: '1', deviceId: 'a' }], 2)
  await expect(listExecutionComputers(live)).rejects.toThrow('did not advance')
})

test('a computer that reconnects, or an account that changes, before the message leaves is refused', async () => {
  const { live, answer } = await account()
  // The preparation uses up conn-1, and the first validation then meets conn-2.
  for (const connectionId of ['conn-1', 'conn-2']) {
    answer('/v1/environments/devices/a', { deviceId: 'a', status: 'online', connectionId })
  }
  const prepared = await prepareRemoteExecution(live, new AbortController().signal, { deviceId: 'a', name: 'Desk' })
  await expect(prepared.validateSource()).rejects.toThrow('listener lease changed')
  // The account is checked before the computer is read, so this validation needs no third answer.
  live.settings.updateSettings({ backend: 'local' })
  await expect(prepared.validateSource()).rejects.toThrow('Account changed')
})

// The columns are the title, what differs in the sandbox that was made, why its device can't be
// resolved, the expected error, and the number of short pauses. Only "Not Found" is worth another
// try.
test.each<[string, object, string, string, number]>([
  ['is for another chat', { conversationId: 'default' }, '', 'for a different conversation', 0],
  ['is another one at its renewal', { sandboxId: 'other' }, '', 'changed owner', 0],
  ['never comes', {}, 'Not Found', 'did not come online, so nothing was moved: Not Found', 120],
  ['may not be reached', {}, 'Forbidden', 'did not come online, so nothing was moved: Forbidden', 0],
])('a sandbox that %s', async (_, made, failure, told, pauses) => {
  const hurried = new HurriedClock()
  // Counts the renewal timers that are still set; a failed attempt must leave none behind.
  let renewals = 0
  const renewal = () => {
    renewals += 1
    return () => void (renewals -= 1)
  }
  const service = {
    clock: {
      now: hurried.now,
      // A wait of more than a second is taken for the renewal and doesn't fire here; shorter ones
      // go to the hurried clock, which records them.
      after: (ms: number, action: () => void) => (ms > 1000 ? renewal() : hurried.after(ms, action)),
    },
    post: async (path: string) =>
      path.endsWith('refresh')
        ? { success: true, sandboxId: 's' }
        : { sandboxId: 's', deviceId: 'd', connectionName: '', ...made },
    resolveDevice: () => Promise.reject(new Error(failure)),
  }
  await expect(resolveCloudDestination(service, { agent_id: 'agent-1', conversation_id: 'default' })).rejects.toThrow(
    told,
  )
  expect([hurried.waited.length, renewals]).toEqual([pauses, 0])
})
