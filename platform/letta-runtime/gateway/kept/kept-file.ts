// The gateway's files. One that can't be read is a failure: taken for empty, a shared chat would pass for a private one.
import { readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isMissing } from '../../../../ground/error-code.ts'
import { isRecord } from '../../../../ground/is-record.ts'
import { writeWhole } from '../../system/state-file.ts'

/** A JSON object with a list under `key`; its other keys stay as they are. */
export class KeptList<Item> {
  readonly #path: string
  readonly #key: string

  constructor(path: string, key: string) {
    this.#path = path
    this.#key = key
  }

  read(): Item[] {
    const items = readObject(this.#path)[this.#key] ?? []
    if (!Array.isArray(items) || !items.every(isRecord)) throw unreadable(this.#path)
    return items as Item[]
  }

  /** Gives the items back once the disk has them. */
  write(items: Item[]): Item[] {
    writeWhole(this.#path, `${JSON.stringify({ ...readObject(this.#path), [this.#key]: items }, null, 2)}\n`)
    return items
  }
}

/** Empty when the file is missing. */
export function readObject(path: string): Record<string, unknown> {
  try {
    const value = JSON.parse(readFileSync(path, 'utf8'))
    if (isRecord(value)) return value
  } catch (error) {
    if (isMissing(error)) return {}
  }
  // Without the parser's words, which quote the file and so may quote a token.
  throw unreadable(path)
}

const unreadable = (path: string) =>
  new Error(`The channel service can't read its file ${join(basename(dirname(path)), basename(path))}.`)
