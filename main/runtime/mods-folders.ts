// Where the runtime looks for mods, and the switches that turn them off.
import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** The registry of mod packages in a mods folder. */
export const PACKAGES_REGISTRY_FILENAME = 'packages.json'

export interface MachineModsDirectory {
  directory: string
  /** The variable that named the folder, or which of the usual ones it is. */
  rule: 'LETTA_MODS_DIR' | 'LETTA_EXTENSIONS_DIR' | 'default' | 'legacy-default'
}

/** This computer's mods folder, as the runtime will find it with the same home and environment. */
export function machineModsDirectory(
  home: string,
  env: NodeJS.ProcessEnv,
  exists: (path: string) => boolean = existsSync,
): MachineModsDirectory {
  for (const rule of ['LETTA_MODS_DIR', 'LETTA_EXTENSIONS_DIR'] as const) {
    const directory = env[rule]?.trim()
    if (directory) return { directory, rule }
  }
  const state = env.LETTA_CONFIG_DIR?.trim() || join(home, '.letta')
  const mods = join(state, 'mods')
  const legacy = join(state, 'extensions')
  return !exists(mods) && exists(legacy)
    ? { directory: legacy, rule: 'legacy-default' }
    : { directory: mods, rule: 'default' }
}

/** A companion's own mods lie in its memory, and only while its memory is kept in files. */
export function agentModsDirectory(memoryFolder: string | null, memoryFilesOn: boolean): string | null {
  return memoryFolder && memoryFilesOn ? join(memoryFolder, 'mods') : null
}

/** The runtime's latest findings about the mods of a folder. */
export const diagnosticsFile = (modsFolder: string) => join(modsFolder, 'diagnostics', 'latest.json')

export const isModFileName = (name: string) => !name.startsWith('.') && /\.(js|mjs|ts|tsx)$/.test(name)

/** The variable that switches mods off in an environment, or null. */
export function modsDisabledBy(env: NodeJS.ProcessEnv): 'LETTA_DISABLE_MODS' | 'LETTA_DISABLE_EXTENSIONS' | null {
  const names = ['LETTA_DISABLE_MODS', 'LETTA_DISABLE_EXTENSIONS'] as const
  return names.find(name => /^(1|true|yes|on)$/i.test(env[name]?.trim() ?? '')) ?? null
}
