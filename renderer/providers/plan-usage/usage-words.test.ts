/*
 * Checks the wording helpers and the chart's geometry on plain values, without rendering, mostly
 * at the points where a rounding or a threshold tips over.
 */
import { expect, test } from 'vitest'
import { chartGeometry, nearestPoint } from './chart-geometry.ts'
import { sampleWindow } from './sample-plan.fixture.ts'
import { distanceWords, percentText, severityColour, tightestWindow, windowTitle } from './usage-words.ts'

test('limits, distances and percents in words', () => {
  const titles = [10_080, 1440, 60, 2880, 300, 90.5, null].map(windowMinutes =>
    windowTitle(sampleWindow({ label: '_code_review', windowMinutes })),
  )
  expect(titles).toEqual([
    'Weekly',
    'Daily',
    'Hourly',
    'Every 2 days',
    'Every 5 hours',
    'Every 91 minutes',
    'Code review',
  ])
  // The factor turns minutes into the milliseconds the function takes. 47 hours and 1 minute round
  // up to 48 hours, which is where days begin.
  const distances = [-1, 0.5, 59.5, 61, 47 * 60 + 1, Number.NaN].map(minutes => distanceWords(0, minutes * 60_000))
  expect(distances).toEqual(['now', 'in 1 minute', 'in 1 hour', 'in 2 hours', 'in 2 days', null])
  expect([99.97, 42.94, 0].map(percentText)).toEqual(['100', '42.9', '0'])
  expect([65, 66, 85, 86].map(severityColour)).toEqual(['var(--accent)', 'var(--warn)', 'var(--warn)', 'var(--bad)'])
  const windows = [null, 0, 0].map(usedPercent => sampleWindow({ usedPercent }))
  // The two zeros tie, so the first must come back as the same object; an unreported percentage
  // doesn't count as a zero.
  expect(tightestWindow(windows)).toBe(windows[1])
  expect(tightestWindow(windows.slice(0, 1))).toBeNull()
})

test('the chart draws what is left, over the time of its own readings', () => {
  const reading = (hour: number, usedPercent: number, label = 'a') => ({
    at: `2026-01-01T0${hour}:00Z`,
    label,
    usedPercent,
  })
  const points = chartGeometry([reading(5, 100), reading(1, 0), reading(2, 25), reading(9, 0, 'b')], 'a')!
  // Four hours span 420 units, so one hour in is 105. 25% used lies at 8 + 25 * 0.8 = 28.
  expect(points.map(({ x, y }) => `${x},${y}`)).toEqual(['0,8', '105,28', '420,88'])
  expect(nearestPoint(points, 52.5)).toBe(points[0])
  expect(chartGeometry([reading(1, 0), reading(1, 9)], 'a')!.map(({ x }) => x)).toEqual([420, 420])
  expect(chartGeometry([reading(1, 0), { ...reading(1, 9), at: 'never' }], 'a')).toBeNull()
})
