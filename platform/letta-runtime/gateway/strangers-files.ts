// Files of people whom nobody approved lie apart, in a folder for each bot and chat: they go with the bot, and the oldest
// go when there are too many.
import { globSync, rmSync } from 'node:fs'
import { glob, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { nullWhenMissing } from '../../../ground/error-code.ts'
import { asName, receivedFiles } from '../received-folder.ts'

const MOST_BYTES = 500 * 1024 * 1024

export async function removeOldest(stateFolder: string, most = MOST_BYTES): Promise<void> {
  const files: { path: string; size: number; mtimeMs: number }[] = []
  const cwd = receivedFiles(stateFolder)
  for await (const name of glob('*/*/*/*/*', { cwd })) {
    const path = join(cwd, name)
    const found = await stat(path).catch(nullWhenMissing)
    if (found?.isFile()) files.push({ path, size: found.size, mtimeMs: found.mtimeMs })
  }
  let bytes = files.reduce((sum, { size }) => sum + size, 0)
  for (const { path, size } of files.sort((one, other) => one.mtimeMs - other.mtimeMs)) {
    if (bytes <= most) return
    await rm(path, { force: true })
    bytes -= size
  }
}

export function removeFilesOfBot(stateFolder: string, accountId: string): void {
  const cwd = receivedFiles(stateFolder)
  for (const name of globSync(`*/*/${asName(accountId)}`, { cwd }))
    rmSync(join(cwd, name), { recursive: true, force: true })
}
