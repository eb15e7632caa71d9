import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'

/** What starts this release. One that is a single file runs from a place that changes with every start. */
export const installedProgram = () => process.env.APPIMAGE || process.execPath

/** Has a release open at login, in the tray, or no longer. macOS has no tray to open in. */
export function applyLoginItem(openAtLogin: boolean, platform = process.platform): void {
  if (!app.isPackaged || platform === 'darwin') return
  if (platform === 'linux') writeAutostartEntry(openAtLogin)
  else app.setLoginItemSettings({ openAtLogin, args: ['--hidden'] })
}

/** Electron has no login item on Linux: there the desktop starts what lies in its autostart folder. */
function writeAutostartEntry(openAtLogin: boolean): void {
  const folder = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart')
  const path = join(folder, 'tallowmere.desktop')
  if (!openAtLogin) {
    rmSync(path, { force: true })
    return
  }
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Tallowmere',
    `Exec=${quoted(installedProgram())} --hidden`,
  ]
  mkdirSync(folder, { recursive: true })
  writeFileSync(path, `${lines.join('\n')}\n`)
}

/** Quoted once for the command, once for the file; a percent sign would begin a field. */
const quoted = (program: string) =>
  `"${program
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`
