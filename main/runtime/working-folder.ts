// The files below a chat's working folder, as the runtime finds them on its own computer.
import { isAbsolute, join, normalize, relative } from 'node:path'
import { textOf } from '../../ground/is-record.ts'
import type { ControlConnection } from './control-connection.ts'

const MAX_ENTRIES = 500
const MAX_CHARACTERS = 2_000_000

export async function listDirectory(control: ControlConnection, root: string, path: string) {
  const body = { path: inside(root, path), include_files: true, limit: MAX_ENTRIES }
  const { folders = [], files = [] } = await control.request('list_in_directory', body)
  const listed = (folders as string[]).length + (files as string[]).length
  return { folders: shownNames(folders), files: shownNames(files), more: listed >= MAX_ENTRIES }
}

export async function readWorkingFile(control: ControlConnection, root: string, path: string): Promise<string> {
  const reply = await control.request('read_file', { path: inside(root, path), encoding: 'utf8' })
  const content = textOf(reply.content)
  // A picture or a program would be page after page of signs that nobody can read.
  if (content.includes('\0')) throw new Error("This file isn't plain text, so it can't be shown here.")
  if (content.length <= MAX_CHARACTERS) return content
  return `${content.slice(0, MAX_CHARACTERS)}\n\n(File cut short.)`
}

/** The whole path; fails when it leads out of the folder. */
function inside(root: string, path: string): string {
  if (!isAbsolute(root)) throw new Error('Choose a working folder first.')
  const target = join(root, path)
  const way = relative(normalize(root), target)
  if (way.startsWith('..') || isAbsolute(way)) throw new Error("That's outside the working folder.")
  return target
}

/** The runtime gives names or whole paths. What git and npm keep for themselves is left out. */
function shownNames(entries: unknown): string[] {
  return (entries as string[])
    .map(entry => entry.split(/[\\/]/).findLast(part => part !== '') ?? '')
    .filter(name => !name.startsWith('.git') && name !== 'node_modules')
    .sort((one, other) => one.localeCompare(other))
}
