import { z } from 'zod'
import { request } from '../request.ts'
import { agentId, bool, text } from '../rules.ts'

export interface HistoryImportResult {
  /** Files created, changed or removed. */
  written: number
  unchanged: number
  conversations: number
  files: number
}

const token = text(100)
const options = z.strictObject({ personName: text(100).optional(), includeArchived: bool.optional() })

export const historyImportRequests = {
  /** Null when the person chose no file. */
  chooseHistoryImport: request<unknown>().with(agentId),
  runHistoryImport: request<HistoryImportResult>().with(token, options),
}
