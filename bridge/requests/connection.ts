/*
 * Declares two requests without arguments, both typed to answer with a `ConnectionState`.
 */
import type { ConnectionState } from '../records/connection.ts'
import { read, request } from '../request.ts'

export const connectionRequests = {
  getConnection: read<ConnectionState>().with(),
  reconnect: request<ConnectionState>().with(),
}
