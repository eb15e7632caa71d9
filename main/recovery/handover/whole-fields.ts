// Reads lists and records that came from a snapshot, the runtime or the gateway. One that isn't whole stops the handover.

import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import type { SnapshotEntry } from '../../backup/store/snapshot-format.ts'

export type Fields = Record<string, unknown>

/** A snapshot in its portable view. */
export interface SnapshotView {
  entries: SnapshotEntry[]
  readObject(hash: string): Promise<Buffer>
}

export const equal = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

export function rows(value: unknown, label: string): Fields[] {
  if (Array.isArray(value) && value.every(isRecord)) return value
  throw new Error(`${label} inventory unavailable`)
}

export function object(value: unknown): Fields {
  if (isRecord(value)) return value
  throw new Error('Recovery inventory malformed')
}

export async function json({ entries, readObject }: SnapshotView, path: string): Promise<unknown> {
  const entry = entries.find(entry => entry.path === path)
  if (!entry) throw new Error(`Recovery inventory missing: ${path}`)
  return parseJson((await readObject(entry.hash)).toString())
}

/** Undefined unless there is exactly one. */
export const only = <Item>(items: Item[]) => (items.length === 1 ? items[0] : undefined)
