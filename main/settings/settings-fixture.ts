import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { ScriptedKeyring } from './scripted-keyring.ts'
import { openSettings } from './settings-store.ts'

/** Settings in a folder of their own, for one test. `open` reads the same folder again, as after a restart. */
export function settingsFixture(content?: object | string, environment: Record<string, string> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'settings.json')
  if (content !== undefined) writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
  const keyring = new ScriptedKeyring()
  const open = () => openSettings({ folder, protectedStorage: keyring, environment, platform: 'linux' })

  return {
    folder,
    path,
    keyring,
    open,
    settings: open(),
    written: () => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : null),
    /** Makes every write fail, as a full disk does; gives back what makes room again. */
    fillDisk() {
      const before = existsSync(path) ? readFileSync(path) : null
      rmSync(path, { force: true })
      mkdirSync(join(path, 'in-the-way'), { recursive: true })
      return () => {
        rmSync(path, { recursive: true })
        if (before) writeFileSync(path, before)
      }
    },
  }
}
