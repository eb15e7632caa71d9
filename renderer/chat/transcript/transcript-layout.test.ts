/*
 * Lays out short made-up chats and checks two promises of layOut: unchanged stretches keep their
 * identity when rows come after or before them, and its items carry the right side, day and calls.
 * The first test feeds each layout into the next, so their order matters. The second reads the
 * items of a single pass with reasoning hidden.
 */
import { expect, test } from 'vitest'
import type { ShownRow } from '../../store/rows/rows.ts'
import { layOut } from './transcript-layout.ts'

const options = { timeZone: 'UTC', showReasoning: true, showCompactions: true }
/**
 * Even numbers are the person's, odd ones the assistant's. Rows 0 to 99 fall on 1 January and 100
 * on the 2nd.
 */
const row = (n: number, text = 'Words'): ShownRow => ({
  kind: n % 2 ? 'assistant' : 'user',
  key: `${n}`,
  text,
  date: `2026-01-0${1 + Math.floor(n / 100)}T10:00:00Z`,
})
const rows = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => row(from + index))

test('what did not change stays the same object, whatever comes before and after it', () => {
  const chat = rows(50, 90)
  const before = layOut(chat, options)
  // The 40 rows fill five stretches of eight, so 90 and 91 begin a sixth and leave the five whole.
  const streamed = layOut([...chat, row(90), row(91, 'More')], options, before)
  expect(streamed.slice(0, before.length)).toEqual(before)
  expect(before.every((stretch, at) => stretch === streamed[at])).toBe(true)
  const longer = layOut([...rows(30, 50), ...chat, row(90), row(91, 'More words')], options, streamed)
  // The first row no longer begins a day.
  expect(streamed.slice(1, -1).every(stretch => longer.includes(stretch))).toBe(true)
  expect(longer.at(-1)!.key).toBe(streamed.at(-1)!.key)
  // Rows 30 to 91, each once and in order.
  expect(longer.flatMap(({ items }) => items.flatMap(({ rows }) => rows.map(({ key }) => Number(key))))).toEqual(
    Array.from({ length: 62 }, (_, index) => 30 + index),
  )
})

test('days, sides and runs are told apart, and hidden rows take no place', () => {
  const thought = (key: string): ShownRow => ({ kind: 'reasoning', key, text: 'Hm' })
  const call = (key: string): ShownRow => ({
    kind: 'tool_call',
    key,
    toolCallId: key,
    toolName: 'Read',
    toolInput: {},
    status: 'complete',
  })
  const chat = [
    row(98),
    thought('t'),
    ...['a', 'b'].map(call),
    thought('u'),
    ...['c', 'd'].map(call),
    row(99),
    row(100),
    row(101),
  ]
  const seen = layOut(chat, { ...options, showReasoning: false }).flatMap(({ items }) => items)
  // The hidden thought between b and c doesn't split the run.
  expect(seen[1]!.rows.map(({ key }) => key)).toEqual(['a', 'b', 'c', 'd'])
  expect(seen.map(({ rows, tools, apart, day }) => [rows[0]!.key, tools?.length ?? 0, apart, day])).toEqual([
    ['98', 0, true, '2026-01-01'],
    ['a', 4, true, undefined],
    ['99', 0, false, undefined],
    ['100', 0, true, '2026-01-02'],
    ['101', 0, true, undefined],
  ])
})
