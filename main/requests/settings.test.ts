/*
 * Checks which effects a change of settings sets off, and that a refused change leaves the stored
 * settings as they were. The services are spies around a settings fixture.
 */
import { nativeTheme } from 'electron'
import { expect, test, vi } from 'vitest'
import { MutationGate } from '../recovery/mutation-gate.ts'
import { settingsFixture } from '../settings/settings-fixture.ts'
import type { Services } from './handlers.ts'
import { settingsHandlers } from './settings.ts'

test('a stored setting takes effect at once, and only the one that was given', () => {
  const { settings, written } = settingsFixture({ useRealLettaHome: true })
  const reconnect = vi.fn()
  const turns = new Map<string, object>()
  const services = {
    settings,
    recovery: new MutationGate(),
    live: { settings, connection: { reconnect }, turns, preparingTurns: new Map(), destinationTurns: new Map() },
    applyLoginItem: vi.fn(),
    applyRuntimeDebugLog: vi.fn(),
  }
  const { updateSettings } = settingsHandlers(services as unknown as Services)

  // `useRealLettaHome` is given with the value that it already has, which is allowed.
  expect(updateSettings({ theme: 'dark', useRealLettaHome: true })).toMatchObject({ theme: 'dark' })
  expect(nativeTheme.themeSource).toBe('dark')
  expect(services.applyLoginItem).not.toHaveBeenCalled()
  // False is a given value too: the login item must be applied for it, not only for true.
  updateSettings({ startAtLogin: false, runtimeDebugLog: true })
  expect(services.applyLoginItem).toHaveBeenCalledOnce()
  expect(services.applyRuntimeDebugLog).toHaveBeenCalledOnce()

  const before = written()
  // The theme in the same update mustn't be stored either, which the comparison with `before`
  // shows.
  expect(() => updateSettings({ theme: 'light', useRealLettaHome: false })).toThrow('Nothing was changed.')
  turns.set('main:wren', { handoffBlocked: false })
  expect(() => updateSettings({ theme: 'light', runtimeDebugLog: false })).toThrow('A reply is still being written')
  expect(written()).toEqual(before)
  // The debug log is already on, so this update changes only the theme.
  expect(updateSettings({ theme: 'light', runtimeDebugLog: true })).toMatchObject({ theme: 'light' })
})
