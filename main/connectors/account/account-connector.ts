// A tool server of the account, as the connectors screen lists it.
import type { Connector, ConnectorTool } from '../../../bridge/requests/connectors.ts'
import { isRecord, textOf } from '../../../ground/is-record.ts'
import { estimatedTokens } from '../tools/tool-choice.ts'
import type { AccountRecord, ToolList } from './account-lists.ts'

/**
 * Joins two lists that can fail independently. A missing catalog gives no tools, a missing
 * attachment list gives tools whose `enabled` is null, and both reasons can stand together in the
 * error.
 */
export function mapCloudConnector(
  server: AccountRecord,
  catalog: ToolList,
  attached: ToolList,
  { agentId, discoveryId }: { agentId: string; discoveryId: string },
): Connector {
  const attachedIds = attached.tools && new Set(attached.tools.map(({ id }) => id))
  // null means unknown, which must stay apart from false, known to be detached.
  const tools = (catalog.tools ?? []).map(tool => cloudTool(tool, attachedIds?.has(tool.id) ?? null))
  const on = tools.filter(({ enabled }) => enabled).length
  // With one of three tools attached this is 'partial'. Without tools 0 equals 0 and it would be
  // 'on', so the result below uses it only when there are tools and the attachments are known.
  const known = on === tools.length ? 'on' : on > 0 ? 'partial' : 'off'
  const errors = [
    catalog.tools ? '' : `Tool catalog unavailable: ${catalog.error}`,
    attached.tools ? '' : `Agent attachments unavailable: ${attached.error}`,
  ]
  return {
    id: `letta:${server.id}`,
    name: textOf(server.server_name),
    where: 'letta',
    kind: server.mcp_server_type === 'stdio' ? 'command' : 'url',
    command: textOf(server.command),
    args: [],
    url: textOf(server.server_url),
    envKeys: [],
    headerKeys: [],
    agentIds: on > 0 ? [agentId] : [],
    tools,
    preset: null,
    enabledTools: null,
    defaultVoice: null,
    voiceModel: null,
    signedIn: false,
    cloudDiscovery: {
      discoveryId,
      catalog: catalog.tools ? 'success' : 'unavailable',
      attachment: attachedIds && tools.length > 0 ? known : 'unknown',
      error: errors.filter(Boolean).join(' ') || null,
    },
  }
}

function cloudTool(tool: AccountRecord, enabled: boolean | null): ConnectorTool {
  // An empty name gives way to the id, so the tool can still be told from others in the list.
  const name = textOf(tool.name) || tool.id
  const description = textOf(tool.description)
  return { id: tool.id, name, description, enabled, tokens: cloudToolTokens(tool, name, description), group: 'Tools' }
}

/**
 * A full schema is measured as it is. The arguments' schema lacks the name and description, so
 * they are added before measuring. With neither, the count is 0, which here means not known rather
 * than free.
 */
function cloudToolTokens({ json_schema, args_json_schema }: AccountRecord, name: string, description: string): number {
  if (isRecord(json_schema)) return estimatedTokens(json_schema)
  return isRecord(args_json_schema) ? estimatedTokens({ name, description, parameters: args_json_schema }) : 0
}
