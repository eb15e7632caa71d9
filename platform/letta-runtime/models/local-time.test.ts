/*
 * Sets TZ to two zones in turn, lets `followComputersZone` take each one up, and expects the same
 * instant to be written with that zone's weekday, date, time and offset.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { followComputersZone } from '../../../ground/computers-zone.ts'
import { localTime } from './local-time.ts'

test('a companion reads the clock of the place that its person has travelled to', () => {
  // The variables go back first, so that the second call follows the restored zone and later tests
  // aren't left in New York.
  onTestFinished(() => {
    vi.unstubAllEnvs()
    followComputersZone()
  })
  for (const [zone, time] of [
    ['Europe/Vienna', '15:30 +01:00 (Europe/Vienna)'],
    ['America/New_York', '09:30 -05:00 (America/New_York)'],
  ] as const) {
    vi.stubEnv('TZ', zone)
    followComputersZone()
    expect(localTime(Date.parse('2026-12-28T14:30Z'))).toBe(`Monday 2026-12-28 ${time}`)
  }
})
