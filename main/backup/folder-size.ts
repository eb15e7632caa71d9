import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'

const PASSED_OVER = ['ENOENT', 'ENOTDIR', 'EBUSY', 'EPERM', 'EACCES']
/** Files looked at side by side. */
const BATCH = 64

/**
 * The size of everything below a folder. No link is followed; what vanishes, is busy or is refused counts nothing.
 * `rest` may hold it up between two folders.
 */
export async function diskBytes(folder: string, rest?: () => Promise<void> | undefined): Promise<number> {
  await rest?.()
  const entries = (await readdir(folder, { withFileTypes: true }).catch(passOver)) ?? []
  const files = entries.filter(entry => !entry.isDirectory())
  let total = 0
  for (let at = 0; at < files.length; at += BATCH) {
    const found = await Promise.all(
      files.slice(at, at + BATCH).map(file => lstat(join(folder, file.name)).catch(passOver)),
    )
    for (const status of found) total += status?.size ?? 0
  }
  for (const entry of entries) if (entry.isDirectory()) total += await diskBytes(join(folder, entry.name), rest)
  return total
}

function passOver(error: NodeJS.ErrnoException): undefined {
  if (!PASSED_OVER.includes(error.code ?? '')) throw error
}
