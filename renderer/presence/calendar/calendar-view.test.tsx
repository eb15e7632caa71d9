/*
 * Drives the whole calendar screen through its buttons and fields, against a bridge with canned
 * replies and a clock set in October 2026. openCalendar prepares both and opens the screen; the
 * tests then press and type, and look at what was drawn or at the last event handed to
 * saveCalendarEvent. The expected instants rest on a local time two hours ahead of UTC in
 * mid-October, with a clock change on 25 October.
 */
import { fireEvent, screen, within } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { bounds } from '../../../bridge/calendar-time.ts'
import type { CalendarEvent, CalendarOccurrence, CalendarSubscriptionView } from '../../../bridge/requests/calendar.ts'
import { type Replies, sampleAgent } from '../../store/fixture/bridge.ts'
import { after, button, failure, openScreen, press, type } from '../../ui/fixture/screen.tsx'
import { inOctober, sampleOccurrence } from '../presence.fixture.ts'
import { dayName } from './calendar-days.ts'
import { CalendarView } from './calendar-view.tsx'

/**
 * The clock and the emptied localStorage come before the screen opens, because its first render
 * reads both today's date and the remembered mode. Replies given by a test are spread last and so
 * replace the defaults.
 */
async function openCalendar(occurrences: CalendarOccurrence[] = [], replies: Replies = {}, time?: string) {
  inOctober(time)
  localStorage.clear()
  const opened = await openScreen(<CalendarView />, {
    // Filters anew at each call, so an entry that a test pushes into the array later is found by
    // the next listing. An entry that only touches the edge of the range is left out.
    listCalendar: (from, to) =>
      occurrences.filter(
        ({ start, end, allDay }) => bounds(start, end, allDay)!.to > from && bounds(start, end, allDay)!.from < to,
      ),
    calendarAccess: () => [],
    listCalendarSubscriptions: () => [],
    saveCalendarEvent: () => ({}) as CalendarEvent,
    ...replies,
  })
  // A function, so that each call looks at the newest save and not at the one known when the
  // screen opened.
  return { ...opened, saved: () => opened.calls('saveCalendarEvent').at(-1)?.[0] }
}

/**
 * Gives undefined when there is no such field, which lets a test check that the end date isn't
 * offered.
 */
const value = (label: string) => screen.queryByLabelText<HTMLInputElement>(label)?.value
const cell = (day: string) => button(dayName(day)).closest('li')!.textContent
const tick = (name: string) => after(() => fireEvent.click(screen.getByText(name)))

test('whole days show where they are, and are saved as they were', async () => {
  // The end of whole days is the day after the last: this trip covers the 13th, 14th and 15th. It
  // began before today, the 14th, and still runs.
  const trip = sampleOccurrence('Trip', '2026-10-13', { end: '2026-10-16', reminderMinutes: 45, remindAgentId: 'bert' })
  // By the local clock this runs from 00:30 on the 21st to 03:00 on the 22nd, so the cells of both
  // the 20th and the 22nd must stay empty.
  const night = sampleOccurrence('Night', '2026-10-20T22:30:00.000Z', {
    end: '2026-10-22T01:00:00.000Z',
    readOnly: true,
  })
  const many = ['A', 'B', 'C', 'D', 'E'].map(title => sampleOccurrence(title, '2026-10-25'))
  const { saved, calls } = await openCalendar([trip, night, ...many], {
    listAgents: () => [sampleAgent('anna'), sampleAgent('bert')],
  })
  // Sixty days from local midnight today: the 14th of October up to, but not including, the 13th
  // of December.
  expect(calls('listCalendar')[0]).toEqual([Date.parse('2026-10-14T00:00'), Date.parse('2026-12-13T00:00')])
  expect(
    screen.getByRole('region', { name: dayName('2026-10-13') }).contains(button(/All day.*Trip.*Reminder set/)),
  ).toBe(true)
  expect(button(/Night/).disabled).toBe(true)

  await press(/Trip/)
  // The form shows the last day itself, the 15th, and saving turns it back into the 16th. Anything
  // else would make the trip a day longer or shorter with each save.
  expect([value('Date'), value('End date')]).toEqual(['2026-10-13', '2026-10-15'])
  await press('Save')
  expect(saved()).toMatchObject({
    id: 'Trip',
    revision: 1,
    start: '2026-10-13',
    end: '2026-10-16',
    reminderMinutes: 45,
    remindAgentId: 'bert',
  })
  await press(/Trip/)
  // Emptying the field on the way must not lose the length: three days from the 24th end before
  // the 27th.
  type('Date', '')
  type('Date', '2026-10-24')
  // The box was ticked, since the trip already names bert, so this click clears it and null is
  // saved.
  await tick('Also tell bert')
  await press('Save')
  expect(saved()).toMatchObject({ start: '2026-10-24', end: '2026-10-27', remindAgentId: null })

  await press('Month', 'radio')
  expect(localStorage.getItem('tallowmere.calendarMode')).toBe('month')
  // The trip fills its three days and not the 16th. Of the five entries on the 25th three are
  // named and the others counted.
  expect(['12', '13', '15', '16', '20', '22', '25'].map(day => cell(`2026-10-${day}`))).toEqual([
    '12',
    '13Trip',
    '15Trip',
    '16',
    '20',
    '22',
    '25ABC+2 more',
  ])
  await press(/Night$/)
  expect(screen.queryByRole('form')).toBeNull()
  // Two months on, the grid starts on 30 November and no longer holds the 25th of October. The
  // selected day and its five entries stay below it all the same.
  await press(dayName('2026-10-25'))
  await press('Next month')
  await press('Next month')
  expect(within(screen.getByRole('region', { name: dayName('2026-10-25') })).getAllByRole('button')).toHaveLength(5)
  await press('New event')
  // A new event takes the selected day. It starts as a timed one, for which no end date is shown
  // here.
  expect([value('Date'), value('End date')]).toEqual(['2026-10-25', undefined])
  type('Event title', 'Holiday')
  await after(() => fireEvent.click(within(screen.getByRole('form')).getByText('All day')))
  type('End date', '2026-10-30')
  await press('Add')
  // The last day typed was the 30th, so the saved end is the 31st.
  expect(saved()).toMatchObject({ start: '2026-10-25', end: '2026-10-31', allDay: true })
})

test('an event beyond the agenda is seen once it is saved', async () => {
  const events: CalendarOccurrence[] = []
  await openCalendar(events, {
    // Puts the saved event into the array that listCalendar filters, so that the listing after the
    // save brings it back.
    saveCalendarEvent: ({ title, start }) => {
      events.push(sampleOccurrence(title, start))
      return {} as CalendarEvent
    },
  })
  async function add(title: string, date: string) {
    await press('New event')
    type('Event title', title)
    type('Date', date)
    await press('Add')
  }
  // Lies within the sixty days, so the agenda stays.
  await add('Dentist', '2026-10-20')
  expect(screen.getByRole('region', { name: dayName('2026-10-20') }).textContent).toContain('Dentist')
  // The wedding lies beyond the agenda and turns the screen to June 2027. That grid ends on 11
  // July, so the reunion makes it move once more, now from month to month.
  for (const [title, date] of [
    ['Wedding', '2027-06-12'],
    ['Reunion', '2027-09-04'],
  ] as const) {
    await add(title, date)
    expect(cell(date)).toContain(title)
  }
  await press('New event')
  // Moving to the event's month selects no day, so the next event still begins today. The move
  // isn't remembered as the person's choice of view either.
  expect(value('Date')).toBe('2026-10-14')
  expect(localStorage.getItem('tallowmere.calendarMode')).toBeNull()
})

test('whoever changes a trip at one of its later days stays at that day', async () => {
  // The trip starts in October, but November's grid begins on Monday 26 October and so holds its
  // start. The save must therefore leave both month and selected day alone.
  const { saved } = await openCalendar([sampleOccurrence('Trip', '2026-10-28', { end: '2026-11-06' })])
  await press('Month', 'radio')
  await press('Next month')
  await press(dayName('2026-11-04'))
  // Looks the region up at each use, as the save may have drawn it anew.
  const day = () => within(screen.getByRole('region', { name: dayName('2026-11-04') }))
  await after(() => fireEvent.click(day().getByText('Trip')))
  await press('Save')
  expect(saved()).toMatchObject({ start: '2026-10-28' })
  expect(day().getByText('Trip')).toBeDefined()
})

test('another event takes the place of what is typed only when the person agrees', async () => {
  await openCalendar([sampleOccurrence('Ferry', '2026-10-15T13:00:00.000Z'), sampleOccurrence('Tea', '2026-10-16')])
  await press(/Ferry/)
  // Nothing was typed into Ferry, so Tea takes its place without a question.
  await press(/Tea/)
  type('Event title', 'Tea with Ana')
  // Cancel keeps the typed title, which is why the second round is asked again; Discard then lets
  // Ferry in.
  for (const [answer, title] of [
    ['Cancel', 'Tea with Ana'],
    ['Discard', 'Ferry'],
  ] as const) {
    await press(/Ferry/)
    await after(() => fireEvent.click(within(screen.getByRole('alertdialog')).getByText(answer)))
    expect(value('Event title')).toBe(title)
  }
})

test('who left the month open overnight plans for today', async () => {
  const { show } = await openCalendar()
  await press('Month', 'radio')
  // Midnight passes with no day selected. Had the screen kept the date of its first render, the
  // event would be planned for the 14th.
  vi.setSystemTime(Date.parse('2026-10-15T08:00'))
  await after(() => show(<CalendarView />))
  await press('New event')
  expect(value('Date')).toBe('2026-10-15')
})

test('an event that begins at another time keeps its length', async () => {
  const [start, end] = ['2026-10-15T13:00:00.000Z', '2026-10-15T14:30:00.000Z']
  const { saved } = await openCalendar([sampleOccurrence('Dentist', start, { end })])
  await press(/Dentist/)
  // Ninety minutes, from 15:00 to 16:30 local time. An early hour and an empty field come in
  // between, and 17:00 must still give 18:30, which is 16:30 in UTC.
  for (const time of ['01:00', '', '17:00']) type('Start time', time)
  await press('Save')
  expect(saved()).toMatchObject({ start: '2026-10-15T15:00:00.000Z', end: '2026-10-15T16:30:00.000Z' })
})

test('one that lasts into the night does so too', async () => {
  // From 22:00 to 02:00 local time, four hours across midnight. Moved to 14:00 it ends at 18:00 on
  // the same day, so the end's date has to come back with it.
  const [start, end] = ['2026-10-15T20:00:00.000Z', '2026-10-16T00:00:00.000Z']
  const watch = sampleOccurrence('Watch', start, { end: '2026-10-16T20:00:00.000Z' })
  const { saved } = await openCalendar([sampleOccurrence('Party', start, { end }), watch])
  await press(/Party/)
  type('Start time', '14:00')
  await press('Save')
  expect(saved()).toMatchObject({ start: '2026-10-15T12:00:00.000Z', end: '2026-10-15T16:00:00.000Z' })

  // From ten to ten would read as no time at all.
  await press(/Watch/)
  expect(value('End date')).toBe('2026-10-16')
})

test('a new event tells the companion for which that was ticked, also once another one is selected', async () => {
  const { saved, store } = await openCalendar([], {
    listAgents: () => [sampleAgent('anna'), sampleAgent('bert')],
    calendarAccess: () => ['anna', 'bert'],
  })
  await press('New event')
  type('Event title', 'Doctor')
  await tick('Also tell anna')
  await after(() => store.setState({ agentId: 'bert' }))
  // getByText throws when nothing matches, so this line is itself a check: the box goes on naming
  // anna though bert is now selected.
  screen.getByText('Also tell anna')
  await press('Add')
  expect(saved()).toMatchObject({ remindAgentId: 'anna' })
})

test('a time is saved only when it is clear which one is meant', async () => {
  const { saved } = await openCalendar([], {}, '23:30')
  await press('New event')
  // At 23:30 the proposed start is already on the next day. No companion has access here, so there
  // is no box for telling one.
  expect([value('Date'), value('Start time'), screen.queryByText(/Also tell/)]).toEqual(['2026-10-15', '00:00', null])
  type('Event title', 'Party')
  // On this night the clocks jump from 02:00 to 03:00, so 02:30 doesn't exist and nothing can be
  // saved.
  type('Date', '2027-03-28')
  type('Start time', '02:30')
  expect([failure(), button('Add').disabled]).toEqual([
    expect.stringContaining('Choose an existing date and time'),
    true,
  ])

  type('Date', '2026-10-24')
  type('Start time', '22:00')
  // An end earlier than the start falls on the next day, the 25th, when 02:30 comes twice: at
  // 00:30 and at 01:30 UTC. Saving waits until one is picked; the test takes the later.
  type('End time', '02:30')
  expect(button('Add').disabled).toBe(true)
  type(/^End occurs twice/, '2026-10-25T01:30:00.000Z')
  await press('Add')
  expect(saved()).toMatchObject({
    start: '2026-10-24T20:00:00.000Z',
    end: '2026-10-25T01:30:00.000Z',
    reminderMinutes: 15,
  })

  await press('New event')
  type('Event title', 'Call')
  await press(/^Advanced/)
  // Without an offset the text doesn't say which instant is meant. With one it is saved just as it
  // was typed.
  type('Start (ISO override)', '2026-10-14T15:00')
  expect(button('Add').disabled).toBe(true)
  type('Start (ISO override)', '2026-10-14T15:00+02:00')
  await press('Add')
  expect(saved()).toMatchObject({ start: '2026-10-14T15:00+02:00', end: null })
})

test('a reading that failed is told only until the next one', async () => {
  const { replies } = await openCalendar([], { listCalendar: () => Promise.reject(new Error('Busy.')) })
  expect(failure()).toBe('Busy.')
  // The screen asks again once the event is saved, and an answer that arrives clears the error of
  // the reading before.
  replies.listCalendar = () => []
  await press('New event')
  type('Event title', 'Tea')
  await press('Add')
  expect(failure()).toBeUndefined()
})

test('access that could not be written is taken back', async () => {
  // Held open by hand, so that the box can be seen ticked before the write has been answered.
  const write = Promise.withResolvers<string[]>()
  await openCalendar([], { setCalendarAccess: () => write.promise })
  await tick('Let anna see and add to your calendar')
  expect(screen.getByRole('checkbox', { checked: true })).toBeTruthy()
  await after(() => write.reject(new Error('Nothing was changed.')))
  expect(screen.getByRole('checkbox', { checked: false })).toBeTruthy()
  expect(failure()).toBe('Nothing was changed.')
})

test('imported calendars say how they stand, and one thing happens at a time', async () => {
  const work: CalendarSubscriptionView = {
    id: 'w',
    name: 'Work',
    host: 'work.example',
    lastFetched: '2026-10-14T06:00Z',
    status: 'error',
    error: 'Gone.',
    count: 2,
  }
  // Left pending so that the buttons can be looked at during the download. All four are disabled,
  // also those of the calendar that was there before.
  const download = Promise.withResolvers<CalendarSubscriptionView>()
  const { replies, calls } = await openCalendar([], {
    listCalendarSubscriptions: () => [work],
    addCalendarSubscription: () => download.promise,
  })
  expect(screen.getByRole('listitem').textContent).toContain('Gone. · showing the last good copy · work.example')
  await press('Add a calendar link')
  const link = screen.getByLabelText('Calendar link')
  fireEvent.change(link, { target: { value: 'http://work.example' } })
  await press('Add calendar')
  expect(['Loading…', 'Refresh', 'Remove', 'Cancel'].map(name => button(name).disabled)).toEqual([
    true,
    true,
    true,
    true,
  ])
  await after(() => download.reject(new Error('Not https.')))
  expect(within(screen.getByRole('form')).getByRole('alert').textContent).toBe('Not https.')

  replies.addCalendarSubscription = () => work
  replies.listCalendarSubscriptions = () => [{ ...work, status: 'stale', error: null }]
  await press('Add calendar')
  // One listing from opening the screen and one from the calendar that was added; the failed
  // attempt asked for none.
  expect([screen.queryByRole('form'), calls('listCalendar').length]).toEqual([null, 2])
  expect(screen.getByRole('listitem').textContent).toMatch(/2 events · refreshed 08:00.* \(stale\)/)
})
