// A full disk mostly still has room for an empty file. The names of such files tell the next start which reminders have
// come, when the calendar itself could not be written.
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname } from 'node:path'

export class Traces {
  readonly #prefix: string

  /** `prefix`: how their paths begin. */
  constructor(prefix: string) {
    this.#prefix = prefix
  }

  read(): string[] {
    const start = basename(this.#prefix)
    try {
      const names = readdirSync(dirname(this.#prefix)).filter(name => name.startsWith(start))
      return names.map(name => Buffer.from(name.slice(start.length), 'base64url').toString())
    } catch {
      return []
    }
  }

  leave = (keys: string[]) => this.#forEach(keys, path => writeFileSync(path, '', { mode: 0o600 }))

  remove = (keys: string[]) => this.#forEach(keys, path => rmSync(path, { force: true }))

  #forEach(keys: string[], act: (path: string) => void): void {
    for (const key of keys) {
      try {
        act(`${this.#prefix}${Buffer.from(key).toString('base64url')}`)
      } catch {
        // Without it the reminder is known until the application ends; one too many does no harm.
      }
    }
  }
}
