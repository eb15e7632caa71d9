/*
 * Lets `observeRemoteHelpers` connect to a played server and feed a real `HelperFeed`, then
 * compares the helpers' statuses and the frames that the server heard. A manual clock drives the
 * pings and the longest duration, while the sockets work in real time and have to be waited for.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { playServer } from '../runtime/server.fixture.ts'
import { HelperFeed } from './helper-feed.ts'
import { observeRemoteHelpers } from './helper-feed-relay.ts'

const runtime = { agent_id: 'wren', conversation_id: 'default' }
/**
 * Without `event_seq` or `idempotency_key` in `fields`, a snapshot always counts as news.
 */
const snapshot = (subagents: unknown, fields: object = {}) => ({
  type: 'update_subagent_state',
  runtime,
  subagents,
  ...fields,
})
const words = (content: string, event_seq: number) => ({
  type: 'stream_delta',
  runtime,
  event_seq,
  subagent_id: 'h',
  delta: { message_type: 'assistant_message', content },
})

/**
 * `options` is spread last, so a test can replace `current` and decide when the observation is no
 * longer wanted.
 */
async function observe(options: { current?: () => boolean } = {}) {
  const server = await playServer()
  onTestFinished(server.close)
  const clock = new ManualClock()
  const feed = new HelperFeed(clock)
  const closed = vi.fn()
  const close = observeRemoteHelpers(
    feed,
    {
      chatId: 'main:wren',
      agentId: 'wren',
      conversationId: 'default',
      connectionId: 'conn-1',
      baseUrl: server.url.replace('ws:', 'http:'),
      token: 'secret',
      current: () => true,
      closed,
      ...options,
    },
    clock,
  )
  // Each socket keeps the order of its frames, so once both have acknowledged the closing 99,
  // everything pushed before it has been handled too. That frame names no runtime and changes
  // nothing else.
  const told = async (...frames: object[]) => {
    const from = server.heard.length
    for (const frame of frames) server.push(frame)
    server.push({ seq: 99 })
    await eventually(() => expect(server.heard.slice(from).filter(({ seq }) => seq === 99)).toHaveLength(2))
  }
  // Both sockets are open once both have answered.
  await eventually(() => {
    // Each step is one ping interval. A socket that is still connecting is left out of a ping, so
    // the clock moves on at each try.
    clock.advance(10_000)
    expect(server.heard.length).toBeGreaterThan(1)
  })
  const statuses = () => feed.helpersFor('main:wren').map(({ id, status }) => `${id} ${status}`)
  return { server, feed, clock, close, closed, told, statuses }
}

// Another chat's frame is acknowledged but not applied, and the second snapshot numbered 1 is
// dropped as old. The words numbered 1 and 2 still count, since each frame type has its own
// numbering.
test('news of another computer come once, acknowledged, and only those of this chat', async () => {
  const { server, feed, told, statuses } = await observe()
  await told(
    snapshot([{ subagent_id: 'h' }], { event_seq: 1, seq: 7 }),
    snapshot([{ subagent_id: 'x' }], { runtime: { ...runtime, conversation_id: 'other' }, seq: 8 }),
    snapshot([{ subagent_id: ' ' }], { event_seq: 2 }),
    snapshot([{ subagent_id: 'again' }], { event_seq: 1 }),
    words('Hello ', 1),
    words('there.', 2),
  )
  expect(server.heard).toEqual(
    expect.arrayContaining([
      { type: 'ack', seq: 7 },
      { type: 'ack', seq: 8 },
    ]),
  )
  expect(statuses()).toEqual(['h running'])
  expect(feed.helpersFor('main:wren')[0]!.steps).toMatchObject([{ detail: 'Hello there.' }])
  const key = { idempotency_key: 'k' }
  // The empty list repeats the key `k`. If it were taken in, both helpers would end.
  await told(snapshot([{ subagent_id: 'h' }, { subagent_id: 'i', start_time: 1 }], key), snapshot([], key))
  expect(statuses()).toEqual(['h running', 'i running'])
  // This list carries no key and no number, so it is applied, and `i` ends because it is missing
  // from it.
  await told(snapshot([{ subagent_id: 'h' }]))
  expect(statuses()).toEqual(['h running', 'i ended'])
})

// Both sockets report their end and the test closes once more, yet `closed` is told once.
test('when the observation ends, what ran is in doubt; who took it over keeps it', async () => {
  const lost = await observe()
  await lost.told(snapshot([{ subagent_id: 'h' }]))
  lost.server.dropAll()
  await eventually(() => expect(lost.closed).toHaveBeenCalledOnce())
  lost.close()
  expect([lost.closed.mock.calls.length, lost.statuses()]).toEqual([1, ['h unobserved']])

  let wanted = true
  const retired = await observe({ current: () => wanted })
  await retired.told(snapshot([{ subagent_id: 'h' }]))
  // The next ping notices that the observation is unwanted. As `canRetire` falls back to
  // `current`, the helper keeps its status for whoever follows it now.
  wanted = false
  retired.clock.advance(10_000)
  expect(retired.closed).toHaveBeenCalledOnce()
  expect(retired.statuses()).toEqual(['h running'])

  const long = await observe()
  // A full hour is the longest that an observation lasts, even with both sockets healthy.
  long.clock.advance(60 * 60_000)
  expect(long.closed).toHaveBeenCalledOnce()
})

// The address is checked before a socket is made, so the error reaches the caller directly.
test('an address that is none of the web is refused', () => {
  const options = { chatId: 'c', agentId: 'a', conversationId: 'c', connectionId: 'x', token: '' }
  const observing = { ...options, baseUrl: 'file:///x', current: () => true, closed: () => {} }
  expect(() => observeRemoteHelpers(new HelperFeed(), observing)).toThrow('Invalid helper relay URL')
})
