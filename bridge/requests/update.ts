import type { UpdateCheck, UpdateReady } from '../records/connection.ts'
import { request } from '../request.ts'

export const updateRequests = {
  getUpdateReady: request<UpdateReady | null>().with(),
  checkForUpdates: request<UpdateCheck>().with(),
  installUpdate: request().with(),
}
