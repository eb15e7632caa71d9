/*
 * Builds sample plan data for tests. Each builder begins with a complete record and lays the given
 * changes over it one level deep, so a changed `usage` replaces the whole object. Times are
 * counted from the moment of the call.
 */
import type { GptResetCredit, GptUsageView, GptUsageWindow } from '../../../bridge/records/plan-usage.ts'
import type { ProviderSummary } from '../../../bridge/records/providers.ts'

/**
 * Negative hours lie in the past: -1 gives an hour ago.
 */
export const inHours = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString()

/**
 * With 40 used, 60 percent is left.
 */
export const sampleWindow = (change: Partial<GptUsageWindow> = {}): GptUsageWindow => ({
  label: 'primary',
  usedPercent: 40,
  windowMinutes: 300,
  resetsAt: null,
  ...change,
})

/**
 * The id doubles as the title, so a row can be recognised by its text. Without arguments the reset
 * is available and has no expiry.
 */
export const sampleReset = (id: string, expiresAt: string | null = null, status = 'available'): GptResetCredit => ({
  id,
  resetType: 'rate_limit',
  status,
  grantedAt: inHours(-1),
  expiresAt,
  title: id,
  description: null,
})

/** 60 % of five hours and 20 % of the week are left. */
export const sampleView = (change: Partial<GptUsageView> = {}, credits = [sampleReset('one')]): GptUsageView => ({
  source: { target: 'local', providerName: 'openai-codex', where: 'connected on this computer' },
  connected: true,
  token: 'a'.repeat(32),
  usage: {
    providerName: 'openai-codex',
    fetchedAt: inHours(0),
    planType: 'plus',
    limitReached: false,
    limitReachedType: null,
    windows: [
      sampleWindow(),
      sampleWindow({ label: 'week', usedPercent: 80, windowMinutes: 10_080, resetsAt: inHours(3) }),
    ],
    spendLimit: null,
    summary: '',
  },
  usageError: null,
  resets: { availableCount: credits.length, credits, fetchedAt: inHours(0) },
  resetsError: null,
  readings: [],
  ...change,
})

/**
 * Its connection has the same provider name as the source in `sampleView`, so the two can be used
 * together.
 */
export const planProvider: ProviderSummary = {
  id: 'account:1',
  name: 'ChatGPT',
  description: '',
  oauth: true,
  fields: [],
  authMethods: [],
  connections: [{ name: 'openai-codex', authType: 'oauth', baseUrl: null }],
}
