/*
 * Declares the requests that read, look for and install an update, without arguments.
 */
import type { UpdateCheck, UpdateReady } from '../records/connection.ts'
import { read, request } from '../request.ts'

export const updateRequests = {
  getUpdateReady: read<UpdateReady | null>().with(),
  checkForUpdates: request<UpdateCheck>().with(),
  installUpdate: request().with(),
}
