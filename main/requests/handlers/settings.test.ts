/*
 * Tests the two requests that change settings: the general update and the move of the runtime's
 * home. They run on settings from a fixture and a real MutationGate, with mocks that count the
 * effects. The tests turn on running work at chosen moments, to show that a refusal comes before
 * anything is stored.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { nativeTheme } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MutationGate } from '../../recovery/mutation-gate.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import type { Services } from '../services.ts'
import { settingsHandlers } from './settings.ts'

/**
 * The flag is read at the moment of the check, so a test can let work begin between two checks of
 * the same request.
 */
const played = () => ({
  works: false,
  async assertNothingRuns() {
    if (this.works) throw new Error('A reply runs.')
  },
})

test('a stored setting takes effect at once, and only the one that was given', async () => {
  // The home is already the real one, so the update below may repeat true, while false is a change
  // and is refused.
  const { settings, written } = settingsFixture({ useRealLettaHome: true })
  const reconnect = vi.fn()
  const running = played()
  const services = {
    settings,
    recovery: new MutationGate(),
    live: { settings, connection: { reconnect }, running },
    applyLoginItem: vi.fn(),
    applyRuntimeDebugLog: vi.fn(),
  }
  const { updateSettings } = settingsHandlers(services as unknown as Services)

  expect(await updateSettings({ theme: 'dark', useRealLettaHome: true })).toMatchObject({ theme: 'dark' })
  expect(nativeTheme.themeSource).toBe('dark')
  expect(services.applyLoginItem).not.toHaveBeenCalled()
  // False counts as given, since the handler compares with undefined: startAtLogin false still
  // calls applyLoginItem.
  await updateSettings({ startAtLogin: false, runtimeDebugLog: true })
  expect(services.applyLoginItem).toHaveBeenCalledOnce()
  expect(services.applyRuntimeDebugLog).toHaveBeenCalledOnce()

  // Both refused updates also carry a theme that would be allowed alone. Equal contents afterwards
  // show that no part of a refused update is stored.
  const before = written()
  await expect(updateSettings({ theme: 'light', useRealLettaHome: false })).rejects.toThrow('Nothing was changed.')
  running.works = true
  await expect(updateSettings({ theme: 'light', runtimeDebugLog: false })).rejects.toThrow('A reply runs.')
  expect(written()).toEqual(before)
  // Work still runs here, but runtimeDebugLog is true already, so nothing is switched and the
  // theme goes through.
  expect(await updateSettings({ theme: 'light', runtimeDebugLog: true })).toMatchObject({ theme: 'light' })
})

test("the runtime moves into the person's home only after a copy, and not under a reply", async () => {
  const { settings, folder } = settingsFixture({})
  // HOME points to the fixture's folder, so .letta is made and copied there.
  vi.stubEnv('HOME', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  const reconnect = vi.fn()
  const program = { setUseRealLettaHome: vi.fn() }
  const running = played()
  const live = { settings, connection: { reconnect }, running }
  const services = { settings, recovery: new MutationGate(), live, program }
  const { setUseRealLettaHome } = settingsHandlers(services as unknown as Services)
  const isMoved = () => [settings.getSettings().useRealLettaHome, reconnect.mock.calls.length]

  mkdirSync(join(folder, '.letta'))
  writeFileSync(join(folder, '.letta', 'settings.json'), '{}')
  // Not awaited on purpose: the call runs as far as its first wait, so its first check still finds
  // nothing running. The flag set next is met by the second check, after the copy.
  const moving = setUseRealLettaHome(true)
  running.works = true
  await expect(moving).rejects.toThrow('A reply runs.')
  expect(isMoved()).toEqual([false, 0])

  running.works = false
  const { backup } = await setUseRealLettaHome(true)
  expect(existsSync(join(backup!, 'settings.json'))).toBe(true)
  expect(isMoved()).toEqual([true, 1])
  expect(program.setUseRealLettaHome).toHaveBeenLastCalledWith(true)
  // Moving out makes no copy. Moving in again once .letta is gone finds nothing to copy, yet still
  // takes effect.
  expect(await setUseRealLettaHome(false)).toEqual({ backup: null })
  rmSync(join(folder, '.letta'), { recursive: true })
  expect(await setUseRealLettaHome(true)).toEqual({ backup: null })
  // Three reconnects: in, out and in again. The refused move added none.
  expect(isMoved()).toEqual([true, 3])
})
