// Builds the application into `out/`: the main process, the bridge script, the page and the runtime that comes with it.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isBuildHeld } from './build-in-use.ts'
import { root, run, runPackage } from './steps.ts'

/** Not while the application runs from the last one. The tests and walks name a folder of their own. */
export function build(): boolean {
  if (!process.env.TALLOWMERE_BUILD_FOLDER && isBuildHeld(join(root, 'out'))) {
    console.error('Tallowmere is running from the last build. Quit it first, then build again.')
    return false
  }
  const runtime = join(root, 'platform/letta-runtime/build.ts')
  // The runtime comes first: its digests become part of the main program.
  if (existsSync(runtime) && !run(process.execPath, [runtime])) return false
  return runPackage('electron-vite/bin/electron-vite.js', ['build', '--logLevel', 'warn'])
}

if (import.meta.main) process.exit(build() ? 0 : 1)
