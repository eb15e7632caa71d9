/*
 * Runs real backups on throwaway home folders and judges them by what is on disk afterwards. Files
 * made by `home` hold their own relative path as text, so a changed or mixed-up file shows at
 * once. All calls get the same `now`, so folder names can be foretold and repeated copies compete
 * for one name.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { backupLettaHome } from './letta-home-copy.ts'

function home(...files: string[]) {
  const folder = temporaryFolder()
  for (const file of files) {
    const path = join(folder, '.letta', file)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, file)
  }
  return folder
}
const now = new Date('2026-03-04T05:06:07.089Z')

test('what cannot be made anew is copied, for the person alone, and no copy touches another', async () => {
  const folder = home('settings.json', 'logs/a', 'mods/logs/b', 'mods/node_modules/c', 'tmp/d', '.cache/e')
  // A program that runs now.
  const server = createServer().listen(join(folder, '.letta', 'socket'))
  onTestFinished(() => void server.close())
  // Open to others at the source, so the 0700 expected below can't come from there.
  chmodSync(join(folder, '.letta'), 0o755)
  const first = await backupLettaHome(folder, now)
  expect(first).toBe(join(folder, '.letta-backups', 'tallowmere-2026-03-04T05-06-07'))
  expect(readdirSync(first!, { recursive: true }).sort()).toEqual(['mods', 'mods/logs', 'mods/logs/b', 'settings.json'])
  expect(statSync(first!).mode & 0o777).toBe(0o700)

  writeFileSync(join(folder, '.letta', 'settings.json'), 'changed')
  // The same second again: the name is taken, so this copy goes to the folder ending in `-2`.
  const second = await backupLettaHome(folder, now)
  expect(second).not.toBe(first)
  expect(readFileSync(join(first!, 'settings.json'), 'utf8')).toBe('settings.json')
})

test('a copy that fails removes itself alone', async () => {
  expect(await backupLettaHome(home(), now)).toBeNull()
  const folder = home('settings.json')
  const kept = await backupLettaHome(folder, now)
  rmSync(join(folder, '.letta'), { recursive: true })
  // A plain file passes the check that something is there, so a new folder is made before the
  // copying fails. That folder must go, and the earlier copy must stay.
  writeFileSync(join(folder, '.letta'), 'No folder')
  await expect(backupLettaHome(folder, now)).rejects.toThrow(/^Tallowmere could not make a safety copy.*\(.+\)$/)
  expect(readdirSync(join(folder, '.letta-backups')).map(name => join(folder, '.letta-backups', name))).toEqual([kept])
  expect(existsSync(join(kept!, 'settings.json'))).toBe(true)
})
