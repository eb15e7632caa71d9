// A snapshot's file: a readable header of a few hundred bytes, then a sealed text that may have millions.
import { closeSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs'
import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { SLICE_BYTES } from '../../system/breathe.ts'
import { indentedJson } from './folder-files.ts'

/** No text within the header can hold a line feed, so this stands only where the header ends. */
const BEFORE_SEALED = ',\n  "sealed": "'
const END = '"\n}'
const FIRST_READ = 16 * 1024
/** Hundreds of files are read in a row, and fresh memory for each would cost more than the reading. */
const firstRead = Buffer.alloc(FIRST_READ)

interface SnapshotFile {
  header: Record<string, unknown>
  sealed: Buffer
}

/** Without a remainder in base64. */
const SEALED_AT_ONCE = 3 * 256 * 1024

/** Base64 needs no escapes, which would be looked for in megabytes. */
export async function* snapshotFile(header: object, sealed: Buffer): AsyncGenerator<Uint8Array> {
  yield Buffer.from(indentedJson({ header, sealed: '' }).slice(0, -END.length))
  for (let at = 0; at < sealed.length; at += SEALED_AT_ONCE) {
    yield Buffer.from(sealed.toString('base64', at, at + SEALED_AT_ONCE), 'latin1')
  }
  yield Buffer.from(END)
}

/** Reads no more of the file than it takes. Fails for a file that isn't whole. */
export function readHeader(file: string): Record<string, unknown> {
  const opened = openSync(file, 'r')
  try {
    const { size } = fstatSync(opened)
    const bytesAt = (position: number, length: number) => {
      const buffer = length <= FIRST_READ ? firstRead : Buffer.allocUnsafe(length)
      return buffer.subarray(0, readSync(opened, buffer, 0, length, position))
    }
    const isWhole = size > END.length && bytesAt(size - END.length, END.length).equals(Buffer.from(END))
    for (let length = FIRST_READ; isWhole; length *= 8) {
      const start = bytesAt(0, Math.min(length, size))
      const end = start.indexOf(BEFORE_SEALED)
      if (end >= 0) return headerIn(start.subarray(0, end)) ?? wholeFile(file).header
      if (length >= size) break
    }
  } finally {
    closeSync(opened)
  }
  return wholeFile(file).header
}

/** Null for a file that is none. */
export function* parseSnapshotFile(bytes: Buffer): Generator<void, SnapshotFile | null> {
  const end = bytes.indexOf(BEFORE_SEALED)
  const header = end >= 0 && bytes.subarray(-END.length).equals(Buffer.from(END)) && headerIn(bytes.subarray(0, end))
  if (header) {
    const sealed = yield* decodeBase64(bytes.subarray(end + BEFORE_SEALED.length, -END.length))
    if (sealed) return { header, sealed }
  }
  const value = parseJson(bytes.toString())
  if (!isRecord(value) || !isRecord(value.header) || typeof value.sealed !== 'string') return null
  return { header: value.header, sealed: Buffer.from(value.sealed, 'base64') }
}

/** Null for a text that holds anything else. */
function* decodeBase64(text: Buffer): Generator<void, Buffer | null> {
  const decoded = Buffer.allocUnsafe(Math.ceil(text.length / 4) * 3)
  let length = 0
  for (let at = 0; at < text.length; at += SLICE_BYTES) {
    const slice = text.toString('latin1', at, at + SLICE_BYTES)
    if (!/^[\w+/=-]*$/.test(slice)) return null
    length += decoded.write(slice, length, 'base64')
    yield
  }
  return decoded.subarray(0, length)
}

function headerIn(start: Buffer): Record<string, unknown> | null {
  const value = parseJson(`${start}}`)
  return isRecord(value) && isRecord(value.header) ? value.header : null
}

/** For one that another program has written in its own way. */
const wholeFile = (file: string) => JSON.parse(readFileSync(file, 'utf8')) as { header: Record<string, unknown> }
