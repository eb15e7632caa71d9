/*
 * Checks which script is started, in which home and with which environment, without starting it.
 * Most tests build a played program in a temporary root, set its switches and compare what it
 * returns. The later tables call the helpers for git hooks and mods folders directly, with made-up
 * environments, so that each rule is seen alone.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { gitHooksHint } from './git-hooks.ts'
import { agentModsDirectory, isModFileName, machineModsDirectory } from './mods-folders.ts'
import { installPlayedRuntime, playedProgram } from './runtime.fixture.ts'

/**
 * Makes an empty file along with its folders; the `..` at the end of the joined path takes the
 * file's own name off again.
 */
const touch = (...path: string[]) => {
  mkdirSync(join(...path, '..'), { recursive: true })
  writeFileSync(join(...path), '')
}

test('only the very program that the application was built with is started', () => {
  const { program, root } = playedProgram()
  const folder = join(root, 'build', 'patched-runtime')
  expect(program.resolveLettaCli()).toBe(join(folder, 'letta.js'))

  // The manifest still fits the pins here, so only the digest taken of the file itself can notice
  // the change.
  writeFileSync(join(folder, 'tallowmere-runtime-policy.mjs'), '// changed')
  expect(() => program.resolveLettaCli()).toThrow(/integrity check failed; rebuild/)

  // A manifest that fits the changed files doesn't fit the pins.
  installPlayedRuntime(folder, '// another program')
  expect(() => program.resolveLettaCli()).toThrow(/integrity check failed; rebuild/)
  // With no manifest in any candidate folder the first candidate is taken, and reading its
  // manifest fails. Outside a release that error comes through as it is; in a release the same
  // kind of failure is replaced by words for the person, with the error as its cause.
  rmSync(folder, { recursive: true })
  expect(() => program.resolveLettaCli()).toThrow(/ENOENT/)
  const { program: packaged } = playedProgram({ packaged: true })
  expect(() => packaged.resolveLettaCli()).toThrow(/^Tallowmere's program files were changed. Reinstall/)
})

// The variable has three meanings: `1` forces the person's home, an empty value forces the
// application's own, and anything else, `0` included, leaves it to the setting.
test.each([
  [undefined, false, true],
  [undefined, true, false],
  ['1', false, false],
  ['', true, true],
  ['0', true, false],
])(
  'with TALLOWMERE_USE_REAL_LETTA_HOME %j and the setting %s the home is the application’s own: %s',
  (value, on, sandbox) => {
    const { program, root } = playedProgram({ env: { TALLOWMERE_USE_REAL_LETTA_HOME: value } })
    program.setUseRealLettaHome(on)
    const home = join(root, 'user data', 'sandbox-home')
    expect(program.resolveRuntimeHome()).toEqual(sandbox ? { home, sandbox } : { home: null, sandbox })
    expect(program.effectiveRuntimeHome()).toBe(sandbox ? home : join(root, 'home'))
  },
)

test('a child gets a clean environment, a home of its own and the way back to the person’s tools', () => {
  // The odd spellings matter: `Git_Dir` and `Ld_Audit` must be dropped although their case differs
  // from the usual one.
  const env = { PATH: '/bin', Git_Dir: '/x', Ld_Audit: 'x', NODE_OPTIONS: '-r x', LETTA_CONFIG_DIR: '/x', KEPT: 'yes' }
  // One folder can't be found and one is the home itself. Neither may stop the start, and neither
  // is named to the child.
  const folderOf = (kind: string) => {
    if (kind === 'pictures') throw new Error('Failed to get its path')
    return kind === 'downloads' ? join(root, 'home') : `/ana/OneDrive/${kind}`
  }
  const { program, root } = playedProgram({ env, folderOf })
  const real = join(root, 'home')
  const home = join(root, 'user data', 'sandbox-home')
  touch(real, '.codex', 'auth.json')
  touch(real, '.grok', 'bin', 'grok')
  touch(real, '.gitconfig')
  touch(real, 'Downloads', 'tea.pdf')
  program.setModsOff(true)
  program.setRuntimeDebugLog('/logs/debug.log')
  // The whole environment is compared, so a variable that slips through fails the test. What the
  // caller gives is added after the cleaning: its `NODE_OPTIONS` stays while the inherited one is
  // gone, and its `GROK_HOME` wins over the hint for the real home.
  expect(program.runtimeChildEnv({ GROK_HOME: '/elsewhere', NODE_OPTIONS: 'given' })).toEqual({
    PATH: `/bin${delimiter}${join(real, '.grok', 'bin')}`,
    KEPT: 'yes',
    NODE_OPTIONS: 'given',
    ELECTRON_RUN_AS_NODE: '1',
    LETTA_DISABLE_MODS: '1',
    LETTA_DEBUG: '1',
    LETTA_DEBUG_TIMINGS: '1',
    LETTA_DEBUG_FILE: '/logs/debug.log',
    HOME: home,
    USERPROFILE: home,
    TALLOWMERE_USER_HOME: real,
    TALLOWMERE_USER_FOLDERS: 'Desktop is /ana/OneDrive/desktop, Documents is /ana/OneDrive/documents',
    CODEX_HOME: join(real, '.codex'),
    GROK_HOME: '/elsewhere',
    GIT_CONFIG_GLOBAL: join(real, '.gitconfig'),
  })
  expect(existsSync(home)).toBe(true)

  // In the person's own home nothing has to be pointed back, so `HOME`, the hints and the longer
  // `PATH` all disappear. The list of folders is set in either case and is taken out before
  // comparing.
  program.setUseRealLettaHome(true)
  program.setRuntimeDebugLog(null)
  program.setModsOff(false)
  const { TALLOWMERE_USER_FOLDERS: _, ...rest } = program.runtimeChildEnv()
  expect(rest).toEqual({ PATH: '/bin', KEPT: 'yes', ELECTRON_RUN_AS_NODE: '1' })
})

test('mods that were off before the application started stay off by that variable', () => {
  // Spaces and case don't count. Since this variable already switches mods off, the setting adds
  // no second one.
  const { program } = playedProgram({ env: { LETTA_DISABLE_EXTENSIONS: ' Yes ' } })
  program.setModsOff(true)
  expect(program.externalModsDisable()).toBe('LETTA_DISABLE_EXTENSIONS')
  expect(program.runtimeChildEnv()).not.toHaveProperty('LETTA_DISABLE_MODS')
})

test('git’s hooks are off on Windows without a bash, which is told once', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // A count of 2 means that entries 0 and 1 are taken, so the hint must use index 2 and raise the
  // count to 3; otherwise it would replace an inherited entry.
  const { program, root } = playedProgram({ platform: 'win32', env: { GIT_CONFIG_COUNT: '2' } })
  const folder = join(root, 'user data', 'sandbox-home', 'git-no-hooks')
  const hint = { GIT_CONFIG_KEY_2: 'core.hooksPath', GIT_CONFIG_VALUE_2: folder, GIT_CONFIG_COUNT: '3' }
  expect(program.runtimeChildEnv()).toMatchObject(hint)
  expect(program.runtimeChildEnv()).toMatchObject(hint)
  expect(existsSync(folder)).toBe(true)
  expect(warn).toHaveBeenCalledTimes(1)
  warn.mockRestore()
})

// A bash counts when it lies on the search path or belongs to the git found there, whether through
// `cmd` or `mingw64/bin`. The ones in `system32` and `WindowsApps` don't count.
test.each([
  ['git/cmd', ['git/cmd/git.exe', 'git/usr/bin/bash.exe'], true],
  ['git/mingw64/bin', ['git/mingw64/bin/git.exe', 'git/usr/bin/bash.exe'], true],
  ['git/cmd', ['git/cmd/git.exe'], false],
  ['tools', ['tools/bash.exe'], true],
  ['Windows/system32', ['Windows/system32/bash.exe'], false],
  ['WindowsApps/x', ['WindowsApps/x/bash.exe'], false],
])('a search path of %s with %j has a usable bash: %s', (entry, files, usable) => {
  const { root } = playedProgram()
  for (const file of files) touch(root, file)
  // The leading delimiter makes an empty entry, which must do no harm. A count that is no number
  // is taken as 0, so one hint gives 1.
  const hint = gitHooksHint({ Path: `${delimiter}${join(root, entry)}`, GIT_CONFIG_COUNT: 'x' }, '/none', 'win32')
  expect(hint.GIT_CONFIG_COUNT).toBe(usable ? undefined : '1')
})

// A named folder wins without a look at the disk, and a blank name counts as unset. The old
// `extensions` folder is used only while `mods` is missing.
test.each([
  [{ LETTA_MODS_DIR: ' /m ', LETTA_EXTENSIONS_DIR: '/e' }, [], '/m', 'LETTA_MODS_DIR'],
  [{ LETTA_MODS_DIR: ' ', LETTA_EXTENSIONS_DIR: '/e' }, [], '/e', 'LETTA_EXTENSIONS_DIR'],
  [{}, ['mods', 'extensions'], '/h/.letta/mods', 'default'],
  [{}, ['extensions'], '/h/.letta/extensions', 'legacy-default'],
  [{ LETTA_CONFIG_DIR: '/c' }, [], '/c/mods', 'default'],
])('with %j and the folders %j mods lie in %s', (env, folders, directory, rule) => {
  const exists = (path: string) => folders.some(name => path.endsWith(`/${name}`))
  expect(machineModsDirectory('/h', env, exists)).toEqual({ directory, rule })
})

test('a companion’s mods need its memory files; a mod is a script', () => {
  expect(agentModsDirectory('/memory', true)).toBe(join('/memory', 'mods'))
  expect([agentModsDirectory('/memory', false), agentModsDirectory(null, true)]).toEqual([null, null])
  // Only the last ending counts, so `a.js.bak` is out, and a leading dot hides even a proper
  // script.
  const names = ['a.js', 'a.mjs', 'a.ts', 'a.tsx', '.a.js', 'a.cjs', 'a.js.bak']
  expect(names.filter(isModFileName)).toEqual(['a.js', 'a.mjs', 'a.ts', 'a.tsx'])
})
