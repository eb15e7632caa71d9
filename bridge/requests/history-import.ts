import { z } from 'zod'
import { request } from '../request.ts'
import { agentId, bool, text } from '../rules.ts'

export type HistorySource = 'chatgpt' | 'claude'

/** What an export holds beside what the person saw as the conversation. */
export interface OmittedCounts {
  /** Messages or parts from neither side, or of another kind than text. */
  systemOrTool: number
  hidden: number
  /** Noted as "[image]". */
  images: number
  empty: number
  /** Messages on versions that were edited or regenerated away. */
  otherBranches: number
}

/** Its counts include archived conversations; its dates are days in UTC. */
export interface HistoryImportPreview {
  /** Names this export when the import is run. */
  token: string
  source: HistorySource
  sourceLabel: string
  fileName: string
  conversations: number
  messages: number
  firstDate: string | null
  lastDate: string | null
  files: number
  alreadyImported: number
  archived: number
  archivedMessages: number
  omitted: OmittedCounts
  attributionNote: string
  branchNote: string
  /** The newest conversations. */
  sample: { title: string; date: string | null; messages: number }[]
  supported: boolean
  destination: 'local' | 'cloud' | null
}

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
  chooseHistoryImport: request<HistoryImportPreview | null>().with(agentId),
  runHistoryImport: request<HistoryImportResult>().with(token, options),
}
