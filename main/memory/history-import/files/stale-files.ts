import type { HistorySource } from '../../../../bridge/requests/history-import.ts'
import type { RenderedHistoryFile } from './conversation-files.ts'
import { belowHistory } from './history-text.ts'

const CONVERSATION_FILE = /^([a-z]+)-[^/]*\/[^/]*?-([a-z0-9]{1,8})(?:-part-\d+)?\.md$/

/**
 * The files that an earlier import left of these conversations at other paths, since their title, start or number of
 * parts has changed. The new files' ids aren't read from their names: the "-2" of a name that was taken would pass for
 * an id, and condemn every other conversation that has such a number.
 */
export function staleImportFiles(
  existing: Iterable<string>,
  rendered: Pick<RenderedHistoryFile, 'path' | 'idPart'>[],
  source: HistorySource,
): string[] {
  const current = new Set(rendered.map(({ path }) => belowHistory(path)))
  const ids = new Set(rendered.map(({ idPart }) => idPart))
  return [...existing].filter(path => {
    const [, from, id = ''] = CONVERSATION_FILE.exec(belowHistory(path)) ?? []
    return from === source && ids.has(id) && !current.has(belowHistory(path))
  })
}
