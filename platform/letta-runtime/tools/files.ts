// Files in the chat's working folder.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { glob, readdir, readFile, stat } from 'node:fs/promises'
import { dirname, extname, isAbsolute, join, relative, resolve } from 'node:path'
import { createContext, Script } from 'node:vm'
import { liesOpenIn } from './places.ts'
import { type Input, optional, record, string, type Tool, text } from './tool.ts'

const MAX_LINES = 2_000
const MAX_TEXT = 100_000
const MAX_HITS = 200
const SEARCH_MS = 1_000
const IMAGES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
}

/** The file or folder that a call is about. */
const path = (input: Input) => optional(input, 'file_path') ?? optional(input, 'path') ?? '.'

const target = (input: Input, { cwd }: { cwd: string }) =>
  resolve(cwd, optional(input, 'file_path') ?? text(input, 'path'))

const file = string('Path of the file, absolute or from the working folder')

export const readTool: Tool = {
  name: 'Read',
  description: 'Reads a text file (with line numbers) or an image.',
  parameters: record(
    { file_path: file, offset: { type: 'number', description: 'First line, from 1' }, limit: { type: 'number' } },
    ['file_path'],
  ),
  kind: 'look',
  path,
  async run(input, context) {
    const path = target(input, context)
    const image = IMAGES[extname(path).toLowerCase()]
    if (image) return { content: [{ type: 'image', data: (await readFile(path)).toString('base64'), mimeType: image }] }
    const lines = (await readFile(path, 'utf8')).split('\n')
    const from = Math.max(1, Number(input.offset) || 1)
    const shown = lines.slice(from - 1, from - 1 + (Number(input.limit) || MAX_LINES))
    const numbered = shown.map((line, index) => `${from + index}\t${line}`).join('\n')
    const left = lines.length - (from - 1) - shown.length
    return cut(left > 0 ? `${numbered}\n(${left} more lines)` : numbered) || '(empty file)'
  },
}

const write: Tool = {
  name: 'Write',
  description: 'Writes a file, replacing what is there. Missing folders are made.',
  parameters: record({ file_path: file, content: string('The whole new text') }, ['file_path', 'content']),
  kind: 'edit',
  path,
  async run(input, context) {
    const path = target(input, context)
    const content = text(input, 'content')
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
    return `Wrote ${content.length} characters to ${path}.`
  },
}

const edit: Tool = {
  name: 'Edit',
  description:
    'Replaces one piece of text in a file. The piece must stand there exactly once, unless replace_all is true.',
  parameters: record(
    {
      file_path: file,
      old_string: string('The text to replace, exactly as it stands'),
      new_string: string('What takes its place'),
      replace_all: { type: 'boolean' },
    },
    ['file_path', 'old_string', 'new_string'],
  ),
  kind: 'edit',
  path,
  async run(input, context) {
    const path = target(input, context)
    // Read and written without a pause, so that two edits of one file at once don't lose each other's change.
    const next = replaceText(
      readFileSync(path, 'utf8'),
      text(input, 'old_string'),
      text(input, 'new_string'),
      input.replace_all === true,
    )
    writeFileSync(path, next)
    return `Edited ${path}.`
  },
}

export function replaceText(content: string, old: string, next: string, all = false): string {
  if (old === '') throw new Error('The text to replace is empty.')
  // A model writes plain line breaks, also for a file that has those of Windows.
  const isCrlf = content.includes('\r\n') && !/(?<!\r)\n/.test(content)
  const asInFile = (text: string) => (isCrlf ? text.replace(/\r?\n/g, '\r\n') : text)
  const pieces = content.split(asInFile(old))
  if (pieces.length === 1)
    throw new Error('The text to replace was not found. Read the file again and copy it exactly.')
  if (pieces.length > 2 && !all)
    throw new Error(`The text to replace stands there ${pieces.length - 1} times. Give more of what surrounds it.`)
  return pieces.join(asInFile(next))
}

const list: Tool = {
  name: 'LS',
  description: 'Lists a folder.',
  parameters: record({ path: string('The folder; the working folder when absent') }),
  kind: 'look',
  path,
  async run(input, { cwd }) {
    const entries = await readdir(resolve(cwd, path(input)), { withFileTypes: true })
    const names = entries.map(entry => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort()
    return cut(names.join('\n')) || '(empty folder)'
  },
}

const find: Tool = {
  name: 'Glob',
  description: 'Finds files by a pattern such as "src/**/*.ts".',
  parameters: record(
    { pattern: string('The pattern'), path: string('Where to look; the working folder when absent') },
    ['pattern'],
  ),
  kind: 'look',
  path,
  async run(input, { cwd, signal }) {
    const found = await filesMatching(text(input, 'pattern'), resolve(cwd, path(input)), 500, signal)
    return found.join('\n') || 'No file matches.'
  },
}

const search: Tool = {
  name: 'Grep',
  description: 'Searches the text of files with a regular expression. Gives "file:line: text".',
  parameters: record(
    {
      pattern: string('A JavaScript regular expression'),
      path: string('A file or folder; the working folder when absent'),
      glob: string('Only files that match this pattern, such as "*.md"'),
      ignore_case: { type: 'boolean' },
    },
    ['pattern'],
  ),
  kind: 'look',
  path,
  async run(input, { cwd, signal }) {
    const matching = lineSearch(new RegExp(text(input, 'pattern'), input.ignore_case === true ? 'i' : ''))
    const start = resolve(cwd, path(input))
    const only = optional(input, 'glob')
    const files = (await stat(start)).isFile()
      ? [start]
      : (await filesMatching(only ? `**/${only}` : '**/*', start, 5_000, signal)).map(name => join(start, name))
    const hits: string[] = []
    for (const found of files) {
      signal.throwIfAborted()
      const content = await readFile(found, 'utf8').catch(() => '')
      if (content.includes('\0')) continue
      const lines = content.split('\n')
      for (const index of matching(lines)) {
        hits.push(`${relative(cwd, found)}:${index + 1}: ${lines[index]!.slice(0, 300)}`)
        if (hits.length >= MAX_HITS) return `${hits.join('\n')}\n(more matches are left out)`
      }
    }
    return hits.join('\n') || 'Nothing matches.'
  },
}

const allMatches = new Script('lines.flatMap((line, index) => (pattern.test(line) ? [index] : []))')

/** Some patterns never come to an end, and the whole runtime would stand still with them: this one is cut off. */
function lineSearch(pattern: RegExp): (lines: string[]) => number[] {
  const context = createContext({ pattern, lines: [] })
  return lines => {
    context.lines = lines
    return allMatches.runInContext(context, { timeout: SEARCH_MS })
  }
}

const SKIPPED = new Set(['node_modules', '.git', '.letta'])

async function filesMatching(pattern: string, cwd: string, limit: number, signal: AbortSignal): Promise<string[]> {
  if (isAbsolute(pattern) || pattern.split(/[\\/]/).includes('..')) {
    throw new Error('The pattern must stay below its folder; name another folder with "path".')
  }
  const found: string[] = []
  const walk = glob(pattern, { cwd, withFileTypes: true, exclude: entry => SKIPPED.has(entry.name) })
  for await (const entry of walk) {
    signal.throwIfAborted()
    const file = resolve(cwd, entry.parentPath, entry.name)
    // Braces can spell a way out, and a name that is spelled out leads through links and skipped folders.
    if (entry.isFile() && liesOpenIn(cwd, file)) found.push(relative(cwd, file))
    if (found.length >= limit) break
  }
  return found.sort()
}

const cut = (content: string) =>
  content.length > MAX_TEXT ? `${content.slice(0, MAX_TEXT)}\n(cut after ${MAX_TEXT} characters)` : content

export const fileTools: Tool[] = [readTool, write, edit, list, find, search]
