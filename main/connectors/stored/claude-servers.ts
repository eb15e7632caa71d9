// The servers that the person has set up in Claude Desktop and Claude Code.
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ConnectorImport } from '../../../bridge/requests/connectors.ts'
import { isRecord } from '../../../ground/is-record.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import type { ConnectorList } from './connector-list.ts'
import { type FoundServer, readServer, textMap } from './server-json.ts'

/** Where the person's programs keep their files. */
export interface Computer {
  home: string
  platform: NodeJS.Platform
  environment: NodeJS.ProcessEnv
}

/**
 * Only macOS gets a folder of its own. On any other platform an unset or empty APPDATA falls back
 * to AppData/Roaming under `home`, so Linux with no APPDATA and the home /h gives
 * /h/AppData/Roaming/Claude/claude_desktop_config.json.
 */
export function claudeDesktopConfigPath({ home, platform, environment }: Computer): string {
  const folder =
    platform === 'darwin'
      ? join(home, 'Library', 'Application Support')
      : environment.APPDATA || join(home, 'AppData', 'Roaming')
  return join(folder, 'Claude', 'claude_desktop_config.json')
}

/** A file that can't be read has none. */
async function readMcpServers(path: string): Promise<FoundServer[]> {
  // A missing file and broken JSON both end as null, which the check below turns into an empty
  // list, so trouble with one program's file doesn't hide the other's servers.
  const config: unknown = await readFile(path, 'utf8')
    .then(JSON.parse)
    .catch(() => null)
  if (!isRecord(config) || !isRecord(config.mcpServers)) return []
  return Object.entries(config.mcpServers).flatMap(([name, entry]) => {
    if (!isRecord(entry)) return []
    const server = readServer(name, { command: entry.command, args: entry.args, url: entry.url })
    return server ? [{ ...server, env: textMap(entry.env), headers: textMap(entry.headers) }] : []
  })
}

async function claudeServers(computer: Computer): Promise<{ from: string; server: FoundServer }[]> {
  const [desktop, code] = await Promise.all([
    readMcpServers(claudeDesktopConfigPath(computer)),
    readMcpServers(join(computer.home, '.claude.json')),
  ])
  return [
    ...desktop.map(server => ({ from: 'Claude Desktop', server })),
    ...code.map(server => ({ from: 'Claude Code', server })),
  ]
}

export async function listImports(list: ConnectorList, computer: Computer): Promise<ConnectorImport[]> {
  const found = await claudeServers(computer)
  // Names are compared without regard to case, and only to fill in `already`: importConnectors
  // doesn't refuse a name that is taken.
  const taken = new Set(list.all().map(({ name }) => name.toLowerCase()))
  return found.map(({ from, server: { name, kind, command, args = [], url } }) => ({
    from,
    name,
    kind,
    summary: url ?? [command, ...args].join(' '),
    already: taken.has(name.toLowerCase()),
  }))
}

/** Gives those that were added. The files are read again: their keys never pass through the window. */
export async function importConnectors(
  list: ConnectorList,
  computer: Computer,
  picks: { from: string; name: string }[],
  agentIds: string[],
): Promise<StoredConnector[]> {
  // This wait must come before `append`, which reads the list and writes it in one step. A list
  // read before the wait could be stale, and saving it would drop a connector added in the
  // meantime.
  const found = await claudeServers(computer)
  // `from` is needed beside the name, since both programs may have a server of the same name. A
  // pick without a match is dropped silently.
  const picked = picks.flatMap(
    pick => found.find(({ from, server }) => from === pick.from && server.name === pick.name) ?? [],
  )
  const added = picked.map(({ server }) => ({ ...server, id: crypto.randomUUID(), agentIds }))
  list.append(added)
  return added
}
