/*
 * Checks the wording of a companion's current doing: the line, the detail behind it, the key that
 * tells one doing from the next, and the time label. Seconds and offset are passed in as plain
 * numbers and no clock runs, so a rotating phrase follows from arithmetic alone. Small helpers
 * build the rows and activities that go straight into the functions under test.
 */
import { expect, test } from 'vitest'
import type { ActivityPhase } from '../../../bridge/records/chat.ts'
import type { ShownRow } from '../../store/rows/rows.ts'
import { activityKey, describeActivity, elapsedLabel, firstClause } from './activity-wording.ts'

/**
 * Without `done` the spread of `false` adds nothing, so the row has no `result`. That absence, not
 * `status`, is what makes a tool count as running.
 */
const call = (toolName: string, toolInput = {}, done = false): ShownRow => ({
  kind: 'tool_call',
  key: toolName,
  toolCallId: toolName,
  toolName,
  toolInput,
  status: done ? 'complete' : 'running',
  ...(done && { result: { content: '', isError: false } }),
})
const say = (phase: ActivityPhase, seconds = 0, rows: ShownRow[] = [], offset = 0) =>
  describeActivity({ label: 'Running tool', phase }, rows, seconds, offset)
const words = (label: string) => describeActivity({ label }, [], 0, 0)

test('what the main process reports is told in friendlier words, and the rest on demand', () => {
  expect(say('thinking').text).toBe('Thinking…')
  expect(say('thinking', 7).text).toBe('Mulling it over…')
  // 39 seconds are 5 full turns of 7; with the offset that is 12, and 12 % 8 phrases gives index
  // 4.
  expect(say('thinking', 39, [], 7).text).toBe('Pondering…')
  // From 40 seconds on the longer list takes over: 5 % 5 starts it at its first phrase, and 42
  // seconds give 6 % 5, its second.
  expect(say('thinking', 40).text).toBe("Still thinking… this one's chewy")
  expect(say('thinking', 42).text).toBe('Deep in it…')
  expect(say('writing', 700).text).toBe('Writing…')
  expect(describeActivity({ label: 'Retrying (2/3)', phase: 'retry' }, [], 0, 0)).toEqual({
    text: 'Retrying (2/3)…',
    detail: undefined,
  })
  const waiting = 'Waiting for the current destination; approvals and Stop are available there'
  expect(words(waiting)).toEqual({ text: 'Waiting for the current destination…', detail: waiting })
  expect(words('Ready?')).toEqual({ text: 'Ready?', detail: null })
  expect(describeActivity({ label: 'Anything', phase: 'question', detail: 'Why' }, [], 0, 0)).toEqual({
    text: 'Waiting for your answer…',
    detail: 'Why',
  })
})

test('a long label is cut between words, and a leading full stop ends nothing', () => {
  const words = 'abcdefghi '.repeat(10).trim()
  // The last blank at or before position 72 is at 69, so the seventh word stays whole. The
  // unbroken text below has no blank and is cut at 72.
  expect(firstClause(words)).toBe(`${words.slice(0, 69)}…`)
  expect(firstClause('x'.repeat(80))).toBe(`${'x'.repeat(72)}…`)
  expect(firstClause('.gitignore is read')).toBe('.gitignore is read')
  expect(firstClause('Version 1.2 is here. More.')).toBe('Version 1.2 is here')
})

test.each([
  ['get_weather', {}, 'Checking the weather…'],
  ['MessageChannel', { channel: 'telegram' }, 'Sending a message on telegram…'],
  ['message_channel', {}, 'Sending a message…'],
  ['memory_replace', {}, 'Rummaging through memory…'],
  ['mcp__eleven__text_to_speech', {}, 'Finding its voice…'],
  ['display_table', {}, 'Sorting out the music…'],
  ['mcp__github__create_issue', {}, 'Talking to github…'],
  ['getCurrentTime', {}, 'Using get current time…'],
  ['__', {}, 'Working on it…'],
])('while %s runs, the line says so', (name, input, text) => {
  expect(say('tool', 0, [call(name, input)]).text).toBe(text)
})

test('a tool that is done is no longer told of, and the next one counts anew', () => {
  const done = [call('get_weather', {}, true)]
  expect(say('tool', 0, done).text).toBe('Working on it…')
  expect(describeActivity({ label: 'Running command', phase: 'tool' }, done, 0, 0).text).toBe('Running a command…')
  expect(say('tool', 7, [call('get_weather')]).text).toBe('Still checking the weather…')
  const key = (rows: ShownRow[]) => activityKey({ label: 'Running tool', phase: 'tool' }, rows)
  // A finished call leaves the name empty, so the key changes when a tool ends as well as when
  // another begins.
  expect([key([call('Read')]), key([call('Bash')]), key(done)]).toEqual(['tool:Read', 'tool:Bash', 'tool:'])
})

test('the time shows from the third second on', () => {
  expect([2, 3, 59, 60, 600].map(elapsedLabel)).toEqual([undefined, '3s', '59s', '1m 00s', '10m 00s'])
})
