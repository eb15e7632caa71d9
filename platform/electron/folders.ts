// The application's own folder and name, and the person's folders, where Electron finds them on Linux.
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { commandLineSwitch } from './switches.ts'

type Package = { name: string; productName?: string; version: string }

function folderWithPackage(start: string): string | undefined {
  for (let folder = start; folder !== dirname(folder); folder = dirname(folder)) {
    if (existsSync(join(folder, 'package.json'))) return folder
  }
}

/** The folder of the program that was started; where that is a tool of the project, the project's. */
export function applicationFolder(): string {
  const script = process.argv[1]
  const started = script && !script.includes('/node_modules/') ? folderWithPackage(dirname(resolve(script))) : undefined
  return started ?? folderWithPackage(import.meta.dirname)!
}

export const applicationPackage = (): Package =>
  JSON.parse(readFileSync(join(applicationFolder(), 'package.json'), 'utf8')) as Package

export function applicationName(): string {
  const { name, productName } = applicationPackage()
  return productName ?? name
}

const configFolder = () => process.env.XDG_CONFIG_HOME || join(homedir(), '.config')

export function userDataFolder(): string {
  const given = commandLineSwitch('user-data-dir')
  return given ? resolve(given) : join(configFolder(), applicationName())
}

/** One of the folders that the person's desktop names in `user-dirs.dirs`. */
export function personsFolder(
  name: 'DESKTOP' | 'DOCUMENTS' | 'DOWNLOAD' | 'MUSIC' | 'PICTURES',
  usual: string,
): string {
  try {
    const text = readFileSync(join(configFolder(), 'user-dirs.dirs'), 'utf8')
    const path = new RegExp(`^\\s*XDG_${name}_DIR="(.*)"`, 'm').exec(text)?.[1]
    if (path) return path.replace(/^\$HOME/, homedir()).replace(/\\(.)/g, '$1')
  } catch {}
  return join(homedir(), usual)
}
