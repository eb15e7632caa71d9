// What earlier imports have left in a memory on this computer.
import { type Dirent, existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { SOURCES } from '../export/parsed-export.ts'
import { buildIndexes, entryFromText, type HistoryIndexEntry, isConversationFile } from '../files/history-indexes.ts'
import { HISTORY } from '../files/history-text.ts'
import { recordPath } from '../files/import-record.ts'

/** The files one folder below the history folder, with paths from the memory's root. */
export const localHistoryFiles = (memoryDir: string) =>
  filesInFolders(join(memoryDir, HISTORY)).map(({ folder, name }) => `${HISTORY}${folder}/${name}`)

/** The indexes of everything that lies there now, with paths from the memory's root. */
export function rebuildIndexes(memoryDir: string, maxFileCharacters: number) {
  const historyDir = join(memoryDir, HISTORY)
  const records = SOURCES.filter(source => existsSync(join(historyDir, recordPath(source))))
  const indexes = buildIndexes(scanEntries(historyDir), records, maxFileCharacters)
  return indexes.map(({ path, content }) => ({ path: `${HISTORY}${path}`, content }))
}

function scanEntries(historyDir: string): HistoryIndexEntry[] {
  return filesInFolders(historyDir)
    .map(({ folder, name }) => `${folder}/${name}`)
    .filter(isConversationFile)
    .map(path => entryFromText(path, readFileSync(join(historyDir, path), 'utf8')))
}

function filesInFolders(historyDir: string): { folder: string; name: string }[] {
  return itemsOf(historyDir)
    .filter(item => item.isDirectory())
    .flatMap(({ name: folder }) =>
      itemsOf(join(historyDir, folder))
        .filter(item => item.isFile())
        .map(({ name }) => ({ folder, name })),
    )
}

const itemsOf = (folder: string): Dirent[] => (existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : [])
