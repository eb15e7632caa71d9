/*
 * Runs the reminders against a calendar file and a clock that moves only when a test moves it,
 * with mocks for the companion and the feeds. A test adds events, then either jumps to a time and
 * asks for one pass, or runs through time in the ticker's own steps. What the person would see
 * gathers in one list, shared by every start, so a restart that repeats something shows up there.
 * Restarts read the calendar file anew, which tests what was really written.
 */
import { readdirSync } from 'node:fs'
import { setImmediate as settled } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { calendarFixture } from '../calendar.fixture.ts'
import { Reminders } from './reminders.ts'

const MINUTE = 60_000

function reminding() {
  const fixture = calendarFixture()
  const { clock } = fixture
  const shown: string[] = []
  const sendToAgent = vi.fn(async (_agentId: string, _text: string) => {})
  const refreshAllSubscriptions = vi.fn(async () => {})
  const refreshUnreached = vi.fn(async () => {})
  // Without this access a reminder counts as having no companion to tell, and sendToAgent would
  // never be called.
  fixture.calendar.setCalendarAccess('wren', true)

  // May be called again, with a reopened file, to stand for a restart. The mocks and the list of
  // notices are the same for both.
  function start(file = fixture.file) {
    const reminders = new Reminders(file, { refreshAllSubscriptions, refreshUnreached }, clock)
    reminders.startCalendar({ notify: ({ title, body }) => shown.push(`${title}: ${body}`), sendToAgent })
    return reminders
  }
  // The first tick waits in a microtask, so a test can still add events and move the clock before
  // its first await.
  const reminders = start()

  /** Nothing runs until that time of the day. */
  const sleepUntil = (time: string) =>
    clock.sleep(Date.parse(time.includes('T') ? time : `2026-10-14T${time}`) - clock.now())
  return {
    ...fixture,
    reminders,
    start,
    sendToAgent,
    refreshAllSubscriptions,
    refreshUnreached,
    sleepUntil,
    shown,
    tea: (more = {}) => fixture.add('Tea', '2026-10-14T15:00', { reminderMinutes: 15, remindAgentId: 'wren', ...more }),
    /** What a pass at that time shows. */
    async passAt(time: string) {
      // The pass queues behind one that the start may have begun, so both are over when the list
      // is taken. Taking it empties it, and the next call gives only what is new.
      sleepUntil(time)
      await reminders.checkRemindersNow()
      return shown.splice(0)
    },
    async run(ms: number) {
      await settled()
      // Steps are as long as the ticker's interval. The wait after each lets the promises of that
      // tick finish before the next one.
      for (let left = ms; left > 0; left -= 30_000) {
        clock.advance(30_000)
        await settled()
      }
    },
  }
}

/**
 * Worded by the machine's own locale, so the test holds with 12-hour and 24-hour clocks alike. UTC
 * on both sides keeps the hour at 15.
 */
const THREE = new Date('2026-10-14T15:00Z').toLocaleTimeString(undefined, {
  hour: '2-digit',
  minute: '2-digit',
  timeZone: 'UTC',
})

test('a reminder comes once, also over a restart, and again for another time', async () => {
  const { add, tea, passAt, sendToAgent, start, open, shown } = reminding()
  const { id } = tea({ location: 'Garden', notes: 'A secret' })
  expect(await passAt('14:44:59')).toEqual([])
  expect(await passAt('14:46:30')).toEqual([`Late reminder: Tea: ${THREE} · Garden`])
  expect(sendToAgent.mock.calls[0]![1].split('\n').slice(0, 10)).toEqual([
    'TALLOWMERE_CALENDAR_REMINDER',
    `delivery_id: ${id}@2026-10-14T15:00@15`,
    `event_id: ${id}`,
    'event_revision: 1',
    'scheduled_reminder_at: 2026-10-14T12:45:00.000Z',
    'delivered_at: 2026-10-14T12:46:30.000Z',
    'late_by_seconds: 90',
    'timezone: Europe/Berlin',
    'event_data: {"title":"Tea","start":"2026-10-14T15:00","end":null,"all_day":false,"location":"Garden"}',
    'delivery_policy: {"agent_id":"wren","conversation":"main","channel":"this chat, or a private DM only; never a shared server channel"}',
  ])
  // A new title leaves id, start and lead time as they were, hence the same key: nothing may come
  // again, not even after a restart.
  tea({ id, title: 'Green tea' })
  await start(open().file).checkRemindersNow()
  expect([shown, await passAt('14:47')]).toEqual([[], []])
  // 13:00 UTC is 15:00 in Berlin. If the other spelling made another key, this pass, three minutes
  // after 14:45, would show the reminder again.
  add('Black tea', '2026-10-14T13:00:00.000Z', { id, reminderMinutes: 15 })
  expect(await passAt('14:48')).toEqual([])
  // Five minutes' lead makes a new key, due at 14:55, and 20 seconds later isn't late yet. The
  // stranger has no access to the calendar, so only the person is told.
  tea({ id, reminderMinutes: 5, remindAgentId: 'a stranger' })
  expect(await passAt('14:55:20')).toEqual([`Tea: ${THREE}`])
  expect(sendToAgent).toHaveBeenCalledOnce()
})

test('what is too late is reported as missed, unless it was set too late', async () => {
  const { add, tea, passAt, sleepUntil, sendToAgent } = reminding()
  tea()
  // So long a lead leads to no valid date, and the event must be passed over without breaking the
  // pass for the others.
  add('Endless lead', '2026-10-14T15:00', { reminderMinutes: 1e15 })
  for (const title of ['A', 'B', 'C', 'D']) add(title, '2026-10-14T16:00', { reminderMinutes: 0 })
  add('Fair', '2026-10-15', { allDay: true, reminderMinutes: 0 })
  // On the 19th at midnight this is 62 hours past, beyond the two days looked back, so it isn't
  // even reported as missed.
  add('Long ago', '2026-10-16T10:00', { reminderMinutes: 0 })
  expect(await passAt('15:01')).toEqual(["Missed a reminder: Tea (Tallowmere wasn't running then)"])
  expect(await passAt('16:16')).toEqual(["Missed 4 reminders: A, B, C… (Tallowmere wasn't running then)"])
  expect(sendToAgent).not.toHaveBeenCalled()

  // The clock moves first, so both events are saved after their reminders' times. Soon, due at
  // 16:00, is still ahead and is shown without being called late; Over has ended and is silently
  // recorded.
  sleepUntil('16:55')
  add('Soon', '2026-10-14T17:00', { reminderMinutes: 60 })
  add('Over', '2026-10-14T11:00', { reminderMinutes: 60 })
  expect(await passAt('16:55:30')).toEqual([expect.stringMatching(/^Soon: /)])
  expect(await passAt('2026-10-15T00:00')).toEqual(['Fair: today'])
  expect(await passAt('2026-10-19T00:00')).toEqual([])
})

test('a companion that cannot be told is tried four times, and the person hears of it once', async () => {
  const { tea, run, sleepUntil, sendToAgent, shown, clock, refreshAllSubscriptions } = reminding()
  tea()
  // Gives the start a tick of its own before the jump. The feeds are then refreshed at the start,
  // at 14:45 and at 14:55:30, which makes the three calls below.
  await run(0)
  sleepUntil('14:44:30')
  const tries: number[] = []
  sendToAgent.mockImplementation(async () => {
    tries.push((clock.now() - Date.parse('2026-10-14T14:45')) / MINUTE)
    throw new Error('Busy.')
  })
  await run(20 * MINUTE)
  // The first retry comes with the next tick, then after gaps of two and five minutes: 0.5 + 2 =
  // 2.5, and 2.5 + 5 = 7.5.
  expect(tries).toEqual([0, 0.5, 2.5, 7.5])
  expect(shown).toHaveLength(1)
  expect(refreshAllSubscriptions).toHaveBeenCalledTimes(3)
})

test('only calendars that couldn’t be reached are asked again before ten minutes have passed', async () => {
  const { run, refreshAllSubscriptions, refreshUnreached } = reminding()
  await run(10 * MINUTE)
  expect(refreshAllSubscriptions).toHaveBeenCalledOnce()
  // Ten minutes hold 20 ticks after the first. The last falls at exactly ten minutes, and the full
  // refresh needs more than that.
  expect(refreshUnreached).toHaveBeenCalledTimes(20)
})

test('all are shown and recorded before a companion is waited for, and what changes meanwhile stands', async () => {
  const { tea, calendar, add, run, sleepUntil, sendToAgent, shown, written, open, start, reminders } = reminding()
  const [first, second] = [tea(), tea({ title: 'Cake' })]
  add('Dentist', '2026-10-14T14:47', { reminderMinutes: 0 })
  const taken = Promise.withResolvers<void>()
  // The first note stays unanswered, which holds the pass open while later ticks go on showing
  // what is due.
  sendToAgent.mockReturnValueOnce(taken.promise)
  sleepUntil('14:45')
  await run(MINUTE)
  expect(shown).toHaveLength(2)
  expect(Object.keys(written().delivered)).toEqual([first, second].map(({ id }) => `${id}@2026-10-14T15:00@15#shown`))
  await run(MINUTE)
  expect(shown.slice(2)).toEqual([expect.stringMatching(/^Dentist: /)])
  // The second companion note is still waiting its turn. Its event is looked up again just before
  // sending, so it must never go out.
  calendar.deleteEvent(second.id)
  add('Walk', '2026-10-14T18:00')
  taken.resolve()
  await reminders.checkRemindersNow()
  await start(open().file).checkRemindersNow()
  expect([sendToAgent.mock.calls.length, shown.length, open().titles()]).toEqual([1, 3, ['Dentist', 'Tea', 'Walk']])
})

test('a full disk repeats nothing, and the record follows when there is room', async () => {
  const { tea, passAt, sendToAgent, fillDisk, written } = reminding()
  const { id } = tea()
  const makeRoom = fillDisk()
  const warn = vi.spyOn(console, 'warn')
  expect([(await passAt('14:45')).length, (await passAt('14:46')).length]).toEqual([1, 0])
  expect(sendToAgent).toHaveBeenCalledOnce()
  expect(warn).toHaveBeenCalledWith(expect.stringMatching(/^\[calendar\] reminders couldn't be checked: ./))
  makeRoom()
  // Nothing new is due here; the pass writes what was left over from the full disk.
  await passAt('14:47')
  expect(written().delivered[`${id}@2026-10-14T15:00@15`]).toBeDefined()
})

test('nor does a start after it, though the record never followed', async () => {
  const { tea, passAt, sendToAgent, fillDisk, start, open, shown, written, folder } = reminding()
  const { id } = tea()
  const makeRoom = fillDisk()
  expect(await passAt('14:45')).toHaveLength(1)
  makeRoom()
  // No pass ran between making room and this start, so only the trace files can tell it what was
  // delivered.
  await start(open().file).checkRemindersNow()
  expect([shown, sendToAgent.mock.calls.length]).toEqual([[], 1])
  expect(written().delivered[`${id}@2026-10-14T15:00@15`]).toBeDefined()
  // Once the record is in the calendar, the traces are removed.
  expect(readdirSync(folder).sort()).toEqual(['calendar.json', 'calendar.json.bak'])
})

test('the record knows its earlier form, and forgets after 60 days what no event needs', async () => {
  const { tea, add, file, passAt, written, clock } = reminding()
  const daysAgo = (days: number) => new Date(clock.now() - days * 1440 * MINUTE).toISOString()
  const earlier = `${tea().id}:1:2026-10-14T15:00:15`
  const term = `${add('Term', '2026-08-01', { allDay: true, end: '2026-12-01', reminderMinutes: 0 }).id}@2026-08-01@0`
  // Something must come due, as a pass with no keys to record writes nothing and forgets nothing.
  const walk = `${add('Walk', '2026-10-14T14:45', { reminderMinutes: 0 }).id}@2026-10-14T14:45@0`
  file.save({
    delivered: { old: daysAgo(61), young: daysAgo(59), odd: '?', [earlier]: daysAgo(1), [term]: daysAgo(74) },
  })
  expect(await passAt('14:45')).toEqual([expect.stringMatching(/^Walk/)])
  // Only the entry of 61 days goes. Term is 74 days old but its event still runs, and a date that
  // can't be read never counts as old.
  expect(Object.keys(written().delivered)).toEqual(['young', 'odd', earlier, term, walk])
})
