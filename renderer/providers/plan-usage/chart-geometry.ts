/*
 * Turns the readings of one limit into points of a fixed 420 by 96 drawing and finds the point
 * nearest to the pointer. Time sets x and percent left sets y, in drawing units rather than screen
 * pixels.
 */
import type { GptUsageReading } from '../../../bridge/records/plan-usage.ts'
import { leftOf } from './usage-words.ts'

export const CHART = { width: 420, height: 96, padTop: 8, padBottom: 8 }

export interface ChartPoint {
  x: number
  y: number
  left: number
  at: string
}

/**
 * SVG's y grows downwards: 100 left gives 8, 50 gives 48 and 0 gives 88.
 */
export const heightOf = (left: number) =>
  CHART.padTop + (CHART.height - CHART.padTop - CHART.padBottom) * (1 - left / 100)

/** From the first reading at the left edge to the last at the right one; null until there are two. */
export function chartGeometry(readings: GptUsageReading[], label: string): ChartPoint[] | null {
  // Readings whose date can't be parsed are dropped before the count, as NaN would spoil the sort
  // and the span.
  const timed = readings
    .filter(reading => reading.label === label)
    .map(({ at, usedPercent }) => ({ at, time: Date.parse(at), left: leftOf(usedPercent) }))
    .filter(({ time }) => !Number.isNaN(time))
    .sort((a, b) => a.time - b.time)
  if (timed.length < 2) return null
  const first = timed[0]!.time
  const span = timed.at(-1)!.time - first
  // When all times are equal the span is 0, and the points go to the right edge instead of being
  // divided by zero.
  return timed.map(({ at, time, left }) => ({
    x: span === 0 ? CHART.width : ((time - first) / span) * CHART.width,
    y: heightOf(left),
    left,
    at,
  }))
}

/**
 * On a tie the earlier point wins. The list must not be empty, or reduce throws.
 */
export const nearestPoint = (points: ChartPoint[], x: number) =>
  points.reduce((best, point) => (Math.abs(point.x - x) < Math.abs(best.x - x) ? point : best))
