import { z } from 'zod'
import { request } from '../request.ts'
import { agentId, text } from '../rules.ts'

const name = text(100)
const value = z.string().min(1).max(20_000)

/** Each gives the names; a value never comes back. */
export const agentSecretRequests = {
  listSecretNames: request<string[]>().with(agentId),
  setSecret: request<string[]>().with(agentId, name, value),
  removeSecret: request<string[]>().with(agentId, name),
}
