/*
 * Drives the whole schedules screen against a fake bridge, from the lists and cards to the form
 * and its saving. `openScreen` hands back `replies`, which a test swaps midway to make the next
 * call answer differently, and `calls`, which shows what the screen asked of the bridge. Tests
 * that depend on the date call `inOctober` first, since relative times and UTC shifts show in the
 * text. Several tests leave the screen and return to check what outlives it.
 */
import { fireEvent, screen, within } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { ChannelAccount } from '../../../bridge/records/channels.ts'
import type { Schedule, ScheduleRun } from '../../../bridge/requests/schedules.ts'
import { sampleChat } from '../../store/fixture/bridge.ts'
import { after, button, failure, openScreen, press, submit, type } from '../../ui/fixture/screen.tsx'
import { connectedTo, inOctober, sampleSchedule } from '../presence.fixture.ts'
import { withDelivery } from './schedule-prompt.ts'
import { SchedulesView } from './schedules-view.tsx'

/**
 * Looked up anew at each use, so an assertion sees the card as it is after the latest redraw.
 */
const card = (name: string) => screen.getByRole('listitem', { name })
const pressIn = (name: string, label: string) =>
  after(() => fireEvent.click(within(card(name)).getByRole('button', { name: label })))
/**
 * Makes a bridge method that rejects. The promise is created at the call, so nothing is rejected
 * before the screen asks.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message))

// Two lists are read independently. The first half checks the wording on each card, and the second
// makes the cloud list fail after it has been shown once.
test("the runtime's schedules and Ruror Oviva's stand apart, and a failure of one keeps the other", async () => {
  inOctober()
  const prompt = withDelivery('Hi', { kind: 'channel', channelId: 'discord', name: 'Wren' })
  const { replies, calls } = await openScreen(<SchedulesView />, {
    ...connectedTo('cloud'),
    listSchedules: () => [
      sampleSchedule('Tea', { prompt, lastRunAt: '2026-10-14T09:00Z', lastRunOutcome: 'queued' }),
      sampleSchedule('Over', {
        status: 'fired',
        lastRunAt: '2026-10-14T12:20Z',
        lastRunOutcome: 'error',
        lastRunError: 'No credit',
      }),
    ],
    listCloudSchedules: () => [sampleSchedule('News'), sampleSchedule('Desk', { targetDeviceId: 'desk' })],
    listCloudScheduleRuns: refuse('No history.'),
    setSchedulePaused: () => {},
    runScheduleNow: refuse('Not now.'),
  })
  // The trailer in the prompt is what puts the Discord bot on the card. A schedule that has fired,
  // as in the next check, offers Run now but no Pause.
  expect(card('Tea').textContent).toContain('Every day at 09:00 · sends to Discord (Wren)Last ran 3h agoRun nowPause')
  expect(card('Over').textContent).toMatch(/Done.*Last ran just now \(error\) · No creditRun nowMessage/)
  // Nine o'clock reads as 09:00 on a card of the runtime but as 11:00 here: cloud patterns are in
  // UTC, and the test's clock is two hours ahead in October.
  expect(card('News').textContent).toContain('Every day at 11:00Stored in Ruror Oviva · runs on Cloud sandboxMessage')
  // The list of computers has no entry for `desk` yet, so the card falls back to a general name.
  expect(card('Desk').textContent).toContain('runs on a connected computer')

  await pressIn('News', 'Message and history')
  expect(failure()).toBe('No history.')
  replies.listCloudScheduleRuns = () => []
  // The button toggles. The failed history is open after the first press, so four more close,
  // open, close and open it, and the last opening shows the new answer.
  for (let times = 0; times < 4; times++) await pressIn('News', 'Message and history')
  expect(card('News').textContent).toContain('No runs yet.')

  // Nothing is read again at this point. Pausing Tea below makes the screen refresh, and only then
  // do the swapped replies count.
  replies.listCloudSchedules = refuse('Offline.')
  replies.listExecutionComputers = () => [{ deviceId: 'desk', name: 'Study', status: 'online' }]
  await pressIn('Tea', 'Pause')
  expect(calls('setSchedulePaused')).toEqual([['Tea', true]])
  expect(failure()).toBe(
    'This computer schedules are still shown, but Ruror Oviva schedules could not be loaded: Offline.',
  )
  // The card of the failed cloud list is still there with its earlier value, and the computer's
  // name has arrived in the same refresh.
  expect(card('Desk').textContent).toContain('runs on Study')
  await pressIn('Tea', 'Run now')
  // The refusal shows inside the card whose button was pressed.
  expect(within(card('Tea')).getByRole('alert').textContent).toBe('Not now.')
})

test('an open history shows the run that has just ended', async () => {
  inOctober()
  // Shared by the three replies below: running adds an entry, and from then on both the list and
  // the history report it.
  const runs: ScheduleRun[] = []
  await openScreen(<SchedulesView />, {
    listSchedules: () => [
      sampleSchedule('Tea', runs[0] && { lastRunAt: '2026-10-14T12:20Z', lastRunOutcome: 'success' }),
    ],
    // A copy, so that a later push can't alter an answer the screen already holds.
    listScheduleRuns: () => [...runs],
    // `void` discards the new length that `push` returns.
    runScheduleNow: () =>
      void runs.push({ at: Date.now(), status: 'success', summary: 'The kettle is on.', error: null }),
  })
  await pressIn('Tea', 'Message and history')
  expect(card('Tea').textContent).toContain('No runs yet.')
  await pressIn('Tea', 'Run now')
  // The history wasn't pressed again, so the run itself must have led to the second reading.
  expect(card('Tea').textContent).toContain('The kettle is on.')
})

// Tea and Over belong to the archived chat, but Over has already fired and has nothing left to
// wait for. News belongs to another chat.
test("an archived chat's schedule says that it waits, where Tallowmere's own runtime keeps it", async () => {
  const replies = {
    listSchedules: () => [
      sampleSchedule('Tea', { conversationId: 'garden' }),
      sampleSchedule('Over', { conversationId: 'garden', status: 'fired' }),
      sampleSchedule('News'),
    ],
    listArchivedConversations: () => [sampleChat('garden')],
  }
  const { unmount } = await openScreen(<SchedulesView />, replies)
  const waiting = () => ['Tea', 'Over', 'News'].filter(name => card(name).textContent?.includes('waits until the chat'))
  expect(waiting()).toEqual(['Tea'])
  unmount()
  // The same replies on a remote backend: what that server does about archived chats isn't known,
  // so no card claims to wait.
  await openScreen(<SchedulesView />, { ...replies, ...connectedTo('remote') })
  expect(waiting()).toEqual([])
})

// Each schedule carries the name of the bot it sends through, so a card's wording shows what was
// concluded about that bot. One that is enabled but not running yet still counts as sending.
test('a schedule says when its bot reaches nobody, once that is known', async () => {
  const prompt = (name: string) => withDelivery('Hi', { kind: 'channel', channelId: 'telegram', name })
  // The account id is the same for all five bots. A prompt's trailer holds only the channel and
  // the name, so the name is what tells them apart.
  const known = { accountId: 'one', channelId: 'telegram', personId: '7' }
  const bot = { ...known, here: true, mine: true, enabled: true, problem: null }
  const bots = [
    { ...bot, name: 'Pocket', running: true },
    { ...bot, name: 'Off', running: false, enabled: false },
    { ...bot, name: 'Starting', running: false },
    { ...bot, name: 'Moved', running: true, mine: false },
    { ...bot, name: 'Unnamed', running: true, personId: null },
  ]
  const replies = {
    listSchedules: () => bots.map(({ name }) => sampleSchedule(name, { prompt: prompt(name) })),
    // Accounts are asked for by channel, and answering for Telegram alone keeps each bot from
    // appearing twice.
    listChannelAccounts: (channelId: string) => (channelId === 'telegram' ? (bots as ChannelAccount[]) : []),
  }
  const { unmount } = await openScreen(<SchedulesView />, replies)
  const told = () =>
    bots.map(({ name }) => /sends to|any more|isn’t running|which chat is yours/.exec(card(name).textContent!)?.[0])
  expect(told()).toEqual(['sends to', 'isn’t running', 'sends to', 'any more', 'which chat is yours'])
  unmount()
  // When the accounts can't be read nothing is known against a bot, so every card keeps the plain
  // wording.
  await openScreen(<SchedulesView />, { ...replies, listChannelAccounts: refuse('Not now.') })
  expect(told()).toEqual(Array(bots.length).fill('sends to'))
})

// The first reading hangs while a second, started by opening the form, fails. The old answer then
// arrives last and must neither replace the failure nor bring up its card.
test('an answer that was overtaken is dropped, and a list that failed is not called empty', async () => {
  const slow = Promise.withResolvers<Schedule[]>()
  const { replies, calls } = await openScreen(<SchedulesView />, { listSchedules: () => slow.promise })
  replies.listSchedules = refuse('Not connected to Letta.')
  await press('Add a heartbeat')
  await press('Cancel')
  await after(() => slow.resolve([sampleSchedule('Old')]))
  expect(failure()).toContain('Not connected to Letta.')
  // Neither the late schedule nor the empty message may show, since a failed reading says nothing
  // about how many schedules there are.
  expect(screen.queryByText(/Old|No schedules yet/)).toBeNull()
  // The cloud is not asked at all unless it is the backend.
  expect(calls('listCloudSchedules')).toEqual([])
})

test('a heartbeat needs nothing more, and a form that failed keeps what was entered', async () => {
  const { replies, calls } = await openScreen(<SchedulesView />, {
    ...connectedTo('remote'),
    listSchedules: () => [],
    listConversations: () => [sampleChat('main:anna', { main: true }), sampleChat('garden')],
    addSchedule: refuse('Kept read-only.'),
  })
  await press('Add a heartbeat')
  expect(screen.getByRole('form').textContent).toMatch(
    /stored on your server\..*use your server's local clock; .*Every 4 hours, 09:00–22:00/,
  )
  // Until 8 lies before From 9, which is refused as it is typed and disables Save.
  type('Until', '8')
  expect([failure(), button('Save').disabled]).toEqual([expect.stringContaining('Until must be'), true])
  type('Until', '12')
  type('In which chat', 'garden')
  await press('Save')
  expect(failure()).toBe('Kept read-only.')
  // Only the reply changes. The second Save goes out without any typing, which shows that the
  // refused form kept its values.
  replies.addSchedule = () => sampleSchedule('Heartbeat')
  await press('Save')
  // Index 1 is the second attempt, as the refused one was recorded too. Hours 9 to 12 every 4 give
  // `9-12/4`.
  const [input] = calls('addSchedule')[1]!
  expect(input).toMatchObject({
    name: 'Heartbeat',
    description: 'Heartbeat check-in',
    cron: '0 9-12/4 * * *',
    conversationId: 'garden',
  })
  // Four lines are the bare heartbeat text, without extra instructions or a delivery trailer.
  expect([input.prompt.split('\n').length, screen.queryByRole('form')]).toEqual([4, null])
})

test('what was typed in a form outlasts its screen, and is saved once', async () => {
  const saved = Promise.withResolvers<Schedule>()
  const { show, calls, replies } = await openScreen(<SchedulesView />, {
    listSchedules: () => [],
    addSchedule: () => saved.promise,
  })
  // Unmounts the screen and mounts a new one, so that state held only in its components is lost.
  const leaveAndReturn = async () => {
    await after(() => show(null))
    await after(() => show(<SchedulesView />))
  }
  await press(/^New schedule/)
  await leaveAndReturn()
  // The button is there again because a form in which nothing was typed isn't kept. After the
  // typing below, the form returns by itself.
  await press(/^New schedule/)
  type('Name', 'Call')
  type('Message to the agent', 'Ring Ana')
  await leaveAndReturn()
  await press('Save')
  await leaveAndReturn()
  // Submits from a newly mounted form while the first save is still pending. The single recorded
  // call shows that the pending save is remembered outside the screen.
  await submit('Name')
  expect(calls('addSchedule')).toMatchObject([[{ name: 'Call', prompt: 'Ring Ana' }]])
  // Has to be set before the save resolves, because the list is read again right after that.
  replies.listSchedules = () => [sampleSchedule('Call')]
  await after(() => saved.resolve(sampleSchedule('Call')))
  expect([screen.queryByRole('form'), card('Call') !== null]).toEqual([null, true])
})

test("a single time is saved as an instant with this computer's pattern, if it is still ahead", async () => {
  inOctober()
  const { calls, get } = await openScreen(<SchedulesView />, {
    listSchedules: () => [],
    addSchedule: () => sampleSchedule('Call'),
  })
  await press(/^New schedule/)
  type('Name', ' Call ')
  type('Message to the agent', 'Ring Ana')
  type('Repeat', 'once')
  type('Timezone', 'America/New_York')
  type('Date and time', '2026-10-14T09:00')
  // 09:00 in New York is 13:00 UTC on that day, so the chosen moment is now one minute past. It
  // was still ahead when it was typed, which is why Save can be pressed at all.
  vi.setSystemTime('2026-10-14T13:01Z')
  await press('Save')
  expect(failure()).toBe('Choose a future date and time with a confirmed timezone offset.')
  // 21:00 in New York is 01:00 UTC on 1 November. This computer is one hour ahead of UTC by then,
  // so its own pattern says 02:00 on the first: `0 2 1 11 *`.
  type('Date and time', '2026-10-31T21:00')
  await press('Save')
  // The one recorded call is the second Save; the first stopped before it reached the bridge.
  expect(calls('addSchedule')).toMatchObject([
    [
      {
        name: 'Call',
        conversationId: null,
        cron: '0 2 1 11 *',
        recurring: false,
        scheduledFor: '2026-11-01T01:00:00.000Z',
      },
    ],
  ])
  await press(/^New schedule/)
  await press('Calendar')
  expect(get().view).toBe('calendar')
})
