/*
 * Checks the answers that depend on the operating system by passing the platform in as an
 * argument, so rows for Windows, macOS and Linux all run on one machine. Most tests are tables
 * whose rows pair a platform and its circumstances with the expected command, package list or
 * message. Messages are matched by a telling fragment, so their wording can change around it. Two
 * tests go further: one searches real temporary folders for a program, the other runs the advised
 * command in a shell.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findProgramOn } from '../platform/electron/programs.ts'
import { installation } from './installation.mjs'
import { afterFailedDownload, furtherPackages, sandboxAdvice, shellOn, wantedOn, whyNoTests } from './systems.ts'

const ROOT = 'C:\\Users\\Ana\\tallowmere\\'
/**
 * Lies below ROOT but is spelled in lower case, so the Windows rows expect it to count as inside
 * despite the different case.
 */
const INSIDE = 'c:\\users\\ana\\tallowmere\\node_modules\\node\\bin\\node.exe'

test.each([
  ['win32', 'C:\\Program Files\\nodejs\\node.exe', 'v20.0.0', { command: expect.stringMatching(/^npm ci/) }],
  ['win32', 'D:\\nodejs\\node.exe', 'v24.1.0', { command: expect.stringMatching(/^npm ci/) }],
  ['win32', INSIDE, 'v24.1.0', { command: expect.stringMatching(/^npm install --no-save/) }],
  ['win32', INSIDE, 'v24.0.0', { advice: expect.stringContaining('Run npm ci') }],
  ['darwin', INSIDE, 'v24.0.0', { command: expect.stringMatching(/^npm ci/) }],
])('packages are installed on %s under %s %s without deleting what must run', (platform, execPath, version, way) => {
  expect(installation({ platform, execPath, version }, ROOT, '24.1.0')).toEqual(way)
})

test.each([
  ['linux', 'chromium', true],
  ['darwin', undefined, false],
  ['win32', undefined, false],
] as const)(
  'on %s Chromium alone gives the shell %s, and is advised only where it serves',
  (platform, shell, serves) => {
    expect(shellOn(platform, { chromium: 'chromium' })).toBe(shell)
    expect(shellOn(platform, { chromium: 'chromium', electron: 'electron' })).toBe('electron')
    expect(shellOn(platform, {})).toBeUndefined()
    expect(afterFailedDownload(platform).includes('Chromium')).toBe(serves)
  },
)

const fonts = ['fonts-noto-color-emoji', 'fonts-noto-cjk', 'fonts-noto-core']

test.each([
  ['linux', 'chromium', ['git', 'chromium', 'zenity', 'libnotify-bin', 'fontconfig', ...fonts]],
  ['linux', 'electron', ['git', 'fontconfig', ...fonts]],
  ['darwin', undefined, ['git']],
  ['win32', 'electron', ['git']],
] as const)('on %s with %s a start installs or names %j', (platform, shell, packages) => {
  const { programs, fonts } = wantedOn(platform, shell)
  // Arrays compare in order, so this also pins the sequence: programs first, then fonts. Where
  // there are no fonts, spreading undefined adds nothing.
  expect(Object.values({ ...programs, ...fonts })).toEqual(packages)
  // Git has a sentence of its own.
  const named = furtherPackages(platform, shell, ['git', 'zenity', 'fonts-noto-cjk'])?.split(': ').at(-1)
  // With Electron on Linux, zenity drops out and only fonts-noto-cjk remains; on macOS and Windows
  // nothing does, and the missing message counts as an empty string below.
  const useful = ['zenity', 'fonts-noto-cjk'].filter(name => (packages as readonly string[]).includes(name))
  expect(named ?? '').toBe(useful.join(' '))
})

test.each([
  ['win32', ';', 'git.exe'],
  ['darwin', ':', 'git'],
  ['linux', ':', 'git'],
] as const)('on %s a program is found by the name that it has there', (platform, delimiter, file) => {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // The first folder holds a directory with the program's own name, which the search must pass
  // over to reach the real file in the second.
  for (const made of [`first/${file}`, 'second']) mkdirSync(join(folder, made), { recursive: true })
  writeFileSync(join(folder, 'second', file), '', { mode: 0o755 })
  const path = [join(folder, 'first'), '', join(folder, 'second')].join(delimiter)
  expect(findProgramOn(platform, path, 'git')).toBe(join(folder, 'second', file))
  expect(findProgramOn(platform, path, 'tar')).toBeUndefined()
})

const helper = { path: "/home/o'neil/a b/chrome-sandbox", uid: 1000, mode: 0o755 }

// Advice needs Linux, a fitting signal and a helper not yet set up. Root as owner is not enough:
// 0o755 & 0o4000 is 0, while 0o4755 keeps that bit and ends the advice.
test.each([
  ['linux', 'SIGTRAP', helper, true],
  ['linux', 'SIGTRAP', { ...helper, uid: 0 }, true],
  ['linux', 'SIGTRAP', { ...helper, uid: 0, mode: 0o4755 }, false],
  ['linux', 'SIGTRAP', undefined, false],
  ['linux', null, helper, false],
  ['darwin', 'SIGTRAP', helper, false],
] as const)(
  'on %s, after %s and with the helper %o, there is advice on the sandbox: %s',
  (platform, signal, file, told) => {
    expect(sandboxAdvice(platform, signal, file) !== undefined).toBe(told)
  },
)

test('the advice on the sandbox can be pasted into a shell', () => {
  const command = sandboxAdvice('linux', 'SIGTRAP', helper)!.split('\n').at(-1)
  // A shell function takes the place of sudo and prints its third argument, the path after "chown
  // root:root" and after "chmod 4755". Both must come back whole despite the quote and the space.
  const named = execFileSync('sh', ['-c', `sudo() { echo "$3"; }; ${command}`], { encoding: 'utf8' })
  expect(named).toBe(`${helper.path}\n${helper.path}\n`)
})

test.each([
  ['linux', [], undefined],
  ['linux', ['dbus', 'procps'], expect.stringContaining('dbus procps')],
  ['darwin', ['dbus'], expect.stringContaining('need Linux')],
  ['win32', [], expect.stringContaining('need Linux')],
] as const)('on %s without %j, tests that can’t run say why', (platform, missing, reason) => {
  expect(whyNoTests(platform, () => [...missing])).toEqual(reason)
})
