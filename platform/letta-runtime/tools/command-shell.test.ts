/*
 * Pins down which shell commandShell picks and what it tells the model, then which variables
 * commandEnvironment hands on to a command. Platform, environment and the check for files are
 * passed in, so a case for Windows needs neither Windows nor an installed Git.
 */
import type { PathLike } from 'node:fs'
import { expect, test } from 'vitest'
import { commandEnvironment, commandShell } from './command-shell.ts'

/**
 * The folder of either git.exe leads to the root, usr\bin\bash.exe confirms it, and bin\bash.exe
 * is what gets run.
 */
const gitIn = (root: string) =>
  ['cmd\\git.exe', 'mingw64\\bin\\git.exe', 'bin\\bash.exe', 'usr\\bin\\bash.exe'].map(file => `${root}\\${file}`)
/**
 * Present in each case, so a search for any bash.exe on the path would pick it and fail.
 */
const LAUNCHER = 'C:\\Windows\\System32\\bash.exe'

test.each([
  ['linux', {}, [], '/bin/sh', '$MEMORY_DIR'],
  ['darwin', {}, ['/bin/bash'], '/bin/bash', 'mv -n'],
  [
    'win32',
    { Path: 'C:\\Windows\\System32;"D:\\My Git\\cmd"' },
    gitIn('D:\\My Git'),
    'D:\\My Git\\bin\\bash.exe',
    'Git Bash',
  ],
  ['win32', { PATH: 'D:\\Git\\mingw64\\bin\\' }, gitIn('D:\\Git'), 'D:\\Git\\bin\\bash.exe', '$MEMORY_DIR'],
  [
    'win32',
    { ProgramFiles: 'C:\\Programs' },
    gitIn('C:\\Programs\\Git'),
    'C:\\Programs\\Git\\bin\\bash.exe',
    'Git Bash',
  ],
  ['win32', { Path: 'C:\\Windows\\System32' }, [], true, 'cmd.exe'],
  // Nothing is taken from the folder that happens to be the current one.
  ['win32', { Path: 'Git\\cmd' }, gitIn('Git'), true, '%MEMORY_DIR%'],
] as const)('on %s with %o the model is told of the shell that runs', (platform, env, files, program, told) => {
  const exists = (path: PathLike) => [LAUNCHER, ...files].includes(String(path))
  expect(commandShell(platform, env, exists)).toEqual({ program, description: expect.stringContaining(told) })
})

const own = { HOME: '/data/home', USERPROFILE: '/data/home', TALLOWMERE_USER_HOME: '/home/ana' }

// In the last row LC_ALL outweighs the rest, so its value moves to LANG, LC_TIME goes, and
// LC_NUMERIC can be C.
test.each([
  ['linux', { ...own, GIT_CONFIG_GLOBAL: '/home/ana/.gitconfig' }, { HOME: '/home/ana' }],
  [
    'win32',
    { ...own, GIT_CONFIG_GLOBAL: '/etc/ana.gitconfig' },
    { HOME: '/home/ana', USERPROFILE: '/home/ana', GIT_CONFIG_GLOBAL: '/etc/ana.gitconfig' },
  ],
  ['win32', { USERPROFILE: '/home/ana', LETTA_API_KEY: 'key' }, { USERPROFILE: '/home/ana' }],
  ['darwin', own, { HOME: '/home/ana', LC_CTYPE: 'en_US.UTF-8' }],
  ['darwin', { LANG: 'de_DE.UTF-8' }, { LANG: 'de_DE.UTF-8' }],
  ['linux', { LC_NUMERIC: 'de_DE.UTF-8' }, {}],
  ['linux', { LC_ALL: 'de_DE.UTF-8', LC_TIME: 'C', LANG: 'C' }, { LANG: 'de_DE.UTF-8' }],
] as const)(
  'on %s with %o a command is at home where the person is, and reckons as models do',
  (platform, env, found) => {
    // The variable itself is handed on, so it is taken out before comparing. XDG_DATA_HOME stands
    // for those that pass untouched.
    const { TALLOWMERE_USER_HOME: _, ...rest } = commandEnvironment({ ...env, XDG_DATA_HOME: '/x' }, platform)
    expect(rest).toEqual({ ...found, XDG_DATA_HOME: '/x', LC_NUMERIC: 'C' })
  },
)
