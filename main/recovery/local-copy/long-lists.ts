// Lists with a record for each message are written a part at a time: in one go they would hold up the window.
import { appendFile } from 'node:fs/promises'

const AT_ONCE = 2000

export const jsonLines = (records: unknown[]) => records.map(record => `${JSON.stringify(record)}\n`).join('')

export async function appendLines(path: string, records: unknown[]): Promise<void> {
  for (let at = 0; at < records.length; at += AT_ONCE) {
    const isLast = at + AT_ONCE >= records.length
    await appendFile(path, jsonLines(records.slice(at, at + AT_ONCE)), { mode: 0o600, flush: isLast })
  }
}

/** The parts of its JSON text, indented by two spaces. */
export function* indentedList(records: unknown[]): Generator<string> {
  for (let at = 0; at < records.length; at += AT_ONCE) {
    const inner = JSON.stringify(records.slice(at, at + AT_ONCE), null, 2).slice('['.length, -'\n]'.length)
    yield `${at === 0 ? '[' : ','}${inner}`
  }
  yield records.length === 0 ? '[]' : '\n]'
}
