/*
 * Checks the plain functions behind the transcript, without rendering anything: how rows are
 * grouped into runs and summed up, and how timestamps become days, labels and spans. Small
 * builders make rows with just the fields these functions need. Where a result depends on the time
 * zone, the zone is passed in, so that the machine's own doesn't matter.
 */
import { expect, test } from 'vitest'
import type { ShownRow, ToolRow } from '../../store/rows/rows.ts'
import { segmentRows, summarizeRun } from '../tool-calls/tool-runs.ts'
import { dayStarts, historySpan, timestampDate, timestampLabels, transcriptDayLabel } from './transcript-dates.ts'

/**
 * The name serves as the key too, so repeated calls share one.
 */
const tool = (toolName: string, toolInput = {}) =>
  ({ kind: 'tool_call', key: toolName, toolName, toolInput }) as ToolRow
const said = (kind: 'user' | 'assistant' | 'reasoning', date?: string): ShownRow => ({
  kind,
  key: date ?? kind,
  text: '',
  date,
})

test('four routine calls in a row make a run, with the thoughts between them', () => {
  const thought = said('reasoning')
  const read = tool('Read')
  // A run becomes its first and last index, both included; a row on its own becomes its index.
  const shape = (rows: ShownRow[]) =>
    segmentRows(rows).map(segment => (segment.kind === 'run' ? [segment.start, segment.end] : segment.index))
  // Four rows, but three calls: the thought doesn't count towards the four.
  expect(shape([read, read, thought, read])).toEqual([0, 1, 2, 3])
  // The run reaches from the first call at 1 to the last at 5, with the thought at 3 inside.
  // Thoughts before and after it stay on their own.
  expect(shape([thought, read, read, thought, read, read, thought, thought])).toEqual([0, [1, 5], 6, 7])
  for (const between of [
    tool('send_gif'),
    tool('my_TTS'),
    said('assistant'),
    tool('MessageChannel', { message: 'x' }),
  ]) {
    // Whatever stands at 3 breaks the row of calls: three before it are too few, the four after it
    // make a run.
    expect(shape([read, read, read, between, read, read, read, read])).toEqual([0, 1, 2, 3, [4, 7]])
  }
})

test('a run says first what happened most', () => {
  const run = (...names: string[]) => summarizeRun(names.map(name => tool(name)))
  expect(run('Read', 'Read', 'Read', 'Read', 'Read')).toBe('Read 5 files')
  expect(run('Read', 'Bash', 'Read', 'Bash')).toBe('Used 4 tools · read 2 files, ran 2 commands')
  // Equal counts keep the order in which they first came, and what goes beyond three kinds becomes
  // "…".
  expect(run('Bash', 'obsidian_search', 'obsidian_search', 'Edit', 'Read')).toBe(
    'Used 5 tools · searched your notes (2×), ran a command, edited a file, …',
  )
})

test('only a complete timestamp that exists gives a time', () => {
  const good = ['2024-02-29T10:00:00Z', '2024-02-29t23:59:59.5+02:00']
  // In turn: a day that doesn't exist, hour 24, second 60, a space for the T, no offset, and
  // nothing at all.
  const bad = [
    '2023-02-29T10:00:00Z',
    '2024-03-01T24:00:00Z',
    '2024-03-01T10:00:60Z',
    '2024-03-01 10:00:00Z',
    '2024-03-01T10:00:00',
    '',
    undefined,
  ]
  expect(good.map(value => timestampDate(value)?.toISOString())).toEqual([
    '2024-02-29T10:00:00.000Z',
    '2024-02-29T21:59:59.500Z',
  ])
  expect(bad.map(timestampDate)).toEqual(bad.map(() => null))
  expect(timestampLabels(good[0], 'Europe/Berlin', 'en-GB')).toEqual({
    dateTime: '2024-02-29T10:00:00.000Z',
    short: '11:00',
    precise: '29 February 2024 at 11:00:00 GMT+01:00',
  })
})

test('a new day begins at midnight where the person is', () => {
  // In Berlin, 22:30Z is 23:30 on the 4th and 23:10Z is 00:10 on the 5th. In UTC the 5th begins
  // with the message of 08:00.
  const rows = [
    said('assistant', '2024-03-04T22:30:00Z'),
    tool('Read'),
    said('user', '2024-03-04T23:10:00Z'),
    said('assistant', '2024-03-05T08:00:00Z'),
    said('user'),
  ]
  expect([...dayStarts(rows, 'Europe/Berlin').values()]).toEqual(['2024-03-04', '2024-03-05'])
  expect([...dayStarts(rows, 'UTC').values()]).toEqual(['2024-03-04', '2024-03-05'])
  // Already 00:30 on the 5th in Berlin, hence "Today" for the 5th. The year is written where it
  // differs from the present one.
  const now = Date.parse('2024-03-04T23:30:00Z')
  const label = (day: string) => transcriptDayLabel(day, now, 'Europe/Berlin', 'en-US')
  expect(['2024-03-05', '2024-03-04', '2024-01-02', '2023-12-31'].map(label)).toEqual([
    'Today',
    'Yesterday',
    'January 2',
    'December 31, 2023',
  ])
})

test('a volume of history tells from when to when it reaches', () => {
  const span = (firstAt: string | null, lastAt: string | null) =>
    historySpan({ history: { of: 'c', part: 1, firstAt, lastAt } } as never)
  expect(span(null, '2024-03-04T12:00:00Z')).toBe('Undated')
  // An end that can't be read gives the same as an end on the day of the start.
  expect(span('2024-03-04T12:00:00Z', 'soon')).toBe(span('2024-03-04T12:00:00Z', '2024-03-04T12:05:00Z'))
  expect(span('2024-03-04T12:00:00Z', '2024-03-09T12:00:00Z')).toContain(' – ')
})
