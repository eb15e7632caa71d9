/*
 * Exercises `HelperFeed` through its public methods, with a temporary file and a manual clock in
 * place of disk state and waiting. News to listeners and writes to the file are both delayed, so a
 * test makes its changes first and then advances the clock to see them. The restart is played by a
 * second feed on the same path.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import type { ChatHelper } from '../../bridge/records/chat.ts'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { HelperFeed } from './helper-feed.ts'

/**
 * Without `stored`, the path lies in a folder that doesn't exist yet, so saving has to create it.
 * A stored file goes directly into the temporary folder, because `writeFileSync` creates no
 * folders.
 */
function openFeed(stored?: string) {
  const folder = temporaryFolder()
  const path = join(folder, 'kept', 'helpers.json')
  // The start at 1000 shows up again as the id of a thought that came without one, and as the time
  // of the last activity.
  const clock = new ManualClock(1000)
  const feed = new HelperFeed(clock)
  const news = vi.fn<(chatId: string, helpers: ChatHelper[]) => void>()
  if (stored !== undefined) writeFileSync(join(folder, 'helpers.json'), stored)
  feed.initHelperFeed(stored === undefined ? path : join(folder, 'helpers.json'), news)
  return { feed, clock, news, path }
}

const call = (id: string, args: string) => ({
  message_type: 'tool_call_message',
  tool_call: { name: 'Read', tool_call_id: id, arguments: args },
})
/**
 * Each text has the same id `m`, yet `Done` becomes a step of its own: texts join by standing next
 * to each other, not by id.
 */
const said = (content: string) => ({ message_type: 'assistant_message', id: 'm', content })

// No list comes first: the streamed steps alone bring the helper into being.
test('what a helper streams becomes a few bounded steps', () => {
  const { feed } = openFeed()
  const step = (delta: object) => feed.applyStep('c', 'h', delta as Record<string, unknown>)
  // The two long texts join and keep their last 1200 characters, the two pieces of `t1` join and
  // keep their first 600. The return for `unknown` finds no step and leaves nothing behind.
  for (const delta of [
    { message_type: 'ping' },
    said('a'.repeat(1000)),
    said('b'.repeat(1000)),
    call('t1', 'x'.repeat(400)),
    call('t1', 'y'.repeat(400)),
    { message_type: 'tool_return_message', tool_call_id: 't1', status: 'error' },
    { message_type: 'tool_return_message', tool_call_id: 'unknown', status: 'error' },
    { message_type: 'reasoning_message', reasoning: 'Hm' },
    said('Done'),
  ]) {
    step(delta)
  }
  const [helper] = feed.helpersFor('c')
  expect(helper).toMatchObject({ type: 'helper', status: 'running', toolCalls: 0 })
  expect(helper!.steps).toMatchObject([
    { kind: 'text', detail: `${'a'.repeat(200)}${'b'.repeat(1000)}` },
    { kind: 'tool', id: 't1', name: 'Read', detail: `${'x'.repeat(400)}${'y'.repeat(200)}`, failed: true },
    { kind: 'thought', id: '1000', detail: 'Hm' },
    { kind: 'text', detail: 'Done' },
  ])
  // Each call has a new id and so becomes a step; 150 of them push out the four from before.
  for (let count = 0; count < 150; count++) step(call(`n${count}`, ''))
  expect(helper!.steps.map(({ id }) => id)).toEqual(Array.from({ length: 150 }, (_, count) => `n${count}`))

  // After the retry `t1` is unknown again, so its detail is just `x` and not a continuation.
  for (const delta of [{ message_type: 'retry' }, said('Done'), call('t1', 'x')]) step(delta)
  expect(feed.helpersFor('c')[0]!.steps.map(({ detail }) => detail)).toEqual(['Done', 'x'])
})

test('a complete list ends who is missing, and what it leaves out stays', () => {
  const { feed, clock, news } = openFeed()
  const entry = {
    subagent_id: 'one',
    subagent_type: 'research',
    status: 'running',
    start_time: 5,
    tool_calls: ['a', 'b'],
  }
  // The null and the entry with an empty id are passed over. The helper that started last comes
  // first, so 9 stands before 5.
  feed.applySnapshot('c', [entry, { subagent_id: 'two', start_time: 9 }, null, { subagent_id: '' }])
  expect(feed.helpersFor('c').map(({ id, type, toolCalls }) => [id, type, toolCalls])).toEqual([
    ['two', 'helper', 0],
    ['one', 'research', 2],
  ])
  // `applySnapshot` only adds and updates: `two` is missing here and still runs.
  // `settleFromSnapshot` below treats its list as complete.
  feed.applySnapshot('c', [{ subagent_id: 'one', error: 'Lost.' }])
  expect(feed.helpersFor('c').map(({ status }) => status)).toEqual(['running', 'running'])
  expect(feed.lastHelperActivity('c')).toBe(1000)

  feed.settleFromSnapshot('c', [{ subagent_id: 'one' }, { subagent_id: ' ' }])
  expect(feed.hasRunningHelpers('c')).toBe(true)
  // `two` is missing and ends. `one` completes and keeps the error and the type that this entry
  // doesn't mention.
  feed.settleFromSnapshot('c', [{ subagent_id: 'one', status: 'completed' }])
  expect(feed.helpersFor('c')).toMatchObject([
    { id: 'two', status: 'ended' },
    { id: 'one', status: 'completed', error: 'Lost.', type: 'research' },
  ])
  // With no helper running there is no activity to report.
  expect(feed.lastHelperActivity('c')).toBeNull()
  // All the changes so far reach the listener as one call with the final list.
  clock.advance(40)
  expect(news.mock.calls).toEqual([['c', feed.helpersFor('c')]])

  // The starts run from 100 to 144 and 40 helpers are kept, so `h44` down to `h5` remain; the
  // older `one` and `two` go as well.
  const many = Array.from({ length: 45 }, (_, count) => ({ subagent_id: `h${count}`, start_time: 100 + count }))
  feed.applySnapshot('c', many)
  expect(feed.helpersFor('c').map(({ id }) => id)).toEqual(
    many
      .map(entry => entry.subagent_id)
      .reverse()
      .slice(0, 40),
  )
  // Forgetting is news too: the listener gets an empty list.
  feed.forgetHelpers('c')
  clock.advance(40)
  expect(news).toHaveBeenLastCalledWith('c', [])
})

test('helpers outlive a restart, when nobody knows any more how they do', () => {
  const { feed, clock, path } = openFeed()
  feed.applySnapshot('main:wren', [
    { subagent_id: 'one', start_time: 2 },
    { subagent_id: 'two', start_time: 1, status: 'completed' },
  ])
  // The file is written one second after the change, and not a millisecond earlier.
  clock.advance(999)
  expect(existsSync(path)).toBe(false)
  clock.advance(1)

  const news = vi.fn()
  const next = new HelperFeed(clock)
  // The file still says that `one` runs, but the new feed hasn't heard from it. It becomes
  // `unobserved` with a note, while `two` had completed and stays so.
  next.initHelperFeed(path, news)
  const note = 'Live status is no longer connected. This helper may still be running on the selected computer.'
  expect(next.helpersFor('main:wren')).toMatchObject([{ status: 'unobserved', error: note }, { status: 'completed' }])
  // The changed status is itself saved and told, without any news from a runtime.
  clock.advance(1000)
  expect(news).toHaveBeenCalledOnce()
  expect(JSON.parse(readFileSync(path, 'utf8'))['main:wren'][0].status).toBe('unobserved')
  // The entry mentions no error, yet the note goes, because it belonged to the `unobserved`
  // status.
  next.applySnapshot('main:wren', [{ subagent_id: 'one', status: 'running' }])
  expect(next.helpersFor('main:wren')[0]).toMatchObject({ status: 'running', error: null })

  // A quit doesn't wait for the second to pass.
  next.saveNow()
  expect(JSON.parse(readFileSync(path, 'utf8'))['main:wren'][0].status).toBe('running')
})

// The first three are no JSON, a list where an object belongs, and a chat without a list. In the
// last only `a` counts: the others are null, an array and an entry whose id is a number.
test.each([
  ['not json', 0],
  ['[]', 0],
  ['{"c":{}}', 0],
  ['{"c":[null,[],{"id":1},{"id":"a","status":"completed","steps":[null]}]}', 1],
])('of a damaged file the sound part is taken: %s', (stored, count) => {
  const { feed } = openFeed(stored)
  expect(feed.helpersFor('c')).toHaveLength(count)
  // A damaged file must not keep the feed from taking in new helpers.
  feed.applySnapshot('c', [{ subagent_id: 'new' }])
  expect(feed.helpersFor('c')).toHaveLength(count + 1)
})
