// A program doesn't always put its picture where it was asked to.
import { lstat, readdir } from 'node:fs/promises'
import { extname, join } from 'node:path'

const IMAGE_EXT = ['.png', '.jpg', '.jpeg', '.webp']
const DEEPEST = 5
/** A folder that hasn't changed for longer than this before the start holds earlier work. */
const FOLDER_SLACK_MS = 60_000

export interface FoundImage {
  path: string
  time: number
}

/** The pictures that were written in these folders since then, newest first. Links aren't followed. */
export async function newImages(folders: string[], since: number): Promise<FoundImage[]> {
  const found: FoundImage[] = []
  async function walk(folder: string, depth: number): Promise<void> {
    for (const name of await readdir(folder).catch(() => [])) {
      const path = join(folder, name)
      const entry = await lstat(path).catch(() => null)
      if (entry?.isDirectory()) {
        if (depth < DEEPEST && entry.mtimeMs >= since - FOLDER_SLACK_MS) await walk(path, depth + 1)
      } else if (entry?.isFile() && entry.size > 0 && entry.mtimeMs >= since && isPictureName(name)) {
        found.push({ path, time: entry.mtimeMs })
      }
    }
  }
  for (const folder of folders) await walk(folder, 0)
  return found.sort((a, b) => b.time - a.time)
}

const isPictureName = (name: string) => IMAGE_EXT.includes(extname(name).toLowerCase())
