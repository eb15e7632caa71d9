// What the project's commands share: running a tool, and the programs of the machine that they need.
import { type SpawnSyncOptions, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { findChromium, findProgram } from '../platform/electron/programs.ts'
import { electronProgram, shellOn } from './systems.ts'

export const root = resolve(import.meta.dirname, '..')

/** Runs a program in the project's folder with its output shown; gives whether it succeeded. */
export function run(program: string, args: string[], options: SpawnSyncOptions = {}): boolean {
  const { status, signal, error } = spawnSync(program, args, { cwd: root, stdio: 'inherit', ...options })
  if (signal === 'SIGINT') process.exit(130)
  if (error) console.error(error.message)
  return status === 0
}

/** Runs the script of an installed package under this Node. */
export function runPackage(script: string, args: string[]): boolean {
  return run(process.execPath, [join(root, 'node_modules', script), ...args])
}

export const electronFolder = join(root, 'node_modules/electron/dist')

export function electronBinary(): string | undefined {
  const path = join(electronFolder, electronProgram(process.platform))
  return existsSync(path) ? path : undefined
}

/** What can show the window on this computer. */
export const shellHere = () => shellOn(process.platform, { electron: electronBinary(), chromium: findChromium() })

/** Debian's packages for the programs that are missing, installed where that is possible; gives what is still missing. */
export function installPrograms(wanted: Record<string, string>): string[] {
  const missing = () => Object.keys(wanted).filter(program => !findProgram(program))
  const before = missing()
  if (before.length === 0 || process.getuid?.() !== 0 || !findProgram('apt-get')) return before
  const packages = [...new Set(before.map(program => wanted[program]!))]
  console.log(`Installing ${packages.join(', ')} …`)
  // Its hundreds of lines on what goes well would hide the rest.
  const quietly: SpawnSyncOptions = {
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    stdio: ['ignore', 'ignore', 'inherit'],
  }
  run('apt-get', ['update', '-qq'], quietly)
  run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...packages], quietly)
  return missing()
}
