/*
 * Seals a key through a real GNOME keyring and checks what the settings say with and without it.
 * Each step starts a new process on the same home folder, so only what lies on disk carries over
 * from one to the next, and the order of the steps matters.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import type { SettingsChange } from './update-settings.ts'

const electron = resolve(import.meta.dirname, '../../platform/electron/register.ts')
const walk = resolve(import.meta.dirname, 'fixture/change-settings.ts')
/** Unlocks the keyring, made at the first time, for one command. Its daemon ends with the session. */
const WITH_KEYRING = 'printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null && "$@"'

test('a secret is sealed by the real keyring, and waits there while the keyring is away', () => {
  const home = temporaryFolder()
  mkdirSync(join(home, 'run'), { mode: 0o700 })
  const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: join(home, 'run') }

  function change(update: SettingsChange, keyring: boolean) {
    const command = [process.execPath, `--import=${electron}`, walk, home, JSON.stringify(update)]
    // The last `sh` becomes `$0`, so `"$@"` is exactly the command; without a keyring the command
    // runs bare.
    const session = keyring ? ['dbus-run-session', '--', 'sh', '-c', WITH_KEYRING, 'sh'] : []
    const [program, ...args] = [...session, ...command]
    return JSON.parse(execFileSync(program!, args, { env, encoding: 'utf8', stdio: 'pipe', timeout: 15_000 }))
  }

  expect(change({ apiKey: 'top-secret' }, true)).toMatchObject({ apiKey: 'top-secret', refusal: null })
  expect(readFileSync(join(home, 'settings.json'), 'utf8')).toMatch(/"apiKey": "enc:[A-Za-z0-9+/]+=*"/)

  // The sealed key can't be opened here and reads as empty, but saving the theme must leave its
  // stored text alone: the last step opens it again.
  expect(change({ theme: 'dark' }, false)).toEqual({ apiKey: '', theme: 'dark', refusal: null })
  expect(change({ apiKey: 'another' }, false).refusal).toMatch('It is never written in the clear.')

  expect(change({}, true)).toEqual({ apiKey: 'top-secret', theme: 'dark', refusal: null })
})
