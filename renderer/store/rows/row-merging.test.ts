/*
 * Checks how streamed rows, history pages and rows shown at once are joined into one list. Much
 * rests on object identity: `toBe` asserts that an unchanged row or list is the very same object,
 * which `toEqual` wouldn't notice. The history table compares texts alone, so its cases show order
 * and survival, not identity.
 */
import { expect, test } from 'vitest'
import { historyConnects, mergeHistory, optimisticUserRow, prependHistory, upsertRows } from './row-merging.ts'
import type { ShownRow } from './rows.ts'

const said = (key: string, text = key, more: Partial<ShownRow> = {}) =>
  ({ kind: 'assistant', key, text, ...more }) as ShownRow
const user = (key: string, otid: string, more: Partial<ShownRow> = {}) =>
  ({ kind: 'user', key, text: key, otid, ...more }) as ShownRow
/**
 * The input is a new nested object on each call, so two rows made alike are equal but never the
 * same; only a deep comparison can keep the held one.
 */
const tool = (key: string, result?: string) =>
  ({
    kind: 'tool_call',
    key,
    toolCallId: key,
    toolName: 'Read',
    toolInput: { path: ['a'] },
    status: result ? 'complete' : 'running',
    ...(result && { result: { content: result, isError: false } }),
  }) as ShownRow

const texts = (rows: ShownRow[]) => rows.map(row => ('text' in row ? row.text : row.key))

test('a streamed row takes the place of its earlier copies, and the others stay the same objects', () => {
  const before = [said('a'), said('b', 'Hel'), tool('t')]
  // 'c' comes twice in one batch: the second copy must find the position that the first has just
  // been given, or it would be added again.
  const after = upsertRows(before, [said('b', 'Hello'), tool('t'), said('c', 'x'), said('c', 'xy')])
  expect(texts(after)).toEqual(['a', 'Hello', 't', 'xy'])
  expect(after[0]).toBe(before[0])
  expect(after[2]).toBe(before[2])
  expect(texts(before)).toEqual(['a', 'Hel', 't'])
  expect(upsertRows(after, [said('a')])).toBe(after)
})

test('two lists that grew out of one do not mix', () => {
  const root = upsertRows([said('a')], [said('b')])
  expect(texts(upsertRows(root, [said('c', 'left')]))).toEqual(['a', 'b', 'left'])
  // The first call handed the root's index on to its own list, with 'c' at 2. Were that index
  // still used here, 'd' would be put at 2 and then overwritten by 'c'.
  expect(texts(upsertRows(root, [said('d'), said('c', 'right')]))).toEqual(['a', 'b', 'd', 'right'])
})

test('the real message takes the place and the date of the one shown at once', () => {
  const shown = optimisticUserRow('Hi', 'o1', 0)
  const [row] = upsertRows([shown], [user('message-1', 'o1')])
  // The real row has no date of its own and takes the held one; the `optimistic` mark goes with
  // the row that it replaces.
  expect(row).toEqual({ kind: 'user', key: 'message-1', text: 'message-1', otid: 'o1', date: shown.date })
})

test('a result stays when a late copy of its call comes without it', () => {
  const shown = [tool('t', 'found')]
  expect(upsertRows(shown, [tool('t')])).toBe(shown)
  expect(mergeHistory([tool('t')], shown)).toBe(shown)
  expect(upsertRows([tool('t')], [tool('t', 'found')])).toEqual([tool('t', 'found')])
})

test('a call between two pages is whole, and stands where it was made', () => {
  // What a page holds when it has the result of a call but not the call itself: no name and no
  // input.
  const nameless = { ...tool('t', 'found'), toolName: '?', toolInput: {} } as ShownRow
  const whole = tool('t', 'found')
  const older = [said('a'), tool('t'), said('b')]
  expect(prependHistory(older, [nameless, said('c')])).toEqual([said('a'), whole, said('b'), said('c')])
  expect(upsertRows(older, [nameless, said('c')])).toEqual([said('a'), whole, said('b'), said('c')])
  const shown = [whole, said('c')]
  expect(mergeHistory([nameless, said('c')], shown)).toBe(shown)
})

const pending = optimisticUserRow('pending', 'o9', 0)
const summary = (key: string): ShownRow => ({ kind: 'compaction', key, summary: '' })
// Each case gives the page, the rows on screen and the expected texts. In the first, the overlap
// runs from 'b' to 'd': 'a' and 'e' lie outside and stay, while 'x' lies inside, isn't in the page
// and goes. In the summary case 'c', at position 5, is the first row on screen other than a
// question that the page has too. So 'b' and 'b2' before it stay, while 'x' after it and the older
// summary go.
test.each([
  [
    'the stretch that the page covers is the page',
    ['b', 'c', 'd'],
    ['a', 'b', 'x', 'd', 'e'],
    ['a', 'b', 'c', 'd', 'e'],
  ],
  ['an empty page changes nothing', [], ['a'], ['a']],
  [
    'a page without overlap replaces all but a message on its way',
    ['y', 'z'],
    ['a', 'b', pending],
    ['y', 'z', 'pending'],
  ],
  [
    'a message that never arrived stays between later ones',
    ['b', 'c'],
    ['a', 'b', 'x', pending, 'c'],
    ['a', 'b', 'pending', 'c'],
  ],
  [
    'the first steps of a reply stay when a summary has taken them from behind their question',
    [user('q', 'o1'), 'c', summary('s2'), 'd'],
    ['a', user('q', 'o1'), 'b', summary('s1'), 'b2', 'c', 'x', summary('s2'), 'd'],
    ['a', 'q', 'b', 'b2', 'c', 's2', 'd'],
  ],
  ['the first page fills an empty chat', ['a', 'b'], [], ['a', 'b']],
])('history: %s', (_, page, current, expected) => {
  const rows = (list: (string | ShownRow)[]) => list.map(row => (typeof row === 'string' ? said(row) : row))
  expect(texts(mergeHistory(rows(page), rows(current)))).toEqual(expected)
})

test('a page that holds nothing new leaves the list as it is', () => {
  const shown = [said('a'), tool('t', 'found'), pending, user('u', 'o1')]
  // The clone shares no object with the list on screen, so the same list can come back only if
  // rows are compared by value. The pending message is left out of the page and must still hold
  // its place after the tool call.
  expect(mergeHistory(structuredClone(shown.filter(row => row !== pending)), shown)).toBe(shown)
})

test('older rows go before the ones on screen, each once', () => {
  // Of a row in both lists, the copy on screen wins.
  expect(texts(prependHistory([said('a'), said('b')], [said('b', 'newer'), said('c')]))).toEqual(['a', 'newer', 'c'])
  expect(historyConnects([said('a')], [said('b')])).toBe(false)
  // The keys differ, but the shared `otid` makes them one message.
  expect(historyConnects([user('k1', 'o1')], [user('k2', 'o1')])).toBe(true)
  expect(historyConnects([], [said('b')])).toBe(true)
})
