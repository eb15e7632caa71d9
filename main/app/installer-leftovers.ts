import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { literally } from '../../ground/lookalikes.ts'

/** The folders that an interrupted update leaves beside the installation: its name, ".old-runtime" and perhaps a number. */
const leftoverName = (installFolder: string) =>
  new RegExp(`^${literally(installFolder)}\\.old-runtime(-\\d{1,2})?$`, 'i')

/** Gives the paths of the removed folders. Without a runtime of our own, one of them may be what is left of it. */
export async function removeInstallerLeftovers(installDir: string, ownRuntime: string): Promise<string[]> {
  if (!existsSync(ownRuntime)) return []
  const parent = dirname(installDir)
  const name = leftoverName(basename(installDir))
  const removed: string[] = []
  for (const entry of await readdir(parent, { withFileTypes: true }).catch(() => [])) {
    if (!entry.isDirectory() || !name.test(entry.name)) continue
    const path = join(parent, entry.name)
    try {
      await rm(path, { recursive: true, force: true })
      removed.push(path)
    } catch (error) {
      console.warn(`[tallowmere] couldn't remove ${path}: ${(error as Error).message}`)
    }
  }
  return removed
}
