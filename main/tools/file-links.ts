// Companions name files in their replies as links. One that is on this computer opens in its own program.
import { lstat } from 'node:fs/promises'
import { extname, posix, win32 } from 'node:path'
import { shell } from 'electron'
import { describeError } from '../../bridge/describe-error.ts'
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

/** Opens the file that a link names, or shows it in its folder. */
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
    const file = await firstFile(
      onlyIn ? places.filter(place => onlyIn.some(folder => partsBelow(folder, place))) : places,
    )
    if (file) {
      await show(file)
      return { opened: true, path: file, message: null }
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
  return unopened(
    `That file (${path}) isn't on this computer: your agent's tools ran somewhere else, such as its server. Ask your agent to paste it into the chat or send it to you.`,
  )
}

/** The path that a link names; undefined when it names none. */
export function filePathFromLink(href: string): string | undefined {
  const link = href.trim()
  const inSandbox = /^#?letta-sandbox-download\/+(.*)$/is.exec(link)?.[1]
  const path = inSandbox === undefined ? (/^file:\/\//i.test(link) ? pathOfAddress(link) : link) : `/${inSandbox}`
  const isFile = path !== undefined && /^(?:[a-z]:[\\/]|\/)/i.test(path)
  return isFile && !isNetworkOrDevicePath(path) && !path.includes('\0') ? path : undefined
}

/** A "file:" address that names a host is on another computer. */
function pathOfAddress(link: string): string | undefined {
  const address = URL.parse(link)
  return address?.host === '' ? decoded(address.pathname)?.replace(/^\/(?=[a-z]:)/i, '') : undefined
}

/** Where the file may be. In a link's address blanks and foreign letters are written as "%20" and the like. */
export function placesOf(path: string, workingFolder: string | null, platform = process.platform): string[] {
  const isWindows = platform === 'win32'
  const { isAbsolute, join, resolve } = isWindows ? win32 : posix
  const spellings = new Set([path, decoded(path) ?? path])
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

async function firstFile(places: string[]): Promise<string | undefined> {
  for (const place of places) {
    try {
      const full = await resolveWithoutNetwork(await checkLocalPath(place))
      if ((await lstat(full)).isFile()) return full
    } catch (error) {
      if (error instanceof MediaPathRefused) throw error
    }
  }
  return undefined
}

async function show(file: string): Promise<void> {
  const isOpen = SAFE_TO_OPEN.test(extname(file)) && (await shell.openPath(file)) === ''
  if (!isOpen) shell.showItemInFolder(file)
}
