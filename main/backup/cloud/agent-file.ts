// An Agent File is Letta's export of a companion with one chat and its context. What is stored of it can't act by
// itself and holds no credential.
import { isRecord } from '../../../ground/is-record.ts'
import { isFilledText, withoutSecretKeys } from '../values.ts'

type Item = Record<string, unknown> & { id: string }

export interface AgentFileAgent extends Item {
  messages: (Item & { approval_request_id?: string | null })[]
  in_context_message_ids: string[]
}

const COLLECTIONS = ['groups', 'blocks', 'files', 'sources', 'tools', 'mcp_servers'] as const
const REFERENCES = { block_ids: 'blocks', tool_ids: 'tools', source_ids: 'sources', group_ids: 'groups' } as const

export type AgentFile = { agents: [AgentFileAgent] } & Record<(typeof COLLECTIONS)[number], Item[]>

const safeAgentFields = [
  ...['id', 'name', 'description', 'system', 'agent_type', 'messages', 'in_context_message_ids', 'memory_blocks'],
  ...['block_ids', 'llm_config', 'embedding_config', 'model', 'embedding', 'context_window_limit'],
  ...['embedding_chunk_size', 'max_tokens', 'max_reasoning_tokens', 'enable_reasoner', 'message_buffer_autoclear'],
  ...['response_format', 'timezone', 'max_files_open', 'per_file_view_window_char_limit', 'compaction_settings'],
]

const WITHOUT_CAPABILITIES = {
  tools: [],
  tool_ids: [],
  tool_rules: [],
  source_ids: [],
  files_agents: [],
  group_ids: [],
  include_base_tools: false,
  include_multi_agent_tools: false,
  include_base_tool_rules: false,
  include_default_source: false,
  enable_sleeptime: false,
  initial_message_sequence: [],
  tags: [],
}

const SECRET_KEYS = new Set([
  ...['api_key', 'apikey', 'token', 'access_token', 'refresh_token', 'password', 'secret', 'secrets', 'authorization'],
  ...['custom_headers', 'headers', 'env', 'env_vars_json', 'tool_exec_environment_variables', 'credentials'],
])

const redact = (value: unknown) => withoutSecretKeys(value, SECRET_KEYS)

/** The ids of a list whose every item passes and has an id of its own; else null. */
function idsOf(items: unknown[], passes: (item: Record<string, unknown>) => boolean): Set<unknown> | null {
  const ids = new Set(items.map(item => (isRecord(item) && passes(item) ? item.id : undefined)))
  return ids.has(undefined) || ids.size !== items.length ? null : ids
}

const namesEachOnce = (list: unknown, known: Set<unknown>) =>
  Array.isArray(list) && new Set(list).size === list.length && list.every(id => known.has(id))

export const validateAgentFile = (content: Uint8Array | string): AgentFile =>
  checkAgentFile(JSON.parse(typeof content === 'string' ? content : new TextDecoder().decode(content)))

function checkAgentFile(file: unknown): AgentFile {
  if (!isRecord(file) || !Array.isArray(file.agents) || file.agents.length !== 1 || !isRecord(file.agents[0])) {
    throw new Error('Agent file must contain exactly one agent')
  }
  const known = new Map<string, Set<unknown>>()
  for (const key of COLLECTIONS) {
    const items = file[key]
    if (!Array.isArray(items)) throw new Error(`Unsupported AgentFile schema: ${key}`)
    const ids = idsOf(items, ({ id }) => typeof id === 'string')
    if (!ids) throw new Error(`Invalid or duplicate ${key} ID`)
    known.set(key, ids)
  }
  const agent = file.agents[0]
  const { messages, in_context_message_ids: context } = agent
  if (!isFilledText(agent.id) || !Array.isArray(messages) || !Array.isArray(context)) {
    throw new Error('Unsupported AgentFile agent schema')
  }
  const messageIds = idsOf(
    messages,
    ({ id, role, content }) =>
      isFilledText(id) && typeof role === 'string' && (content == null || Array.isArray(content)),
  )
  if (!messageIds) throw new Error('Invalid or duplicate message ID/payload')
  if (!namesEachOnce(context, messageIds)) throw new Error('Dangling or duplicate context message ID')
  if (messages.some(({ approval_request_id: id }) => id != null && !messageIds.has(id))) {
    throw new Error('Dangling approval message reference')
  }
  for (const [reference, collection] of Object.entries(REFERENCES)) {
    if (agent[reference] != null && !namesEachOnce(agent[reference], known.get(collection)!)) {
      throw new Error(`Dangling or duplicate ${reference} reference`)
    }
  }
  return file as AgentFile
}

/** `quarantined` is what was taken out, without its secrets. */
export function sanitizeAgentFile(content: Uint8Array | string) {
  const original = validateAgentFile(content)
  const agentFields = Object.entries(original.agents[0])
  const removed = [
    ...agentFields
      .filter(([field]) => !safeAgentFields.includes(field))
      .map(([field, value]) => [`agent.${field}`, value]),
    ...Object.entries(original).filter(([key]) => !['agents', 'blocks', 'created_at'].includes(key)),
  ] as [string, unknown][]
  // A member that is itself a secret is named, and its value goes like any other secret's.
  const quarantined = Object.fromEntries(
    removed.map(([key, value]) => {
      const isSecret = SECRET_KEYS.has(key.replace(/^agent\./, '').toLowerCase())
      return [key, isSecret ? '[redacted]' : redact(value)]
    }),
  )
  const kept = agentFields
    .filter(([field]) => safeAgentFields.includes(field))
    .map(([field, value]) => [field, field === 'messages' ? value : redact(value)])
  const clean = {
    agents: [{ ...Object.fromEntries(kept), ...WITHOUT_CAPABILITIES }],
    blocks: redact(original.blocks),
    groups: [],
    files: [],
    sources: [],
    tools: [],
    mcp_servers: [],
    metadata: {},
  }
  return { bytes: Buffer.from(JSON.stringify(clean)), quarantined, original }
}

/** Whose it is, once it has passed its check. */
export const agentOfFile = (content: Uint8Array) => ({ agentId: validateAgentFile(content).agents[0].id })
