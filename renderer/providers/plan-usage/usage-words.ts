// A plan's figures in words. ChatGPT tells what is used; the person is told what is left.

import type { GptResetCredit, GptUsageView, GptUsageWindow } from '../../../bridge/records/plan-usage.ts'
import { spendable } from '../../../bridge/services/chatgpt-plan.ts'
import { capitalized } from '../../store/capitalized.ts'
import { counted } from '../../ui/counted.ts'

const MINUTES_IN_DAY = 1440

/**
 * Stops at 0, so a plan reported at 103% used has 0 left and not -3.
 */
export const leftOf = (usedPercent: number) => Math.max(0, 100 - usedPercent)

/**
 * Null means that no figure was reported, and stays apart from 0, which means that nothing is
 * left.
 */
export const percentLeft = ({ usedPercent }: GptUsageWindow) => (usedPercent === null ? null : leftOf(usedPercent))

export const percentText = (value: number) =>
  Math.abs(value - Math.round(value)) < 0.05 ? String(Math.round(value)) : value.toFixed(1)

export function windowTitle({ label, windowMinutes: minutes }: GptUsageWindow): string {
  if (minutes === null) {
    const words = label.replaceAll('_', ' ').trim()
    return capitalized(words) || 'Limit'
  }
  // The named lengths go first: 10080 is also a whole number of days and would else come out as
  // "Every 7 days".
  if (minutes === 7 * MINUTES_IN_DAY) return 'Weekly'
  if (minutes === MINUTES_IN_DAY) return 'Daily'
  if (minutes === 60) return 'Hourly'
  if (minutes % MINUTES_IN_DAY === 0) return `Every ${minutes / MINUTES_IN_DAY} days`
  return minutes % 60 === 0 ? `Every ${minutes / 60} hours` : `Every ${Math.round(minutes)} minutes`
}

/** Rounded up: nobody is promised their plan back too early. */
export function distanceWords(from: number, to: number): string | null {
  // A date that couldn't be parsed arrives as NaN and ends here, before it can get into the words.
  if (!Number.isFinite(to - from)) return null
  if (to <= from) return 'now'
  const minutes = Math.ceil((to - from) / 60_000)
  if (minutes < 60) return `in ${counted(minutes, 'minute')}`
  // Hours are rounded up from minutes already rounded up: 59.5 minutes become 60 and so 1 hour,
  // and 2821 minutes become 48 hours and so 2 days.
  const hours = Math.ceil(minutes / 60)
  return `in ${hours < 48 ? counted(hours, 'hour') : counted(Math.ceil(hours / 24), 'day')}`
}

export const resetDistance = ({ resetsAt }: GptUsageWindow, now: number) =>
  distanceWords(now, Date.parse(resetsAt ?? ''))

/** The format is made once, and only when needed: a table has hundreds of times. */
function inFormat(options: Intl.DateTimeFormatOptions) {
  // Held by the closure, so timeWords and dateWords each keep a format of their own.
  let format: Intl.DateTimeFormat | undefined
  return (iso: string): string => {
    const time = Date.parse(iso)
    format ??= new Intl.DateTimeFormat(undefined, options)
    return Number.isNaN(time) ? iso : format.format(time)
  }
}

const TIME = { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' } as const
export const timeWords = inFormat(TIME)
export const dateWords = inFormat({ ...TIME, weekday: 'short' })

export function expiryWords(expiresAt: string | null, now: number): string | null {
  const end = Date.parse(expiresAt ?? '')
  // A missing date and an unreadable one both give null, which lets resetsLine leave the expiry
  // out.
  if (Number.isNaN(end)) return null
  return end <= now ? 'expired' : `expires ${distanceWords(now, end)}`
}

export function severityColour(usedPercent: number | null): string {
  if (usedPercent === null) return 'var(--text-2)'
  // Both limits are exclusive: 85 is still a warning, and 65 still has the accent.
  if (usedPercent > 85) return 'var(--bad)'
  return usedPercent > 65 ? 'var(--warn)' : 'var(--accent)'
}

/** The limit that will be hit first. */
export function tightestWindow(windows: GptUsageWindow[]): GptUsageWindow | null {
  // Windows without a figure drop out here. If none has one, Math.max gives -Infinity, which no
  // window matches, and the result is null.
  const most = Math.max(...windows.flatMap(({ usedPercent }) => usedPercent ?? []))
  return windows.find(({ usedPercent }) => usedPercent === most) ?? null
}

export const spendableIn = ({ resets, token }: GptUsageView, now: number): GptResetCredit[] =>
  resets && token ? spendable(resets.credits, now) : []

export function resetsLine(view: GptUsageView, now: number): string {
  if (view.resetsError) return `Resets couldn't be read: ${view.resetsError.message}`
  const resets = spendableIn(view, now)
  if (!resets[0]) return 'No resets available'
  const available = resets.length === 1 ? '1 reset available' : `${resets.length} resets available`
  // Takes the first credit as the next to expire, so the wording depends on the order in which
  // spendable returns them.
  const expiry = expiryWords(resets[0].expiresAt, now)
  return expiry ? `${available} · next ${expiry}` : available
}
