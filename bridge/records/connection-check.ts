// What a connection reports about a companion's chats: counts and the check's own sentences, never a word of a chat.

export interface CaptureDiagnosticLimits {
  /** The main chat included. */
  chats: number
  pagesPerChat: number
  messagesPerChat: number
  /** No read starts once so much has arrived. */
  jsonBytes: number
  milliseconds: number
  /** For the active chats, and again for the archived ones. */
  listPages: number
  readMilliseconds: number
}

export interface CaptureDiagnosticChat {
  /** "Main chat" or "Chat 2"; never an id. */
  chat: string
  main: boolean
  archived: boolean
  pagesRead: number
  messagesRead: number
  messagesReceived: number
  messageTypes: Record<string, number>
  roles: Record<string, number>
  summaries: number
  summariesWithStats: number
  otherRowsWithCompactionStats: number
  compactionStatFields: Record<string, number>
  unknownCompactionStatFields: number
  contextFields: string[]
  contextSource: string
  /** How many messages the chat's record names as active. */
  sourceWindowIds: number | null
  contextFailure: string | null
  scan: 'whole-chat' | 'stopped-at-limit' | 'cancelled' | 'failed'
  stoppedBecause: string | null
  failure: string | null
}

export interface CaptureDiagnosticReport {
  version: number
  backend: 'cloud' | 'local' | 'remote' | 'unknown'
  startedAt: string
  elapsedMs: number
  limits: CaptureDiagnosticLimits
  chatsReported: number
  chatsScanned: number
  /** Counted, of those received. */
  messagesRead: number
  messagesReceived: number
  jsonBytesRead: number
  summaries: number
  summariesWithStats: number
  chatsWithSourceWindow: number
  /** Something stopped short. */
  bounded: boolean
  listingBounded: boolean
  abandonedReads: number
  cancelled: boolean
  chats: CaptureDiagnosticChat[]
  findings: string[]
}
