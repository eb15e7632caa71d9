// An import that was cut off, by a crash or a power cut, could neither commit nor undo. Its files would pass for
// somebody's unsaved changes and bar every later import, so it leaves a mark by which the next one takes them over.
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { SOURCES } from '../export/parsed-export.ts'
import { FOLDER, withSignpost } from '../files/history-indexes.ts'
import { belowHistory } from '../files/history-text.ts'
import { recordPath } from '../files/import-record.ts'

/** A file in git's own folder, there from before an import's first write until it is committed or undone. */
export const UNFINISHED_MARK = 'unfinished-history-import'

/** Whether an import writes such a file. Of the root index it only writes the signpost. */
export function isImportsOwn(memoryDir: string, path: string): boolean {
  if (path === 'MEMORY.md') {
    const file = join(memoryDir, path)
    return existsSync(file) && withSignpost(readFileSync(file, 'utf8')) === null
  }
  const [first = ''] = belowHistory(path).split('/')
  return FOLDER.test(first) || first === 'MEMORY.md' || SOURCES.map(recordPath).includes(first)
}
