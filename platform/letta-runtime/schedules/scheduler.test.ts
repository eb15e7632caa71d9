/*
 * Checks when schedules come due and what their runs leave behind, at three levels. Some tests
 * call `parseCron` and `nextTime` alone. Others start a `TestServer` and speak to it as a client,
 * on the real clock. The rest use `morningSchedule`, which puts a `Scheduler` on a small played
 * store and chat loop: the test sets the date, has the scheduler look, and counts the calls of
 * `take`. That count runs on from the start of the test, so an unchanged number from `firedBy` or
 * `firedAnew` means that nothing fired.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listOf, playProvider } from '../models/fixture/played-provider.ts'
import { says } from '../models/fixture/wire-formats.ts'
import type { Json } from '../protocol/frames.ts'
import type { Call } from '../requests.ts'
import type { Runtime } from '../runtime.ts'
import { TestServer, textOf } from '../server.fixture.ts'
import { ServiceError } from '../store/account-service.ts'
import { NotFound } from '../store/store.ts'
import type { Chats } from '../turns/chats.ts'
import type { Input } from '../turns/input.ts'
import { nextTime, parseCron } from './cron-expression.ts'
import { ScheduleFile } from './schedule-file.ts'
import { Scheduler } from './scheduler.ts'

/**
 * A text without a zone is read on the local clock, one that ends in `Z` as UTC. Tests that don't
 * set a zone use the first form, so they hold wherever they run.
 */
const at = (text: string) => new Date(text).getTime()

// In the first row 17:45 on Friday has just passed, so Monday at nine is next. The two rows with
// `13 * 5` restrict both day and weekday, where either is enough: first comes Friday the 13th,
// then Friday the 20th. The last row writes Sunday as 7, which `parseCron` also stores as 0.
test.each([
  { cron: '*/15 9-17 * * mon-fri', after: '2026-05-01T17:46:00', next: '2026-05-04T09:00:00' },
  { cron: '0 8 1 * *', after: '2026-12-01T08:00:00', next: '2027-01-01T08:00:00' },
  { cron: '30 6 13 * 5', after: '2026-02-10T00:00:00', next: '2026-02-13T06:30:00' },
  { cron: '30 6 13 * 5', after: '2026-02-13T07:00:00', next: '2026-02-20T06:30:00' },
  { cron: '0 0 29 feb *', after: '2026-01-01T00:00:00', next: '2028-02-29T00:00:00' },
  { cron: '0 12 * * 7', after: '2026-05-01T00:00:00', next: '2026-05-03T12:00:00' },
])('$cron comes next at $next', ({ cron, after, next }) => {
  expect(nextTime(parseCron(cron), at(after))).toBe(at(next))
})

// Expected times are in UTC. New York sets its clock back at 06:00Z on November 1, so 1:30 is read
// at 05:30Z and again at 06:30Z; the daily schedule comes at the first alone, even if the search
// starts between them, while the half-hourly one takes both. On March 8 the clock jumps from 2:00
// to 3:00 at 07:00Z, so 2:15 and 2:30 come together as one. Lord Howe shifts by only half an hour,
// and Santiago skips midnight itself.
test.each([
  ['America/New_York', '30 1 * * *', '2026-11-01T05:00Z', ['11-01T05:30', '11-02T06:30']],
  ['America/New_York', '30 1 * * *', '2026-11-01T06:10Z', ['11-02T06:30']],
  [
    'America/New_York',
    '*/30 * * * *',
    '2026-11-01T05:10Z',
    ['11-01T05:30', '11-01T06:00', '11-01T06:30', '11-01T07:00'],
  ],
  ['America/New_York', '15,30 2 * * *', '2026-03-08T05:00Z', ['03-08T07:00', '03-09T06:15']],
  ['America/Santiago', '0 0 * * sun', '2026-09-05T12:00Z', ['09-06T04:00', '09-13T03:00']],
  ['Australia/Lord_Howe', '45 1 * * *', '2026-04-04T12:00Z', ['04-04T14:45', '04-05T15:15']],
  ['Australia/Lord_Howe', '10 2 * * *', '2026-10-03T12:00Z', ['10-03T15:30', '10-04T15:10']],
  ['Asia/Kathmandu', '0 9 * * *', '2026-01-01T00:00Z', ['01-01T03:15']],
])('on the clock of %s, "%s" after %s is neither lost nor doubled', (zone, cron, after, expected) => {
  // `nextTime` learns the offset from `getTimezoneOffset`, which follows this variable.
  vi.stubEnv('TZ', zone)
  onTestFinished(() => void vi.unstubAllEnvs())
  let time = at(after)
  // Each result is the start of the next search. As `nextTime` only gives later minutes, a time
  // that came twice would turn up here in place of the following day's.
  for (const next of expected) {
    time = nextTime(parseCron(cron), time)!
    expect(new Date(time).toISOString().slice(5, 16)).toBe(next)
  }
})

// The empty text has one part instead of five. `60` and day `0` lie outside their ranges, and
// `5-1` ends before it begins. A step of 0 would never move the loop in `values` forward. `smarch`
// becomes NaN, which fails the range check because that check asks for a value inside the range,
// not for one outside.
test.each(['', '* * * *', '60 * * * *', '* * 0 * *', '5-1 * * * *', '*/0 * * * *', '* * * smarch *'])(
  '"%s" is refused',
  cron => {
    expect(() => parseCron(cron)).toThrow()
  },
)

test('a schedule fires once at its time, tells its run, and the lock is free again', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  // With `recurring` false it is `scheduled_for` that counts, 700 ms from now; the cron expression
  // fits only at midnight on the first of January.
  const fields = {
    ...chat,
    name: 'Tea',
    description: '',
    cron: '0 0 1 1 *',
    timezone: 'Europe/Vienna',
    recurring: false,
    prompt: '!say Tea is ready.',
    scheduled_for: new Date(Date.now() + 700).toISOString(),
  }
  const { task } = await client.request('cron_add', fields)
  expect(task).toMatchObject({ ...fields, status: 'active', fire_count: 0 })
  await client.frame(({ type }) => type === 'turn_finished')
  expect(textOf(client.frames)).toBe('Tea is ready.')
  // The outcome of the run may be stored a little after `turn_finished` has gone out, so it is
  // polled for.
  await expect
    .poll(async () => (await client.request('cron_runs', { task_id: task.id, limit: 20 })).page.entries)
    .toMatchObject([{ status: 'success', error: null, summary: 'Tea is ready.' }])
  const { tasks } = await client.request('cron_list')
  expect(tasks).toMatchObject([{ id: task.id, status: 'fired', fire_count: 1, last_run_outcome: 'success' }])
  // A one-time schedule that has fired is over: neither pausing nor resuming may make it active
  // again, or it could fire a second time.
  for (const change of ['cron_pause', 'cron_resume']) {
    expect((await client.request(change, { task_id: task.id })).task).toMatchObject({ status: 'fired', fire_count: 1 })
  }
  expect(await client.ask('cron_update', { task_id: task.id, recurring: true, cron: 'soon' })).toMatchObject({
    success: false,
  })
  expect(existsSync(join(server.home, '.letta', 'crons.lock'))).toBe(false)

  // What can't be read is kept for whoever can mend it.
  const file = join(server.home, '.letta', 'crons.json')
  writeFileSync(file, '{"tasks": [,')
  // The year 9999 keeps this one from coming due during the test. It ends up alone in the list,
  // since the fired schedule stood in the text that couldn't be parsed.
  await client.request('cron_add', { ...fields, scheduled_for: '9999-01-01T00:00:00.000Z' })
  expect((await client.request('cron_list')).tasks).toHaveLength(1)
  expect(readFileSync(`${file}.damaged`, 'utf8')).toBe('{"tasks": [,')

  const other = await client.newChat()
  await client.request('cron_add', { ...fields, ...other, scheduled_for: '9999-01-01T00:00:00.000Z' })
  // Deleting a companion takes its schedules along and leaves those of the other one.
  await client.request('agent_delete', { agent_id: chat.agent_id })
  expect((await client.request('cron_list')).tasks).toMatchObject([{ agent_id: other.agent_id }])
})

// SIGKILL leaves a process no chance to write anything on its way out, while SIGTERM can be
// handled. The records must come out the same after both.
test.each(['SIGKILL', 'SIGTERM'] as const)(
  'after %s a run that was cut off says so, and one that waited behind it comes',
  async signal => {
    const server = await TestServer.start()
    const client = await server.connect()
    const chat = await client.newChat()
    const add = async (prompt: string, ms: number) => {
      const scheduled_for = new Date(Date.now() + ms).toISOString()
      return (await client.request('cron_add', { ...chat, prompt, recurring: false, scheduled_for })).task.id
    }
    // After its first word this run pauses for a minute, so it is certainly in the middle of its
    // turn when the server ends.
    const ids = [await add('!say Half\n!pause 60000\n!say Whole', 100)]
    await expect.poll(() => textOf(client.frames), { timeout: 10_000 }).toBe('Half')
    // Due at once, but its chat is still busy. The frame with a queue of one shows that it is
    // waiting before the server is stopped.
    ids.push(await add('!say I waited.', 0))
    await client.frame(({ type, queue }) => type === 'update_queue' && (queue as unknown[]).length === 1)
    await server.end(signal)

    // The same home gives the new server the files in which the old one left both runs open.
    const next = await (await TestServer.start({ home: server.home })).connect()
    const tasks = async () => (await next.request('cron_list')).tasks
    await expect.poll(tasks, { timeout: 10_000 }).toMatchObject([
      { id: ids[0], status: 'fired', fire_count: 1, last_run_outcome: 'error' },
      { id: ids[1], status: 'fired', fire_count: 1, last_run_outcome: 'success' },
    ])
    const { page } = await next.request('cron_runs', { task_id: ids[0] })
    expect(page.entries).toMatchObject([{ status: 'error', error: expect.stringContaining('was closed before') }])
    // Prompt and answer both contain these words. Exactly one message of each kind means that the
    // waiting run was neither lost nor sent twice.
    const said = (await next.history(chat)).filter((record: { content?: unknown }) =>
      JSON.stringify(record.content ?? '').includes('I waited.'),
    )
    expect(said.map(({ message_type }: { message_type: string }) => message_type)).toEqual([
      'user_message',
      'assistant_message',
    ])
  },
)

test('after a restart, too, a schedule works in the folder of its chat', async () => {
  const server = await TestServer.start()
  const cwd = join(server.home, 'cabin')
  mkdirSync(cwd)
  writeFileSync(join(cwd, 'offer.md'), '')
  const chat = await (await server.connect()).newChat({ cwd })
  await server.end()

  const next = await (await TestServer.start({ home: server.home })).connect()
  // `LS` is given no path, so `offer.md` in the answer shows which folder the run worked in. That
  // folder was named to the first server only, when the chat was made.
  const prompt = '!call LS {}\n!say $result'
  await next.request('cron_add', { ...chat, prompt, recurring: false, scheduled_for: new Date().toISOString() })
  const answers = async () => JSON.stringify(await next.history(chat))
  await expect.poll(answers, { timeout: 10_000 }).toContain('offer.md')
})

test('what fell due while nothing ran is heard by an application that takes a moment to listen', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const due = Date.now() + 1000
  const once = { prompt: '!say Tea is ready.', recurring: false, scheduled_for: new Date(due).toISOString() }
  await client.request('cron_add', { ...chat, ...once })
  await server.end()
  // The due time passes while no server is running.
  await wait(due - Date.now())

  const anew = await TestServer.start({ home: server.home })
  // For half a second nobody is connected. If the run went ahead in that time, its `turn_finished`
  // could be gone before the client listens.
  await wait(500)
  const next = await anew.connect()
  await next.open(chat)
  await next.frame(({ type }) => type === 'turn_finished')
  expect(textOf(next.frames)).toBe('Tea is ready.')
})

/** One schedule, every day at nine if nothing else is said, on a clock that the test sets. */
async function morningSchedule(now: string, fields: object = {}) {
  // Only `Date` is set by hand. Timers stay real, so polling and short waits still pass by
  // themselves.
  vi.useFakeTimers({ toFake: ['Date'], now: at(now) })
  const stateFolder = mkdtempSync(join(tmpdir(), 'schedules-'))
  // Unless a test says otherwise, a run ends the moment it is taken. One that never called `done`
  // would stay open and hold back the following times of its schedule.
  const take = vi.fn(async ({ done }: Input) => done?.({ stopReason: 'error' }))
  const retrieveConversation = vi.fn(async () => ({ archived: false }))
  const isBusyElsewhere = vi.fn(async () => false)
  const store = { retrieveAgent() {}, newMessageId: () => 'id', retrieveConversation, isBusyElsewhere }
  // The cast hides that this holds just a few of a runtime's fields. A scheduler that comes to
  // need another one fails here when it runs, not when types are checked.
  const runtime = { stateFolder, store, log() {} } as unknown as Runtime
  // Every scheduler made here shares the state folder and `take`, so the count goes on across
  // restarts.
  const startAnew = () => new Scheduler(runtime, { loop: () => ({ take }) } as unknown as Chats, 'local')
  const scheduler = startAnew()
  onTestFinished(async () => {
    await scheduler.stop()
    vi.useRealTimers()
    rmSync(stateFolder, { recursive: true })
  })
  // This calls the handler directly and not through `serve`, so a failure reaches the test as an
  // error and not as a reply with `success: false`.
  const ask = (type: string, frame: object) => scheduler.requests[type]!({ frame, connection: { client: '' } } as Call)
  const added = await ask('cron_add', {
    agent_id: 'wren',
    cron: '0 9 * * *',
    recurring: true,
    prompt: 'Morning',
    ...fields,
  })
  const task_id = (added as { task: { id: string } }).task.id
  await scheduler.look()
  async function firedBy(time: string) {
    vi.setSystemTime(at(time))
    await scheduler.look()
    return take.mock.calls.length
  }
  const file = join(stateFolder, 'crons.json')
  /** As a runtime that has just been started. */
  async function firedAnew(time: string) {
    vi.setSystemTime(at(time))
    // A new instance knows of earlier runs only what the file tells it.
    const anew = startAnew()
    await anew.look()
    await anew.stop()
    return take.mock.calls.length
  }
  return { firedAnew, startAnew, scheduler, take, ask, task_id, retrieveConversation, isBusyElsewhere, firedBy, file }
}

// The clock starts a year ahead and is then put back, which must not make the schedule wait for
// 2027. In May nine o'clock is 13:00Z in New York and 07:00Z in Berlin, so after the journey
// 07:00Z fires and 13:00Z no longer does.
test('a schedule follows a clock that was corrected, and a computer that has travelled', async () => {
  vi.stubEnv('TZ', 'America/New_York')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { firedBy } = await morningSchedule('2027-05-04T12:00Z')
  expect(await firedBy('2026-05-04T12:00Z')).toBe(0)
  expect(await firedBy('2026-05-04T13:00Z')).toBe(1)
  expect(await firedBy('2026-05-04T13:01Z')).toBe(1)
  vi.stubEnv('TZ', 'Europe/Berlin')
  expect(await firedBy('2026-05-05T06:00Z')).toBe(1)
  expect(await firedBy('2026-05-05T07:00Z')).toBe(2)
  expect(await firedBy('2026-05-05T13:00Z')).toBe(2)
})

test('a schedule that was paused over its time waits for the next, and fires once then', async () => {
  const { scheduler, take, ask, task_id } = await morningSchedule('2026-05-04T08:00:00')
  await ask('cron_pause', { task_id })
  vi.setSystemTime(at('2026-05-04T12:00:00'))
  await ask('cron_resume', { task_id })
  // Nine o'clock passed during the pause, and resuming at noon doesn't make up for it.
  await scheduler.look()
  expect(take).not.toHaveBeenCalled()

  vi.setSystemTime(at('2026-05-05T09:00:00'))
  // Two looks at the same moment both find the schedule due, yet only one may fire it.
  await Promise.all([scheduler.look(), scheduler.look()])
  expect(take).toHaveBeenCalledOnce()
})

// At 8:59:50 on the second day the nine o'clock of the first is still owed and comes. Ten seconds
// after nine the new one is due as well, and being so close to the last run must not swallow it.
// The third look falls into the same minute and adds nothing.
test('a computer that wakes just before the next time gets what it slept through, and then that one too', async () => {
  const { firedBy } = await morningSchedule('2026-05-04T08:00:00')
  expect(await firedBy('2026-05-05T08:59:50')).toBe(1)
  expect(await firedBy('2026-05-05T09:00:10')).toBe(2)
  expect(await firedBy('2026-05-05T09:00:30')).toBe(2)
})

test('a schedule that comes due while the runtime starts anew comes once, and none from before', async () => {
  const { firedAnew } = await morningSchedule('2026-05-04T08:00:00')
  // Twenty seconds past nine still belongs to the minute that is due. The next scheduler, in that
  // same minute, must see from the file that it has been served. On the following day at 9:02 the
  // minute is over, and a recurring schedule that no scheduler was watching is left out.
  expect(await firedAnew('2026-05-04T09:00:20')).toBe(1)
  expect(await firedAnew('2026-05-04T09:00:40')).toBe(1)
  expect(await firedAnew('2026-05-05T09:02:00')).toBe(1)
})

test('neither a clock that was years ahead nor a runtime that was still dying keeps one from coming', async () => {
  const { firedBy, firedAnew, startAnew, scheduler, file, take } = await morningSchedule('2029-05-04T08:00:00')
  expect(await firedBy('2029-05-04T09:00:00')).toBe(1)
  await scheduler.stop()
  // The file now holds a last run from 2029. Compared naively with 2026 it would look as if
  // nothing were due for three years.
  expect(await firedAnew('2026-05-04T09:00:20')).toBe(2)
  expect(await firedAnew('2026-05-04T09:00:40')).toBe(2)

  // Replaces only the owner records and keeps the schedules and their runs.
  const ownedBy = (scheduler_owners: object) =>
    writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), scheduler_owners }))
  vi.setSystemTime(at('2026-05-05T08:59:50'))
  // The parent process is alive and isn't this one, so the new scheduler finds the scope taken at
  // its first look. When the record is gone it takes over at 9:00:20, and must still fire the nine
  // o'clock that fell between its two looks.
  ownedBy({ local: { pid: process.ppid, since: Date.now() + 1e12 } })
  const next = startAnew()
  await next.look()
  ownedBy({})
  vi.setSystemTime(at('2026-05-05T09:00:20'))
  await next.look()
  await next.stop()
  expect(take).toHaveBeenCalledTimes(3)
})

test('a full disk only delays a schedule, and one that can’t be read holds up no other', async () => {
  const { firedBy, file } = await morningSchedule('2026-05-04T08:00:00')
  const stored = JSON.parse(readFileSync(file, 'utf8'))
  // Six fields are one more than `parseCron` accepts. Standing first in the list, this schedule
  // would stop the readable one behind it if its error ended the whole look.
  stored.tasks.unshift({ ...stored.tasks[0], id: 'foreign', cron: '0 0 9 * * *' })
  writeFileSync(file, JSON.stringify(stored))
  // Only the next write fails; later ones go through to the real method. So the look at nine fires
  // nothing, and the one twenty seconds later makes up for it.
  const writing = vi.spyOn(ScheduleFile.prototype, 'change').mockRejectedValueOnce(new Error('ENOSPC'))
  onTestFinished(() => writing.mockRestore())
  expect(await firedBy('2026-05-04T09:00:00')).toBe(0)
  expect(await firedBy('2026-05-04T09:00:20')).toBe(1)
  expect(await firedBy('2026-05-04T09:00:40')).toBe(1)
})

test('what came of a run is read from its own answer, whatever another computer has written beside it', async () => {
  const { firedBy, take, ask, task_id } = await morningSchedule('2026-05-04T08:00:00')
  // The played store has no method that reads messages, so the outcome can only come from those
  // given to `done`. `resultOfRun` finds the run's own message by its otid and then a single
  // failed send; as none arrived, the text of that send becomes the error.
  take.mockImplementationOnce(async ({ message, done }) => {
    const content = [{ type: 'text' as const, text: 'That bot is switched off.' }]
    const send = { id: 'send', role: 'toolResult' as const, toolName: 'MessageChannel', toolCallId: '1', timestamp: 0 }
    done?.({ stopReason: 'end_turn', messages: [message, { ...send, content, isError: true }] })
  })
  await firedBy('2026-05-04T09:00:00')
  const runs = () => ask('cron_runs', { task_id }) as unknown as { page: { entries: object[] } }
  await expect.poll(() => runs().page.entries).toMatchObject([{ status: 'error', error: 'That bot is switched off.' }])
})

test('a run that waits behind a reply says when it was due, and one that comes due meanwhile is left out', async () => {
  const { firedBy, take } = await morningSchedule('2026-05-04T08:00:00')
  // Without a call of `done` the run stays open, as if it waited behind a long reply. The nine
  // o'clock of the next day therefore isn't taken separately.
  take.mockImplementationOnce(async () => {})
  expect(await firedBy('2026-05-04T09:00:00')).toBe(1)
  expect(await firedBy('2026-05-05T09:00:00')).toBe(1)
  const { message, begins, done } = take.mock.lastCall![0]
  expect(message.content).toBe('Morning')
  vi.setSystemTime(at('2026-05-05T12:00:00'))
  // `begins` changes the message in place, so the same object is read before and after. It was
  // queued on May 4 but names May 5, the latest time that came due while it waited.
  begins!()
  expect(message.content).toMatch(/due on Tuesday, May 5, 2026 at 9:00:00.*\nMorning$/)
  // The companion knows the time from this alone.
  expect(message.timestamp).toBe(Date.now())
  done!({ stopReason: 'error' })
  // Once the run has ended the schedule is free again, but what was left out isn't repeated: the
  // next one comes on May 6.
  expect(await firedBy('2026-05-05T12:00:00')).toBe(1)
  expect(await firedBy('2026-05-06T09:00:00')).toBe(2)
})

test('a schedule that finds no network, as on a computer that has just woken, waits for it and for its tools', async () => {
  const { url, chats } = await playProvider({
    '/v1/models': listOf('small'),
    '/chat/completions': () => says('Take your pill.'),
  })
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  const connect = (baseUrl: string) =>
    client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl } })
  // Names under `.invalid` never resolve, so the model can't be reached, just as without a
  // network.
  await connect('http://away.invalid/v1')
  // The list is filled later in the test. Each answer to `tools_wanted` sends what it holds at
  // that moment, so a tool added during the wait is lent only if the runtime asks again.
  const tools: object[] = []
  client.socket.on('message', data => {
    const { type, request_id } = JSON.parse(String(data))
    if (type === 'tools_wanted') client.socket.send(JSON.stringify({ type: 'tools_lent', request_id, tools }))
  })
  await client.request('lend_tools')
  await client.request('agent_update', { agent_id: chat.agent_id, body: { model: 'openai-compatible/small' } })
  const scheduled_for = new Date().toISOString()
  const { task } = await client.request('cron_add', { ...chat, prompt: 'My pill?', recurring: false, scheduled_for })
  const isRetry = ({ delta }: Json) => (delta as Json | undefined)?.message_type === 'retry'
  await client.frame(isRetry)
  // Two seconds leave room for further attempts, yet the client hears of the waiting just once.
  await new Promise(resolve => setTimeout(resolve, 2_000))
  expect(client.frames.filter(isRetry)).toHaveLength(1)
  tools.push({ name: 'mail', description: '', parameters: { type: 'object' } })
  await connect(url)
  const runs = async () => (await client.request('cron_runs', { task_id: task.id })).page.entries
  await expect.poll(runs, { timeout: 10_000 }).toMatchObject([{ status: 'success', summary: 'Take your pill.' }])
  // The first request to reach the provider already names the tool that was lent after the first
  // attempt had failed.
  expect(chats()[0]!.text).toContain('"name":"mail"')
})

test('what waits behind a permission goes with its schedule, and doesn’t come after a pause', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  // `!ask` makes the turn wait for a permission, which keeps the chat busy until the approval
  // response further down.
  const send = { runtime: chat, payload: { kind: 'message', content: '!ask Bash {"command":"ls"} => Done', otid: 'a' } }
  await client.request('input', send)
  const { request_id } = await client.frame(({ type }) => type === 'control_request')
  const daily = { ...chat, cron: '0 9 * * *', recurring: true, prompt: '!say Never' }
  const [gone, paused, runs] = await Promise.all(
    ['Gone', 'Paused', 'Runs'].map(async name => (await client.request('cron_add', { ...daily, name })).task.id),
  )
  // All three runs line up behind that turn, with the one that is to succeed triggered last.
  for (const task_id of [gone, paused, runs]) await client.request('cron_trigger', { task_id })
  await client.request('cron_delete', { task_id: gone })
  await client.request('cron_pause', { task_id: paused })
  const decision = { behavior: 'deny', message: 'No.' }
  await client.request('input', { runtime: chat, payload: { kind: 'approval_response', request_id, decision } })
  const entries = async (task_id: string) => (await client.request('cron_runs', { task_id })).page.entries
  await expect.poll(() => entries(runs), { timeout: 10_000 }).toMatchObject([{ status: 'success' }])
  expect(await entries(paused)).toMatchObject([{ status: 'error', error: expect.stringContaining('was paused') }])
  const sent = (await client.history(chat)).filter(({ message_type }: Json) => message_type === 'user_message')
  // One is the message that asked for the permission, the other the prompt of `Runs`. The deleted
  // and the paused schedule have left nothing in the chat.
  expect(sent).toHaveLength(2)
})

test.each([true, false])('while its chat works on another computer, a schedule waits', async recurring => {
  const scheduled_for = recurring ? null : new Date('2026-05-04T09:00:00').toISOString()
  const fields = { recurring, scheduled_for }
  const { ask, task_id, firedBy, isBusyElsewhere, take } = await morningSchedule('2026-05-04T08:00:00', fields)
  isBusyElsewhere.mockResolvedValue(true)
  expect(await firedBy('2026-05-04T09:00:00')).toBe(0)
  // A run asked for by hand is refused with a reason, whereas one that comes due waits silently.
  await expect(ask('cron_trigger', { task_id })).rejects.toThrow('at work on another computer')
  isBusyElsewhere.mockResolvedValue(false)
  // That one begins in the same moment.
  const error = 'A conflicting listener runs this conversation.'
  // The conflict shows only as the turn begins, and is reported twice: by the rejected promise
  // and, a moment later, through `done`. Neither may count as a run, so the schedule goes back to
  // what it was before, with no outcome and a count of 0.
  take.mockImplementationOnce(async ({ done }) => {
    setImmediate(() => done?.({ stopReason: 'error', error }))
    throw new Error(error)
  })
  expect(await firedBy('2026-05-04T09:30:00')).toBe(1)
  const last = async () => ((await ask('cron_list', {})) as { tasks: Json[] }).tasks[0]
  await expect.poll(last).toMatchObject({ status: 'active', last_run_outcome: null, fire_count: 0 })
  // Gives the late `done` time to arrive, so that it would show if it disturbed the schedule.
  await wait(50)
  // The second call of `take` is the repeated attempt. It ends normally, and half a minute later
  // nothing is left to do.
  expect(await firedBy('2026-05-04T09:30:20')).toBe(2)
  expect(await firedBy('2026-05-04T09:31:00')).toBe(2)
})

// Each row pairs one kind of schedule with one refusal that is final. An expired token, with
// status 401, is still waited out, while 402 and a missing companion are not.
test.each([
  [true, new NotFound('Agent not found')],
  [false, new ServiceError('Your plan has ended.', 402)],
])('while its account can’t be reached, a schedule waits, and then says so', async (recurring, refusal) => {
  const scheduled_for = recurring ? null : new Date('2026-05-04T09:00:00').toISOString()
  const fields = { conversation_id: 'garden', recurring, scheduled_for }
  const { firedBy, take, ...account } = await morningSchedule('2026-05-04T08:00:00', fields)
  function refuses(failure: Error) {
    // Both lookups fail alike, so the test doesn't depend on which of them the scheduler makes
    // first.
    account.isBusyElsewhere.mockRejectedValue(failure)
    account.retrieveConversation.mockRejectedValue(failure)
  }
  refuses(new Error('Ruror Oviva can’t be reached.'))
  expect(await firedBy('2026-05-04T09:00:00')).toBe(0)
  // As on a laptop that has slept for a night.
  refuses(new ServiceError('The token has expired.', 401))
  expect(await firedBy('2026-05-04T09:01:00')).toBe(0)
  // What waiting doesn't mend is told by the run.
  refuses(refusal)
  expect(await firedBy('2026-05-04T09:30:00')).toBe(1)
  // The run comes half an hour late and says so with its original time of nine.
  expect(take.mock.lastCall![0].message.content).toMatch(/comes late: .* 9:00:00/)
})

test("an archived chat's schedules wait for its restore, and one that fires once then says when it was due", async () => {
  const daily = await morningSchedule('2026-05-04T08:00:00', { conversation_id: 'garden' })
  daily.retrieveConversation.mockResolvedValue({ archived: true })
  expect(await daily.firedBy('2026-05-04T09:00:00')).toBe(0)
  daily.retrieveConversation.mockResolvedValue({ archived: false })
  // A recurring schedule lets go of the time that passed while its chat was archived and goes on
  // with the next day's.
  expect(await daily.firedBy('2026-05-04T10:00:00')).toBe(0)
  expect(await daily.firedBy('2026-05-05T09:00:00')).toBe(1)

  const scheduled_for = new Date('2026-05-04T09:00:00').toISOString()
  const once = { conversation_id: 'garden', recurring: false, scheduled_for }
  const { firedBy, take, retrieveConversation } = await morningSchedule('2026-05-04T08:00:00', once)
  retrieveConversation.mockResolvedValue({ archived: true })
  expect(await firedBy('2026-05-04T09:00:00')).toBe(0)
  // Not knowing whether the chat is still archived must count as a reason to wait, not as leave to
  // fire.
  retrieveConversation.mockRejectedValue(new Error("The service can't be reached."))
  expect(await firedBy('2026-05-05T09:00:00')).toBe(0)
  retrieveConversation.mockResolvedValue({ archived: false })
  // A one-time schedule has no next time to wait for, so it still comes two days late, and then
  // never again.
  expect(await firedBy('2026-05-06T10:00:00')).toBe(1)
  expect(take.mock.lastCall![0].message.content).toMatch(
    /^<system-reminder>.* due on Monday, May 4, 2026 at 9:00:00.*<\/system-reminder>\nMorning$/,
  )
  expect(await firedBy('2026-05-07T10:00:00')).toBe(1)
})

test('of several times that a computer has slept through, the latest is told', async () => {
  const { firedBy, take } = await morningSchedule('2026-05-04T07:00:00', { cron: '0 8,13,20 * * *' })
  // Eight, one and eight in the evening have all passed since seven in the morning, but they make
  // a single run.
  expect(await firedBy('2026-05-04T20:30:00')).toBe(1)
  // `\s` also fits the narrow no-break space that some versions of the date formatter put before
  // PM.
  expect(take.mock.lastCall![0].message.content).toMatch(/due on Monday, May 4, 2026 at 8:00:00\sPM.*\nMorning$/)
  expect(await firedBy('2026-05-05T07:59:00')).toBe(1)
})

test.each([true, false])(
  'one that comes in time says only its prompt, and after a sleep when it was due',
  async recurring => {
    const scheduled_for = recurring ? null : new Date('2026-05-04T09:00:00').toISOString()
    // Twenty seconds late still counts as in time and adds no reminder; eight hours late does.
    // Both kinds of schedule must behave alike in this.
    for (const [time, said] of [
      ['09:00:20', /^Morning$/],
      ['17:00:00', /due on Monday, May 4, 2026 at 9:00:00.*\nMorning$/],
    ] as const) {
      // Set up anew for each time, because a one-time schedule is used up once it has fired.
      const { firedBy, take } = await morningSchedule('2026-05-04T08:00:00', { recurring, scheduled_for })
      expect(await firedBy(`2026-05-04T${time}`)).toBe(1)
      expect(take.mock.lastCall![0].message.content).toMatch(said)
    }
  },
)
