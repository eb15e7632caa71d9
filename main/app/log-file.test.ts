/*
 * Checks LogFile and installLogFile against real files, in a temporary folder that is made before
 * a test and removed after it. The log's own subfolder is left out on purpose of the set-up, since
 * write has to make it. The last test lets installLogFile replace console methods and add process
 * listeners, so it keeps what was there and puts it back.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { closeUserData } from '../system/user-data.ts'
import { installLogFile, LogFile } from './log-file.ts'

let folder: string
let log: LogFile
const lines = () => readFileSync(log.path, 'utf8')

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'log-'))
  log = new LogFile(join(folder, 'logs', 'tallowmere.log'))
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

test('a file above 2 MiB makes room for a new one, and one of exactly 2 MiB does not', () => {
  log.write('info', 'first')
  writeFileSync(`${log.path}.1`, 'oldest')
  // The size is compared before a line is added, and has to be greater than the limit. So "still
  // here" goes into this file and lifts it above 2 MiB, and the next write moves it over the old
  // ".1".
  writeFileSync(log.path, 'x'.repeat(2 * 1024 * 1024))
  log.write('info', 'still here')
  expect(readFileSync(`${log.path}.1`, 'utf8')).toBe('oldest')
  log.write('warn', 'two\nlines')
  expect(lines()).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z WARN {2}two\nlines\n$/)
  expect(readFileSync(`${log.path}.1`, 'utf8')).toMatch(/x\S+Z INFO {2}still here\n$/)
})

test.skipIf(process.platform === 'win32')('the log and its folder belong to the person alone', () => {
  const mode = (path: string) => statSync(path).mode & 0o777
  log.write('info', 'first')
  expect([mode(log.path), mode(join(folder, 'logs'))]).toEqual([0o600, 0o700])
  // The mode given to appendFileSync counts when a file is created. One that exists already is put
  // right by the chmod in the next write.
  chmodSync(log.path, 0o644)
  chmodSync(folder, 0o755)
  log.write('info', 'second')
  closeUserData(folder)
  expect([mode(log.path), mode(folder)]).toEqual([0o600, 0o700])
})

test('a log that cannot be written fails nobody', () => {
  // mkdirSync throws where a file has the folder's name, and write swallows that.
  writeFileSync(join(folder, 'logs'), 'a file in the way')
  log.write('error', 'lost')
  expect(existsSync(log.path)).toBe(false)
})

test('console lines and uncaught failures are in the log, and the process goes on', async () => {
  // installLogFile binds the console methods as it finds them, so the spies have to be in place
  // before it.
  const printed = vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const before = { ...console }
  const hooks = ['uncaughtException', 'unhandledRejection'] as const
  const others = hooks.map(hook => process.rawListeners(hook))
  try {
    // A listener of the test runner would take the failures emitted below for failures of the run.
    for (const hook of hooks) process.removeAllListeners(hook)
    installLogFile(log)
    console.warn('[area] %d of', 1, { two: 2 })
    process.emit('uncaughtException', new Error('100%s thrown'))
    process.emit('unhandledRejection', 'a text', Promise.resolve())
    // Without a listener, emitting 'error' would throw here. The empty one from installLogFile
    // prevents that.
    process.stderr.emit('error', new Error('write EPIPE'))
  } finally {
    Object.assign(console, before)
    hooks.forEach((hook, index) => {
      process.removeAllListeners(hook)
      for (const listener of others[index]!) process.on(hook, listener as () => void)
    })
  }
  expect(printed).toHaveBeenCalledWith('[area] %d of', 1, { two: 2 })
  const expected = [
    /^\S+Z INFO {2}Tallowmere \d+\.\d+\.\d+ starting \(Electron .+, linux\)$/m,
    /^\S+Z WARN {2}\[area\] 1 of \{ two: 2 \}$/m,
    /^\S+Z ERROR Uncaught exception: Error: 100%s thrown\n {4}at /m,
    /^\S+Z ERROR Unhandled rejection: a text$/m,
  ]
  for (const line of expected) expect(lines()).toMatch(line)
})
