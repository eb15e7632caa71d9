/*
 * Runs `shutdownForQuit` on a live fixture and checks how it can go: everything ends and the quit
 * completes, or something stays and the quit is refused. Each test first calls `ensureClient`, so
 * that there is a connection to close. The closers are handed in by the test, which so decides
 * what ends, hangs or fails.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { liveFixture } from './live.fixture.ts'
import { shutdownForQuit } from './shutdown.ts'

test('what only waits is cancelled at once, the rest ends side by side', async () => {
  const { live, runtime, runtimes } = await liveFixture()
  await live.connection.ensureClient()
  const steps: string[] = []
  const closing = (name: string) => async () => {
    steps.push(`${name} begins`)
    await Promise.resolve()
    steps.push(`${name} ends`)
  }
  const owned = {
    cancel: [() => void steps.push('cancel')],
    close: [closing('one'), closing('other')],
    reopen: [() => void steps.push('reopen')],
  }
  const quit = shutdownForQuit(live, runtime, owned, 10_000)
  // Read before anything is awaited: the cancelling and the start of both closers happen within
  // the call itself. Closers run one after the other would show only `one begins` here.
  expect(steps).toEqual(['cancel', 'one begins', 'other begins'])
  await quit
  expect(steps).not.toContain('reopen')
  expect(await runtimes()).toEqual([])
})

test.each([
  [
    'does not end',
    () => new Promise(() => {}),
    'Shutdown timed out; installation is blocked until owned processes have exited.',
  ],
  ['fails', async () => Promise.reject(new Error('It stays.')), 'It stays.'],
])('when something %s, the application stays open and connects again', async (_case, close, message) => {
  const clock = new ManualClock()
  const { live, runtime } = await liveFixture({ clock })
  await live.connection.ensureClient()
  const reopen = vi.fn()
  const quit = shutdownForQuit(live, runtime, { cancel: [], close: [close], reopen: [reopen] }, 10_000)
  const refused = expect(quit).rejects.toThrow(message)
  // Asked while the quit is still pending: even the closer that fails at once is caught only in a
  // later microtask.
  await expect(live.connection.ensureClient()).rejects.toThrow('Tallowmere is closing.')
  clock.advance(10_000)
  await refused
  expect(reopen).toHaveBeenCalledOnce()
  expect(await (await live.connection.ensureClient()).agents.list()).toEqual([])
})

test('a runtime that survives its end keeps the application open', async () => {
  // On a clock that stands still only the wait for the runtime runs out, however long the disconnect takes.
  const { live, runtime } = await liveFixture({ env: { LETTA_FAULTS: 'stop ignore' }, clock: new ManualClock() })
  await live.connection.ensureClient()
  // No time passes on this clock, so the whole 300 ms are left for the runtime's exit.
  const quit = shutdownForQuit(live, runtime, { cancel: [], close: [], reopen: [] }, 300)
  await expect(quit).rejects.toThrow('The Letta runtime did not exit.')
})
