// A mod file is added in two steps: the person reads it, then exactly what they have read is written.
import { randomUUID } from 'node:crypto'
import { lstat, mkdir, open, realpath, rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import type { ModImportPreview } from '../../bridge/requests/mods.ts'
import { isModFileName } from '../runtime/mods-folders.ts'
import { sha256 } from '../system/sha256.ts'
import { readBoundedFile } from './mod-files.ts'
import { isOnOwnServer, type ModsPlace, ownModsFolder } from './mod-folders.ts'

/**
 * 65,536 bytes. The message in `previewModFile` spells the limit out as 64 KB, so the two change
 * together.
 */
const MAX_IMPORT_BYTES = 64 * 1024
const PREVIEW_TTL_MS = 5 * 60_000

/** Where a file would go, and on which connection. */
interface ModImportContext {
  directory: string
  /**
   * The settings and paths that decide which runtime and folder are meant, as one string, so that
   * two contexts compare with a plain `!==`.
   */
  identity: string
}

/**
 * Keeps the bytes, not just the path they came from: confirming doesn't read the chosen file
 * again, so a later change to that file has no effect.
 */
interface PendingImport {
  token: string
  name: string
  content: Buffer
  digest: string
  context: ModImportContext
  /**
   * The folder's path without links at the time of the preview; confirming must arrive at the same
   * one.
   */
  realDirectory: string
  target: string
  expiresAt: number
}

/**
 * The calls go in order: `importContext` before the person chooses, `previewModFile` with that
 * context, then `confirmModImport` with the preview's token and a context taken anew.
 */
export class ModImports {
  readonly #place: ModsPlace
  /** Only the last choice can be confirmed. */
  #pending: PendingImport | null = null

  constructor(place: ModsPlace) {
    this.#place = place
  }

  importContext(): ModImportContext {
    if (isOnOwnServer(this.#place)) throw new Error('Mod files can only be added to a runtime on this computer.')
    const { live, program } = this.#place
    const { backend, serverUrl, apiBaseUrl, connectionRevision, useRealLettaHome } = live.settings.getSettings()
    const { directory, rule } = ownModsFolder(this.#place)
    // The order is fixed, so equal settings give equal strings, and a change to one of them
    // between choosing and confirming shows.
    const connection = [backend, serverUrl, apiBaseUrl, connectionRevision, useRealLettaHome]
    const home = [program.resolveRuntimeHome().sandbox, program.effectiveRuntimeHome()]
    return { directory, identity: JSON.stringify([...connection, ...home, rule, directory]) }
  }

  /** `context` is that of the moment before the person chose the file. */
  async previewModFile(path: string, context: ModImportContext): Promise<ModImportPreview> {
    const from = resolve(path)
    const name = basename(from)
    checkPlainName(name)
    const { content, truncated, size } = await readBoundedFile(from, MAX_IMPORT_BYTES)
    // The size is rounded for the message: 100,000 bytes are told as 98 KB.
    if (truncated || size > MAX_IMPORT_BYTES) {
      throw new Error(
        `That file is ${Math.round(size / 1024)} KB. Tallowmere adds mod files up to 64 KB, so you can read the whole thing first.`,
      )
    }
    // Looks for a zero byte in the buffer. Plain English text saved as UTF-16 has them too and is
    // turned away as well.
    if (content.includes(0)) throw new Error("That file isn't text, so it can't be reviewed before being added.")
    // A missing folder is made at the preview already, since `realpath` needs something to
    // resolve.
    const realDirectory = await openModsFolder(context.directory)
    const target = join(realDirectory, name)
    const token = randomUUID()
    const expiresAt = this.#place.live.clock.now() + PREVIEW_TTL_MS
    // Replaces an earlier choice, whose token then no longer matches.
    this.#pending = { token, name, content, digest: sha256(content), context, realDirectory, target, expiresAt }
    return { token, name, bytes: content.length, source: content.toString('utf8'), from, target }
  }

  /** Writes what the preview showed, once. The runtime loads it when it next reads its mods. */
  async confirmModImport(token: string, current: ModImportContext): Promise<{ name: string; path: string }> {
    const pending = this.#pending
    // With nothing pending the left side is undefined, which differs from the token too. A wrong
    // token leaves the pending choice as it is.
    if (pending?.token !== token) {
      throw new Error('That mod file is no longer the one being added. Choose it again.')
    }
    // Cleared before the first `await`, so a second call with the same token finds nothing, even
    // while this one is still writing. A check that fails below uses the choice up as well.
    this.#pending = null
    const { name, content, digest, context, realDirectory, target, expiresAt } = pending
    if (this.#place.live.clock.now() > expiresAt) throw new Error('The preview expired. Choose the mod file again.')
    if (current.identity !== context.identity) {
      throw new Error(
        'Tallowmere reconnected, or changed which Letta folder it uses, since you chose that file. Choose it again.',
      )
    }
    checkPlainName(name)
    // Looked at again, because the folder may have been moved or replaced by a link since the
    // preview.
    const folder = await openModsFolder(current.directory)
    if (folder !== realDirectory) {
      throw new Error("The runtime's mods folder isn't where it was when you chose that file. Nothing was written.")
    }
    if (resolve(folder, name) !== target) throw new Error("That destination isn't the mods folder.")
    if (sha256(content) !== digest) throw new Error('The reviewed file could not be verified. Choose it again.')
    await writeNew(target, content)
    return { name, path: target }
  }

  /**
   * A token from before this call is then refused by `confirmModImport`.
   */
  forgetModImport(): void {
    this.#pending = null
  }
}

function checkPlainName(name: string): void {
  if (basename(name) !== name) throw new Error('That file name contains a path.')
  // `basename` gives `.` and `..` back unchanged, so the check above lets them through.
  if (name === '.' || name === '..' || name.includes('\0')) throw new Error("That isn't a file name.")
  if (!isModFileName(name)) throw new Error("A mod is a .js, .mjs, .ts or .tsx file. Hidden files aren't mods.")
}

/** Makes the folder when it isn't there; gives its path without links. */
async function openModsFolder(folder: string): Promise<string> {
  // `lstat` looks at the link itself and not at what it points to, so even a link to nothing is
  // found here and refused below.
  const look = () => lstat(folder).catch(() => null)
  if (!(await look())) await mkdir(folder, { recursive: true })
  const found = await look()
  if (found?.isSymbolicLink()) {
    throw new Error(
      "The runtime's mods folder is a link. Tallowmere won't add a file through a link; add it to the real folder.",
    )
  }
  if (!found?.isDirectory()) throw new Error("The runtime's mods folder isn't a folder.")
  // Just the last part of the path was checked for being a link; links further up are allowed and
  // resolved here.
  return realpath(folder)
}

/** A file that is there already stays; one that couldn't be written whole goes again, before the runtime loads it. */
async function writeNew(path: string, content: Buffer): Promise<void> {
  // `wx` looks and creates in one step, so no other program can put a file there in between. 0o600
  // lets only the owner read and write it.
  const file = await open(path, 'wx', 0o600).catch(error => {
    if (error.code !== 'EEXIST') throw error
    throw new Error(
      `There is already a ${basename(path)} in the mods folder. Tallowmere won't replace it. Rename your file, or remove that one yourself first.`,
    )
  })
  try {
    await file.writeFile(content)
    await file.close()
  } catch (error) {
    // Closed before it is removed, as some systems keep a file that is still open. Failures of
    // both steps are swallowed, so that the caller gets the error that began it.
    await file.close().catch(() => {})
    await rm(path, { force: true }).catch(() => {})
    throw error
  }
}
