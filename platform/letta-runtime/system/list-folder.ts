import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'

/** What lies in a folder, by its names. A link to a folder is opened like one. */
export async function listFolder(path: string): Promise<{ name: string; isFolder: boolean }[]> {
  const entries = await readdir(path, { withFileTypes: true })
  const leadsToFolder = (name: string) =>
    stat(join(path, name)).then(
      found => found.isDirectory(),
      () => false,
    )
  const listed = await Promise.all(
    entries.map(async entry => ({
      name: entry.name,
      isFolder: entry.isSymbolicLink() ? await leadsToFolder(entry.name) : entry.isDirectory(),
    })),
  )
  return listed.sort((one, other) => (one.name < other.name ? -1 : 1))
}
