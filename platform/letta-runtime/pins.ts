import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildFolder } from '../build-folder.ts'

/** Where the build puts the program. */
export const builtRuntime = join(buildFolder, 'build/patched-runtime')

export const pinsFile = join(buildFolder, 'build/runtime-pins.json')

/** The pins as JSON, for the bundler to put into the program in place of `__RUNTIME_PINS__`; "null" before the build. */
export function runtimePins(): string {
  try {
    return readFileSync(pinsFile, 'utf8')
  } catch {
    return 'null'
  }
}
