/*
 * Drives QuitGuard with a shutdown that fails at its first call and works after that, with mocks
 * in place of Electron's app and dialog. The failed and the later attempts go to the same guard,
 * because its state has to be usable again after a failure. The last test checks with which
 * program and arguments openAgainAfterQuit has the application start anew.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../platform/eventually.fixture.ts'
import { openAgainAfterQuit, QuitGuard } from './quit.ts'

const electron = vi.hoisted(() => ({ exit: vi.fn(), relaunch: vi.fn(), showErrorBox: vi.fn() }))
vi.mock('electron', () => ({ app: electron, dialog: electron }))
beforeEach(() => void vi.clearAllMocks())

/**
 * Stands for Electron's before-quit event. True means that the quit passes, false that the guard
 * held it back.
 */
function ask(guard: QuitGuard): boolean {
  const event = { preventDefault: vi.fn() }
  guard.beforeQuit(event)
  return event.preventDefault.mock.calls.length === 0
}

test('quits ask for one shutdown together, and a failed one leaves an application that can be quit again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const shutdown = vi.fn(async (_limitMs: number) => {})
  shutdown.mockRejectedValueOnce(new Error('Runtime did not exit.'))
  const guard = new QuitGuard(shutdown)

  // The first call sets quitting before it waits for anything, so the second finds it set and
  // starts no shutdown of its own.
  expect([ask(guard), ask(guard), guard.quitting]).toEqual([false, false, true])
  await eventually(() => expect(electron.showErrorBox).toHaveBeenCalledOnce())
  expect(electron.showErrorBox).toHaveBeenCalledWith(
    'Tallowmere could not shut down safely',
    'Runtime did not exit.\nTallowmere has not exited because an owned process may still be running.',
  )
  // The guard resets quitting before it opens the error box, so the value is settled once the box
  // has been seen.
  expect([shutdown.mock.calls, guard.quitting, electron.exit.mock.calls]).toEqual([[[10_000]], false, []])

  ask(guard)
  await eventually(() => expect(electron.exit).toHaveBeenCalledWith(0))
  expect(shutdown).toHaveBeenCalledTimes(2)
})

test("an installer's quit passes once everything has stopped, until the update is called off", async () => {
  const shutdown = vi.fn(async (_limitMs: number) => {})
  shutdown.mockRejectedValueOnce(new Error('The runtime stays.'))
  const guard = new QuitGuard(shutdown)
  await expect(guard.prepareUpdateQuit()).rejects.toThrow('The runtime stays.')
  // Both flags are set after the wait for the shutdown, so a failure leaves them unset and goes to
  // the caller.
  expect(guard.quitting).toBe(false)

  await guard.prepareUpdateQuit()
  expect([ask(guard), guard.quitting, guard.endsForPerson]).toEqual([true, true, false])
  guard.cancelUpdateQuit()
  // The order in this array matters: quitting is read first, then ask begins a quit for the person
  // and sets it again. That is the third shutdown counted below.
  expect([guard.quitting, ask(guard)]).toEqual([false, false])
  expect(guard.endsForPerson).toBe(true)
  expect(shutdown.mock.calls).toEqual([[10_000], [10_000], [10_000]])
})

test('who opens it again while it ends sees a window, also where a login had started it without one', () => {
  const { argv } = process
  onTestFinished(() => {
    process.argv = argv
    vi.unstubAllEnvs()
  })
  // The program's own path and "--hidden" are dropped from the arguments, and the program to start
  // comes from APPIMAGE.
  process.argv = ['/tmp/.mount_1/tallowmere', '--user-data-dir=/data', '--hidden']
  vi.stubEnv('APPIMAGE', '/opt/tallowmere')
  openAgainAfterQuit()
  expect(electron.relaunch).toHaveBeenCalledWith({ execPath: '/opt/tallowmere', args: ['--user-data-dir=/data'] })
})
