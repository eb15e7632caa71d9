// A snapshot's file: a readable header of a few hundred bytes, then a sealed text that may have millions.
import { closeSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs'
import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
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

/** Base64 needs no escapes, which would be looked for in megabytes. */
export const snapshotFileText = (header: object, sealed: string) =>
  `${indentedJson({ header, sealed: '' }).slice(0, -END.length)}${sealed}${END}`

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
export function parseSnapshotFile(bytes: Buffer): SnapshotFile | null {
  const end = bytes.indexOf(BEFORE_SEALED)
  const header = end >= 0 && bytes.subarray(-END.length).equals(Buffer.from(END)) && headerIn(bytes.subarray(0, end))
  if (header) {
    const text = bytes.toString('latin1', end + BEFORE_SEALED.length, bytes.length - END.length)
    if (/^[\w+/=-]*$/.test(text)) return { header, sealed: Buffer.from(text, 'base64') }
  }
  const value = parseJson(bytes.toString())
  if (!isRecord(value) || !isRecord(value.header) || typeof value.sealed !== 'string') return null
  return { header: value.header, sealed: Buffer.from(value.sealed, 'base64') }
}

function headerIn(start: Buffer): Record<string, unknown> | null {
  const value = parseJson(`${start}}`)
  return isRecord(value) && isRecord(value.header) ? value.header : null
}

/** For one that another program has written in its own way. */
const wholeFile = (file: string) => JSON.parse(readFileSync(file, 'utf8')) as { header: Record<string, unknown> }
