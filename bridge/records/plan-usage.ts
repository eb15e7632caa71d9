// What is left of a ChatGPT plan. Times are ISO-8601 texts.

export interface GptUsageWindow {
  label: string
  /** 0 to 100. */
  usedPercent: number | null
  windowMinutes: number | null
  resetsAt: string | null
}

export interface GptSpendLimit {
  /** Both amounts as the plan states them. */
  limit: string
  used: string
  remainingPercent: number
  resetsAt: string
}

export interface GptUsageSnapshot {
  providerName: string
  fetchedAt: string
  planType: string | null
  limitReached: boolean | null
  limitReachedType: string | null
  windows: GptUsageWindow[]
  spendLimit: GptSpendLimit | null
  summary: string
}

export interface GptResetCredit {
  id: string
  resetType: string
  /** Only an "available" one can be spent. */
  status: string
  grantedAt: string
  expiresAt: string | null
  title: string | null
  description: string | null
}

export interface GptResetList {
  availableCount: number
  credits: GptResetCredit[]
  fetchedAt: string
}

export interface GptUsageError {
  code: string
  message: string
  retryAfterMs: number | null
}

export interface GptUsageReading {
  at: string
  label: string
  usedPercent: number
}

/** Usage and resets are read apart: one may be there while the other has failed. */
export interface GptUsageView {
  source: { target: 'cloud' | 'local'; providerName: string | null; where: string }
  connected: boolean
  /** Ties a reset to the connection on which this was read. */
  token: string | null
  usage: GptUsageSnapshot | null
  /** Also why the whole view is empty. */
  usageError: GptUsageError | null
  resets: GptResetList | null
  resetsError: GptUsageError | null
  /** Oldest first. */
  readings: GptUsageReading[]
}

export interface GptResetOutcome {
  outcome: 'reset' | 'already_redeemed' | 'nothing_to_reset' | 'no_credit'
  tone: 'success' | 'info' | 'warning'
  message: string
  view: GptUsageView
}
