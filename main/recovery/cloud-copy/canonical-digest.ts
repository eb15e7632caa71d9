// Measures a value's canonical JSON without ever making it: for years of chats that would hold up the window.
import { createHash } from 'node:crypto'
import { isRecord } from '../../../ground/is-record.ts'
import { byCodeUnits, canonical } from '../../backup/digests.ts'
import { breathe, slicesOf } from '../../system/breathe.ts'

/** Bytes in the value are canonical JSON already, and stand for what they spell. */
export async function canonicalDigest(value: unknown): Promise<{ hash: string; size: number }> {
  const hash = createHash('sha256')
  let size = 0
  for (const piece of piecesOf(value)) {
    size += Buffer.byteLength(piece)
    if (typeof piece === 'string') hash.update(piece)
    else for await (const slice of slicesOf(piece)) hash.update(slice)
    const pause = breathe()
    if (pause) await pause
  }
  return { hash: hash.digest('hex'), size }
}

const isNested = (value: unknown) => typeof value === 'object' && value !== null

function* piecesOf(value: unknown): Generator<string | Uint8Array> {
  if (value instanceof Uint8Array) yield value
  else if (Array.isArray(value)) {
    yield '['
    for (const [position, item] of value.entries()) {
      if (position > 0) yield ','
      yield* piecesOf(item)
    }
    yield ']'
  } else if (isRecord(value) && Object.values(value).some(isNested)) {
    const keys = Object.keys(value).filter(key => value[key] !== undefined)
    for (const [position, key] of keys.sort(byCodeUnits).entries()) {
      yield `${position === 0 ? '{' : ','}${JSON.stringify(key)}:`
      yield* piecesOf(value[key])
    }
    yield '}'
  } else yield canonical(value)
}
