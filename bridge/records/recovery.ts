// What the window is told of a restore: its plan, its outcome, and the receipt of the copy that it made.
import type { RefusalReason } from '../refusal.ts'
import type { BackupNote, BackupNoteCode } from './backup-notes.ts'

/** Stands in a restored chat where a picture was. */
export const PICTURE_PLACEHOLDER = '[Picture not carried into this chat]'

/** How much of what the companion had in mind a copy carries. */
export type ContextCoverage = 'archive-only' | 'native-all-conversations' | 'cloud-main-only' | 'translated-native'

/** Whether the copy's memory continues the history of the companion's. */
export type GitAncestry = 'restored' | 'inert' | 'unavailable'

export type RecoveryCapability = 'manual' | 'schedules' | 'channels'

export type RecoveryStep = 'check' | 'memory' | 'carry' | 'save' | 'verify'

export interface RecoveryProgress {
  phase: 'preview' | 'restore'
  step: RecoveryStep
  done?: number
  total?: number
  what?: string
}

export interface SupportedPart {
  /** In the backup, or a part of a piece such as "agent.json#model". */
  path: string
  kind: string
}

export interface UnrestoredPart {
  path: string
  reason: string
}

/** Names messages, and quotes none. */
export interface ConversionDiagnostic {
  chatId: string
  reason: string
  messageType: string | null
  sourceId: string | null
  callId: string | null
  inWindow: boolean
  /** Oldest first. */
  before: { type: string | null; id: string | null; call: string | null }[]
}

/** What becomes of chats of Ruror Oviva on this computer. */
export interface ConversionSummary {
  chats: number
  messages: number
  historyParts: number
  bytes: number
  transcript: 'complete' | 'partial'
  unconvertedTotal: number
  unconvertedByReason: { reason: string; count: number }[]
  unconvertedByChat: { chat: string; count: number }[]
  examples: { chat: string; messageType: string; reason: string }[]
  synthesized: string[]
  notes: string[]
  blocked: string[]
  /** Empty by the time that the window sees it: they go into a file. */
  diagnostics: ConversionDiagnostic[]
  pictures: {
    policy: string
    parts: number
    inWindow: number
    chats: number
    windowChats: number
    captured: number
    omitted: number
    unknown: number
    placeholders: number
  }
  unansweredCalls: number
  unansweredCallsPolicy: string
  activeContext: string
  closedWindowCalls: number
  windowCallsPolicy: string
  fallbacks: boolean
  pendingWindowCalls: { chatId: string; title: string; calls: number }[]
  incompleteWindows: { chatId: string; title: string; missing: number }[]
  excludedChats: { chatId: string; title: string; missing: number; messages: number }[]
  qualifications: string[]
  reorderedResults: number
  reorderedWindows: number
}

export interface RestorePlan {
  storeId: string
  sourceAgentId: string
  snapshotId: string
  snapshotIdentity: string
  /** Serves one restore, and none when there are blockers. */
  token: string
  contextCoverage: ContextCoverage
  gitAncestry: GitAncestry
  supportedParts: SupportedPart[]
  unrestoredParts: UnrestoredPart[]
  omissions: BackupNote[]
  warnings: BackupNote[]
  blockers: string[]
  guarantees: string[]
  conversion?: ConversionSummary
}

/** One identity that was carried from the source into the copy. */
export interface RecoveryMapping {
  kind: 'agent' | 'conversation' | 'message' | 'repository'
  originalId: string
  destinationId: string
  // Of a repository:
  originalName?: string
  destinationName?: string
  permissions?: 'read' | 'read_write'
  // Of a repository on this computer:
  mode?: 'isolated-local-copy'
  permissionsEnforced?: false
  attachedToRuntime?: false
}

export interface RestoreResult {
  ok: boolean
  sourceUntouched: true
  activeContextRehydrated: boolean
  contextCoverage: ContextCoverage
  gitAncestry: GitAncestry
  restoredParts: SupportedPart[]
  unrestoredParts: UnrestoredPart[]
  mappings: RecoveryMapping[]
  /** Keeps the snapshot from cleanup while the copy depends on it. */
  pinId?: string
  destinationAgentId?: string
  /** A copy may have been made, but its id isn't known. */
  allocationUnknown?: true
  /** Beside `ok`, it tells of temporary files that stayed. */
  error?: string
  reason?: RefusalReason | undefined
  receiptId?: string
}

export interface ReadbackArtifact {
  path: string
  hash: string
  size: number
}

/** The lasting proof that a copy was made from a snapshot and read back in full. */
export interface RecoveryReceipt {
  source: { connection: string; agentId: string }
  target: { connection: string; agentId: string }
  storeId: string
  snapshotId: string
  snapshotIdentity: string
  sourceConnectionIdentity: string | null
  targetConnectionIdentity: string
  sourceFingerprint: string
  targetFingerprint: string
  targetDataMark: string
  /** What a handover may give the copy. */
  capabilities: RecoveryCapability[]
  mappings: RecoveryMapping[]
  contextCoverage: ContextCoverage
  omissions: string[]
  /** Absent in receipts of older versions. */
  omissionCodes?: (BackupNoteCode | null)[]
  unrestoredParts: UnrestoredPart[]
  artifacts: ReadbackArtifact[]
  id: string
  version: 1
  createdAt: string
  verified: true
}

export interface ManualRecoveryPreview extends Pick<RecoveryReceipt, 'contextCoverage' | 'unrestoredParts'> {
  omissions: BackupNote[]
  token: string
  receiptId: string
  destinationAgentId: string
  warning: string
}

export interface ManualRecoveryOpening {
  receiptId: string
  destinationAgentId: string
  manualOnly: true
  exclusiveMigration: false
}

/** Such a restore was only refused, and can be confirmed again. */
export const madeNothing = ({ ok, destinationAgentId, allocationUnknown }: RestoreResult) =>
  !ok && !destinationAgentId && !allocationUnknown

/** What a restore has done before it has done anything. */
export const nothingRestored = (): RestoreResult => ({
  ok: false,
  sourceUntouched: true,
  activeContextRehydrated: false,
  contextCoverage: 'archive-only',
  gitAncestry: 'unavailable',
  restoredParts: [],
  unrestoredParts: [],
  mappings: [],
})
