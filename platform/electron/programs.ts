// The programs of the machine that stand behind the module, and how they are run.
import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { join } from 'node:path'

/** The first of these that the search path has. */
export function findProgram(...names: string[]): string | undefined {
  for (const name of names) {
    const path = findProgramOn(process.platform, process.env.PATH ?? '', name)
    if (path) return path
  }
}

export function findProgramOn(platform: NodeJS.Platform, searchPath: string, name: string): string | undefined {
  const [delimiter, file] = platform === 'win32' ? [';', `${name}.exe`] : [':', name]
  for (const folder of searchPath.split(delimiter).filter(Boolean)) {
    const path = join(folder, file)
    try {
      accessSync(path, constants.X_OK)
      if (statSync(path).isFile()) return path
    } catch {}
  }
}

/** Debian's program is started by a script that takes 40 ms to find out what isn't needed here. */
const DEBIAN_CHROMIUM = '/usr/lib/chromium/chromium'

export const findChromium = () =>
  process.env.ELECTRON_STANDIN_CHROMIUM ||
  (existsSync(DEBIAN_CHROMIUM) ? DEBIAN_CHROMIUM : undefined) ||
  findProgram('chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable')

export const hasDisplay = () => Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

export const hasSessionBus = () =>
  Boolean(process.env.DBUS_SESSION_BUS_ADDRESS) || existsSync(join(process.env.XDG_RUNTIME_DIR || '/nowhere', 'bus'))

/** Runs a program that waits for something: it ends with this process, even when that is killed. */
export function spawnTethered(program: string, args: string[]): ChildProcess {
  // The shell reads a pipe that only this process holds: when it closes, the program is ended.
  const script = '"$@" </dev/null & child=$!; { read _; kill $child; } <&3 & tether=$!; wait $child; kill $tether'
  return spawn('/bin/sh', ['-c', script, 'sh', program, ...args], { stdio: ['ignore', 'pipe', 'ignore', 'pipe'] })
}
