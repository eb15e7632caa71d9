// The runtime's own settings: small JSON files in its state folder, readable by their owner alone.
import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { patiently } from '../../../ground/files/files-in-use.ts'

/**
 * Read at every use, since another process of the runtime may change it; a missing file gives `otherwise`. So does a
 * damaged one, which is set aside: the next change must not be the end of what somebody could still read out of it.
 */
export class StateFile<T> {
  readonly path: string
  private readonly otherwise: T

  constructor(path: string, otherwise: T) {
    this.path = path
    this.otherwise = otherwise
  }

  read(): T {
    try {
      return this.readToChange()
    } catch {
      return structuredClone(this.otherwise)
    }
  }

  /** Fails for a file that is there and can't be read: taken for empty, it would lose all that it holds. */
  readToChange(): T {
    try {
      return JSON.parse(patiently(() => readFileSync(this.path, 'utf8'))) ?? structuredClone(this.otherwise)
    } catch (error) {
      if (error instanceof SyntaxError) patiently(() => renameSync(this.path, `${this.path}.damaged`))
      else if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      return structuredClone(this.otherwise)
    }
  }

  write(value: T): void {
    writeWhole(this.path, JSON.stringify(value, null, 2))
  }

  /** Reads, changes and writes without a pause. */
  change<R>(change: (value: T) => R): R {
    const value = this.readToChange()
    const result = change(value)
    this.write(value)
    return result
  }
}

/** A reader sees the old text or the new one, never a piece. `lasting`: even when the power fails right after. */
export function writeWhole(path: string, text: string, lasting = true): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  const temporary = `${path}.${randomUUID().slice(0, 8)}.tmp`
  try {
    writeFileSync(temporary, text, { mode: 0o600, flush: lasting })
    patiently(() => renameSync(temporary, path))
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}
