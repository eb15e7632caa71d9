/*
 * Checks how cloud schedules are read, both as single records and as whole lists fetched over
 * HTTP. The record cases hand raw objects straight to toCloudSchedule with a fixed NOW. The list
 * cases go through `answering`, which starts a loopback server with a queue of answers and builds
 * a CloudSchedules on it. The last test changes the returned account and clock while requests are
 * under way, so the order of its calls decides which answer each one takes.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import type { Backend } from '../../bridge/records/settings.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { serveOnLoopback } from '../../platform/loopback.fixture.ts'
import { toCloudSchedule } from './cloud-schedule-records.ts'
import { CloudSchedules } from './cloud-schedules.ts'

const AGENT = 'agent-1'
const NOW = Date.parse('2026-10-14T10:00Z')
/**
 * `more` is spread last, so a `schedule` given there replaces the recurring one whole: `{
 * scheduled_at }` alone leaves no type, which is read as one-time.
 */
const daily = (id: unknown, more = {}) => ({
  id,
  agent_id: AGENT,
  schedule: { type: 'recurring', cron_expression: '0 9 * * *' },
  ...more,
})
const page = (entries: unknown[], has_next_page = false) => ({ has_next_page, scheduled_messages: entries })

/** Each request takes the next answer: a body, a status with a body, or null for silence. */
async function answering(...answers: unknown[]) {
  const account = { backend: 'cloud' as Backend, revision: 'one', asked: 0 }
  const { url } = await serveOnLoopback((_request, response) => {
    // The counter moves on with each request that arrives, so it also tells the tests how many
    // requests were really sent.
    const answer = answers[account.asked++]
    if (Array.isArray(answer)) response.writeHead(answer[0]).end(answer[1])
    else if (answer !== null) response.end(JSON.stringify(answer))
  })
  const clock = new ManualClock(NOW)
  const schedules = new CloudSchedules({
    auth: async () => ({ baseUrl: url, token: 'sk-token' }),
    // This and the revision are looked up at the time of the call, so a test that changes
    // `account` switches the connection under a running request.
    backend: () => account.backend,
    revision: () => account.revision,
    clock,
  })
  return { schedules, account, clock }
}

test.each([
  [
    { schedule: { scheduled_at: NOW / 1000 - 30 } },
    { status: 'active', recurring: false, scheduledFor: '2026-10-14T09:59:30.000Z' },
  ],
  [{ schedule: { type: 'one-time', scheduled_at: NOW - 61_000 } }, { status: 'fired' }],
  [{ schedule: { scheduled_at: '2026-01-01' }, next_scheduled_time: NOW }, { status: 'active' }],
  [
    { name: '  ', description: 'x'.repeat(2001), created_at: 1e300 },
    { name: 'Cloud schedule', description: '', createdAt: null, executionTarget: 'cloud-sandbox' },
  ],
  [{ target_device_id: ' desk ' }, { executionTarget: 'desk', targetDeviceId: 'desk', timezone: 'UTC' }],
  [
    {
      message: {
        messages: [
          { role: 'system', content: 'No' },
          { role: 'user', content: [{ type: 'text', text: 'A' }, { type: 'image' }, { type: 'text', text: 'B' }] },
        ],
      },
    },
    { prompt: 'A\nB' },
  ],
])('%j is read', (more, expected) => {
  expect(toCloudSchedule(daily('a', more), AGENT, NOW)).toMatchObject(expected)
})

test.each<[unknown[], string]>([
  [[[401, '']], "Your Letta sign-in isn't working. Sign in again in Settings."],
  [[[403, '']], "Ruror Oviva didn't allow these schedules to be read."],
  [[[405, '']], 'This Letta server does not provide Cloud schedules.'],
  [[[500, '{"message":"No use for sk-token"}']], 'No use for '],
  [[[500, JSON.stringify({ detail: 'x'.repeat(301) })]], 'Ruror Oviva schedule request failed (500).'],
  [[[200, '<html>']], 'Ruror Oviva returned invalid schedule data.'],
  [[{ scheduled_messages: [] }], 'Ruror Oviva returned an invalid schedule list.'],
  [[page([], true)], 'invalid schedule cursor'],
  [[page([daily('a')], true), page([daily('a')])], 'the same schedule twice'],
  [[page([daily('a'), daily('b', { agent_id: 'agent-2' })])], 'a schedule for another companion'],
  [[page([daily('a', { schedule: { type: 'lunar' } }), daily('b c')])], 'schedule a has an unsupported timing type.'],
  [Array.from({ length: 100 }, (_, at) => page([daily(`s${at}`)], true)), 'too many schedule pages'],
])('a list fails in words, case %#', async (answers, message) => {
  // A rejection becomes its text, so one string serves both checks. The 500 answer that repeats
  // the token must keep its words and lose the token.
  const failure = await (await answering(...answers)).schedules.listCloudSchedules(AGENT).catch(String)
  expect(failure).toContain(message)
  expect(failure).not.toContain('sk-token')
})

test('one that cannot be read is left out, and nothing is shown late or for another account', async () => {
  const mixed = page([daily('b', { name: 'B' }), daily('x', { schedule: null }), daily('a', { name: 'A' })])
  const { schedules, account, clock } = await answering(
    mixed,
    null,
    { history: [{ scheduled_message_id: 'b' }] },
    mixed,
  )
  expect(await schedules.listCloudSchedules(AGENT)).toMatchObject([{ id: 'a' }, { id: 'b' }])
  const silent = schedules.listCloudSchedules(AGENT)
  // The request has to reach the server before the clock moves on; otherwise the 15 seconds could
  // pass before its time limit has begun.
  await eventually(() => expect(account.asked).toBe(2))
  clock.advance(15_000)
  await expect(silent).rejects.toThrow("Ruror Oviva didn't answer the schedule request in time.")
  await expect(schedules.listCloudScheduleRuns(AGENT, 'a')).rejects.toThrow('history for another schedule')
  // Neither of the next two ids leads to a request, so they use up no answer and the count at the
  // end stays at 4.
  await expect(schedules.listCloudScheduleRuns(AGENT, '..')).rejects.toThrow('invalid schedule id')
  await expect(schedules.listCloudSchedules('../keys')).rejects.toThrow('Invalid companion id.')

  const overtaken = schedules.listCloudSchedules(AGENT)
  // Gives the listing time to get past its sign-in and send its request. A revision changed
  // earlier would be caught before sending, and the count would end at 3.
  await new Promise(setImmediate)
  account.revision = 'two'
  await expect(overtaken).rejects.toThrow('The Letta connection changed while schedules were loading.')
  account.backend = 'remote'
  expect([await schedules.listCloudSchedules(AGENT), account.asked]).toEqual([[], 4])
})
