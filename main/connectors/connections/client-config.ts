/*
 * Turns a stored connector into the config that a connection is opened with: an address with its
 * headers, or a program with its arguments and environment. A token matters only for an address.
 */
import type { ToolServerConfig } from '#letta-client'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import { transportOf } from '../stored/connector-target.ts'
import type { PackageInstalls } from './package-installs.ts'

export interface ProgramSurroundings {
  installs: Pick<PackageInstalls, 'directNpx'>
  voiceFolder(): string
}

/** How a connector is reached. For an npx line its package may have to be installed first, which can take minutes. */
export async function clientConfig(
  stored: StoredConnector,
  token: string | null,
  { installs, voiceFolder }: ProgramSurroundings,
): Promise<ToolServerConfig> {
  const { name, command = '', args = [], url = '' } = stored
  if (stored.kind === 'url') {
    const headers = withToken(stored.headers ?? {}, token)
    return { name, transport: transportOf(stored), url, ...(Object.keys(headers).length > 0 && { headers }) }
  }
  // Later spreads win: the connector's own env overrides these two defaults, and the env from
  // `directNpx` overrides both.
  const env =
    stored.preset === 'elevenlabs-key'
      ? { ELEVENLABS_MCP_BASE_PATH: voiceFolder(), ELEVENLABS_MCP_OUTPUT_MODE: 'files', ...stored.env }
      : stored.env
  const direct = await installs.directNpx(command, args)
  if (direct) return { name, transport: 'stdio', ...direct, env: { ...env, ...direct.env } }
  return { name, transport: 'stdio', command, args, ...(env && { env }) }
}

function withToken(headers: Record<string, string>, token: string | null): Record<string, string> {
  if (!token) return headers
  // Header names ignore case, so a stored `authorization` has to go, or it would stand beside the
  // token's.
  const others = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'authorization')
  return { ...Object.fromEntries(others), Authorization: `Bearer ${token}` }
}
