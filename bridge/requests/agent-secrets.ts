import { z } from 'zod'
import { read, request } from '../request.ts'
import { agentId, text } from '../rules.ts'

const name = text(100)
const value = z.string().min(1).max(20_000)

/** Each gives the names; a value never comes back. */
export const agentSecretRequests = {
  listSecretNames: read<string[]>().with(agentId),
  setSecret: request<string[]>().with(agentId, name, value),
  removeSecret: request<string[]>().with(agentId, name),
}
