/*
 * Draws one usage window as a title, a figure, a bar and a reset date. The row picks the colour by
 * what is used and hands it to the bar, whose width comes from what is left. At 90% used, the bar
 * fills a tenth of its track in the worst colour.
 */
import type { GptUsageWindow } from '../../../bridge/records/plan-usage.ts'
import { dateWords, percentLeft, percentText, resetDistance, severityColour, windowTitle } from './usage-words.ts'

/** One limit of the plan. */
export function WindowRow({ quota, now }: { quota: GptUsageWindow; now: number }) {
  const left = percentLeft(quota)
  const distance = resetDistance(quota, now)
  const colour = severityColour(quota.usedPercent)
  return (
    <div className="flex flex-col gap-1">
      <div className="flex flex-wrap justify-between gap-x-3">
        <span className="font-medium">{windowTitle(quota)}</span>
        <span className="text-quiet tabular-nums">
          {left === null
            ? 'No percentage reported'
            : `${percentText(left)}% left${distance ? ` · resets ${distance}` : ''}`}
        </span>
      </div>
      <WindowBar quota={quota} fill={colour} track={`color-mix(in oklab, ${colour} 16%, var(--surface))`} />
      {quota.resetsAt && <p className="text-hint text-xs">Resets {dateWords(quota.resetsAt)}</p>}
    </div>
  )
}

/** Filled with what is left. */
export function WindowBar({ quota, fill, track }: { quota: GptUsageWindow; fill: string; track: string }) {
  // Null and 0 both leave the track empty, and within the bar only the label tells them apart. A
  // trace such as 0.4 is drawn 1% wide, so that it can still be seen.
  const left = percentLeft(quota)
  return (
    <div
      role="img"
      aria-label={`${windowTitle(quota)}: ${left === null ? 'no percentage reported' : `${percentText(left)}% left`}`}
      className="h-1.5 overflow-hidden rounded-full"
      style={{ background: track }}
    >
      {left ? (
        <div className="h-full rounded-full" style={{ width: `${Math.max(1, left)}%`, background: fill }} />
      ) : null}
    </div>
  )
}
