// From what a person typed to a stored connector.
import { randomUUID } from 'node:crypto'
import type { ConnectorInput } from '../../../bridge/requests/connectors.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import { isSameTarget, isWebAddress } from './connector-target.ts'

/** There are no escapes: a Windows path is typed as it is. */
export function splitCommand(line: string): { command: string; args: string[] } {
  const tokens = line.match(/"[^"]*"|'[^']*'|\S+/g) ?? []
  const [command = '', ...args] = tokens.map(token => token.replace(/^["']|["']$/g, ''))
  return { command, args }
}

/** One variable or header a line, its name before the first "=" or ":". */
export function parseLines(text: string | undefined): Record<string, string> | undefined {
  const entries = (text ?? '').split(/\r?\n/).flatMap(untrimmed => {
    const line = untrimmed.trim()
    const at = line.search(/[=:]/)
    return at > 0 ? [[line.slice(0, at).trim(), line.slice(at + 1).trim()]] : []
  })
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

export function buildStored(
  input: ConnectorInput,
  existing?: StoredConnector,
  platform = process.platform,
): StoredConnector {
  const target = {
    kind: input.kind,
    ...(input.kind === 'command' ? programOf(input, platform) : addressOf(input, existing)),
    preset: (input.preset ?? existing?.preset) || undefined,
  }
  // What was entrusted to one server never goes to another.
  const kept = existing && isSameTarget(existing, target) ? existing : undefined
  return {
    id: existing?.id ?? randomUUID(),
    name: input.name.trim() || 'Connector',
    ...target,
    env: input.envText === undefined ? kept?.env : parseLines(input.envText),
    headers: input.headersText === undefined ? kept?.headers : parseLines(input.headersText),
    agentIds: input.agentIds,
    enabledTools: kept?.enabledTools,
    defaultsVersion: kept?.defaultsVersion,
    defaultVoice: kept?.defaultVoice,
    voiceModel: kept?.voiceModel,
    oauth: kept?.oauth,
    // A field that is missing here would be lost whenever the person changes the connector.
  } satisfies Record<Exclude<keyof StoredConnector, 'command' | 'args' | 'url' | 'transport'>, unknown>
}

function programOf({ commandLine = '' }: ConnectorInput, platform: NodeJS.Platform) {
  const program = splitCommand(commandLine)
  if (program.command !== '') return program
  throw new Error(
    platform === 'win32'
      ? 'Type the command that starts it, e.g. python C:\\path\\server.py'
      : 'Type the command that starts it, e.g. python /path/server.py',
  )
}

function addressOf({ url = '', transport }: ConnectorInput, existing: StoredConnector | undefined) {
  if (!isWebAddress(url)) throw new Error('The web address should start with https://')
  const address = url.trim()
  const isSameAddress = existing?.kind === 'url' && existing.url === address
  return { url: address, transport: transport ?? (isSameAddress ? existing.transport : undefined) }
}
