// Before the runtime works with the person's own Letta folder, that folder is copied.
import { cp, lstat, mkdir, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { errorCode } from '../../ground/error-code.ts'

/** Can be made anew. */
const SKIP_AT_TOP = ['cache', '.cache', 'logs', 'tmp']

/** Gives the copy's path; null when there is nothing to copy. */
export async function backupLettaHome(home = homedir(), now = new Date()): Promise<string | null> {
  const source = join(home, '.letta')
  if (!(await lstat(source).catch(() => null))) return null
  const copy = await newFolder(join(home, '.letta-backups'), `tallowmere-${stampOf(now)}`)
  try {
    await cp(source, copy, {
      recursive: true,
      verbatimSymlinks: true,
      preserveTimestamps: true,
      filter: path => keptInBackup(source, path),
    })
    return copy
  } catch (cause) {
    await rm(copy, { recursive: true, force: true }).catch(() => {})
    const [detail] = (cause as Error).message.split('\n')
    throw new Error(
      `Tallowmere could not make a safety copy of your Letta folder, so nothing was switched. Close other programs that use it and try again. (${detail})`,
      { cause },
    )
  }
}

const stampOf = (time: Date) => time.toISOString().slice(0, 19).replace(/[:.]/g, '-')

/** Nobody else may read it, since it holds what companions were told. A copy of the same second keeps its own. */
async function newFolder(parent: string, name: string): Promise<string> {
  await mkdir(parent, { recursive: true, mode: 0o700 })
  for (let count = 1; ; count++) {
    const folder = join(parent, count === 1 ? name : `${name}-${count}`)
    try {
      await mkdir(folder, { mode: 0o700 })
      return folder
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error
    }
  }
}

async function keptInBackup(source: string, path: string): Promise<boolean> {
  const name = basename(path)
  if (name === 'node_modules' || (dirname(path) === source && SKIP_AT_TOP.includes(name))) return false
  // Sockets and pipes of running programs have no content to copy.
  const found = await lstat(path)
  return found.isFile() || found.isDirectory() || found.isSymbolicLink()
}
