import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { nativeTheme } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MutationGate } from '../../recovery/mutation-gate.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import type { Services } from '../services.ts'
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

  expect(updateSettings({ theme: 'dark', useRealLettaHome: true })).toMatchObject({ theme: 'dark' })
  expect(nativeTheme.themeSource).toBe('dark')
  expect(services.applyLoginItem).not.toHaveBeenCalled()
  updateSettings({ startAtLogin: false, runtimeDebugLog: true })
  expect(services.applyLoginItem).toHaveBeenCalledOnce()
  expect(services.applyRuntimeDebugLog).toHaveBeenCalledOnce()

  const before = written()
  expect(() => updateSettings({ theme: 'light', useRealLettaHome: false })).toThrow('Nothing was changed.')
  turns.set('main:wren', { handoffBlocked: false })
  expect(() => updateSettings({ theme: 'light', runtimeDebugLog: false })).toThrow('A reply is still being written')
  expect(written()).toEqual(before)
  expect(updateSettings({ theme: 'light', runtimeDebugLog: true })).toMatchObject({ theme: 'light' })
})

test("the runtime moves into the person's home only after a copy, and not under a reply", async () => {
  const { settings, folder } = settingsFixture({})
  vi.stubEnv('HOME', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  const reconnect = vi.fn()
  const program = { setUseRealLettaHome: vi.fn() }
  const turns = new Map<string, object>()
  const live = { settings, connection: { reconnect }, turns, preparingTurns: new Map(), destinationTurns: new Map() }
  const services = { settings, recovery: new MutationGate(), live, program }
  const { setUseRealLettaHome } = settingsHandlers(services as unknown as Services)
  const isMoved = () => [settings.getSettings().useRealLettaHome, reconnect.mock.calls.length]

  mkdirSync(join(folder, '.letta'))
  writeFileSync(join(folder, '.letta', 'settings.json'), '{}')
  const moving = setUseRealLettaHome(true)
  turns.set('main:wren', {})
  await expect(moving).rejects.toThrow("moving the runtime's home restarts the runtime")
  expect(isMoved()).toEqual([false, 0])

  turns.clear()
  const { backup } = await setUseRealLettaHome(true)
  expect(existsSync(join(backup!, 'settings.json'))).toBe(true)
  expect(isMoved()).toEqual([true, 1])
  expect(program.setUseRealLettaHome).toHaveBeenLastCalledWith(true)
  expect(await setUseRealLettaHome(false)).toEqual({ backup: null })
  rmSync(join(folder, '.letta'), { recursive: true })
  expect(await setUseRealLettaHome(true)).toEqual({ backup: null })
  expect(isMoved()).toEqual([true, 3])
})
