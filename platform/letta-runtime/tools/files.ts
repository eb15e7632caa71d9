// Files in the chat's working folder.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { glob, readdir, readFile, stat } from 'node:fs/promises'
import { dirname, extname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { type Input, optional, record, string, type Tool, type ToolContext, text } from './tool.ts'

const MAX_LINES = 2_000
const MAX_TEXT = 100_000
const IMAGES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
}

const inside = (folder: string, path: string) => {
  const way = relative(folder, path)
  return way === '' || (!way.startsWith(`..${sep}`) && way !== '..' && !isAbsolute(way))
}

const target = (input: Input, { cwd }: { cwd: string }) =>
  resolve(cwd, optional(input, 'file_path') ?? text(input, 'path'))

/** Keys of providers lie in the runtime's own folder: nobody looks there unasked, the memories in it excepted. */
const touchesState = (input: Input, { cwd, stateFolder }: Pick<ToolContext, 'cwd' | 'stateFolder'>) => {
  const path = resolve(cwd, optional(input, 'file_path') ?? optional(input, 'path') ?? '.')
  const isMemory = /[\\/](?:memfs|agents)[\\/][^\\/]+[\\/]memory(?:[\\/]|$)/.test(
    relative(stateFolder, path).replace(/^/, sep),
  )
  return inside(stateFolder, path) && !isMemory
}

const file = string('Path of the file, absolute or from the working folder')

const read: Tool = {
  name: 'Read',
  description: 'Reads a text file (with line numbers) or an image.',
  parameters: record(
    { file_path: file, offset: { type: 'number', description: 'First line, from 1' }, limit: { type: 'number' } },
    ['file_path'],
  ),
  kind: 'look',
  alwaysAsks: touchesState,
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
  alwaysAsks: touchesState,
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
  alwaysAsks: touchesState,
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
  const pieces = content.split(old)
  if (pieces.length === 1)
    throw new Error('The text to replace was not found. Read the file again and copy it exactly.')
  if (pieces.length > 2 && !all)
    throw new Error(`The text to replace stands there ${pieces.length - 1} times. Give more of what surrounds it.`)
  return pieces.join(next)
}

const list: Tool = {
  name: 'LS',
  description: 'Lists a folder.',
  parameters: record({ path: string('The folder; the working folder when absent') }),
  kind: 'look',
  async run(input, { cwd }) {
    const entries = await readdir(resolve(cwd, optional(input, 'path') ?? '.'), { withFileTypes: true })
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
  async run(input, { cwd, signal }) {
    const found = await filesMatching(text(input, 'pattern'), resolve(cwd, optional(input, 'path') ?? '.'), 500, signal)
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
  alwaysAsks: touchesState,
  async run(input, { cwd, stateFolder, signal }) {
    const pattern = new RegExp(text(input, 'pattern'), input.ignore_case === true ? 'i' : '')
    const start = resolve(cwd, optional(input, 'path') ?? '.')
    const only = optional(input, 'glob')
    const files = (await stat(start)).isFile()
      ? [start]
      : (await filesMatching(only ? `**/${only}` : '**/*', start, 5_000, signal)).map(name => join(start, name))
    const hits: string[] = []
    for (const path of files) {
      signal.throwIfAborted()
      if (inside(stateFolder, path) && !inside(stateFolder, start)) continue
      const content = await readFile(path, 'utf8').catch(() => '')
      if (content.includes('\0')) continue
      content.split('\n').forEach((line, index) => {
        if (hits.length < 200 && pattern.test(line))
          hits.push(`${relative(cwd, path)}:${index + 1}: ${line.slice(0, 300)}`)
      })
      if (hits.length >= 200) return `${hits.join('\n')}\n(more matches are left out)`
    }
    return hits.join('\n') || 'Nothing matches.'
  },
}

const SKIPPED = new Set(['node_modules', '.git', '.letta'])

async function filesMatching(pattern: string, cwd: string, limit: number, signal: AbortSignal): Promise<string[]> {
  const found: string[] = []
  const walk = glob(pattern, { cwd, withFileTypes: true, exclude: entry => SKIPPED.has(entry.name) })
  for await (const entry of walk) {
    signal.throwIfAborted()
    if (entry.isFile()) found.push(relative(cwd, join(entry.parentPath, entry.name)))
    if (found.length >= limit) break
  }
  return found.sort()
}

const cut = (content: string) =>
  content.length > MAX_TEXT ? `${content.slice(0, MAX_TEXT)}\n(cut after ${MAX_TEXT} characters)` : content

export const fileTools: Tool[] = [read, write, edit, list, find, search]
