/*
 * Describes connectors as the window sees them, with the requests that list, save, test, import
 * and sign in to them. What goes in and what comes back differ in shape: `connectorInput` takes
 * the command line, environment and headers as text, while `Connector` returns a command, separate
 * arguments and only the names of the keys. A form therefore can't be refilled with its secret
 * values from a listing.
 */
import { z } from 'zod'
import { read, request } from '../request.ts'
import { agentId, bool, id, listOf, text } from '../rules.ts'

export interface ConnectorTool {
  id: string
  name: string
  description: string
  /** Null when unknown. */
  enabled: boolean | null
  /** About how much of the context its definition takes. */
  tokens: number
  group: string
}

export interface Connector {
  id: string
  name: string
  /** On this computer, or on the Letta account. */
  where: 'computer' | 'letta'
  kind: 'command' | 'url'
  command: string
  args: string[]
  url: string
  /** Only the names: values never leave the main process. */
  envKeys: string[]
  headerKeys: string[]
  agentIds: string[]
  tools: ConnectorTool[]
  preset: string | null
  enabledTools: string[] | null
  defaultVoice: ConnectorVoice | null
  voiceModel: string | null
  signedIn: boolean
  cloudDiscovery?: {
    discoveryId: string
    catalog: 'success' | 'unavailable'
    attachment: 'on' | 'partial' | 'off' | 'unknown'
    error: string | null
  }
}

/** A server found in another program's configuration. */
export interface ConnectorImport {
  from: string
  name: string
  kind: 'command' | 'url'
  summary: string
  already: boolean
}

/**
 * Used both for saving and for testing, and `id` is optional, so a draft can be tested before it
 * has one. The object is strict: an unknown key makes the input fail instead of being dropped.
 */
const connectorInput = z.strictObject({
  id: id.optional(),
  name: text(100),
  kind: z.enum(['command', 'url']),
  commandLine: text(4000).optional(),
  url: text(2000).optional(),
  transport: z.enum(['http', 'sse']).optional(),
  envText: text(20_000).optional(),
  headersText: text(20_000).optional(),
  agentIds: listOf(agentId, 500),
  preset: text(40).optional(),
})

const voice = z.strictObject({ id: text(200), name: text(200) })
/**
 * Each pick names an import by `from` and `name`, two of the fields that `ConnectorImport` lists,
 * so the entry's other details aren't sent back.
 */
const picks = listOf(z.strictObject({ from: text(40), name: text(200) }), 100)

export type ConnectorInput = z.output<typeof connectorInput>
export type ConnectorVoice = z.output<typeof voice>

const connectorId = id
const toolId = id
/**
 * Goes last to `setLettaToolAttached`, after the agent, the tool and the on or off flag;
 * `cloudDiscovery` carries an id of this name.
 */
const discoveryId = id
const agentIds = listOf(agentId, 500)
/** Some servers have many hundred small tools, all of them on. */
const toolNames = listOf(text(200), 10_000)
/**
 * Lower-case letters, digits and underscores, 1 to 60 of them: `model_v2` passes, `Model-2` fails.
 * An empty string fails too; `setConnectorVoiceModel` takes null for no model.
 */
const voiceModel = z.string().regex(/^[a-z0-9_]{1,60}$/)
const json = text(100_000)

export const connectorRequests = {
  listConnectors: read<{ connectors: Connector[]; lettaError: string | null }>().with(agentId),
  saveConnector: request<Connector>().with(connectorInput),
  testConnectorInput: request<ConnectorTool[]>().with(connectorInput),
  testConnector: request<ConnectorTool[]>().with(connectorId),
  removeConnector: request().with(connectorId),
  signInConnector: request().with(connectorId),
  signOutConnector: request().with(connectorId),
  setConnectorAgents: request().with(connectorId, agentIds),
  setConnectorTools: request().with(connectorId, toolNames),
  setLettaToolAttached: request().with(agentId, toolId, bool, discoveryId),
  /** Gives the names of the added connectors. */
  addConnectorsFromJson: request<string[]>().with(json, agentIds),
  listConnectorImports: read<ConnectorImport[]>().with(),
  /** Gives how many were added. */
  importConnectors: request<number>().with(picks, agentIds),

  listConnectorVoices: read<ConnectorVoice[]>().with(connectorId),
  setConnectorVoice: request().with(connectorId, voice.nullable()),
  setConnectorVoiceModel: request().with(connectorId, voiceModel.nullable()),
}
