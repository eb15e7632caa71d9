// What the project's commands share: running a tool, and the programs of the machine that they need.
import { type SpawnSyncOptions, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { findChromium, findProgram } from '../platform/electron/programs.ts'
import { electronProgram, shellOn, type Wanted } from './systems.ts'

export const root = resolve(import.meta.dirname, '..')

/** Runs a program in the project's folder with its output shown; gives whether it succeeded. */
export function run(program: string, args: string[], options: SpawnSyncOptions = {}): boolean {
  const { status, signal, error } = spawnSync(program, args, { cwd: root, stdio: 'inherit', ...options })
  if (signal === 'SIGINT') process.exit(130)
  if (error) console.error(error.message)
  return status === 0
}

/** Runs the script of an installed package under this Node. */
export function runPackage(script: string, args: string[], options?: SpawnSyncOptions): boolean {
  return run(process.execPath, [join(root, 'node_modules', script), ...args], options)
}

/** The same beside whatever else is done meanwhile. */
export async function startPackage(script: string, args: string[], { env }: SpawnSyncOptions = {}): Promise<boolean> {
  const child = spawn(process.execPath, [join(root, 'node_modules', script), ...args], {
    cwd: root,
    stdio: 'inherit',
    env,
  })
  const [status] = await once(child, 'exit')
  return status === 0
}

export const electronFolder = join(root, 'node_modules/electron/dist')

export function electronBinary(): string | undefined {
  const path = join(electronFolder, electronProgram(process.platform))
  return existsSync(path) ? path : undefined
}

/** What can show the window on this computer. */
export const shellHere = () => shellOn(process.platform, { electron: electronBinary(), chromium: findChromium() })

const hasFont = (language: string) =>
  Boolean(spawnSync('fc-list', [`:lang=${language}`, 'family'], { encoding: 'utf8' }).stdout)

/** Installs the packages that are missing where that is possible; gives those that still are. */
export function installPackages({ programs, fonts = {} }: Wanted): string[] {
  const missing = () => [
    ...new Set([
      ...Object.keys(programs).flatMap(program => (findProgram(program) ? [] : programs[program]!)),
      ...Object.keys(fonts).flatMap(language => (hasFont(language) ? [] : fonts[language]!)),
    ]),
  ]
  const before = missing()
  if (before.length === 0 || process.getuid?.() !== 0 || !findProgram('apt-get')) return before
  console.log(`Installing ${before.join(', ')} …`)
  // Its hundreds of lines on what goes well would hide the rest.
  const quietly: SpawnSyncOptions = {
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    stdio: ['ignore', 'ignore', 'inherit'],
  }
  run('apt-get', ['update', '-qq'], quietly)
  run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...before], quietly)
  return missing()
}
