// Whether a connector is on for a companion.
import type { Connector } from '../../../bridge/requests/connectors.ts'

export function attachmentState({ where, cloudDiscovery, agentIds }: Connector, agentId: string) {
  if (where === 'letta') return cloudDiscovery?.attachment ?? 'unknown'
  return agentIds.includes(agentId) ? 'on' : 'off'
}

/** One of the account can be changed only as far as a listing has proved its state. */
export const canSwitch = ({ where, cloudDiscovery: found, tools }: Connector) =>
  where === 'computer' ||
  (found?.catalog === 'success' && found.discoveryId !== '' && found.attachment !== 'unknown' && tools.length > 0)

/** The connector's companions with this one, or without. */
export const switchedAgents = ({ agentIds }: Connector, agentId: string, on: boolean) => [
  ...agentIds.filter(id => id !== agentId),
  ...(on ? [agentId] : []),
]
