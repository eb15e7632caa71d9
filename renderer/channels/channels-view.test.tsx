/*
 * Drives the whole channels screen through its buttons and fields, against a bridge whose replies
 * each test sets. `show` opens the screen with a list of bots; a test then changes `replies` or
 * the bots themselves, and an event, an action or five seconds on the faked clock makes the screen
 * read again. Checks look at the text that a person would see and at the requests that were sent.
 * The last test calls the wording functions directly.
 */
import { fireEvent, screen, within } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { ChannelAccount, ChannelField, ChannelId, ChannelSummary } from '../../bridge/records/channels.ts'
import type { ChannelRoute } from '../../bridge/requests/channels.ts'
import { type Replies, sampleAgent, sampleChat, sampleSettings } from '../store/fixture/bridge.ts'
import { after, button, failure, openScreen, press, submit, type } from '../ui/fixture/screen.tsx'
import { chatsSummary, timeAgo } from './channel-rules.ts'
import { ChannelsView } from './channels-view.tsx'

/**
 * The cast covers what a test leaves out; `change` comes last and so overrides the defaults.
 */
const field = (key: string, type: string, change = {}) =>
  ({
    key,
    label: key,
    type,
    description: '',
    placeholder: '',
    required: false,
    options: [],
    scope: 'account',
    ...change,
  }) as ChannelField
/**
 * Has a required secret named “token” first, so the form can't be sent until that is filled in.
 */
const channel = (id: ChannelId, name: string, ...more: ChannelField[]) =>
  ({ id, name, fields: [field('token', 'secret', { required: true }), ...more] }) as ChannelSummary
/**
 * By default a healthy Telegram bot of “anna” on this connection, with nobody allowed yet. The
 * name doubles as the account id, which is why requests below carry “Pip”.
 */
const bot = (name: string, change: Partial<ChannelAccount> = {}) =>
  ({
    accountId: name,
    name,
    channelId: 'telegram',
    running: true,
    here: true,
    ownerAgentId: 'anna',
    boundAgentId: 'anna',
    access: 'just-me',
    allowedUsers: [],
    personId: null,
    chatMode: 'channel',
    unfinishedMove: null,
    companionParticipation: { version: 1, ambient: false, mentions: true, reactions: true, mode: 'legacy' },
    ...change,
  }) as ChannelAccount
/**
 * By default a Discord channel without a label on the bot “Pip”, which leads to the main chat.
 */
const route = (chatId: string, change: Partial<ChannelRoute> = {}): ChannelRoute => ({
  channelId: 'discord',
  accountId: 'Pip',
  chatId,
  chatType: 'channel',
  threadId: null,
  conversationId: 'default',
  enabled: true,
  label: null,
  name: null,
  handle: null,
  ...change,
})
/**
 * Gives a reply, not a promise: the rejection is made when the request is sent, so none lies about
 * unhandled before that.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message))
/**
 * Cards, bots and groups are regions with a name, so one helper reads them all. It throws when the
 * region isn't there, which makes it a check as well.
 */
const textOf = (name: string) => screen.getByRole('region', { name }).textContent
const tick = (label: string) => after(() => fireEvent.click(screen.getByText(label)))
const choose = (label: string, value: string) => after(() => type(label, value))

/**
 * Opens the screen with two companions and both channels; `replies` overrides any of the defaults.
 */
function show(bots: ChannelAccount[], replies: Replies = {}) {
  // Only intervals and the date are faked. Refreshes and countdowns stand still until a test moves
  // the clock, while timeouts and promises go on as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  return openScreen(<ChannelsView />, {
    listAgents: () => [sampleAgent('anna'), sampleAgent('ben')],
    listChannels: () => [channel('telegram', 'Telegram'), channel('discord', 'Discord')],
    listChannelRoutes: () => [],
    channelActivity: () => ({}),
    // Filters at the time of the request, so a bot that a test has changed in place shows its new
    // state at the next reading.
    listChannelAccounts: id => bots.filter(({ channelId }) => channelId === id),
    listPairings: () => [],
    listMutedChannels: () => [],
    ...replies,
  })
}
/**
 * Exactly one round of the card's refresh, which comes every 5,000 ms.
 */
const fiveSeconds = () => after(() => vi.advanceTimersByTime(5_000))

test('on a person’s server nothing is asked', async () => {
  const getConnection = () => ({ status: 'ready', backend: 'remote', detail: '', providers: false }) as const
  const { calls } = await show([], { getConnection })
  // Both halves matter: the explanation is there, and the list of requests is empty. An
  // explanation alone could still hide a request that went out.
  expect([screen.queryByText(/^Channels run on your server/) !== null, calls('listChannels')]).toEqual([true, []])
})

test('while tools run on another computer nothing is asked, and the screen says why', async () => {
  const getConnection = () => ({ status: 'ready', backend: 'cloud', detail: '', providers: false }) as const
  // The name of the computer has to turn up in the sentence on the screen.
  const getSettings = () => sampleSettings({ backend: 'cloud', executionComputer: { deviceId: 'd', name: 'Attic' } })
  const { calls } = await show([], { getConnection, getSettings, updateSettings: getSettings })
  expect([screen.queryByText(/^Bots pause while tools run on Attic/) !== null, calls('listChannels')]).toEqual([
    true,
    [],
  ])
})

test('a bot that doesn’t answer says why, and isn’t called running', async () => {
  // Made from local parts, as the screen prints the local time; the test then holds in any time
  // zone.
  const nextTryAt = new Date(2026, 0, 1, 15, 30).getTime()
  // One bot for each wording: stopped without a next try gives the bare reason, running with a
  // problem goes on trying, and stopped with a time names that time.
  await show([
    bot('Pip', { problem: { reason: 'Another program.', nextTryAt: null }, running: false }),
    bot('Bot', { channelId: 'discord', problem: { reason: 'No network.', nextTryAt: null } }),
    bot('Late', { channelId: 'discord', problem: { reason: 'No network.', nextTryAt }, running: false }),
  ])
  // Discord says “Stopped” although one of its bots has `running` set, because a bot with a
  // problem doesn't count as answering.
  for (const name of ['Telegram', 'Discord']) {
    expect(textOf(name)).toContain('Stopped')
    await press(`${name} details`)
  }
  expect(textOf('Pip')).toContain('Another program.')
  expect(textOf('Bot')).toContain('No network. Tallowmere goes on trying.')
  // The locale decides between a 12-hour and a 24-hour clock, so either form will do.
  expect(textOf('Late')).toMatch(/No network\. Tallowmere tries again at 0?3:30|15:30/)
})

test('a chat that a bot has just found is there without leaving the screen', async () => {
  const { emit, replies } = await show([bot('Pip')])
  await press('Telegram details')
  expect(textOf('Telegram')).not.toContain('Answers in')
  // The screen has already read its chats, so this changes nothing until something makes it ask
  // again.
  replies.listChannelRoutes = () => [route('7', { channelId: 'telegram', chatType: 'direct' })]
  const conversation = sampleChat('main:anna', { agentId: 'anna', main: true, updatedAt: 5 })
  // The clock isn't moved here, so it is the event that has to bring the new chat, not a refresh.
  await after(() => emit({ type: 'conversation.updated', conversation }))
  expect(textOf('Telegram')).toContain('Answers in 1 direct chat')
})

// Goes through the service's states in order: a failed reading with nothing known, blocked with a
// countdown, a recovery that is refused, and running again.
test('a service that failed counts down and can be started; when it is up the screen is read again', async () => {
  const { emit, replies } = await show([], {
    listChannels: refuse('Not running.'),
    recoverChannelService: refuse('Held.'),
  })
  const status = {
    state: 'blocked',
    reason: 'A lease.',
    nextRetryAt: Date.now() + 4_500,
    recovered: null,
    revision: 1,
  } as const
  // A failed reading shows its message with a way to retry, and mustn't claim that the service is
  // starting.
  expect([failure(), screen.queryByText('Starting the channel service…')]).toEqual(['Not running.Retry', null])
  await after(() => emit({ type: 'channels.service', status }))
  // 4.5 seconds are left, shown as 5. Five seconds later the time has passed by half a second, and
  // the countdown stands at 0 instead of going below it.
  expect(screen.getByText(/Retrying/).textContent).toBe('Retrying in 5s')
  await fiveSeconds()
  await press('Recover')
  // The refusal of “Recover” stands within the status, beside the reason for the block, and
  // replaces neither.
  expect(screen.getByRole('status').textContent).toBe('Channel service blockedA lease.Retrying in 0sRecoverHeld.')

  // Set before the event, since the event is what makes the screen read again.
  replies.listChannels = () => [channel('discord', 'Discord')]
  // Three hours before the faked present. With no bot on the card, this last message is what turns
  // it into “Connected somewhere else”.
  replies.channelActivity = () => ({ discord: new Date(Date.now() - 3 * 3_600_000).toISOString() })
  await after(() =>
    emit({ type: 'channels.service', status: { ...status, state: 'running', recovered: 'x', revision: 2 } }),
  )
  await press('Discord details')
  expect(screen.getByRole('status').textContent).toBe('Channel service running · recovered after an unclean exit')
  expect(textOf('Discord')).toContain('Connected somewhere elselast message 3 hours agoSet up here instead')
})

test('the form sends what was entered, and keeps it over a failure and a fold', async () => {
  // Each field stands for one case of what is sent: a box switched on and off again goes as false,
  // one never touched is left out, a number that was emptied goes as 0, and the list type gets no
  // field in the form.
  const more = [
    field('voice', 'boolean'),
    field('untouched', 'boolean'),
    field('count', 'number'),
    field('map', 'string-array'),
  ]
  const { calls, replies } = await show([], {
    listChannels: () => [channel('discord', 'Discord', ...more)],
    setupChannel: refuse('Bad token.'),
  })
  await press('Discord details')
  await press('Connect a Discord bot for anna')
  // Blanks alone don't count as a token, so “Connect” stays disabled.
  type('token', '  ')
  expect([button('Connect').disabled, screen.queryByLabelText(/^map/)]).toEqual([true, null])
  type('token', 'secret')
  for (const count of ['4', '']) type(/^count/, count)
  // “voice” is clicked twice and so ends as false; the box for untagged messages is clicked once
  // and ends as `ambient: false`.
  for (const box of ['voice', 'voice', 'Notice untagged messages']) await tick(box)
  await submit('token')
  expect(failure()).toBe('Bad token.')
  // Folding hides the form without unmounting it. “Connect” is pressed afterwards with nothing
  // typed again, so whatever got lost would be missing from the second request.
  for (const _ of ['fold', 'unfold']) await press('Discord details')
  replies.setupChannel = () => bot('Pip')
  await press('Connect')
  const sent = {
    channelId: 'discord',
    agentId: 'anna',
    name: '',
    access: 'just-me',
    config: { token: 'secret', voice: false, count: 0 },
    companionParticipation: { version: 1, ambient: false, mentions: true },
  }
  // The same content was sent twice, once refused and once accepted, and the form is gone only
  // after the second.
  expect([calls('setupChannel'), screen.queryByRole('form')]).toEqual([[[sent], [sent]], null])
})

test('a request opens its card; a failed action stays over the refreshes', async () => {
  const { calls, replies } = await show([bot('Pip', { allowedUsers: ['1', '2'] })], {
    approvePairing: refuse('Expired.'),
    // The sender's id matches the allowed person “1”, which gives that entry a name. “2” has no
    // chat and shows its id alone.
    listChannelRoutes: () => [route('1', { channelId: 'telegram', chatType: 'direct', name: 'Ana', senderId: '1' })],
  })
  const request = { channelId: 'telegram', accountId: 'Pip', code: 'AB', senderName: '' } as never
  // The second request belongs to a bot that isn't on this card, and mustn't be counted.
  replies.listPairings = id =>
    id === 'telegram' ? [request, { ...(request as object), accountId: 'foreign' } as never] : []
  await fiveSeconds()
  // Nobody has opened the card; the request did. The empty sender name becomes “Someone”.
  expect(textOf('Telegram')).toMatch(
    /1 waiting for youRunning.*Someone messaged Pip and wants to talk to anna \(code AB\)/,
  )
  await press('Approve')
  // A whole refresh passes, and the message of the failed approval must still be there.
  await fiveSeconds()
  expect(failure()).toBe('Expired.')

  replies.setChannelAccess = () => bot('Pip')
  expect(textOf('Pip')).toContain('Allowed:Ana1×2×')
  await press('Remove 1')
  await choose('Who can DM Pip', 'open')
  // Takes policy and people out of the arguments. The reply to “Remove 1” doesn't change the bot
  // that is read again, so the second request carries both ids once more.
  expect(calls('setChannelAccess').map(call => call.slice(2, 4))).toEqual([
    ['just-me', ['2']],
    ['open', ['1', '2']],
  ])
  replies.listPairings = () => []
  await fiveSeconds()
  // The later actions worked, so the message is gone. With nobody waiting the card folds by
  // itself, as it was never opened by hand.
  expect([failure(), button('Telegram details').getAttribute('aria-expanded')]).toEqual([undefined, 'false'])
})

// Seven bots cover the ways to be without a companion here; only four may have a row in this
// group.
test('each bot that isn’t the companion’s own offers only what can be done with it', async () => {
  const free = { unclaimed: true, claimable: true, ownerAgentId: null }
  // “bens” is left to the other companion's screen and “foreign” is a deleted companion's bot on
  // another connection, so neither gets a row. “far” keeps the default binding to “anna”, which is
  // why it is offered to her, though disabled.
  await show([
    bot('free', { ...free, boundAgentId: null }),
    bot('bens', { ...free, boundAgentId: 'ben' }),
    bot('left', { ...free, boundAgentId: 'gone' }),
    bot('far', { ...free, claimable: false, here: false, connectionLabel: 'Ruror Oviva' }),
    bot('orphan', { ownerAgentId: 'gone', boundAgentId: 'gone' }),
    bot('foreign', { ownerAgentId: 'gone', here: false }),
    bot('away', { here: false, connectionLabel: 'Ruror Oviva' }),
  ])
  await press('Telegram details')
  const rows = within(screen.getByRole('region', { name: 'Not assigned to a companion' })).getAllByRole('listitem')
  // Counts the buttons that can be pressed, not those that are shown: “far” has two buttons and a
  // count of 0, while “left” and “orphan” have “Remove” alone.
  expect(rows.map(row => [row.textContent, row.querySelectorAll('button:not([disabled])').length])).toEqual([
    ['freeGive it to annaRemove', 2],
    ['leftRemove', 1],
    ['farGive it to annaRemove', 0],
    ['orphanRemove', 1],
  ])
  expect(textOf("anna's bots on another setup")).toContain('awayFor Ruror Oviva')
})

test('a held bot can only be sorted out: by finishing its move, or by one that was previewed', async () => {
  // Kept in a variable because the reply to finishing the move changes this very bot.
  const bots = [bot('Pip', { running: false, unfinishedMove: { fromAgentId: null, toAgentId: 'ben' } })]
  const shown = {
    channelId: 'telegram',
    accountId: 'Pip',
    fromAgentId: 'anna',
    toAgentId: 'ben',
    connection: 'local',
  } as const
  const { calls } = await show(bots, {
    // Ends one reason to hold the bot and begins the other: the move is finished, but now there is
    // a conflict. The owner stays the same, so the bot remains on this screen.
    resumeChannelBotMove: () => Object.assign(bots[0]!, { unfinishedMove: null, conflict: true, boundAgentId: 'ben' }),
    previewChannelBotReassign: () => ({ ...shown, movingRoutes: 3, resetChats: 2, running: false }),
    reassignChannelBot: () => bots[0]!,
  })
  // Looks at selects as well as buttons, so the policy of a held bot can't slip through as
  // changeable.
  const enabled = () =>
    [
      ...screen.getByRole('region', { name: 'Pip' }).querySelectorAll('button:not([disabled]), select:not([disabled])'),
    ].map(one => one.textContent)
  await press('Telegram details')
  expect(enabled()).toEqual(['Finish moving it to ben'])
  await press('Finish moving it to ben')
  expect([enabled(), failure()]).toEqual([
    ['Move to another companion'],
    expect.stringContaining('its messages to ben.'),
  ])
  await press('Move to another companion')
  expect(screen.getByRole('dialog').textContent).toContain(
    "Move Pip to ben? Its chats will go to that companion's main chat.3 chats will move. 2 of them",
  )
  await press('Move')
  // The request repeats what the preview described, from whom, to whom and on which connection,
  // without its counts or its running state.
  expect(calls('reassignChannelBot')).toEqual([[shown]])
})

test('a Discord bot has its chats, muted channels and places', async () => {
  // The server has no mode of its own and its channel has one, so that each can be changed from a
  // different start.
  const places = {
    botMode: 'standard' as const,
    servers: [
      {
        id: '11111',
        name: 'Garden',
        mode: null as 'unrestricted' | null,
        channels: [{ id: '22222', name: 'plans', mode: 'acceptEdits' as const }],
      },
    ],
  }
  const { calls, replies, get } = await show(
    [bot('Pip', { channelId: 'discord' }), bot('Bens', { channelId: 'discord', ownerAgentId: 'ben' })],
    {
      // The chat 33333 is also in the muted list, so it must show there and not among the chats.
      // 44444 is a thread, and 55555 arrives on the other companion's bot.
      listChannelRoutes: () => [
        route('22222', { label: '#plans · Garden', conversationId: 'own' }),
        route('33333', { label: '#cats · Garden' }),
        route('44444', { threadId: '44444' }),
        route('55555', { chatType: 'direct', accountId: 'Bens', name: 'Cleo' }),
      ],
      listMutedChannels: () => [{ accountId: 'Pip', chatId: '33333', label: '#cats · Garden' }],
      // A copy, so the screen sees a changed mode only by reading again and not through a shared
      // object.
      listDiscordPlaces: () => structuredClone(places),
      setDiscordPlaceMode: () => void Object.assign(places.servers[0]!, { mode: 'unrestricted' }),
      setDiscordCompanionParticipation: () => bot('Pip'),
    },
  )
  await press('Discord details')
  // Three chats remain without the muted one. Two are channels, of which only the first has a
  // label that names a server, and one is direct.
  await press('Answers in 2 channels across 1 server and 1 direct chat · Manage')
  expect(screen.getAllByRole('listitem').map(row => row.textContent)).toEqual([
    '#plans · Garden → its own chatOpen chatTurn off',
    'Channel 44444 → main chatOpen chatFollows parent channel',
    "Cleo · Direct chat 55555 → main chat · arrives on ben's botOpen chatDisconnect",
    '#cats · GardenTurn back on',
  ])
  await tick('Notice untagged messages')
  expect(calls('setDiscordCompanionParticipation')).toEqual([
    ['Pip', { version: 1, ambient: true, mentions: true }, 'anna'],
  ])

  await press('Permissions per server')
  await press(/^Garden\s*· 1 channel set/)
  await choose('Permissions in Garden', 'unrestricted')
  // The channel's own entry for “as the server” has to follow the server's new mode.
  expect(screen.getByLabelText('Permissions in #plans').textContent).toMatch(/^Same as server · YOLO/)
  replies.setDiscordPlaceMode = refuse('Not kept.')
  await choose('Permissions in #plans', '')
  // The empty choice is sent as null, which stands for having no mode of its own. The request is
  // refused, and the message says so.
  expect([calls('setDiscordPlaceMode')[1], failure()]).toEqual([['Pip', 'channel', '22222', null, 'anna'], 'Not kept.'])
  // The first row has a conversation of its own, so its id is opened as it is, without the detour
  // over the main chat.
  await after(() => fireEvent.click(screen.getAllByRole('button', { name: 'Open chat' })[0]!))
  expect(get().activeId).toBe('own')
})

test('a person says which Telegram chat is theirs, and only then is it called theirs', async () => {
  // Shared with the reply below, which writes the chosen chat into it; the next reading then finds
  // it there.
  const pip = bot('Pip', { access: 'open' })
  const direct = { channelId: 'telegram', chatType: 'direct' } as const
  const { calls } = await show([pip], {
    listChannelRoutes: () => [route('11', { ...direct, name: 'Ana' }), route('-5', { ...direct, name: 'Garden' })],
    nameOwnChat: (_channel, _bot, chatId) => Object.assign(pip, { personId: chatId }),
  })
  await press('Telegram details')
  expect(textOf('Pip')).toContain('choose “This is me”')
  // The summary goes by the chat type and counts two direct chats, while the rows go by the sign
  // of the id and call -5 a group.
  await press('Answers in 2 direct chats · Manage')
  // Sends at once: the other chat is a group, so nobody else writes to the bot directly and no
  // question is needed. The group has no such button.
  await press('This is me')
  expect(screen.getAllByRole('listitem').map(row => row.textContent)).toEqual([
    'Ana · Direct chat 11 → main chat · your own chatOpen chatDisconnect',
    'Garden · Group -5 → main chatOpen chatDisconnect',
  ])
  expect(textOf('Telegram')).toContain('connected again by its next message')
  // Once the chat is named, the bot's hint to choose “This is me” has gone too.
  expect([calls('nameOwnChat'), textOf('Pip')]).toEqual([
    [['telegram', 'Pip', '11', 'anna']],
    expect.not.stringContaining('This is me'),
  ])
})

test('whoever is called as the person is can’t be taken for them by mistake', async () => {
  const direct = { channelId: 'telegram', chatType: 'direct' } as const
  const { calls } = await show([bot('Pip', { access: 'open' })], {
    // Same name, different handle and number: the question must show what tells the two apart.
    listChannelRoutes: () => [
      route('11', { ...direct, name: 'Ana', handle: '@ana' }),
      route('22', { ...direct, name: 'Ana', handle: '@an_a' }),
    ],
    nameOwnChat: () => bot('Pip'),
  })
  await press('Telegram details')
  await press('Answers in 2 direct chats · Manage')
  const [ana, other] = screen.getAllByRole('button', { name: 'This is me' })
  await after(() => fireEvent.click(other!))
  expect(screen.getByRole('alertdialog').textContent).toMatch(/Are you “Ana”, @an_a \(22\)\?/)
  // Backing out sends nothing, which is checked before the right chat is chosen.
  await press('Cancel')
  expect(calls('nameOwnChat')).toEqual([])
  await after(() => fireEvent.click(ana!))
  await press('Yes, this is me')
  expect(calls('nameOwnChat').map(([, , chatId]) => chatId)).toEqual(['11'])
})

test('times and chats in words', () => {
  // Measures from the start of the epoch, so the seconds given are the distance itself, without
  // the real clock.
  const ago = (seconds: number) => timeAgo(new Date(0).toISOString(), seconds * 1000)
  // The values sit on the edges of rounding. 30 s is half a minute and becomes 1; 3,570 s is 59.5
  // minutes, becomes 60 and so 1 hour; 84,600 s is 23.5 hours, becomes 24 and so 1 day. A time in
  // the future, as with -90, is “just now”.
  expect([-90, 29, 30, 3570, 5400, 84_600].map(ago).join()).toBe(
    'just now,just now,1 min ago,1 hour ago,2 hours ago,1 day ago',
  )
  // The part without any chats drops out together with its “and”, and without a label no server is
  // mentioned.
  expect(chatsSummary([route('1', { chatType: 'direct' })])).toBe('Answers in 1 direct chat ·')
  expect(chatsSummary([route('1')])).toBe('Answers in 1 channel ·')
})
