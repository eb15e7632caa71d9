// Servers as other programs and their makers' instructions write them down.
import { randomUUID } from 'node:crypto'
import { fieldsOf, isRecord } from '../../../ground/is-record.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import { isWebAddress } from './connector-target.ts'

/** A connector that isn't switched on for anybody yet. */
export type FoundServer = Omit<StoredConnector, 'agentIds'>

export function parseServerJson(json: string): FoundServer[] {
  let value: unknown
  try {
    value = JSON.parse(json)
  } catch {
    throw new Error("That isn't valid JSON. Paste the whole block, including the outer { }.")
  }
  const servers = isRecord(value) ? (value.mcpServers ?? value.servers ?? value) : {}
  const found = Object.entries(isRecord(servers) ? servers : {}).flatMap(
    ([name, entry]) => readServer(name, entry) ?? [],
  )
  if (found.length > 0) return found
  throw new Error('No servers found. It should look like {"mcpServers": {"name": {"command": ...}}} or have a "url".')
}

/** Nothing for an entry that is neither a program nor a web server. */
export function readServer(name: string, entry: unknown): FoundServer | undefined {
  if (!isRecord(entry)) return
  const { command, args, url, serverUrl } = entry
  const id = randomUUID()
  if (typeof command === 'string' && command !== '') {
    return {
      id,
      name,
      kind: 'command',
      command,
      args: Array.isArray(args) ? args.map(asText) : [],
      env: textMap(entry.env),
    }
  }
  const address = typeof url === 'string' ? url : serverUrl
  if (typeof address !== 'string' || !isWebAddress(address)) return
  const word = asText(entry.type ?? entry.transport ?? '').toLowerCase()
  const transport = word === '' ? undefined : word === 'sse' ? 'sse' : 'http'
  return { id, name, kind: 'url', url: address, transport, headers: textMap(entry.headers) }
}

const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value))

/** A port or a switch is often written without quotes; a list or a record can't be meant. */
export function textMap(value: unknown): Record<string, string> | undefined {
  const plain = Object.entries(fieldsOf(value)).filter(([, item]) => typeof item !== 'object')
  return plain.length > 0 ? Object.fromEntries(plain.map(([name, item]) => [name, asText(item)])) : undefined
}
