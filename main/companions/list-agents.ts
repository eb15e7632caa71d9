import type { AgentSummary } from '../../bridge/records/agents.ts'
import type { Live } from '../live/live.ts'
import { readPages } from '../live/record-pages.ts'
import { toAgentSummary } from './agent-record.ts'

const MAX_PAGES = 20

/** The person's companions; helpers that turns start are agents too, but never listed. */
export async function listAgents(live: Live): Promise<AgentSummary[]> {
  const client = await live.connection.ensureClient()
  const agents = await readPages(client.agents.list, MAX_PAGES)
  return agents.filter(agent => !agent.tags?.includes('role:subagent')).map(agent => toAgentSummary(live, agent))
}
