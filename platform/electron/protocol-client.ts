// Makes the desktop start the application for addresses of its own kind: the address comes as a second start's argument.
import { spawnSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { controlled, note } from './controls.ts'
import { applicationName } from './folders.ts'
import { findProgram } from './programs.ts'
import { commandLineSwitch } from './switches.ts'

/** An argument as a desktop entry's `Exec` line holds it: quoted once for the command, once for the file. */
const quoted = (argument: string) =>
  `"${argument
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`

/** The command that starts this application again, whatever was asked for: only this one leads to this module. */
function launcher(): string[] {
  const folder = commandLineSwitch('user-data-dir')
  const register = `--import=${new URL('register.ts', import.meta.url)}`
  return [process.execPath, register, process.argv[1]!, ...(folder ? [`--user-data-dir=${folder}`] : [])]
}

export function registerProtocol(protocol: string): boolean {
  if (controlled()) {
    note({ kind: 'protocol', protocol })
    return true
  }
  if (!findProgram('xdg-mime')) return false
  const scheme = `x-scheme-handler/${protocol}`
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
  const file = `${applicationName().toLowerCase()}-${protocol}.desktop`
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${applicationName()}`,
    `Exec=${launcher().map(quoted).join(' ')} %u`,
    `MimeType=${scheme};`,
    'NoDisplay=true',
  ]
  try {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, file), `${entry.join('\n')}\n`)
  } catch {
    return false
  }
  return spawnSync('xdg-mime', ['default', file, scheme], { stdio: 'ignore' }).status === 0
}
