// Installs Codex into Tallowmere's own folder. Nothing is unpacked that wasn't checked, and the version's folder comes
// into being in one step, so it is whole or not there. One install at a time.
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { chmod, mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { buildValues } from '../../../bridge/build-values.ts'
import { renamePatientlySync } from '../../../ground/files/files-in-use.ts'
import { extractArchive, listArchive, unsafeEntries } from './codex-archive.ts'
import { download, type Fetch } from './codex-download.ts'
import {
  codexEntryPoint,
  codexInstallDir,
  codexPackageUrl,
  codexTriple,
  managedCodexBinary,
  notPublished,
  type Triple,
} from './codex-release.ts'
import { CodexInstallError, inWords, writeFailure } from './install-error.ts'

export interface InstallOptions {
  root: string
  signal: AbortSignal
  /** From 0 to 1; null while the size isn't known. */
  onProgress?(fraction: number | null): void
  /** This computer's when it is left out. */
  triple?: Triple | null
  /** The SHA-256 that the package must have; that of the release when it is left out. */
  digest?: string
  deps?: { fetch?: Fetch; list?: typeof listArchive; extract?: typeof extractArchive }
}

/** A virus scanner may still look into what was just written. */
const WHOLLY = { recursive: true, force: true, maxRetries: 3 }

/** Gives the program's path. */
export async function installCodex(options: InstallOptions): Promise<string> {
  const { root, signal, onProgress = () => {}, triple = codexTriple(), deps = {} } = options
  if (!triple) throw new CodexInstallError(`${notPublished()} Grok can still make images.`)
  const installed = managedCodexBinary(root, triple)
  if (installed) return installed
  const digest = options.digest ?? buildValues.codexDigests[triple]
  if (!digest) {
    throw new CodexInstallError(
      "This build of Tallowmere can't check a Codex download for this computer, so nothing was downloaded. Install Codex yourself and Tallowmere will use it.",
    )
  }

  const folder = codexInstallDir(root, triple)
  const staging = `${folder}.part`
  const archive = `${folder}.tar.gz`
  try {
    mkdirSync(root, { recursive: true })
    for (const leftover of [staging, archive]) rmSync(leftover, WHOLLY)
  } catch (error) {
    throw writeFailure(error)
  }

  try {
    onProgress(0)
    const found = await download(codexPackageUrl(triple), archive, { fetch: deps.fetch ?? fetch, signal, onProgress })
    if (found !== digest) {
      throw new CodexInstallError(
        "The downloaded Codex didn't match the checksum Tallowmere expects, so it wasn't installed. This usually means the download was interrupted; trying again normally fixes it.",
      )
    }
    await unpack(archive, staging, codexEntryPoint(triple), options)
    // A folder of that name has lost its program, and would be in the way for good.
    await rm(folder, WHOLLY)
    renamePatientlySync(staging, folder)
    onProgress(1)
    return join(folder, codexEntryPoint(triple))
  } catch (error) {
    await clearAway(staging)
    throw inWords(error)
  } finally {
    await clearAway(archive)
  }
}

async function unpack(archive: string, folder: string, entryPoint: string, { signal, deps = {} }: InstallOptions) {
  const { list = listArchive, extract = extractArchive } = deps
  signal.throwIfAborted()
  const entries = await list(archive, signal)
  if (unsafeEntries(entries).length > 0) {
    throw new CodexInstallError('The download contained unexpected file paths, so nothing was unpacked.')
  }
  if (!entries.some(entry => entry.trim().replaceAll('\\', '/') === entryPoint)) {
    throw new CodexInstallError("The download didn't contain the Codex program, so it wasn't installed.")
  }
  signal.throwIfAborted()
  await mkdir(folder)
  await extract(archive, folder, signal)
  const program = join(folder, entryPoint)
  if (!existsSync(program)) {
    throw new CodexInstallError("Codex was unpacked but the program isn't where it should be, so it wasn't installed.")
  }
  if (process.platform !== 'win32') await chmod(program, 0o755).catch(() => {})
}

/** What stays is removed by the next install. */
const clearAway = (path: string) =>
  rm(path, WHOLLY).catch(error => console.warn(`[image-setup] something was left behind: ${error.message}`))
