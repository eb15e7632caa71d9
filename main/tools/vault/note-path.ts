// A companion names a note; whatever it names, it reaches only Markdown files inside the vault.
import { lstat, realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { keptName } from '../../../ground/files/as-on-disk.ts'
import { partsBelow } from '../../system/parts-below.ts'

export const MAX_NOTE_BYTES = 512 * 1024

const SKIP = ['.obsidian', '.trash', '.git', 'node_modules']

/** Most disks don't tell ".Git" from ".git". */
export const isSkipped = (name: string) => SKIP.includes(name.toLowerCase())
export const isNoteName = (name: string) => /\.md$/i.test(name)

export function notePath(vault: string, given: string): string | undefined {
  // "Ideas/" would be a note without a name, which no program shows.
  const path = given
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '')
  if (path === '' || path.includes('\0')) return
  const parts = partsBelow(vault, resolve(vault, isNoteName(path) ? path : `${path}.md`))
  const full = parts?.reduce((folder, name) => join(folder, keptName(folder, name)), vault)
  return full && !partsBelow(vault, full)?.some(isSkipped) ? full : undefined
}

/** No part of the way that exists is a link, or leads out of the vault in another manner. */
export async function insideVaultOnDisk(vault: string, full: string): Promise<boolean> {
  const realVault = await realpath(vault).catch(() => undefined)
  const parts = partsBelow(vault, full)
  if (!realVault || !parts) return false
  let walked = vault
  for (const part of parts) {
    walked = join(walked, part)
    const found = await lstat(walked).catch(() => undefined)
    if (!found) break
    if (found.isSymbolicLink()) return false
    const real = await realpath(walked).catch(() => undefined)
    if (!real || !partsBelow(realVault, real)) return false
  }
  return true
}
