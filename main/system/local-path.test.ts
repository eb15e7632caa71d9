/*
 * Pins down which paths pass as local, how links in them are followed, and how long the letters of
 * network drives are remembered. The path rules for both platforms run on one machine, because the
 * platform and the drive lookup are passed in. The link tests make real links in a temporary
 * folder, while the drive test replaces both the query and the clock.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { checkLocalPath, MediaPathRefused, resolveWithoutNetwork } from './local-path.ts'
import { networkDriveList } from './network-drives.ts'

const SHARE = "Files on network shares aren't opened here."
const ELSEWHERE = 'Only files on this computer are shown.'
/**
 * In upper case, since the letter of a path is raised before the lookup: `z:\a.png` is refused
 * because of `Z`.
 */
const drives = async () => new Set(['Z'])

test.each([
  ['linux', '  /home/ann/../bo/a.png ', '/home/bo/a.png'],
  ['linux', '', "That isn't a file path."],
  ['linux', '/a\0.png', "That isn't a file path."],
  ['linux', 'a.png', ELSEWHERE],
  ['linux', '//server/share/a.png', SHARE],
  ['linux', '/\\server/a.png', SHARE],
  ['win32', 'c:/Users/../a.png', 'c:\\a.png'],
  ['win32', 'C:\\..\\..\\a.png', 'C:\\a.png'],
  ['win32', '\\\\server\\share\\a.png', SHARE],
  ['win32', '\\\\.\\pipe\\a', SHARE],
  ['win32', '\\??\\UNC\\server\\a.png', SHARE],
  ['win32', '\\a.png', ELSEWHERE],
  ['win32', 'C:a.png', ELSEWHERE],
  ['win32', 'z:\\a.png', "Files on network drives aren't opened here."],
] as const)('%s: %j gives %j', async (platform, path, outcome) => {
  const checked = checkLocalPath(path, platform, drives)
  // An outcome that begins with `/` or with a letter and a colon is the path to be returned; the
  // others are messages of a refusal.
  if (/^(?:\/|\w:)/.test(outcome)) return expect(await checked).toBe(outcome)
  await expect(checked).rejects.toThrow(outcome)
  await expect(checked).rejects.toBeInstanceOf(MediaPathRefused)
})

describe('links in a path', () => {
  test('are followed as far as this computer', async () => {
    const home = temporaryFolder()
    mkdirSync(join(home, 'real'))
    writeFileSync(join(home, 'real', 'a\\b.png'), '')
    symlinkSync('real', join(home, 'linked'))
    expect(await resolveWithoutNetwork(join(home, 'linked', 'a\\b.png'))).toBe(join(home, 'real', 'a\\b.png'))
    // `linked` has been followed by the time `gone` proves missing, so the path that comes back
    // already leads through `real`.
    expect(await resolveWithoutNetwork(join(home, 'linked', 'gone', 'x'))).toBe(join(home, 'real', 'gone', 'x'))

    // The target needn't exist: its text is refused before anything at that place is looked at.
    symlinkSync('//server/share', join(home, 'away'))
    await expect(resolveWithoutNetwork(join(home, 'away', 'a.png'))).rejects.toThrow(SHARE)
  })

  test('are followed 8 times, and in a circle not for ever', async () => {
    const home = temporaryFolder()
    writeFileSync(join(home, '0'), '')
    // Each link points to the number below it. From `8` the eighth step reaches the file `0`; from
    // `9` the link `1` is met with 8 hops already used.
    for (let link = 1; link <= 9; link++) symlinkSync(`${link - 1}`, join(home, `${link}`))
    expect(await resolveWithoutNetwork(join(home, '8'))).toBe(join(home, '0'))
    await expect(resolveWithoutNetwork(join(home, '9'))).rejects.toThrow('That path goes through too many links.')
    symlinkSync('circle', join(home, 'circle'))
    await expect(resolveWithoutNetwork(join(home, 'circle'))).rejects.toThrow('too many links')
  })
})

test('network drives are asked for once at a time, and none gets through while Windows does not answer', async () => {
  const clock = new ManualClock()
  const answers = ['Z\r\nn\r\n', 'Y']
  let asked = 0
  const list = networkDriveList(async () => {
    asked++
    const answer = answers.shift()
    if (answer === undefined) throw new Error('No answer')
    return answer
  }, clock)
  const [first, second] = await Promise.all([list(), list()])
  expect([[...first], second, asked]).toEqual([['Z', 'N'], first, 1])
  clock.advance(4999)
  expect(await list()).toBe(first)
  // The letters are now 5000 ms old, which no longer counts as remembered.
  clock.advance(1)
  expect([...(await list())]).toEqual(['Y'])
  clock.advance(5000)
  const careful = await list()
  expect([careful.has('D'), careful.has('C'), careful.size]).toEqual([true, false, 25])
  await list()
  // One query for Z and N, one for Y and two that failed: the careful set isn't remembered, so the
  // next call asks again.
  expect(asked).toBe(4)
})
