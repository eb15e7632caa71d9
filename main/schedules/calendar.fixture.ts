// A calendar in a folder of its own, on a clock that the test moves.
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import type { CalendarEventInput } from '../../bridge/requests/calendar.ts'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { Calendar } from './calendar/calendar.ts'
import { CalendarFile, type CalendarStore } from './calendar/calendar-file.ts'

/** Puts the computer into a zone until the test ends. */
export function liveIn(zone: string): void {
  vi.stubEnv('TZ', zone)
  onTestFinished(() => void vi.unstubAllEnvs())
}

/** The computer stands in Berlin, where the clocks go back on 25 October 2026. */
export function calendarFixture(now = '2026-10-14T10:00') {
  liveIn('Europe/Berlin')
  const folder = temporaryFolder()
  const path = join(folder, 'calendar.json')
  const clock = new ManualClock(Date.parse(now))

  /** As after a restart. */
  function open() {
    const file = new CalendarFile(path, clock)
    const calendar = new Calendar(file, clock)
    const add = (title: string, start: string, more: Partial<CalendarEventInput> = {}) =>
      calendar.saveEvent({ title, start, ...more }, 'person')
    const titles = (from = '2000-01-01T00:00', to = '2100-01-01T00:00') =>
      calendar.listOccurrences(Date.parse(from), Date.parse(to)).map(({ title }) => title)
    return { file, calendar, add, titles }
  }

  return {
    ...open(),
    open,
    folder,
    path,
    clock,
    written: (): CalendarStore => JSON.parse(readFileSync(path, 'utf8')),
    /** Makes every write fail; gives back what makes room again. */
    fillDisk() {
      mkdirSync(`${path}.tmp`)
      return () => rmSync(`${path}.tmp`, { recursive: true })
    },
  }
}
