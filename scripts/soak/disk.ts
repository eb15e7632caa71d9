// A small disk of the profile's own, which can really be filled. Only root can mount one.
import { spawnSync } from 'node:child_process'
import { appendFileSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'

const SIZE = '400m'

export class Disk {
  readonly folder: string
  /** Why it is only a folder on the computer's own disk, which is never filled. */
  readonly refusal: string | null
  readonly #filler: string

  constructor(folder: string) {
    this.folder = folder
    this.#filler = join(folder, 'filler')
    mkdirSync(folder)
    const { status, stderr, error } = spawnSync('mount', ['-t', 'tmpfs', '-o', `size=${SIZE}`, 'tmpfs', folder])
    this.refusal = status === 0 ? null : (error?.message ?? String(stderr).split('\n')[0]!)
  }

  /** Takes all the room that there is at this moment. */
  fill(): void {
    if (this.refusal !== null) throw new Error(this.refusal)
    const block = Buffer.alloc(4 * 1024 * 1024)
    try {
      for (;;) appendFileSync(this.#filler, block)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error
    }
  }

  makeRoom(): void {
    rmSync(this.#filler, { force: true })
  }

  remove(): void {
    if (this.refusal === null) spawnSync('umount', ['--lazy', this.folder], { stdio: 'inherit' })
    rmSync(this.folder, { recursive: true, force: true })
  }
}
