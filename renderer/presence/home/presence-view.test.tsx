/*
 * Checks the home from the outside and its lines of text directly. The screen tests open
 * PresenceView on a bridge with chosen replies, send events or move the clock, and then compare
 * visible text and the number of bridge calls. A table covers the states a reading can be in, two
 * longer tests follow live activity and refreshing, and the rest call the copy functions without
 * rendering. Replies can be exchanged during a test, which is how a reading that worked is made to
 * hang or fail later.
 */
import { act, fireEvent, screen, within } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { ConversationPreview } from '../../../bridge/requests/conversations.ts'
import { type Replies, sampleChat, sampleExecution } from '../../store/fixture/bridge.ts'
import { type ChatState, EMPTY_CHAT } from '../../store/state.ts'
import { after, button, openScreen, press } from '../../ui/fixture/screen.tsx'
import { connectedTo, inOctober, sampleOccurrence, sampleSchedule } from '../presence.fixture.ts'
import {
  compactText,
  presenceChannelCopy,
  presenceMemoryCopy,
  presencePreviewLine,
  presenceScheduleCopy,
} from './presence-copy.ts'
import { PresenceView } from './presence-view.tsx'

const HOUR = 3_600_000
/**
 * A promise that doesn't settle holds each reading at 'unread' for the whole test.
 */
const never = () => new Promise<never>(() => {})
const fails = () => Promise.reject(new Error('Offline.'))
/**
 * `countMemory` is left out, so the fixture answers it even when the others fail; that is why the
 * 'unavailable' case still expects '0 memory files.'
 */
const all = (reply: () => Promise<never>): Replies => ({
  listConversationPreviews: reply,
  listMemoryActivity: reply,
  listSchedules: reply,
  getPresenceCalendar: reply,
  getPresenceChannels: reply,
})
const said = (conversationId: string, text: string, kind: ConversationPreview['kind'] = 'user') => ({
  conversationId,
  text,
  kind,
  date: null,
})
/**
 * `textContent` joins title, age or mark, and line without spaces, hence expected rows such as
 * 'Garden1hYou: Roses?'.
 */
const rows = () =>
  within(screen.getByRole('region', { name: 'Recent chats' }))
    .getAllByRole('button')
    .map(row => row.textContent)
const now = () => screen.getByRole('status', { name: 'Now' }).textContent

// Each case has a name, the replies and the texts that must then be on screen; texts not listed
// aren't checked.
test.each<[string, Replies, string[]]>([
  [
    'not read yet',
    all(never),
    [
      'Reading the latest message…',
      'Reading the memory landscape…',
      'Checking connected channels…',
      'Checking schedules…',
      'Checking shared time…',
    ],
  ],
  [
    'unavailable',
    all(fails),
    [
      '0 memory files. Recent activity is unavailable.',
      'Channel details are temporarily unavailable.',
      'Schedule summary is temporarily unavailable.',
      'Calendar summary is temporarily unavailable.',
    ],
  ],
  [
    'none',
    {
      countMemory: () => ({ enabled: true, files: 5000 }),
      listMemoryActivity: () => [],
      listSchedules: () => [],
      getPresenceCalendar: () => ({ shared: true, occurrence: null }),
    },
    [
      '5000 memory files. No recorded changes yet.',
      'No active schedules.',
      'Shared with anna · nothing in the next 60 days.',
    ],
  ],
  [
    "on a person's server",
    {
      ...connectedTo('remote'),
      // Two active schedules are needed here, because a single one would show its timing and not
      // the word 'server'.
      listSchedules: () => [sampleSchedule('A'), sampleSchedule('B')],
      getPresenceCalendar: () => ({ shared: true, occurrence: null }),
    },
    [
      'Here through your server',
      'Channels are managed on your server.',
      '2 active schedules · 2 server · A, B',
      'Shared with anna · nothing in the next 60 days.',
    ],
  ],
  [
    "without Ruror Oviva's list, and with schedules that wait",
    {
      ...connectedTo('cloud'),
      // Only A is left: B is paused, and C belongs to the chat 'garden', which is archived. With
      // the cloud list failing too, A's line gets the note about the failure at its end.
      listSchedules: () => [
        sampleSchedule('A'),
        sampleSchedule('B', { status: 'paused' }),
        sampleSchedule('C', { conversationId: 'garden' }),
      ],
      listArchivedConversations: () => [sampleChat('garden')],
      listCloudSchedules: fails,
    },
    ['A · Every day at 09:00 · Ruror Oviva schedules could not be loaded'],
  ],
])('the home, %s', async (_state, replies, texts) => {
  await openScreen(<PresenceView />, replies)
  // `getByText` throws when a text is missing or appears twice, so the loop checks for exactly one
  // of each.
  for (const text of texts) expect(screen.getByText(text)).toBeTruthy()
})

test('it shows what needs the person, and what was last said', async () => {
  inOctober()
  const chat = (id: string, hours: number, more = {}) =>
    sampleChat(id, { updatedAt: Date.now() - hours * HOUR, ...more })
  // Five chats in mixed order for four places: the main chat comes first despite its 50 hours, the
  // others follow by age, and 'Old' falls out.
  const { emit, store, get } = await openScreen(<PresenceView />, {
    listConversations: () => [
      chat('Old', 9),
      chat('Bot', 2, { channel: 'telegram' }),
      chat('main:anna', 50, { main: true, title: 'Main chat' }),
      chat('Garden', 1),
      chat('Boiler', 3),
    ],
    // One preview for each way of naming the speaker: the companion, the person, a chat with a
    // channel, and a message from a channel in a chat that has none now.
    listConversationPreviews: () => [
      said('main:anna', 'Sleep well.', 'assistant'),
      said('Garden', 'Roses?'),
      said('Bot', 'Hi all'),
      { ...said('Boiler', 'Bo: Cold!'), isFromChannel: true },
    ],
    getPresenceCalendar: () => ({ shared: true, occurrence: sampleOccurrence('Fair', '2026-10-15') }),
  })
  expect(rows()).toEqual(['Main chat2danna: Sleep well.', 'Garden1hYou: Roses?', 'Bot2hHi all', 'Boiler3hBo: Cold!'])
  expect([now(), button(/Shared time/).textContent]).toEqual([
    'NowNothing visible needs your attention',
    expect.stringMatching(/Fair · .*15/),
  ])

  await after(() => {
    // 'Old' isn't among the rows but must still be counted, as the strip looks at all
    // conversations.
    for (const conversationId of ['Garden', 'Old']) emit({ type: 'turn.started', conversationId })
    emit({
      type: 'approval.requested',
      conversationId: 'Garden',
      request: { requestId: 'r', toolCallId: null, toolName: 'Bash', input: {}, suggestions: [] },
    })
    const held: ChatState = { ...EMPTY_CHAT, queue: [message], queuePauseReason: 'offline' }
    // It goes by itself once there is a network.
    const offline = {
      ...EMPTY_CHAT,
      queue: [message],
      execution: sampleExecution('Boiler', { requiresDestination: true, canMoveExecution: false }),
    }
    const { chats } = get()
    store.setState({
      chats: { ...chats, 'new:anna': held, 'main:anna': held, Boiler: offline },
      unread: { Bot: 'replied', 'of another companion': 'replied' },
    })
  })
  // Active are Garden and Old. Waiting are Garden with its approval, the new chat and the main
  // chat with their held queues, but not Boiler. The reply is Bot's; the mark of the other
  // companion's chat isn't counted.
  expect(now()).toBe('Now2 active threads3 waiting for you1 new reply')
  // A mark takes the place of the age in the row.
  expect(rows().slice(1, 3)).toEqual(['GardenWaiting for youYou: Roses?', 'BotNew replyHi all'])
  await press(/^Bot/)
  expect(get()).toMatchObject({ view: 'chat', activeId: 'Bot' })
})

/**
 * Declared below the test that uses it, which works because test bodies run after the whole module
 * has been evaluated.
 */
const message = { id: 'm', agentId: 'anna', text: 'Later', attachments: [], cwd: '/' }

test('a burst of news costs one reading, and neither a late answer nor a failure replaces what is shown', async () => {
  inOctober()
  // Everything but the previews fails from the start, so the previews alone have something on
  // screen to lose.
  const { emit, calls, replies, unmount } = await openScreen(<PresenceView />, {
    ...all(fails),
    listConversationPreviews: () => [said('main:anna', 'One')],
  })
  vi.useFakeTimers()
  // The asynchronous form lets promises settle between timers, and `act` lets React take in the
  // result.
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
  // One call from each group that is refreshed separately: previews, what lies beyond chat, and
  // memory.
  const reads = () =>
    (['listConversationPreviews', 'listSchedules', 'listMemoryActivity'] as const).map(name => calls(name).length)
  const finish = (conversationId: string) =>
    act(() => emit({ type: 'turn.finished', conversationId, error: null } as never))
  // The main chat of another companion is neither this one's nor in its list, so even 2000 ms,
  // more than the 1500 ms delay, bring no reading.
  finish('main:bert')
  await pass(2000)
  expect(reads()).toEqual([1, 1, 1])

  // Held open so that it can be answered after a newer reading has started.
  const slow = Promise.withResolvers<ConversationPreview[]>()
  replies.listConversationPreviews = () => slow.promise
  // Events at 0, 500 and 1000 ms share the timer set by the first. It fires at 1500 ms, just as
  // the loop ends, so the previews go from one reading to two.
  for (let times = 0; times < 3; times++) {
    finish('main:anna')
    await pass(500)
  }
  expect(reads()).toEqual([2, 1, 1])
  replies.listConversationPreviews = fails
  // Focus and visibility both ask for a full refresh, and the second is absorbed: after 400 ms
  // previews and schedules have each been read once more.
  fireEvent.focus(window)
  fireEvent(document, new Event('visibilitychange'))
  await pass(400)
  slow.resolve([said('main:anna', 'Overtaken')])
  act(() => emit({ type: 'memory.updated', paths: [] }))
  // No time needs to pass, since news of memory raises its counter at once and only the file count
  // waits.
  await pass(0)
  // 'One' outlasts both the failed third reading and the late answer to the second.
  expect([reads(), rows()[0]]).toEqual([[3, 2, 2], expect.stringContaining('You: One')])

  // Leaves a refresh waiting at the moment of unmounting. Ten minutes, twice the regular interval,
  // then show that neither it nor the interval reads again.
  fireEvent.focus(window)
  unmount()
  await pass(10 * 60_000)
  expect(reads()).toEqual([3, 2, 2])
})

test('memory and schedules in a line each', () => {
  const memory = { enabled: true, files: 0 }
  // `now` is fixed at 10 hours, so a timestamp of 7 hours is 3 hours old.
  const line = (message: string, timestamp: number) =>
    presenceMemoryCopy(memory, [{ sha: '', author: '', message, timestamp }], 10 * HOUR)
  expect(line('Merge(reflection):  tidy\n notes', 7 * HOUR)).toBe('Dreamed 3h ago · tidy notes')
  expect(line('Add Ana', 0)).toBe('Memory changed recently · Add Ana')
  expect(compactText('x'.repeat(200))).toBe(`${'x'.repeat(109)}…`)
  const inCloud = { ...sampleSchedule('A'), origin: 'cloud' as const }
  // The offset of 90 minutes moves the cloud schedule from 09:00 to 10:30.
  expect(presenceScheduleCopy({ items: [inCloud], cloudFailed: false }, 'this computer', 90)).toBe(
    'A · Every day at 10:30',
  )
  expect(presenceScheduleCopy({ items: [], cloudFailed: true }, 'this computer')).toContain('unavailable')
})

// The numbers stand for configured, running and problems, in that order. The first case shows the
// service state winning over them, the second problems winning over a running bot.
test.each<[number[], Parameters<typeof presenceChannelCopy>[2], number, string]>([
  [[1, 1, 0], 'blocked', 0, 'One or more channels need attention.'],
  [[3, 1, 2], 'running', 0, '2 bots need attention.'],
  [[2, 1, 0], 'running', 2, '1 running bot · 2 channel chats visible.'],
  [[2, 0, 0], 'running', 1, '2 connected bots; none running here.'],
  [[0, 0, 0], 'off', 1, '1 channel-linked chat is visible; no companion-owned bot is configured here.'],
])('bots %j with the service %s and %i chats', ([configured = 0, running = 0, problems = 0], state, chats, copy) => {
  expect(presenceChannelCopy(false, { revision: 0, configured, running, problems }, state, chats)).toBe(copy)
})

// The second text is cut inside its bold part, so the opening marks must go without closing ones.
// The third holds stars, underscores and a number sign that are no marks, and stars within code
// that must stay.
test.each([
  ['## Plan **Sure.** See `notes.md` and [the map](https://example.org/a).', 'Plan Sure. See notes.md and the map.'],
  ['*smiles* It was **cut in the mid…', 'smiles It was cut in the mid…'],
  ['2 * 3 * 4, a*b*c, `**kwargs` and my_file_name #1', '2 * 3 * 4, a*b*c, **kwargs and my_file_name #1'],
])("a companion's latest line is shown without its marks: %s", (text, shown) => {
  const preview = { conversationId: 'chat', kind: 'assistant', text, date: null } as const
  expect(presencePreviewLine(preview, 'Wren')).toBe(`Wren: ${shown}`)
})
