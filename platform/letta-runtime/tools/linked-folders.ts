// Links to folders, which no search follows. The search program names linked files, but not these.
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { looksAlike } from '../../../ground/lookalikes.ts'
import { takingTurns } from '../store/taking-turns.ts'
import type { Search } from './search-program.ts'

/** So many files and folders are looked at, and so many links; the highest first. */
const MOST = 50_000
const MOST_LINKS = 1_000
const AT_ONCE = 64

/** Those below the folder behind which more may lie that fits the pattern. `pass` is told the plain ones on the way. */
export async function linkedFolders(
  folder: string,
  { leftOut, ended }: Search,
  signal: AbortSignal,
  pattern = '*',
  pass: (folder: string) => void = () => {},
): Promise<string[]> {
  if (ended !== 'whole') return []
  const ignored = new Set(leftOut.ignored)
  const links: string[] = []
  const othersGoOn = takingTurns()
  const ahead = ['']
  for (let looks = 0; ahead.length > 0 && looks < MOST && links.length < MOST_LINKS; ) {
    signal.throwIfAborted()
    const found = await Promise.all(ahead.splice(0, AT_ONCE).map(place => entriesOf(folder, place)))
    for (const { path, entry } of found.flat()) {
      looks++
      await othersGoOn()
      if (ignored.has(path) || !isOnTheWay(path, pattern)) continue
      if (entry.isDirectory()) {
        ahead.push(path)
        pass(path)
      } else if (entry.isSymbolicLink()) links.push(path)
    }
  }
  const targets = await Promise.all(links.map(link => stat(join(folder, link)).catch(() => null)))
  return links.filter((_, index) => targets[index]?.isDirectory())
}

async function entriesOf(folder: string, place: string) {
  // The search has named those that can't be read.
  const entries = await readdir(join(folder, place), { withFileTypes: true }).catch(() => [])
  return entries.map(entry => ({ path: join(place, entry.name), entry }))
}

/** By the folders that the pattern names without a doubt. */
function isOnTheWay(path: string, pattern: string): boolean {
  const folders = pattern.replace(/^\//, '').split('/').slice(0, -1)
  const unclear = folders.findIndex(name => /[*?[{!\\]/.test(name))
  const known = unclear < 0 ? folders : folders.slice(0, unclear)
  const names = path.split(/[\\/]/)
  return known.every((name, index) => index >= names.length || looksAlike(name, names[index]!))
}
