/*
 * Runs the store of usage readings against real files and checks what it keeps, what it drops and
 * what a damaged or blocked file costs. Readings go in through the public methods and are judged
 * from the answers of the store, from a second store on the same path, or from the JSON itself.
 * The steps within a test build on one another, so their order matters.
 */
import { mkdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { mediaFolder } from '../../tools/media-folder.fixture.ts'
import { UsageReadings } from './usage-readings.ts'

const at = (minute: number) => new Date(minute * 60_000).toISOString()
const snapshot = (minute: number, used: Record<string, number | null>) => ({
  fetchedAt: at(minute),
  windows: Object.entries(used).map(([label, usedPercent]) => ({
    label,
    usedPercent,
    windowMinutes: null,
    resetsAt: null,
  })),
})

/**
 * Text is written as it stands, so that broken JSON can be tried. Without content there may be no
 * file yet, which the store takes for an empty history.
 */
function kept(content?: unknown) {
  const path = join(mediaFolder().folder, 'readings.json')
  if (content) writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
  return { path, readings: new UsageReadings(path), file: () => JSON.parse(readFileSync(path, 'utf8')) }
}

test('each limit keeps its last 240 readings, each once, and the six histories read last stay', () => {
  const { readings, path, file } = kept()
  readings.recordGptUsageReading('a#0', snapshot(0, { day: 1, week: 2, unknown: null }))
  // The same time, scope and labels add nothing, and "unknown" was left out because its percentage
  // is null, so two readings remain.
  readings.recordGptUsageReading('a#0', snapshot(0, { day: 1, week: 2 }))
  expect(readings.gptUsageReadings('a#0')).toHaveLength(2)
  for (let minute = 1; minute <= 240; minute++) readings.recordGptUsageReading('a#0', snapshot(minute, { day: 5 }))
  const history = new UsageReadings(path).gptUsageReadings('a#0')
  // The limit holds for each label: "day" had 241 readings and loses minute 0, "week" keeps its
  // only one, and 240 + 1 = 241.
  expect(history).toHaveLength(241)
  expect(history.slice(0, 2)).toEqual([
    { at: at(0), label: 'week', usedPercent: 2 },
    { at: at(1), label: 'day', usedPercent: 5 },
  ])

  readings.retireReadingScope('a')
  // The first call moved the key on to a#1, which has no readings, so this one leaves the epoch at
  // 1.
  readings.retireReadingScope('a')
  readings.noteProviderConnectionChange('openai')
  readings.noteProviderConnectionChange('account:1', 'openai-codex')
  expect(file()).toMatchObject({ epochs: { a: 1 }, era: 1 })
  expect(readings.gptUsageReadings(readings.readingScope('a'))).toEqual([])
  // The seventh history pushes out a#0, whose latest reading is from minute 240, and the epoch of
  // "a" goes with it.
  for (const key of 'bcdefg') readings.recordGptUsageReading(`${key}#0`, snapshot(300, { day: 1 }))
  expect([file().readings.length, file().epochs, file().era]).toEqual([6, {}, 1])
})

const row = { scope: 'a#0', label: 'day', at: at(1), usedPercent: 3 }

test.each([
  [{ readings: [row, { ...row, at: 'never' }, { ...row, usedPercent: '3' }, null], epochs: { a: 1.5 }, era: -3 }, 1, 0],
  [{ readings: null, era: 2 }, 0, 2],
  [{ readings: {}, era: 2 }, 0, 0],
  ['{"readings": [', 0, 0],
])('of a damaged file the sound parts count: %j', (content, count, era) => {
  const { readings } = kept(content)
  // An epoch of 1.5 is no count and is dropped, so the scope falls back to a#0, where the one
  // sound row is.
  expect(readings.gptUsageReadings(readings.readingScope('a'))).toHaveLength(count)
  expect(readings.chatGptConnectionEra()).toBe(era)
})

test("a file that can't be read for now is not saved over, and one that can't be saved costs only the reading", () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warned.mockRestore())
  const { readings, path } = kept({ readings: [row], era: 4 })
  // The constructor reads nothing, so the store first meets the folder put here, and EISDIR
  // doesn't count as a missing file.
  renameSync(path, `${path}.aside`)
  mkdirSync(path)
  readings.recordGptUsageReading('a#0', snapshot(2, { day: 9 }))
  expect(warned).toHaveBeenCalledWith(expect.stringMatching(/^\[gpt-usage\] couldn't keep this reading: EISDIR.*read/))
  // The failed read isn't held: the era is 0 only until the file is back, then 4.
  expect(readings.chatGptConnectionEra()).toBe(0)
  rmdirSync(path)
  renameSync(`${path}.aside`, path)
  expect(readings.chatGptConnectionEra()).toBe(4)

  // A folder under the temporary name stops the write. The held state changes only after the
  // rename, so minute 2 is missing from memory too.
  mkdirSync(`${path}.tmp`)
  readings.recordGptUsageReading('a#0', snapshot(2, { day: 9 }))
  expect(readings.gptUsageReadings('a#0')).toEqual([{ at: at(1), label: 'day', usedPercent: 3 }])
})
