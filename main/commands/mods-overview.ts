// What the person sees of mods: the files, what the runtime made of them, and what a mod may do.
import { join } from 'node:path'
import type { DeviceStatus } from '#letta-client'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { describeError } from '../../bridge/describe-error.ts'
import type { ModSourceView, ModsOffState, ModsOverview, modRequests } from '../../bridge/requests/mods.ts'
import type { Execution } from '../execution/execution.ts'
import { runtimeScope } from '../live/runtime-scope.ts'
import { deviceStatus } from '../runtime/control-probes.ts'
import { readAdvertisedCommands } from './advertised-commands.ts'
import { MAX_SOURCE_BYTES, readModFile } from './mod-files.ts'
import { agentFolderView, isOnOwnServer, type ModsReader, machineFolderView, ownModsFolder } from './mod-folders.ts'
import { readModDiagnostics } from './mod-reports.ts'

/** `machine`: for a mod of this computer; `agent`: for one in a companion's memory. */
const CAPABILITIES: ModsOverview['capabilities'] = [
  { id: 'tools', name: 'Give the agent new tools', machine: true, agent: true },
  { id: 'commands', name: 'Add slash commands', machine: true, agent: true },
  { id: 'permissions', name: 'Decide whether a tool call is allowed', machine: true, agent: true },
  { id: 'providers', name: 'Add a model provider', machine: true, agent: false },
  { id: 'events.tools', name: 'React to tool calls starting and finishing', machine: true, agent: true },
  { id: 'events.turns', name: 'React to a reply starting and finishing', machine: true, agent: true },
  { id: 'events.lifecycle', name: 'React to chats opening and closing', machine: false, agent: false },
  { id: 'events.compact', name: 'React to summarising', machine: false, agent: false },
  { id: 'events.llm', name: 'React to each model call', machine: false, agent: false },
  { id: 'ui.panels', name: 'Draw a panel', machine: false, agent: false },
]

/**
 * Answers in every case with this computer's folder. What the runtime has loaded is added when
 * mods are on, a companion is open and the runtime replies; otherwise `advertisedError` says why
 * it is missing.
 */
export async function getModsOverview(
  place: ModsReader & { execution: Execution },
  off: ModsOffState,
  agentId: string | null,
): Promise<ModsOverview> {
  const { live, execution } = place
  // Builds the part that all outcomes share; the callers hand in just what they learned about the
  // companion.
  const overview = async (told: Pick<ModsOverview, 'agent' | 'advertised' | 'advertisedError'>) => {
    // Awaited first, because its `inspectable` decides whether a report is looked for at all, and
    // its `directory` decides where.
    const machine = await machineFolderView(place)
    return {
      off,
      machine,
      diagnostics: machine.inspectable ? await readModDiagnostics(machine.directory) : null,
      capabilities: CAPABILITIES,
      executionComputer: execution.states.executionTarget()?.name ?? null,
      ...told,
    }
  }
  // `advertised: null` means not known, which differs from a list without commands.
  const unknown = (advertisedError: string) => overview({ agent: null, advertised: null, advertisedError })
  // Comes before the question of the companion, so that with mods off the person isn't asked to
  // open one in vain. Neither case sends a request.
  if (off.active) return unknown('Mods are turned off, so the runtime has none loaded.')
  if (agentId === null) return unknown('Open a companion to see what the runtime has loaded for it.')

  let status: DeviceStatus
  // A runtime that doesn't answer turns into a text to show, so the mods on this computer can
  // still be listed.
  try {
    status = await deviceStatus(live.control, runtimeScope(mainChatId(agentId), agentId))
  } catch (error) {
    return unknown(describeError(error))
  }
  const { mods: commands } = readAdvertisedCommands(status)
  // The status is a snapshot; `asOf` is the time at which it was taken in, by the application's
  // own clock.
  const advertised = { commands, agentId, asOf: live.clock.now() }
  // A failure here looks like a companion without a mods folder, and the commands that were
  // already read are still shown.
  const agent = await agentFolderView(place, agentId, status).catch(() => null)
  return overview({ agent, advertised, advertisedError: null })
}

/**
 * Taken from the request's own declaration, so a change there shows up here when types are
 * checked.
 */
type ModFileName = (typeof modRequests.readModSource.arguments)[0]

/**
 * A mod of this computer is read from the disk; one of a companion is asked for through its
 * memory, by a path relative to that memory.
 */
export async function readModSource(place: ModsReader, { scope, agentId, name }: ModFileName): Promise<ModSourceView> {
  if (scope === 'machine') {
    if (isOnOwnServer(place)) {
      throw new Error("That folder is on the self-hosted server's machine; Tallowmere can't read it from here.")
    }
    const path = join(ownModsFolder(place).directory, name)
    return { scope, name, path, ...(await readModFile(path)) }
  }
  // A companion's file can't be found without knowing whose memory to ask.
  if (agentId === null) throw new Error('Open a companion first.')
  const path = `mods/${name}`
  // Needs no check for an own server, since the text doesn't come from a path on this computer's
  // disk.
  const source = await place.memory.readMemoryFile(agentId, path)
  // `bytes` is the size of the whole text in UTF-8, also when `source` is cut.
  return {
    scope,
    name,
    path,
    bytes: Buffer.byteLength(source),
    source: source.slice(0, MAX_SOURCE_BYTES),
    truncated: source.length > MAX_SOURCE_BYTES,
  }
}
