/*
 * Loads the preload script against a mocked electron, then uses the bridge it exposes as a page
 * would: one request that succeeds, one that fails, and two subscriptions.
 */
import { expect, test, vi } from 'vitest'
import type { Bridge } from './bridge.ts'

/**
 * vi.mock is lifted above the imports, so the state that its factory uses must be hoisted too.
 */
const electron = vi.hoisted(() => ({ exposed: {} as Record<string, unknown>, listeners: new Set<unknown>() }))
vi.mock('electron', () => ({
  contextBridge: { exposeInMainWorld: (name: string, api: unknown) => (electron.exposed[name] = api) },
  ipcRenderer: {
    invoke: async (channel: string, ...args: unknown[]) =>
      args.length > 0 ? { ok: true, value: [channel, ...args] } : { ok: false, error: 'No.', outcome: 'not-done' },
    on: (_: string, listener: unknown) => electron.listeners.add(listener),
    off: (_: string, listener: unknown) => electron.listeners.delete(listener),
  },
}))

test('the page gets the named requests, events and the platform, and nothing else', async () => {
  // Must come before the import, since the script reads the names while it loads.
  vi.stubGlobal('REQUEST_NAMES', ['getAgent'])
  await import('./preload.ts')
  expect(Object.keys(electron.exposed)).toEqual(['bridge'])
  const bridge = electron.exposed.bridge as Bridge
  expect(Object.keys(bridge)).toEqual(['getAgent', 'onEvent', 'platform'])

  expect(await bridge.getAgent('a')).toEqual(['app:getAgent', 'a'])
  await expect((bridge.getAgent as () => unknown)()).rejects.toEqual({ message: 'No.', outcome: 'not-done' })

  const heard = vi.fn()
  // The same function subscribed twice gets two wrappers, so ending the first twice leaves the
  // second in place.
  const [first, second] = [bridge.onEvent(heard), bridge.onEvent(heard)]
  first()
  first()
  expect(electron.listeners.size).toBe(1)
  for (const listener of electron.listeners) (listener as (...message: unknown[]) => void)({ sender: 1 }, 'event')
  expect(heard.mock.calls).toEqual([['event']])
  second()
  expect(electron.listeners.size).toBe(0)
})
