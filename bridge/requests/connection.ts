import type { ConnectionState } from '../records/connection.ts'
import { request } from '../request.ts'

export const connectionRequests = {
  getConnection: request<ConnectionState>().with(),
  reconnect: request<ConnectionState>().with(),
}
