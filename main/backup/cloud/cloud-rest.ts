// The calls to Ruror Oviva that only backups make. None is repeated by the client: the caller knows when that is safe.
import { createRestClient, type RestClient } from '#letta-client'
import type { CloudAccess } from '../../providers/cloud-api.ts'
import { CLOUD_EXPORT_DEADLINE_MS, CLOUD_PAGE_DEADLINE_MS, cloudDeadline } from '../source-error.ts'

/** Null without a credential. */
export async function cloudRestClient(access: CloudAccess): Promise<RestClient | null> {
  const auth = await access().catch(() => null)
  return auth && createRestClient({ apiKey: auth.token, baseUrl: auth.baseUrl, maxRetries: 0, timeoutMs: 30_000 })
}

export interface PassageQuery {
  after?: string | undefined
  limit: number
  ascending: true
}

export interface AgentFileClient {
  /** An Agent File, as text or as an object; with `unparsed` also the bytes of either's JSON. */
  exportFile(agentId: string, conversationId?: string, how?: { unparsed: true }): Promise<unknown>
  importFile(json: string, name: string): Promise<unknown>
}

export interface CloudAgents extends AgentFileClient {
  listPassages(agentId: string, query: PassageQuery): Promise<unknown>
}

export function cloudAgents(rest: RestClient, stop?: AbortSignal): CloudAgents {
  const within = (ms: number) => cloudDeadline(ms, stop)
  // The client's own time-out covers the whole answer, and a long chat's file takes longer.
  const forWholeFile = () => ({
    ...within(CLOUD_EXPORT_DEADLINE_MS),
    timeoutMs: CLOUD_EXPORT_DEADLINE_MS,
    maxRetries: 0,
  })
  const pathOf = (agentId: string) => `/v1/agents/${encodeURIComponent(agentId)}`
  return {
    listPassages: (agentId, query) =>
      rest.request('GET', `${pathOf(agentId)}/passages`, { query: { ...query }, ...within(CLOUD_PAGE_DEADLINE_MS) }),
    exportFile(agentId, conversation_id, how) {
      const query = { conversation_id, scrub_messages: false, use_legacy_format: false }
      return rest.request('GET', `${pathOf(agentId)}/export`, { query, ...how, ...forWholeFile() })
    },
    importFile(json, name) {
      const body = new FormData()
      body.set('file', new Blob([json], { type: 'application/json' }), 'recovery.af')
      body.set('name', name)
      body.set('strip_messages', 'false')
      body.set('override_existing_tools', 'false')
      return rest.request('POST', '/v1/agents/import', { body, ...forWholeFile() })
    },
  }
}
