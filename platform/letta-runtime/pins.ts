import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

// From the address: the bundler's configuration, which imports this, is itself bundled and keeps nothing else of a file.
export const pinsFile = fileURLToPath(new URL('../../build/runtime-pins.json', import.meta.url))

/** The pins as JSON, for the bundler to put into the program in place of `__RUNTIME_PINS__`; "null" before the build. */
export function runtimePins(): string {
  try {
    return readFileSync(pinsFile, 'utf8')
  } catch {
    return 'null'
  }
}
