// What a conversion wrote, what it left out and why, what it put in, and what the restore may claim.
import type { ConversionDiagnostic } from '../../../bridge/records/recovery.ts'

export interface CloudConversionReport {
  /** Chat by chat, each live conversation before its history. */
  volumes: ConvertedVolume[]
  loss: ConversionLoss
  counts: { conversations: number; messages: number; historyVolumes: number; bytes: number }
  diagnostics: ConversionDiagnostic[]
  claims: {
    activeContext: 'source-window-carried' | 'source-window-carried-qualified'
    qualifications: ('without-pictures' | 'results-reordered' | 'window-calls-closed' | 'chats-excluded')[]
    transcript: 'complete' | 'partial'
    systemPrompt: 'recompiled-locally'
    perMessageProvider: 'unrecorded'
    exactContinuity: false
  }
}

export interface ConvertedVolume {
  sourceConversationId: string
  sourceTitle: string
  archiveConversationId: string
  role: 'live' | 'history'
  /** 0 for the live conversation. */
  part: number
  messages: number
  bytes: number
  firstAt: string | null
  lastAt: string | null
  label: string
}

type OfChat<Detail> = ({ conversationId: string } & Detail)[]
type MovedResults = OfChat<{ resultId: string; callId: string; inWindow: boolean }>
type Calls = OfChat<{ sourceMessageId: string; toolCallId: string }>

/** A list with a total beside it holds only the first that were met. */
export interface ConversionLoss {
  converter: string
  runtimeVersion: string
  /** What the converter generated or changed. */
  synthesized: string[]
  unconverted: OfChat<{ sourceMessageId: string | null; messageType: string; reason: string }>
  unconvertedTotal: number
  unconvertedByReason: Record<string, number>
  unconvertedByConversation: Record<string, number>
  /** `foldedInto` is absent for a refusal that became a result of its own. */
  translatedRefusals: OfChat<{
    sourceMessageId: string
    toolCallId: string
    reason: string | null
    foldedInto?: string
  }>
  translatedRefusalsTotal: number
  pictures: { policy: 'block' | 'placeholder' } & Record<
    'parts' | 'inWindow' | 'chats' | 'windowChats' | 'captured' | 'omitted' | 'unknown' | 'placeholders',
    number
  >
  /** Moved next to their call, past other entries. */
  adjacentResults: MovedResults
  adjacentResultsTotal: number
  /** Listed before their call, and placed after it. */
  reorderedResults: MovedResults
  reorderedResultsTotal: number
  reorderedWindows: number
  unansweredCalls: Calls
  unansweredCallsTotal: number
  unansweredCallsPolicy: 'block' | 'annotate'
  closedWindowCalls: Calls
  closedWindowCallsTotal: number
  windowCallsPolicy: 'block' | 'close'
  pendingWindowCalls: OfChat<{ title: string; toolCallIds: string[] }>
  incompleteWindows: OfChat<{ title: string; missing: string[] }>
  excludedChats: OfChat<{ title: string; missing: string[]; messages: number }>
  /** One of them became history only without having been chosen. */
  excludedChatsAuto: boolean
  fallbacks: boolean
  /** What the local copy lacks or does differently. */
  notes: string[]
}

const SHOWN_REASONS = 20

/** Something would make a live conversation wrong. The report is complete all the same. */
export class CloudConversionBlocked extends Error {
  readonly reasons: string[]
  readonly report: CloudConversionReport

  constructor(reasons: string[], report: CloudConversionReport) {
    const more = reasons.length > SHOWN_REASONS ? `; and ${reasons.length - SHOWN_REASONS} more` : ''
    const shown = reasons.slice(0, SHOWN_REASONS).join('; ')
    super(`These chats can't be restored as openable conversations yet: ${shown}${more}`)
    this.reasons = reasons
    this.report = report
  }
}
