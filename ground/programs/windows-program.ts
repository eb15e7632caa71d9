import { lstatSync } from 'node:fs'
import { win32 } from 'node:path'

/** In the order in which Windows tries them. */
const ENDINGS = ['.com', '.exe', '.bat', '.cmd']

/**
 * Where a program lies that is started by its name. Left to itself Windows looks first in the folder that it is to work in,
 * where anybody may have put one of that name.
 */
export function windowsProgram(command: string, env: NodeJS.ProcessEnv, { join, delimiter } = win32): string {
  if (/[\\/]/.test(command)) return command
  const searched = Object.entries(env).findLast(([name]) => name.toUpperCase() === 'PATH')?.[1] ?? ''
  const folders = searched.replaceAll('"', '').split(delimiter).filter(Boolean)
  const endings = command.includes('.') ? [...ENDINGS, ''] : ENDINGS
  const files = folders.flatMap(folder => endings.map(ending => join(folder, command + ending)))
  // One that isn't there is said to be missing, and not looked for elsewhere.
  return files.find(isThere) ?? files[0] ?? command
}

/** Windows lets nobody look into Python as its Store installs it, and has only a kind of link to it. */
function isThere(file: string): boolean {
  try {
    return !lstatSync(file).isDirectory()
  } catch {
    return false
  }
}
