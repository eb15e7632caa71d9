// What only an installed release does.
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { removeInstallerLeftovers } from './installer-leftovers.ts'
import { applyLoginItem } from './login-item.ts'
import { inheritShellPath } from './shell-path.ts'

// Nothing is removed while the runtime file is missing. Once it exists, the name of the
// installation has to match literally and in full, with upper and lower case alike.
test('only folders that an update left are removed, and none without a runtime of our own', async () => {
  const parent = temporaryFolder()
  // One or two digits may follow the dash, so "-12" goes and "-123" stays. "Fooo.old-runtime"
  // would match too if the plus in "Foo+" were read as a repetition.
  const left = ['Foo+.old-runtime', 'foo+.OLD-RUNTIME-7', 'Foo+.old-runtime-12']
  const others = ['Foo+', 'Foo+.old-runtime-123', 'Foo+.old-runtime-x', 'Foo+.old-runtime.bak', 'Fooo.old-runtime']
  for (const name of [...left, ...others]) mkdirSync(join(parent, name, 'inside'), { recursive: true })
  // The name fits, but removeInstallerLeftovers takes directories alone, so this file stays.
  writeFileSync(join(parent, 'Foo+.old-runtime-1'), 'a file')
  const runtime = join(parent, 'letta.js')

  expect(await removeInstallerLeftovers(join(parent, 'Foo+'), runtime)).toEqual([])
  // An empty file will do, since the function asks just whether the path exists.
  writeFileSync(runtime, '')
  const removed = await removeInstallerLeftovers(join(parent, 'Foo+'), runtime)
  expect(removed.sort()).toEqual(left.map(name => join(parent, name)).sort())
  expect(readdirSync(parent).sort()).toEqual([...others, 'Foo+.old-runtime-1', 'letta.js'].sort())
})

// The shell is called with "-ilc" and a command, so "$2" is the printf that puts PATH between the
// markers. The one that fails has printed its PATH too, but exit code 1 makes execFileSync throw
// before the output is read.
test.each([
  ['greets and says goodbye', 'echo hello; PATH="/mine:$PATH"; eval "$2"; echo bye', '/mine:/usr/bin:/bin'],
  ['fails', 'eval "$2"; exit 1', '/usr/bin:/bin'],
  ['hangs and heeds no signal', 'trap "" TERM; eval "$2"; sleep 20', '/usr/bin:/bin', 400],
  ['says nothing', 'exit 0', '/usr/bin:/bin'],
])('a login shell that %s', (_, script, path, limitMs = 10_000) => {
  const shell = join(temporaryFolder(), 'shell')
  writeFileSync(shell, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  const env = { SHELL: shell, PATH: '/usr/bin:/bin' }
  const began = Date.now()
  inheritShellPath(env, limitMs)
  expect(env.PATH).toBe(path)
  // The hanging shell sleeps for 20 seconds, so waiting for its own end would fail here.
  expect(Date.now() - began).toBeLessThan(15_000)
})

test('a release opens at login in the tray, as long as that is wanted', () => {
  const config = temporaryFolder()
  const entry = join(config, 'autostart', 'tallowmere.desktop')
  vi.stubEnv('XDG_CONFIG_HOME', config)
  onTestFinished(() => void vi.unstubAllEnvs())
  // The application doesn't count as packaged yet, so this returns before it writes.
  applyLoginItem(true)
  expect(existsSync(entry)).toBe(false)

  vi.stubEnv('ELECTRON_STANDIN_PACKAGED', '1')
  vi.stubEnv('APPIMAGE', '/opt/100% "Mine"/tallowmere')
  applyLoginItem(true)
  // A quote in the path becomes \" for the command and then \\" for the file, and "100%" becomes
  // "100%%". This literal doubles each backslash once more.
  expect(readFileSync(entry, 'utf8')).toContain('\nExec="/opt/100%% \\\\"Mine\\\\"/tallowmere" --hidden\n')
  applyLoginItem(false)
  expect(existsSync(entry)).toBe(false)
})
