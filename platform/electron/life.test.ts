/*
 * Starts the real application through `Fixture` and checks how it ends, starts again and recovers.
 * The tests steer it through its page or its controls, and read what it reports, in order, from
 * `told`. Starts that share a folder share the instance lock, so a second one either hands over to
 * the first or takes its place. What is left behind is judged from outside, by `/proc` and by the
 * files in the folder.
 */
import { globSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../temporary-folder.fixture.ts'
import { Fixture, operate } from './fixture/start.ts'

/** The processes that the application started, by its folder in their command line or environment. */
function processesOf(folder: string): number[] {
  const names = (pid: string, file: string) => {
    // A process may end between the listing and this reading, or belong to someone else; either
    // way it counts as not naming the folder.
    try {
      return readFileSync(`/proc/${pid}/${file}`, 'latin1').includes(folder)
    } catch {
      return false
    }
  }
  const pids = readdirSync('/proc').filter(name => /^\d+$/.test(name))
  return pids.filter(pid => names(pid, 'cmdline') || names(pid, 'environ')).map(Number)
}

async function expectNothingLeft(folder: string): Promise<void> {
  // Polled, since the helpers may take a moment longer to end than the main process.
  await expect.poll(() => processesOf(folder)).toEqual([])
}

test('a quit asks the listeners, then the window, and leaves nothing behind', async () => {
  const fixture = new Fixture({ args: ['--hold-quit', '--keep-window'] })
  const page = await fixture.page()
  await operate(page, 'quit')
  // The first quit is held by the application's listener, so it stops here and the window is never
  // asked.
  expect(fixture.told.at(-1)).toEqual(['before-quit'])
  // The page goes away with the application, so the call may fail before its answer comes; the
  // same holds for the other quits and ends below.
  await operate(page, 'quit').catch(() => {})
  expect(await fixture.ended).toBe(0)
  expect(fixture.told.slice(-5)).toEqual([['before-quit'], ['before-quit'], ['close'], ['closed'], ['will-quit']])
  await expectNothingLeft(fixture.folder)
})

// The last value of each row is the expected exit status; Node gives null for a process that a
// signal ended.
test.each([
  ['is killed', (fixture: Fixture) => fixture.process.kill('SIGKILL'), null],
  ['ends by itself', async (fixture: Fixture) => operate(await fixture.page(), 'endBySelf').catch(() => {}), 3],
  ['exits with a status', async (fixture: Fixture) => operate(await fixture.page(), 'exit', '4').catch(() => {}), 4],
])('nothing of Chromium is left when the main process %s', async (_how, end, status) => {
  const fixture = new Fixture()
  await fixture.hears('ready-to-show')
  // Shows that the search does find Chromium's processes; without this, an empty list at the end
  // would prove nothing.
  expect(processesOf(fixture.folder).length).toBeGreaterThan(3)
  await end(fixture)
  expect(await fixture.ended).toBe(status)
  await expectNothingLeft(fixture.folder)
})

test('a later start hands its arguments over, and a lock whose holder was killed is taken over', async () => {
  const folder = temporaryFolder()
  const first = new Fixture({ folder })
  await first.hears('ready')
  // The "ü" takes two bytes in UTF-8, so it arrives whole only if both ends of the socket agree on
  // the encoding.
  const second = new Fixture({ folder, args: ['letta-mobile://callback?code=1&state=ü'] })
  expect(await second.ended).toBe(0)
  expect(second.told).toEqual([['already running']])
  const [, argv, workingDirectory] = await first.hears('second start')
  expect(argv).toContain('letta-mobile://callback?code=1&state=ü')
  expect(workingDirectory).toBe(process.cwd())

  // A killed holder leaves its socket file behind, but the system drops its lock on the database.
  // The third start gets that lock and removes the old socket before it listens.
  first.process.kill('SIGKILL')
  const third = new Fixture({ folder })
  await third.hears('loaded')
  await third.hears('ready-to-show')
})

test('a start that meets an ending application opens it anew once that has ended', async () => {
  const folder = temporaryFolder()
  const first = new Fixture({ folder, args: ['--ending'] })
  await first.hears('ready')
  const second = new Fixture({ folder })
  await second.hears('ready-to-show')
  // The second start first finds the lock held, then gets its turn within the same process:
  // `handOver` gives true once the holder's connection has closed.
  expect(second.told.slice(0, 2)).toEqual([['already running'], expect.arrayContaining(['ready'])])
  expect(first.process.exitCode).toBe(0)
  // It goes on as any other: the next start finds it.
  expect(await new Fixture({ folder }).ended).toBe(0)
  await second.hears('second start')
})

test('what the page keeps in its last moment is there after a quit and a new start', async () => {
  const folder = temporaryFolder()
  const first = new Fixture({ folder })
  const page = await first.page()
  // Written only while the page is being unloaded, so it is lost if Chromium is ended without
  // closing the page first.
  await page.evaluate(() => window.addEventListener('pagehide', () => localStorage.setItem('kept', 'Kept text')))
  await operate(page, 'quit').catch(() => {})
  // Without this wait the next start could still meet the lock and hand over instead of opening a
  // page.
  await first.ended
  const next = await new Fixture({ folder }).page()
  expect(await next.textContent('body')).toContain('Kept text')
})

test('what the page kept is on the disk soon, whatever ends it then', async () => {
  const fixture = new Fixture()
  const page = await fixture.page()
  await page.evaluate(() => localStorage.setItem('kept', 'Kept text'))
  // Listed afresh at each poll, as the log may not exist yet or may get another name.
  const logs = () => globSync(join(fixture.folder, 'Chromium/Default/Local Storage/leveldb/*.log'))
  // Latin-1 gives one character for each byte, so text can be sought in a binary file. The capital
  // matters: "kept" is the key, "Kept" belongs to the value.
  await expect
    .poll(
      () =>
        logs()
          .map(path => readFileSync(path, 'latin1'))
          .join(),
      { timeout: 4_000 },
    )
    .toContain('Kept')
})

test('a start from another display brings the window there', async () => {
  const folder = temporaryFolder()
  const first = new Fixture({ folder, env: { DISPLAY: '', WAYLAND_DISPLAY: '' }, args: ['--keep-window'] })
  await first.hears('loaded')
  await (await first.page()).evaluate(() => localStorage.setItem('kept', 'Kept text'))
  // Only what is told from here on is compared, so the reports of the first start don't count.
  const before = first.told.length
  await new Fixture({ folder, env: { DISPLAY: ':77', WAYLAND_DISPLAY: '' } }).ended
  await expect.poll(() => first.told.slice(before).map(([what]) => what)).toEqual(['second start', 'ready-to-show'])
  const page = await first.page()
  expect(await operate(page, 'variable', 'DISPLAY')).toBe(':77')
  expect(await page.textContent('body')).toContain('Kept text')
  // A start that has no display itself must not take the window away from the one it is on.
  await new Fixture({ folder, env: { DISPLAY: '', WAYLAND_DISPLAY: '' } }).ended
  expect(await operate(page, 'variable', 'DISPLAY')).toBe(':77')
})

test('a crashed page is reported; a window lost with Chromium is closed, or kept to load the page anew', async () => {
  const fixture = new Fixture({ args: ['--keep-window'] })
  await fixture.hears('ready-to-show')
  const controls = await fixture.controls()
  await controls.send({ command: 'window', action: 'crash' })
  await fixture.hears('gone', 'crashed')
  await controls.send({ command: 'window', action: 'close' })
  await expect.poll(() => fixture.told.at(-1)).toEqual(['close'])

  // The lock is a link whose target is the host's name and the process number, as in "desk-4242".
  // A host's name may have dashes too, so the last piece is taken.
  const chromium = () => Number(readlinkSync(`${fixture.folder}/Chromium/SingletonLock`).split('-').at(-1))
  process.kill(chromium(), 'SIGKILL')
  // One report is from the crashed page, the second from the killed browser.
  await expect.poll(() => fixture.told.filter(([what]) => what === 'gone').length).toBe(2)
  await expect.poll(() => fixture.told.at(-1)).toEqual(['close'])
  // Emptied in place, because the fixture goes on adding to this same array.
  fixture.told.length = 0
  await new Fixture({ folder: fixture.folder }).ended
  const page = await fixture.page()
  // The page is a new one, so it has seen the second start and nothing from before the loss.
  await expect.poll(() => page.evaluate('seen')).toEqual(['second start'])
})
