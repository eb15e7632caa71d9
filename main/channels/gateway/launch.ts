// How the gateway's process begins and ends.
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { CHANNEL_IDS } from '../../../bridge/records/channels.ts'
import { endProcessTree, hasEnded } from '../../../ground/programs/process-tree.ts'
import type { RuntimeBackend } from '../../live/cloud-link.ts'
import { withoutVariables } from '../../runtime/child-environment.ts'
import type { LettaProgram } from '../../runtime/letta-program.ts'
import type { InstalledAt } from '../../runtime/runtime-folder.ts'
import type { RuntimeEndpoint } from '../../runtime/runtime-manager.ts'

/** The runtime that the gateway belongs to. */
export type GatewayTarget = RuntimeEndpoint & RuntimeBackend

export function launchGateway(
  program: LettaProgram,
  installedAt: InstalledAt,
  { env: extra, credentials }: GatewayTarget,
  relayUrl: string,
): ChildProcess {
  const root = channelRuntimeRoot(installedAt)
  // The root is left out when no folder was found, because spreading undefined adds nothing. Set
  // after extra, a found root wins over a value of the same name there.
  const env = program.runtimeChildEnv({ ...extra, ...(root && { LETTA_CHANNEL_RUNTIME_ROOT: root }) })
  const command = ['channel-gateway', '--app-server-url', relayUrl, '--channels', CHANNEL_IDS.join(',')]
  // With credentials the child gets a fourth stdio entry, an IPC channel, and LETTA_API_KEY is
  // taken out of its environment. Without them it has three pipes and env as it was built.
  return spawn(program.executable, [program.resolveLettaCli(), ...command, '--allow-startup-errors'], {
    env: credentials ? { ...withoutVariables(env, ['LETTA_API_KEY']), LETTA_DESKTOP_CREDENTIALS_IPC: '1' } : env,
    stdio: ['pipe', 'pipe', 'pipe', ...(credentials ? (['ipc'] as const) : [])],
    windowsHide: true,
  })
}

function channelRuntimeRoot({ packaged, resources, appPath, mainFolder }: InstalledAt): string | undefined {
  const folders = packaged ? [resources] : [join(mainFolder, '..', '..', 'build'), join(appPath, 'build')]
  // The first folder that exists wins, so in an unpackaged run the build folder two levels above
  // mainFolder comes before the one in appPath.
  return folders.map(folder => join(folder, 'channel-runtimes')).find(existsSync)
}

/** Completes when the child has exited. */
export async function terminateGateway(child: ChildProcess): Promise<void> {
  // A child without a pid never started, so there is nothing to end.
  if (hasEnded(child) || child.pid === undefined) return
  await endProcessTree(child).catch(cause => {
    // The child may end by itself while the attempt fails; an error counts only if the child is
    // still there.
    if (hasEnded(child)) return
    throw new Error('Channel gateway did not exit after TERM/KILL; shutdown and replacement are blocked.', { cause })
  })
}
