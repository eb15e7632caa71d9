// Companions name files in their replies as links. One that is on this computer opens in its own program.
import { lstat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { extname, posix, win32 } from 'node:path'
import { shell } from 'electron'
import { describeError } from '../../bridge/describe-error.ts'
import { isRelativePath } from '../../bridge/relative-path.ts'
import type { FileLinkResult } from '../../bridge/requests/media.ts'
import { checkLocalPath, isNetworkOrDevicePath, MediaPathRefused, resolveWithoutNetwork } from '../system/local-path.ts'
import { partsBelow } from '../system/parts-below.ts'

/** Documents that their program only shows. Anything else, such as a page with scripts, is left to the person. */
const SAFE_TO_OPEN =
  /\.(?:md|txt|pdf|json|csv|log|png|jpe?g|gif|webp|mp4|mov|webm|mp3|wav|ogg|docx|xlsx|pptx|odt|rtf|zip)$/i

interface Elsewhere {
  /** Stands for the companion's sandbox on Ruror Oviva, which can't be reached from here and says why. */
  reachSandbox?: () => never
  /** Where a companion that works on another computer has files on this one: the same path may be another file here. */
  onlyIn?: string[]
}

/** Opens the file or folder that a link names, or shows it in its folder. */
export async function openFileLink(
  href: string,
  workingFolder: string | null,
  { reachSandbox, onlyIn }: Elsewhere = {},
): Promise<FileLinkResult> {
  const path = filePathFromLink(href)
  if (path === undefined) return { opened: false, path: href, message: "That link isn't a file." }
  const unopened = (message: string) => ({ opened: false, path, message })
  try {
    const places = placesOf(path, workingFolder)
    const found = await firstFound(
      onlyIn ? places.filter(place => onlyIn.some(folder => partsBelow(folder, place))) : places,
    )
    if (found) {
      await show(found)
      return { opened: true, path: found.path, message: null }
    }
  } catch (error) {
    if (error instanceof MediaPathRefused) return unopened('Only files on this computer can be opened.')
    throw error
  }
  if (reachSandbox && /letta-sandbox-download/i.test(href)) {
    try {
      reachSandbox()
    } catch (error) {
      return unopened(`Couldn't download ${path} from your agent's Cloud sandbox: ${describeError(error)}`)
    }
  }
  const named = decoded(path) ?? path
  if (!isWhole(path) && !onlyIn) return unopened(`That file (${named}) wasn't found in the working folder.`)
  // A companion of this computer has worked nowhere else.
  if (!reachSandbox && !onlyIn)
    return unopened(`That file (${named}) isn't on this computer. It may have been moved, renamed or deleted.`)
  return unopened(
    `That file (${named}) isn't on this computer: your agent's tools ran somewhere else, such as its server. Ask your agent to paste it into the chat or send it to you.`,
  )
}

/** The path that a link names, from its root or from the working folder; undefined when it names none. */
export function filePathFromLink(href: string): string | undefined {
  const link = href.trim()
  const inSandbox = /^#?letta-sandbox-download\/+(.*)$/is.exec(link)?.[1]
  const named = /^file:\/\//i.test(link) ? pathOfAddress(link) : link.replace(/^~(?=[\\/])/, () => homedir())
  const path = inSandbox === undefined ? named : `/${inSandbox}`
  const isFile = path !== undefined && (isWhole(path) || isRelativePath(path))
  return isFile && !isNetworkOrDevicePath(path) && !path.includes('\0') ? path : undefined
}

const isWhole = (path: string) => /^(?:[a-z]:[\\/]|\/)/i.test(path)

/** A "file:" address that names a host is on another computer. */
function pathOfAddress(link: string): string | undefined {
  const address = URL.parse(link)
  return address?.host === '' ? decoded(address.pathname)?.replace(/^\/(?=[a-z]:)/i, '') : undefined
}

/** Companions like to say which line they mean, as in "notes.md:12" or "notes.md#L12". */
const LINE = /(?::\d+(?:[:-]\d+)?|#L\d+(?:-L?\d+)?)$/

/** Where the file may be. In a link's address blanks and foreign letters are written as "%20" and the like. */
export function placesOf(path: string, workingFolder: string | null, platform = process.platform): string[] {
  const isWindows = platform === 'win32'
  const { isAbsolute, join, resolve } = isWindows ? win32 : posix
  const written = [path, decoded(path) ?? path]
  const spellings = new Set([...written, ...written.map(spelling => spelling.replace(LINE, ''))])
  return [...spellings].flatMap(spelling => {
    const inWorkingFolder = workingFolder ? [join(workingFolder, spelling)] : []
    if (isWindows && spelling.startsWith('/')) return [resolve(spelling), ...inWorkingFolder]
    return isAbsolute(spelling) ? [spelling] : inWorkingFolder
  })
}

function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

interface Found {
  path: string
  isFolder: boolean
}

async function firstFound(places: string[]): Promise<Found | undefined> {
  for (const place of places) {
    try {
      const path = await resolveWithoutNetwork(await checkLocalPath(place))
      const found = await lstat(path)
      if (found.isFile() || found.isDirectory()) return { path, isFolder: found.isDirectory() }
    } catch (error) {
      if (error instanceof MediaPathRefused) throw error
    }
  }
  return undefined
}

async function show({ path, isFolder }: Found): Promise<void> {
  const ending = extname(path)
  // A folder with an ending may be a program.
  const isSafe = isFolder ? ending === '' : SAFE_TO_OPEN.test(ending)
  const isOpen = isSafe && (await shell.openPath(path)) === ''
  if (!isOpen) shell.showItemInFolder(path)
}
