import { nativeTheme } from 'electron'
import { expect, test, vi } from 'vitest'
import { MutationGate } from '../recovery/mutation-gate.ts'
import { settingsFixture } from '../settings/settings-fixture.ts'
import type { Services } from './handlers.ts'
import { settingsHandlers } from './settings.ts'

test('a stored setting takes effect at once, and only the one that was given', () => {
  const { settings, written } = settingsFixture({ useRealLettaHome: true })
  const reconnect = vi.fn()
  const services = {
    settings,
    recovery: new MutationGate(),
    live: { connection: { reconnect } },
    applyLoginItem: vi.fn(),
    applyRuntimeDebugLog: vi.fn(),
  }
  const { updateSettings } = settingsHandlers(services as unknown as Services)

  expect(updateSettings({ theme: 'dark', useRealLettaHome: true })).toMatchObject({ theme: 'dark' })
  expect(nativeTheme.themeSource).toBe('dark')
  expect(services.applyLoginItem).not.toHaveBeenCalled()
  updateSettings({ startAtLogin: false, runtimeDebugLog: true })
  expect(services.applyLoginItem).toHaveBeenCalledOnce()
  expect(services.applyRuntimeDebugLog).toHaveBeenCalledOnce()

  const before = written()
  expect(() => updateSettings({ theme: 'light', useRealLettaHome: false })).toThrow('Nothing was changed.')
  expect(written()).toEqual(before)
})
