/*
 * Runs SelfUpdate with a real Updater, a real attempts file and a release server on loopback, so
 * downloads and started installers are real. Timers move only when a test advances the manual
 * clock, while downloads take real time; tests therefore advance the clock and then wait for the
 * updater's events. `installed()` builds that setting for each test, and the shared `prepare` and
 * `undo` mocks show how far an install got.
 */
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { InstallAttempts } from './install-attempts.ts'
import { playReleases } from './releases.fixture.ts'
import { ReplyRunningError, SelfUpdate } from './self-update.ts'
import { Updater } from './updater.ts'

// Keeps expected warnings out of the output and lets a test look at what was logged.
beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

/** An installed release whose maker has published the next one; its installer notes its arguments. */
async function installed({ attempts = '', packaged = true, platform = 'linux' as NodeJS.Platform } = {}) {
  const folder = temporaryFolder()
  const attemptsFile = join(folder, 'attempts.json')
  // The record has to exist before `initUpdater` below, which reads it once.
  if (attempts) writeFileSync(attemptsFile, attempts)
  const releases = await playReleases()
  releases.publish('2.0.0', `#!/bin/sh\necho "$@" > ${folder}/installed\n`, 'Quicker.')
  const quit = vi.fn()
  const updater = new Updater({
    version: '1.0.0',
    folder: join(folder, 'updates'),
    releasesUrl: () => releases.url,
    releasesKey: () => releases.key,
    program: '/opt/tallowmere',
    quit,
  })
  const clock = new ManualClock()
  const emit = vi.fn()
  const options = { updater, attempts: new InstallAttempts(attemptsFile), emit, clock, version: '1.0.0' }
  const updates = new SelfUpdate({ ...options, packaged, platform })
  updates.initUpdater()
  return {
    updates,
    updater,
    releases,
    clock,
    emit,
    quit,
    attempts: () => readFileSync(attemptsFile, 'utf8'),
    noteFile: join(folder, 'installed'),
    attemptsFile,
    /** Completes once the download has ended. */
    async lookedUnasked() {
      // Listens before the clock moves, so the event can't be missed. SelfUpdate added its own
      // listeners earlier, in `initUpdater`, and so has handled the event when this completes. The
      // 15 seconds are the delay of the first check.
      const ended = new Promise(resolve => updater.once('downloaded', resolve).once('error', resolve))
      clock.advance(15_000)
      await ended
    },
  }
}

const prepare = vi.fn(async () => {})
const undo = vi.fn()
// `prepare` and `undo` are shared by the tests, so their calls must not carry over.
beforeEach(() => void vi.clearAllMocks())

test('an update is looked for by itself, offered, and installed once everything has stopped', async () => {
  const { updates, clock, emit, quit, lookedUnasked, attempts, noteFile, releases } = await installed()
  await expect(updates.installUpdate(prepare, undo)).rejects.toThrow('No update is ready yet.')
  await lookedUnasked()
  expect(emit.mock.calls).toEqual([[{ type: 'update.ready', version: '2.0.0', notes: 'Quicker.' }]])
  expect(updates.updateReady()).toEqual({ version: '2.0.0', notes: 'Quicker.' })
  expect(await updates.checkForUpdatesNow()).toEqual({ status: 'ready', version: '2.0.0' })
  // Only the repeated check is waiting: 6 × 60 × 60 × 1000 ms. Asking by hand added no timer.
  expect(clock.waits).toEqual([21_600_000])

  const busy = new ReplyRunningError('A reply is still being written.')
  await expect(updates.installUpdate(() => Promise.reject(busy), undo)).rejects.toBe(busy)
  // An ordinary failure is wrapped in a message for the person, while a ReplyRunningError comes
  // through as the same object. Both end the install before an attempt is noted or the application
  // quits.
  const stays = () => Promise.reject(new Error('The runtime stays.'))
  await expect(updates.installUpdate(stays, undo)).rejects.toThrow('could not stop everything it had started')
  expect([quit.mock.calls.length, undo.mock.calls.length]).toEqual([0, 0])

  releases.asked()
  // The second call comes while the first is pending and gets its promise, so `prepare` and `quit`
  // run once.
  await Promise.all([updates.installUpdate(prepare, undo), updates.installUpdate(prepare, undo)])
  expect([prepare, quit, undo].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 0])
  expect(attempts()).toBe('{"version":"2.0.0","count":1}')
  // The installer is a detached process that nobody waits for, so its file is polled for.
  await eventually(() =>
    expect(readFileSync(noteFile, 'utf8')).toBe(`--wait-for=${process.pid} --start=/opt/tallowmere\n`),
  )
})

test('an installer that does not start leaves the application open', async () => {
  const { updates, updater, clock, quit, lookedUnasked } = await installed()
  // Acts as a quit request and tells whether it was refused.
  const asksToQuit = () => {
    const event = { preventDefault: vi.fn() }
    app.emit('before-quit', event)
    return event.preventDefault.mock.calls.length > 0
  }
  await lookedUnasked()
  // Without the right to execute, spawning fails, yet the content and its digest are unchanged.
  // The install so gets past the check of the file and fails at the start.
  chmodSync(updater.installer!, 0o600)
  await expect(updates.installUpdate(prepare, undo)).rejects.toThrow('already stopped its background work')
  // `undo` hasn't run yet: the hold on the next quit is active and will call it.
  expect([updates.updateReady(), quit.mock.calls.length, undo.mock.calls.length]).toEqual([null, 0, 0])
  // The quit for the installer may have been on its way: it is refused, and none after it.
  expect([asksToQuit(), undo.mock.calls.length, asksToQuit()]).toEqual([true, 1, false])
  // The refused quit already released the hold and cancelled its timer, so the end of the two
  // seconds must not call `undo` again.
  clock.advance(2_000)
  expect(undo).toHaveBeenCalledOnce()
})

test('an installer that was changed or removed is not run', async () => {
  const { updates, updater, lookedUnasked } = await installed()
  await lookedUnasked()
  // The file still exists, so only its digest gives the change away.
  writeFileSync(updater.installer!, '#!/bin/sh\n')
  await expect(updates.installUpdate(prepare, undo)).rejects.toThrow('no longer ready to install')
  // `prepare` wasn't called: the file is checked before any work is stopped.
  expect([updates.updateReady(), prepare.mock.calls.length]).toEqual([null, 0])
})

test('what was installed in vain twice is offered when the person asks', async () => {
  const { updates, emit, lookedUnasked } = await installed({ attempts: '{"version":"2.0.0","count":2}' })
  await lookedUnasked()
  expect([emit.mock.calls.length, updates.updateReady()]).toEqual([0, null])
  expect(console.warn).toHaveBeenCalledWith(
    '[updater] 2.0.0 was started 2 times without installing; it is offered again from "Check for updates"',
  )
  // Asking forgets the count and offers the installer that was already downloaded.
  expect(await updates.checkForUpdatesNow()).toEqual({ status: 'ready', version: '2.0.0' })
  expect(emit).toHaveBeenCalledOnce()
})

test('attempts end with the version that they were for; a record of another kind stays', async () => {
  // The running version is 1.0.0, so the update arrived and `read` removes its record.
  const arrived = await installed({ attempts: '{"version":"1.0.0","count":2}' })
  expect(existsSync(arrived.attemptsFile)).toBe(false)
  // A count that is text doesn't fit the schema. It is taken as no attempts, so 2.0.0 is offered,
  // and the file stays until an install writes a new one.
  const odd = await installed({ attempts: '{"version":"2.0.0","count":"2"}' })
  await odd.lookedUnasked()
  expect([odd.emit.mock.calls.length, odd.attempts()]).toEqual([1, '{"version":"2.0.0","count":"2"}'])
})

test('a failed download withdraws the update before it', async () => {
  const { updates, releases, updater, lookedUnasked, clock } = await installed()
  await lookedUnasked()
  releases.publish('3.0.0', 'the third')
  // The record promises the 9 bytes of "the third", but 7 are served, so the download fails on its
  // size.
  releases.files.set('tallowmere-3.0.0', 'cut off')
  const failed = new Promise(resolve => updater.once('error', resolve))
  clock.advance(21_600_000)
  await failed
  expect(updates.updateReady()).toBeNull()
  // Nothing is on offer any more, so this looks again and starts the same download once more.
  expect(await updates.checkForUpdatesNow()).toEqual({ status: 'downloading', version: '3.0.0' })
  await new Promise(resolve => updater.once('error', resolve))
  // Now the record itself is missing, so the check rejects and its message becomes the answer.
  releases.files.clear()
  expect(await updates.checkForUpdatesNow()).toMatchObject({ status: 'error' })
})

test.each([
  [{ packaged: false }, { status: 'not-installed' }],
  [{ platform: 'darwin' as const }, { status: 'error', message: 'Mac diagnostic builds are updated manually.' }],
])('nothing is looked for with %j', async (build, answer) => {
  const { updates, clock, releases } = await installed(build)
  // The elements are evaluated in order, so `asked()` is read after the check by hand and covers
  // it too.
  expect([clock.waits, await updates.checkForUpdatesNow(), releases.asked()]).toEqual([[], answer, []])
})
