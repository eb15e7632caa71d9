/*
 * Pages through a list of passages and joins them into one JSON document, held in memory as pieces
 * until the end. The id of the last row read is the cursor for the next page, and reading ends
 * only at a page that adds nothing. A failed call, an unusable row or a passed limit throws an
 * error that carries the page and the count so far, so a partial document is never returned.
 */
import { isRecord } from '../../../ground/is-record.ts'
import { BackupSourceError, backupSourceFailure, type SourceContext } from '../source-error.ts'
import { fieldsOf, isFilledText } from '../values.ts'
import type { PassageQuery } from './cloud-rest.ts'

const PAGE = 100
const MAX_PAGES = 1000
const MAX_PASSAGES = 100_000
const MAX_JSON_BYTES = 64 * 1024 * 1024
const FIELDS = ['id', 'text', 'tags', 'created_at', 'archive_id', 'file_id', 'file_name', 'metadata']

/** The notes that a companion has filed away on Ruror Oviva: all of them, or a failure. */
export async function captureArchivalPassages(list: (query: PassageQuery) => Promise<unknown>): Promise<Buffer> {
  // Finds repeats and is also the count of passages written.
  const ids = new Set<string>()
  const written = [Buffer.from('{"version":1,"passages":[')]
  // Made anew for each page, so the count is of the rows before it: an error in the third page of
  // 100 new rows each says count=200.
  const contextOf = (page: number): SourceContext => ({
    operation: 'passages.list',
    page,
    count: ids.size,
    limit: PAGE,
  })
  let after: string | undefined
  let bytes = 0
  for (let page = 1; page <= MAX_PAGES; page++) {
    const context = contextOf(page)
    const listed = await list({ after, limit: PAGE, ascending: true }).catch(error => {
      throw backupSourceFailure(error, context)
    })
    if (!Array.isArray(listed)) throw new BackupSourceError(context, 'invalid_response')
    // The first row may be the cursor's own, and a short page needn't be the last.
    const rows: unknown[] = after !== undefined && listed[0]?.id === after ? listed.slice(1) : listed
    if (rows.length === 0) return Buffer.concat([...written, Buffer.from(']}')])
    for (const row of rows) {
      if (!isRecord(row) || !isFilledText(row.id)) throw new BackupSourceError(context, 'cursor_missing')
      if (ids.has(row.id)) throw new BackupSourceError(context, 'cursor_repeated')
      if (typeof row.text !== 'string') throw new BackupSourceError(context, 'invalid_response')
      const passage = JSON.stringify(fieldsOf(row, FIELDS))
      bytes += Buffer.byteLength(passage)
      // Checked before the passage is added, so exactly 100,000 passages still fit.
      if (bytes > MAX_JSON_BYTES || ids.size >= MAX_PASSAGES) throw new BackupSourceError(context, 'capture_limit')
      written.push(Buffer.from(ids.size > 0 ? `,${passage}` : passage))
      ids.add(row.id)
      after = row.id
    }
  }
  throw new BackupSourceError(contextOf(MAX_PAGES), 'page_limit')
}
