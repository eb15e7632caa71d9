/*
 * Checks how message records become rows of a chat, and how a stored page is joined with the rows
 * of a reply in progress. Small builders make the records, and project takes them oldest first, so
 * that each test reads in the order of the chat. No backend takes part: the tests of merging hand
 * projected rows straight to mergeHistory.
 */
import { expect, test } from 'vitest'
import type { MessageRecord } from '#letta-client'
import { MAY_STAY_QUIET } from '../../../ground/marks/schedule-message.ts'
import { mergeHistory, projectHistory } from './chat-rows.ts'

const date = '2026-01-02T03:04:05+00:00'
const said = (id: string, content: string): MessageRecord => ({ id, message_type: 'user_message', content, date })
const called = (id: string): MessageRecord => ({
  id: `call-${id}`,
  message_type: 'approval_request_message',
  tool_call: { name: 'Bash', tool_call_id: id, arguments: '{"command":"ls"}' },
})
const answered = (fields: object): MessageRecord => ({
  id: 'answer',
  message_type: 'approval_response_message',
  ...fields,
})
const returned = (id: string, tool_return: string): MessageRecord => ({
  id: `return-${id}`,
  message_type: 'tool_return_message',
  tool_call_id: id,
  tool_return,
  status: 'success',
})
/**
 * projectHistory expects the newest record first, so the list is turned round here.
 */
const project = (...oldestFirst: MessageRecord[]) => projectHistory(oldestFirst.toReversed())

test('what was summarised stands between the older and the newer messages', () => {
  const summary = { id: 's', message_type: 'summary_message', summary: 'They met.' }
  expect(project(said('a', 'Old'), summary, said('b', 'New'))).toMatchObject([
    { kind: 'user', text: 'Old', date },
    { kind: 'compaction', key: 'compaction:s', summary: 'They met.' },
    { kind: 'user', text: 'New' },
  ])
  // Without an id the key falls back on the number of rows before it, here 0, and a missing
  // summary becomes an empty text.
  expect(project({ message_type: 'summary_message' })).toEqual([
    { kind: 'compaction', key: 'compaction:0', summary: '' },
  ])
})

test('a tool that was not allowed shows as denied, unless it has a result', () => {
  const denied = { status: 'complete', result: { content: 'Denied', isError: true } }
  // A refusal comes in three shapes: in a list with approve false, on the message itself, or in a
  // list with the status error. Call b is answered in none of them and has to stay running.
  for (const answer of [
    { approvals: [{ type: 'approval', tool_call_id: 'a', approve: false }] },
    { tool_call_id: 'a', approve: false },
    { approvals: [{ tool_call_id: 'a', status: 'error' }] },
  ]) {
    expect(project(called('a'), called('b'), answered(answer))).toMatchObject([denied, { status: 'running' }])
  }
  const [row] = project(called('a'), answered({ tool_call_id: 'a', approve: false }), returned('a', 'Done after all'))
  expect(row).toMatchObject({ result: { content: 'Done after all' } })
})

test("the runtime's reminders are no part of a message", () => {
  const reminder = '<system-reminder>Two\nlines</system-reminder>\n\n'
  // Message b is nothing but a reminder. Its text is empty once that is removed, and rows without
  // text are dropped, so two messages give one row.
  expect(project(said('a', `${reminder} Hello ${reminder}you `), said('b', reminder))).toMatchObject([
    { text: 'Hello you' },
  ])
})

test('what a schedule adds to the words of its person is none of theirs', () => {
  const delivery = '\n\n[Deliver via telegram: "Pocket"] Send it with the MessageChannel tool.'
  // Opens like a delivery note but has the person's own words behind it, so it must come through
  // uncut.
  const likeIt = '[Deliver via telegram: "Pocket"] Buy milk'
  const withExport = `What did we plan?\n\n<attached-file name="chat.md">\n# Chat\n\n${MAY_STAY_QUIET}\n</attached-file>`
  const rows = project(
    said('a', `What is on today?${delivery}`),
    said('b', `${MAY_STAY_QUIET}${delivery}`),
    said('c', likeIt),
    said('d', withExport),
  )
  // The first and last rows are compared whole, so a source on either of them would fail the test,
  // even though the attached export quotes the phrase that marks b as automatic.
  expect(rows).toEqual([
    { kind: 'user', key: expect.any(String), text: 'What is on today?', date },
    expect.objectContaining({ text: MAY_STAY_QUIET, source: 'controller' }),
    expect.objectContaining({ text: likeIt }),
    { kind: 'user', key: expect.any(String), text: withExport, date },
  ])
})

test('a long result of a tool is cut, never through a character', () => {
  const contentOf = (result: string) => {
    const [row] = project(called('a'), returned('a', result))
    return row?.kind === 'tool_call' ? row.result!.content : ''
  }
  const full = 'x'.repeat(20_000)
  expect(contentOf(full)).toBe(full)
  // Of 21,234 characters the first 20,000 stay, and the added line counts the other 1,234. Both
  // sides format the number with toLocaleString, so the test doesn't depend on the locale.
  expect(contentOf(`${full}${'y'.repeat(1234)}`)).toBe(`${full}\n... ${(1234).toLocaleString()} more characters`)
  // The balloon takes two UTF-16 units, so the text is 20,001 long and the limit falls between
  // them. A cut exactly there would leave half a character, which isWellFormed reports.
  expect(contentOf(`${'x'.repeat(19_999)}🎈`).isWellFormed()).toBe(true)
})

test('rows of a reply in progress follow the page, and bring the results that it lacks', () => {
  const page = project(said('a', 'Go'), called('c'), called('d'))
  const live = project(called('c'), returned('c', 'Found'), said('b', 'Next'))
  const merged = mergeHistory(page, live)
  expect(merged.map(row => row.key)).toEqual([...page.map(row => row.key), live.at(-1)!.key])
  // Call c is in both lists and takes its result from the live one. Call d is unknown to the live
  // rows, so the very same object must come back, hence toBe.
  expect(merged[1]).toEqual(live[0])
  expect(merged[2]).toBe(page[2])
})

test('a page that begins within a reply keeps the names of its calls', () => {
  const live = project(called('c'), returned('c', 'Found'))
  // The page has the result of the call but not the request that names the tool, so name and input
  // have to come from the live row.
  expect(mergeHistory(project(returned('c', 'Found'), said('b', 'Next')), live)[0]).toEqual(live[0])
})

test('a summary in the middle of a reply leaves the order of its steps', () => {
  const live = project(said('a', 'Go'), called('b'), called('c'), called('d'), said('e', 'Next'))
  const summarised = project(said('a', 'Go'), called('d'))
  // Calls b and c are gone from the page. They are held back until the next row that both lists
  // share, d, and placed before it, which gives a, b, c, d, e.
  expect(mergeHistory(summarised, live).map(({ key }) => key)).toEqual(live.map(({ key }) => key))
  // Here a is gone too, and the older row that the live list doesn't know stays in front of them
  // all.
  expect(mergeHistory(project(said('0', 'Old'), called('d')), live).map(({ key }) => key)).toEqual(
    [...project(said('0', 'Old')), ...live].map(({ key }) => key),
  )
})
