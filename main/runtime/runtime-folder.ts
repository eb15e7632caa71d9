// The runtime's program files, and the proof that they are the very ones the application was built with.
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { sha256 } from '../system/sha256.ts'

/** What the application knows of its runtime. It is part of the program, not of the files that could be changed. */
export interface RuntimePins {
  version: string
  upstreamSha256: string
  artifactSha256: string
  policySha256: string
}

declare global {
  /** Put in by the build. */
  const __RUNTIME_PINS__: RuntimePins
}

export const INSTALL_CHANGED =
  "Tallowmere's program files were changed. Reinstall Tallowmere to fix it. Your chats, memory and settings are kept."

export interface InstalledAt {
  packaged: boolean
  /** Where a release keeps its plain files. */
  resources: string
  /** The application's folder. */
  appPath: string
  /** The folder of the main program. */
  mainFolder: string
}

export function runtimeFolder({ packaged, resources, appPath, mainFolder }: InstalledAt): string {
  if (packaged) return join(resources, 'letta-runtime')
  const built = join('build', 'patched-runtime')
  const candidates = [join(appPath, built), join(mainFolder, '..', '..', built)]
  return candidates.find(folder => existsSync(join(folder, 'manifest.json'))) ?? candidates[0]!
}

/** Fails unless manifest, script and policy are those that the pins name. */
export function checkRuntimeFolder(folder: string, pins: RuntimePins): void {
  const manifest: Partial<RuntimePins> | null = JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8'))
  const digestOf = (name: string) => sha256(readFileSync(join(folder, name)))
  const sound =
    manifest?.version === pins.version &&
    manifest.upstreamSha256 === pins.upstreamSha256 &&
    manifest.artifactSha256 === pins.artifactSha256 &&
    manifest.policySha256 === pins.policySha256 &&
    digestOf('letta.js') === pins.artifactSha256 &&
    digestOf('tallowmere-runtime-policy.mjs') === pins.policySha256
  if (!sound) {
    throw new Error('Tallowmere runtime policy integrity check failed; rebuild the validated runtime artifact')
  }
}
