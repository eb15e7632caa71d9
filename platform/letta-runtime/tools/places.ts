// Where a path leads, links resolved: a tool may look around in its own places, not in the whole computer.
import { existsSync, readlinkSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path'
import { asOnDisk } from '../../../ground/files/as-on-disk.ts'
import { receivedFolder, strangersFolder } from '../received-folder.ts'
import type { ToolContext } from './tool.ts'

/** The runtime may have a home of its own. */
export const personsHome = () => process.env.TALLOWMERE_USER_HOME || homedir()

const resolved = (cwd: string, path: string) =>
  resolve(
    cwd,
    path.replace(/^~(?=$|[\\/])/, () => personsHome()),
  )

/** A path as a tool is given it: "~" is the person's home, as in a shell. */
export const pathFrom = (cwd: string, path: string) => asOnDisk(resolved(cwd, path))

/** Models write the memory's folder as their commands find it, in any shell. */
export const withoutVariables = (path: string, { memory }: Pick<ToolContext, 'memory'>) =>
  path
    .replace(/^(?:\$MEMORY_DIR|\$\{MEMORY_DIR\}|\$env:MEMORY_DIR|%MEMORY_DIR%)(?=$|[\\/])/i, () => memory.folder)
    .replace(/^(?:\$HOME|\$\{HOME\}|\$env:USERPROFILE|%USERPROFILE%)(?=$|[\\/])/i, '~')

/** Whether a text is a name on the way to the working folder or the home, or leads to a file from there. */
export function isNameOfPlace(text: string, cwd: string): boolean {
  const names = (path: string) => `/${path}/`.replace(/[\\/]+/g, '/')
  const folders = [cwd, personsHome()]
  return [...folders, ...folders.map(realPath)].some(
    folder => names(folder).includes(names(text)) || existsSync(resolved(folder, text)),
  )
}

/** What a place depends on. */
export type Reach = Pick<ToolContext, 'agentId' | 'cwd' | 'memory' | 'stateFolder' | 'onlyConversation' | 'onlyRoom'>

/**
 * "own": the working folder, the memory, the runtime's skills, the files that people sent to the companion. "state": the
 * runtime's other files, keys among them.
 */
export type Place = 'own' | 'state' | 'elsewhere'

export function placeOf(path: string, context: Reach): Place {
  const { agentId, cwd, memory, stateFolder, onlyConversation, onlyRoom } = context
  const real = realPath(path)
  const isIn = (folder: string) => isInside(realPath(folder), real)
  if (isIn(memory.folder)) return onlyConversation === undefined ? 'own' : 'state'
  if (isIn(join(stateFolder, 'bundled-skills'))) return 'own'
  const received = receivedFolder(stateFolder, agentId, onlyConversation)
  if (isIn(onlyRoom ? strangersFolder(received, onlyRoom) : received)) return 'own'
  if (isIn(stateFolder)) return 'state'
  // A chat without a folder of its own works in the person's home. That doesn't make all of it the companion's.
  if (isInside(realPath(cwd), realPath(personsHome()))) return 'elsewhere'
  return isIn(cwd) ? 'own' : 'elsewhere'
}

/**
 * Whether what is written there may be run later, with the person's rights: a memory holds mods, skills and its
 * repository beside the notes, and hidden folders hold hooks and settings.
 */
export function mayBeRun(path: string, { cwd, memory }: ToolContext): boolean {
  const real = realPath(path)
  const inMemory = isInside(realPath(memory.folder), real)
  const way = relative(realPath(inMemory ? memory.folder : cwd), real)
  if (isAbsolute(way) || way.split(/[\\/]/).some(name => name.startsWith('.'))) return true
  return inMemory && (!/^[^:]*\.md$/.test(way) || /^(mods|skills)[\\/]/i.test(way))
}

/**
 * Whether a program obeys what is written there, without being asked: a repository's hooks and settings, in a memory its
 * attributes too, and the mods, which run at the next start.
 */
export function isObeyed(path: string, { memory }: ToolContext): boolean {
  const real = realPath(path)
  if (real.split(/[\\/]/).some(name => plainName(name) === '.git') || isOfBareRepository(real)) return true
  if (POWERSHELL_START.test(real)) return true
  const folder = realPath(memory.folder)
  return isInside(folder, real) && /^mods(?:[. ]*(?:[\\/:]|$))|(?:^|[\\/])\.git/i.test(relative(folder, real))
}

/** On Windows it lies among the person's documents, as do the modules that each start loads by their name. */
const POWERSHELL_START = /[\\/](?:Windows)?PowerShell[\\/](?:[^\\/]*profile\.ps1|Modules[\\/])/i

/** Connectors begin in the home folder, where npx and Node take a package before any other of its name. */
export const isPackageAtHome = (path: string) => /^~[\\/](?:package\.json|node_modules)\b/i.test(shownPath(path))

/** As Windows opens it. */
const plainName = (name: string) => name.replace(/[. ]*(?::.*)?$/, '').toLowerCase()

/** The file that makes any folder a repository, once the others are there. */
export const isHead = (path: string) => plainName(basename(path)) === 'head'

const OBEYED_BESIDE_HEAD = /^(?:commondir|config(?:\.worktree)?|hooks|info|modules|objects|refs|worktrees)$/

/** Git takes a folder of any name for a repository, by what lies in it. */
function isOfBareRepository(path: string): boolean {
  const folder = dirname(path)
  if (folder === path) return false
  const has = (name: string) => existsSync(join(folder, name))
  if (isHead(path) && (has('commondir') || (has('objects') && has('refs')))) return true
  const isBeside = OBEYED_BESIDE_HEAD.test(plainName(basename(path)))
  if (isBeside && has('HEAD') && statSync(join(folder, 'HEAD')).isFile()) return true
  return isOfBareRepository(folder)
}

/** On macOS the documents in iCloud and other clouds lie there, too. */
export const LIBRARY = /Library[\\/](?!(?:Mobile Documents|CloudStorage)[\\/])/

const HIDDEN_AT_HOME: Partial<Record<NodeJS.Platform, RegExp>> = {
  darwin: RegExp(`^~/(?:\\.|${LIBRARY.source})`, 'i'),
  win32: /^~[\\/](?:\.|AppData[\\/])/i,
  // Ubuntu's browser and mail program keep everything there.
  linux: /^~\/(?:\.|snap\/)/,
}

/** There lies what shells, logins and other programs obey, and what Tallowmere keeps. */
export const isHiddenAtHome = (path: string) =>
  (HIDDEN_AT_HOME[process.platform] ?? /^~[\\/]\./).test(`${shownPath(path)}/`)

/** For a person: "~" is their home. */
export function shownPath(path: string): string {
  const home = realPath(personsHome())
  return isInside(home, path) ? join('~', relative(home, path)) : path
}

/** Behind more the system opens nothing: links may lead to each other. */
const MOST_LINKS = 40

/** Of what doesn't exist yet, the place where it would be made: a link may lead there too. */
export function realPath(path: string): string {
  try {
    // Only the system's own gives the letter case that the disk has; macOS opens `.LETTA` as `.letta`.
    return realpathSync.native(path)
  } catch {
    return existingPart(withoutLinks(path))
  }
}

/** Name by name, as the system does it: ".." behind a link leads out of the folder that the link leads to. */
function withoutLinks(path: string): string {
  let { root: place } = parse(path)
  const ahead = path.slice(place.length).split(sep).reverse()
  for (let links = 0; ahead.length > 0; ) {
    const name = ahead.pop()!
    const next = name === '..' ? dirname(place) : join(place, name)
    const target = name === '..' ? null : linkTarget(next)
    if (target === null) {
      place = next
      continue
    }
    if (++links > MOST_LINKS) return path
    const { root } = parse(target)
    if (root) place = root
    ahead.push(...target.slice(root.length).split(sep).reverse())
  }
  return place
}

/** The same path, of which as much as exists is written as on the disk. */
function existingPart(path: string): string {
  const missing: string[] = []
  for (let place = path; ; place = dirname(place)) {
    try {
      return join(realpathSync.native(place), ...missing.reverse())
    } catch {
      if (dirname(place) === place) return path
      missing.push(basename(place))
    }
  }
}

function linkTarget(path: string): string | null {
  try {
    return readlinkSync(path)
  } catch {
    return null
  }
}

/** The place behind the links on the way; none when there are none. That of the home itself is no news to anybody. */
export function leadsElsewhere(path: string): string | undefined {
  const home = personsHome()
  const plain = isInside(home, path) ? join(realPath(home), relative(home, path)) : path
  const real = realPath(path)
  return real === plain ? undefined : real
}

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way))
}
