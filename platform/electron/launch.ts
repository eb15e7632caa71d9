import { join } from 'node:path'
import { buildFolder } from '../build-folder.ts'

/** What the build makes of `main/`. */
export const mainProgram = join(buildFolder, 'out/main/index.js')

/**
 * Arguments with which Node starts the built application where there is no Electron. None is for its engine: with any
 * such, Node compiles its own modules anew, and Chromium starts that much later.
 */
export const withoutElectron = [
  // Addresses: a path would be read as one, and a "%" or "#" in it would lead elsewhere.
  `--import=${new URL('compile-cache.mjs', import.meta.url)}`,
  `--import=${new URL('register.ts', import.meta.url)}`,
  mainProgram,
]
