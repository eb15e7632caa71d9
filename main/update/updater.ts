// Looks for a newer release, downloads its installer, and runs it.
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { renamePatientlySync } from '../../ground/files/files-in-use.ts'
import { readCapped } from '../system/guarded-download.ts'
import { type Installer, isNewer, RECORD_NAME, type Release, readReleaseRecord } from './release-record.ts'

const RECORD_LIMIT = 2 ** 20
const RECORD_TIMEOUT_MS = 30_000
const UNREACHABLE = "Tallowmere couldn't reach its releases. Check your internet connection and try again."

interface UpdaterOptions {
  /** The running version. */
  version: string
  /** Holds downloaded installers and nothing else. */
  folder: string
  /** Where releases are published, and the key with which they are signed; each may fail when this build has none. */
  releasesUrl(): string
  releasesKey(): string
  /** What the installer starts once it's done. */
  program: string
  quit(): void
  system?: string
}

interface Events {
  available: [version: string]
  downloaded: [release: Release]
  error: [error: Error]
}

interface Downloaded {
  path: string
  installer: Installer
}

export class Updater extends EventEmitter<Events> {
  readonly #options: UpdaterOptions
  readonly #system: string
  #downloading = false
  #downloaded: Downloaded | undefined

  constructor(options: UpdaterOptions) {
    super()
    this.#options = options
    this.#system = options.system ?? `${process.platform}-${process.arch}`
  }

  /** The downloaded installer, if there is one. */
  get installer(): string | undefined {
    return this.#downloaded?.path
  }

  /** The newest release; a newer one than this is downloaded from now on. */
  async check(): Promise<{ version: string; newer: boolean }> {
    const { releasesUrl, releasesKey, version } = this.#options
    const [folder, key] = [releasesUrl(), releasesKey()]
    const response = await this.#fetch(folder, RECORD_NAME, AbortSignal.timeout(RECORD_TIMEOUT_MS))
    const release = readReleaseRecord((await readCapped(response, RECORD_LIMIT)).toString(), key)
    const newer = isNewer(release.version, version)
    // Left by the update that brought this version, or of a release that was taken back. It may still be in use.
    if (!newer) await rm(this.#options.folder, { recursive: true, force: true }).catch(() => {})
    if (newer && !this.#downloading) {
      const installer = release.installers[this.#system]
      if (!installer) throw new Error(`Tallowmere ${release.version} has no installer for this system.`)
      void this.#download(release, installer, folder)
    }
    return { version: release.version, newer }
  }

  /** Whether the downloaded installer is still the file that was released. */
  async isSound(): Promise<boolean> {
    const downloaded = this.#downloaded
    return downloaded !== undefined && (await digestOf(downloaded.path)) === downloaded.installer.sha256
  }

  /** Starts the installer, then quits. A failure comes as an event within the next turns of the event loop. */
  install(): void {
    const { program, quit } = this.#options
    const args = [`--wait-for=${process.pid}`, `--start=${program}`]
    try {
      const child = spawn(this.#downloaded!.path, args, { detached: true, stdio: 'ignore' })
      child.on('error', error => this.emit('error', error))
      child.on('spawn', () => {
        child.unref()
        quit()
      })
    } catch (error) {
      this.emit('error', error as Error)
    }
  }

  async #download(release: Release, installer: Installer, from: string): Promise<void> {
    this.#downloading = true
    this.emit('available', release.version)
    try {
      const path = join(this.#options.folder, installer.file)
      await this.#removeOthers(path)
      if ((await digestOf(path)) !== installer.sha256) await this.#fetchInstaller(installer, from, path)
      this.#downloaded = { path, installer }
      this.#downloading = false
      this.emit('downloaded', release)
    } catch (error) {
      this.#downloading = false
      this.emit('error', error as Error)
    }
  }

  /** Only a file with the released content ever has the installer's name. */
  async #fetchInstaller({ file, size, sha256 }: Installer, from: string, path: string): Promise<void> {
    const partial = `${path}.part`
    const response = await this.#fetch(from, file)
    const hash = createHash('sha256')
    let received = 0
    try {
      await pipeline(
        response.body!,
        async function* (parts: AsyncIterable<Uint8Array>) {
          for await (const part of parts) {
            received += part.length
            if (received > size) break
            hash.update(part)
            yield part
          }
        },
        createWriteStream(partial, { mode: 0o700 }),
      )
      if (received !== size || hash.digest('hex') !== sha256) {
        throw new Error("The downloaded installer isn't the one that was released. It was deleted.")
      }
      renamePatientlySync(partial, path)
    } finally {
      await rm(partial, { force: true })
    }
  }

  /** Of earlier versions; the one on offer stays until a newer one is complete. */
  async #removeOthers(wanted: string): Promise<void> {
    const { folder } = this.#options
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const kept = [wanted, this.installer ?? wanted].map(path => basename(path))
    for (const name of await readdir(folder)) {
      if (!kept.includes(name)) await rm(join(folder, name), { recursive: true, force: true })
    }
  }

  async #fetch(folder: string, name: string, signal?: AbortSignal): Promise<Response> {
    const response = await fetch(`${folder.replace(/\/+$/, '')}/${name}`, {
      cache: 'no-store',
      ...(signal && { signal }),
    }).catch(cause => {
      throw new Error(UNREACHABLE, { cause })
    })
    if (!response.ok) throw new Error(`Releases can't be read right now: the server answered with ${response.status}.`)
    return response
  }
}

/** Nothing for a file that can't be read. */
async function digestOf(path: string): Promise<string | undefined> {
  const hash = createHash('sha256')
  try {
    for await (const part of createReadStream(path)) hash.update(part)
    return hash.digest('hex')
  } catch {}
}
