// What tells a companion that its history exists: an index in each folder, one over all, and a line in its own.

import type { HistorySource } from '../../../../bridge/requests/history-import.ts'
import { cutText } from '../../../../ground/cut-text.ts'
import { DEFAULT_LIMITS } from '../../../../ground/notes/memory-limits.ts'
import { SOURCE_LABEL, SOURCES } from '../export/parsed-export.ts'
import { LATER_PART } from './conversation-files.ts'
import { MONTHS } from './history-text.ts'
import { recordPath } from './import-record.ts'

export const FOLDER = /^(chatgpt|claude)-(?:(\d{4})-(\d\d)|undated)$/

const SIGNPOST =
  "- [History](history/): Past conversations imported from other apps. Search here before saying you don't remember something."

export interface HistoryIndexEntry {
  /** "<folder>/<file name>" */
  path: string
  title: string
  messages: number
}

interface MonthFolder {
  name: string
  source: HistorySource
  period: string
  entries: HistoryIndexEntry[]
}

const INDEX_HEADER = (title: string, body: string) => `# ${title}\n\n${body}\n`

/** The folders' indexes, then the history's own, with paths from the history folder. */
export function buildIndexes(
  entries: HistoryIndexEntry[],
  records: HistorySource[],
  maxFileCharacters = DEFAULT_LIMITS.maxFileCharacters,
): { path: string; content: string }[] {
  const folders = monthFolders(entries)
  return [
    ...folders.map(folder => ({ path: `${folder.name}/MEMORY.md`, content: folderIndex(folder, maxFileCharacters) })),
    { path: 'MEMORY.md', content: historyIndex(folders, records, maxFileCharacters) },
  ]
}

/** Each source's undated folder first, then its months from the newest. */
function monthFolders(entries: HistoryIndexEntry[]): MonthFolder[] {
  const folders = new Map<string, MonthFolder>()
  for (const entry of entries) {
    const [name = '', file] = entry.path.split('/')
    const [, source, year, month] = FOLDER.exec(name) ?? []
    if (!source || !file || LATER_PART.test(file)) continue
    const period = year ? `${MONTHS[Number(month) - 1] ?? month} ${year}` : 'undated'
    if (!folders.has(name)) folders.set(name, { name, source: source as HistorySource, period, entries: [] })
    folders.get(name)!.entries.push(entry)
  }
  return [...folders.values()].sort((a, b) => a.source.localeCompare(b.source) || b.name.localeCompare(a.name))
}

function folderIndex({ source, period, entries }: MonthFolder, maxFileCharacters: number): string {
  const lines = entries
    .toSorted((a, b) => a.path.localeCompare(b.path))
    .map(({ path, title, messages }) => {
      const file = path.split('/')[1]!
      const day = /^\d\d-/.test(file) ? `${file.slice(0, 2)} · ` : ''
      return `- [${day}${cutText(title, 60).toWellFormed()}](${file}): ${messages} messages`
    })
  const about = `${entries.length} conversations from ${period}, by day. Search this folder for anything not listed.`
  const listed = fitLines(lines, maxFileCharacters - 800, left => `- …and ${left} more in this folder`)
  return INDEX_HEADER(`${SOURCE_LABEL[source]}: ${period}`, [about, '', ...listed].join('\n'))
}

function historyIndex(folders: MonthFolder[], records: HistorySource[], maxFileCharacters: number): string {
  const links = SOURCES.filter(source => records.includes(source)).map(
    source => `[${SOURCE_LABEL[source]}](${recordPath(source)})`,
  )
  const about = `Past conversations imported from other apps, one folder per app and month. A searchable record of what was said, not memories: search here before saying you don't remember something. Import records: ${links.join(', ') || 'none yet'}.`
  const lines = folders.map(
    ({ name, source, period, entries }) =>
      `- [${SOURCE_LABEL[source]} · ${period}](${name}/): ${entries.length} conversations`,
  )
  const listed = fitLines(lines, maxFileCharacters - 1200, left => `- …and ${left} more folders`)
  return INDEX_HEADER('History', [about, '', ...listed].join('\n').trimEnd())
}

/** As many lines as fit, then one that says how many didn't. */
function fitLines(lines: string[], budget: number, more: (left: number) => string): string[] {
  let length = 0
  for (const [index, line] of lines.entries()) {
    length += line.length + 1
    if (length > budget) return [...lines.slice(0, index), more(lines.length - index)]
  }
  return lines
}

/** Whether an index has a line for it; the path begins at the history folder. */
export function isConversationFile(path: string): boolean {
  const [folder = '', file = ''] = path.split('/')
  return FOLDER.test(folder) && file.endsWith('.md') && file !== 'MEMORY.md' && !LATER_PART.test(file)
}

/** What an index says of a conversation, read back from its file. */
export function entryFromText(path: string, text: string): HistoryIndexEntry {
  const title = /(?:^|\n)# ([^\r\n]*)/.exec(text)?.[1] ?? path.replace(/^.*\/|\.md$/g, '')
  return { path, title, messages: Number(/(?<!\d)(\d+) messages\./.exec(text)?.[1] ?? 0) }
}

/** The memory's root index with a line that leads to the history; null when it has one. */
export function withSignpost(rootIndex: string | null): string | null {
  if (rootIndex?.includes('](history/)')) return null
  return `${rootIndex?.trimEnd() || '# Memory'}\n${SIGNPOST}\n`
}
