// The folders with mods that concern the person: this computer's, and that of a companion's memory.
import { constants, existsSync } from 'node:fs'
import { access } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { DeviceStatus } from '#letta-client'
import type { ModFolderView } from '../../bridge/requests/mods.ts'
import type { Live } from '../live/live.ts'
import type { MemoryFiles } from '../memory/memory-files.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { agentModsDirectory, machineModsDirectory } from '../runtime/mods-folders.ts'
import { listModFiles } from './mod-files.ts'
import { listModPackages } from './mod-reports.ts'

export interface ModsPlace {
  live: Live
  program: LettaProgram
}

/** Also reads the mods that lie in a companion's memory. */
export interface ModsReader extends ModsPlace {
  /**
   * Used for a companion's folder and files: `listMemory` tells whether it keeps files,
   * `readMemoryFile` gives the text of one.
   */
  memory: MemoryFiles
}

/**
 * The folder views check this before they look at the disk: the same path could exist on this
 * computer too and hold something else.
 */
export const isOnOwnServer = ({ live }: ModsPlace) => live.settings.getConnectionConfig().backend === 'remote'

/** As the runtime that this application starts finds it. */
export const ownModsFolder = ({ program }: ModsPlace) =>
  machineModsDirectory(program.effectiveRuntimeHome(), program.runtimeChildEnv())

/**
 * The empty lists alone would look like an empty folder; `inspectable: false` says that nobody
 * could look.
 */
const UNSEEN = { exists: false, inspectable: false, readOnly: true, files: [], packages: [], packagesProblem: null }

export async function machineFolderView(place: ModsPlace): Promise<ModFolderView> {
  const { directory, rule } = ownModsFolder(place)
  const folder = { scope: 'machine', directory, rule } as const
  if (isOnOwnServer(place)) {
    const note =
      "This folder is on the self-hosted server's machine, not this one, so Tallowmere can't read it from here."
    return { ...folder, ...UNSEEN, note }
  }
  // Asked once, so that packages and files agree on whether the folder is there.
  const exists = existsSync(directory)
  const { packages, problem } = exists ? await listModPackages(directory) : { packages: [], problem: null }
  // Also asked for a missing folder. `exists: false` with `readOnly: false` then means that the
  // folder can still be made.
  const writable = await canWrite(directory)
  return {
    ...folder,
    exists,
    inspectable: true,
    readOnly: !writable,
    files: exists ? await listModFiles(directory) : [],
    packages,
    packagesProblem: problem,
    note: writable ? null : "Tallowmere can't write to this folder, so a mod file can't be added here.",
  }
}

/** Null for a companion without a mods folder. */
export async function agentFolderView(
  place: ModsReader,
  agentId: string,
  { memory_directory: memory }: DeviceStatus,
): Promise<ModFolderView | null> {
  // A companion whose memory can't be listed counts as one that keeps no files, so a failed
  // request doesn't fail the whole view.
  const keepsFiles = await place.memory.listMemory(agentId).then(
    ({ enabled }) => enabled,
    () => false,
  )
  const directory = agentModsDirectory(typeof memory === 'string' ? memory : null, keepsFiles)
  if (directory === null) return null
  // The base of both answers below. The last one overrides `exists`, `inspectable` and `files`;
  // `readOnly` stays true and the packages stay empty.
  const folder = { scope: 'agent', directory, rule: 'agent-memory', ...UNSEEN } as const
  if (isOnOwnServer(place)) {
    const note = "These mods live on the self-hosted server's machine, so Tallowmere can't list them from here."
    return { ...folder, note }
  }
  const exists = existsSync(directory)
  const files = exists ? await listModFiles(directory) : []
  const note =
    "Tallowmere only reads this companion's mods. Adding, changing or removing them happens in its memory, not here."
  return { ...folder, exists, inspectable: true, files, note }
}

/** Whether files can be put there. A missing folder is made in the nearest one that exists. */
function canWrite(folder: string): Promise<boolean> {
  // Climbs one level per call: for /a/b/mods with only /a present it asks about /a/b, then about
  // /a. `dirname` gives a root back unchanged, which ends the climb even when the root itself is
  // missing.
  if (!existsSync(folder) && dirname(folder) !== folder) return canWrite(dirname(folder))
  // `access` rejects when writing isn't allowed. The answer holds for this moment, so a later
  // write can still fail.
  return access(folder, constants.W_OK).then(
    () => true,
    () => false,
  )
}
