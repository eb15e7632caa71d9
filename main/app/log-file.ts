import { appendFileSync, chmodSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { format } from 'node:util'
import { app } from 'electron'
import { withSourceLines } from './source-lines.ts'

type LogLevel = 'info' | 'warn' | 'error'

const MAX_BYTES = 2 * 1024 * 1024

/** The application's log. Writing to it never fails the work that logs: a line that can't be written is lost. */
export class LogFile {
  readonly path: string

  constructor(path: string) {
    this.path = path
  }

  write = (level: LogLevel, message: string): void => {
    try {
      mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 })
      this.#rotate()
      const line = `${new Date().toISOString()} ${level.toUpperCase().padEnd(5)} ${message}\n`
      appendFileSync(this.path, line, { mode: 0o600 })
    } catch {}
  }

  #rotate(): void {
    try {
      const { size, mode } = statSync(this.path)
      // Earlier versions let every user of the computer read it.
      if (mode & 0o077) chmodSync(this.path, 0o600)
      if (size > MAX_BYTES) renameSync(this.path, `${this.path}.1`)
    } catch {}
  }
}

/** From here on the log has every console line and every failure that nothing else catches; none ends the process. */
export function installLogFile({ write }: LogFile): void {
  for (const [method, level] of [
    ['log', 'info'],
    ['warn', 'warn'],
    ['error', 'error'],
  ] as const) {
    const print = console[method].bind(console)
    console[method] = (...values: unknown[]) => {
      print(...values)
      const text = format(...values)
      write(level, level === 'error' ? withSourceLines(text) : text)
    }
  }
  // The terminal that it was started from may have been closed: each failure to print there would be printed again.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
  process.on('uncaughtException', error => console.error('%s', `Uncaught exception: ${detailsOf(error)}`))
  process.on('unhandledRejection', reason => console.error('%s', `Unhandled rejection: ${detailsOf(reason)}`))
  app.on('render-process-gone', (_event, _contents, { reason, exitCode }) =>
    console.error(`Window crashed: ${reason} (exit ${exitCode})`),
  )
  app.on('child-process-gone', (_event, { type, reason }) => console.error(`Child process gone: ${type} ${reason}`))
  const shell = `Electron ${process.versions.electron ?? '(version unknown)'}`
  write('info', `Tallowmere ${app.getVersion()} starting (${shell}, ${process.platform})`)
}

const detailsOf = (failure: unknown) =>
  failure instanceof Error ? failure.stack || failure.message : format('%s', failure)
