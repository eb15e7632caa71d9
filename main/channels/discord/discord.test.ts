/*
 * Plays whole scenes with a Discord bot and checks the routes, settings and gateway config that
 * result. `inTwoServers` builds the stage for the scenes; only the table of mutes calls its
 * function directly. Requests go through `ask`, as a person's would, while `refuse` and
 * `bot.trouble` make the gateway or Discord fail, so that rollbacks and remembered failures can be
 * seen. Time in the program moves by `clock`, and `soon` waits for what happens in the background.
 * Within a scene the steps build on each other, so their order matters.
 */
import { expect, test, vi } from 'vitest'
import { ana, answeredWith } from '../../../platform/messengers/fixture/messengers.ts'
import { Conversations } from '../../chat/conversations.ts'
import { channelsFixture, soon } from '../channels.fixture.ts'
import { readConfig } from './discord-bots.ts'
import { muteOverlay } from './listening-policy.ts'

// The staged clock doesn't shorten real waiting, and vitest counts real time.
vi.setConfig({ testTimeout: 90_000 })

/**
 * The bot joins its servers before it is set up, so the first listing, which is kept for five
 * minutes, already has their channels.
 */
async function inTwoServers(options?: { fault: string }) {
  const fixture = await channelsFixture(options)
  const bot = fixture.discord.newBot()
  const work = bot.join('Work', 'desk')
  const garden = bot.join('Garden', 'plans', 'cats')
  // Type 15 is listed and named in the listening policy, but gets no route, as only its threads
  // are talked in.
  const forum = bot.addChannel({ name: 'forum', type: 15, guild_id: garden.id })
  const { accountId } = await fixture.setUp('discord', bot.token)
  await fixture.channels.whenSettled()
  const [[desk], [plans, cats]] = [work.channels, garden.channels]
  const config = () => readConfig(fixture.channels.bots, accountId)
  // The message carries the answer that is expected, so the bot's sent texts tell which channel it
  // heard.
  const mention = (channel: string, words: string) =>
    bot.write(ana, bot.mention + answeredWith('discord', words), { channel })
  return { ...fixture, bot, accountId, garden, desk, plans, cats, forum, config, mention }
}

test('a chat mode moves every channel or none, and each chat is found again', async () => {
  const stage = await inTwoServers()
  const { ask, bot, accountId, wren, plans, live, refuse, clock } = stage
  const conversations = new Conversations(live, { stopBeforeRemoval: async () => {}, botRoutes: stage.channels })
  const setMode = (mode: 'main' | 'server' | 'channel') => ask.setChannelChatMode(accountId, mode, wren)
  // One line for each route: the channel's label and the title of the chat it leads to, or "false"
  // if that chat isn't marked as Discord's.
  const chats = async () => {
    const listed = await conversations.listConversations(wren)
    const chatOf = (id: string) => listed.find(chat => (id === 'default' ? chat.main : chat.id === id))
    return (await ask.listChannelRoutes(wren)).map(({ label, conversationId }) => {
      const chat = chatOf(conversationId)
      return `${label} → ${chat?.channel === 'discord' && chat.title}`
    })
  }
  // This message leaves the chat busy until the abort below, which the first refusal needs.
  bot.write(ana, `${bot.mention}\n!silent`, { channel: plans })
  await soon(chats).toEqual(['#plans · Garden → Discord: #plans'])
  const [{ conversationId }] = (await ask.listChannelRoutes(wren)) as [never]
  const runtime = { agent_id: wren, conversation_id: conversationId }
  await soon(() => stage.channels.bots.helpers().idle(conversationId, wren)).toBe(false)
  await expect(setMode('main')).rejects.toThrow('Discord chats are busy')
  // Without the abort the next change would fail for the busy chat and never get to the refused
  // update.
  await live.control.request('abort', { runtime })

  refuse('channel_route_update', 2)
  await expect(setMode('main')).rejects.toThrow('Refused.')
  // Only #plans had a route, so routes made for the other channels must be gone again, and the
  // setting must not have changed.
  expect([await chats(), stage.settings.channelChatMode(accountId)]).toEqual([
    ['#plans · Garden → Discord: #plans'],
    'channel',
  ])
  await setMode('server')
  // One message was written, yet three routes stand: the mode change makes those for #desk and
  // #cats. The order counts, as entries are picked by index further down.
  const byServer = [
    '#plans · Garden → Discord: Garden',
    '#desk · Work → Discord: Work',
    '#cats · Garden → Discord: Garden',
  ]
  expect(await chats()).toEqual(byServer)
  await setMode('channel')
  // The title "#plans" without its server shows that this is the chat from the beginning, found
  // again. The other two are new and are named by their full labels.
  expect(await chats()).toEqual([
    '#plans · Garden → Discord: #plans',
    '#desk · Work → Discord: #desk · Work',
    '#cats · Garden → Discord: #cats · Garden',
  ])

  await setMode('server')
  const archived = (await ask.listChannelRoutes(wren))[0]!.conversationId
  await conversations.archiveConversation(archived)
  // Archiving Garden's chat takes both of its routes away, so only Work's is left.
  expect(await chats()).toEqual([byServer[1]])
  bot.addChannel({ name: 'new', type: 0, guild_id: stage.garden.id })
  const listings = () => bot.reads.filter(path => path === '/users/@me/guilds').length
  const before = listings()
  // It stays archived until somebody writes there, and then the whole server has a new one.
  clock.advance(5_000)
  // That nothing happens can't be polled for, so a real second gives a wrong route time to show
  // up.
  await new Promise(resolve => setTimeout(resolve, 1_000))
  expect(await chats()).toEqual([byServer[1]])
  bot.write(ana, `${bot.mention} Hello`, { channel: plans })
  // First comes the route that the gateway makes for #plans alone; #cats follows when a later run
  // gives that chat to the whole server.
  await soon(chats).toHaveLength(2)
  await soon(async () => {
    clock.advance(5_000)
    return chats()
  }).toEqual([byServer[1], byServer[0], byServer[2]])
  // The runs in between used the kept listing, which is why #new has no route until the five
  // minutes are over.
  expect(listings()).toBe(before)
  clock.sleep(300_000)
  clock.advance(5_000)
  await soon(chats).toContain('#new · Garden → Discord: Garden')

  // Both the move and its undoing are refused, so the error is the joint one that tells of the
  // failed rollback.
  refuse('channel_route_update', 1)
  refuse('channel_route_update', 0)
  // The last answers may still be on their way.
  await soon(() => setMode('main').catch(({ message }) => message)).toContain('route rollback failed')
})

test('a channel that is turned off is silent at once, and the last unmute gives the policy back', async () => {
  const { ask, bot, accountId, wren, desk, plans, cats, forum, config, mention, refuse, settings } =
    await inTwoServers()
  const listen = (chatId: string, on: boolean) => ask.setDiscordChannelListening(accountId, chatId, on, wren)
  for (const chat of [forum, bot.threadIn(plans, 'roses'), bot.directChat(ana)]) {
    await expect(listen(chat, false)).rejects.toThrow('Only server channels can be turned off')
  }
  // A channel that Discord doesn't know is no error: its route is removed and no mute is stored,
  // as the empty list below shows.
  await listen('12345', false)
  refuse('channel_account_update')
  await expect(listen(plans, false)).rejects.toThrow('Refused.')
  expect([settings.discordMutedChannels(), settings.discordListeningBaseline(accountId)]).toEqual([[], undefined])

  await listen(plans, false)
  mention(plans, 'muted')
  mention(cats, 'heard')
  // The muted message went out first, so a single answer to the second shows that the first was
  // passed over.
  await soon(() => bot.sent).toMatchObject([{ text: 'heard' }])
  // The mute names every other channel, the forum included, or its threads would fall silent too.
  expect(Object.keys((await config()).allowed_channels as object)).toEqual([desk, cats, forum])
  expect(await ask.listMutedChannels(accountId, wren)).toEqual([{ accountId, chatId: plans, label: '#plans · Garden' }])
  expect(await ask.listMutedChannels(accountId, 'another')).toEqual([])
  await listen(plans, true)
  expect([(await config()).allowed_channels, settings.discordListeningBaseline(accountId)]).toEqual([[], undefined])
})

test('a channel that the runtime opened during a mute stays open after it', async () => {
  const { ask, accountId, wren, plans, config, clock, settings } = await inTwoServers({
    fault: 'channel open 55555 *1',
  })
  await ask.setDiscordChannelListening(accountId, plans, false, wren)
  clock.advance(5_000)
  // The policy before the mute was empty, which means mentions everywhere. To hold the opened
  // channel as well it has to become a map with "*".
  const kept = { '*': 'mention-only', 55555: 'open' }
  await soon(() => settings.discordListeningBaseline(accountId)).toEqual(kept)
  await ask.setDiscordChannelListening(accountId, plans, true, wren)
  expect((await config()).allowed_channels).toEqual(kept)
})

// The bot is in a and b; c is known from the policy alone. In the first row both are muted, and
// the entry for no channel keeps the result from being empty. In the third, "*" gives b its "open"
// while c keeps its own mode. Without "*" in a map, or with a list, b isn't added.
test.each([
  [[], ['a', 'b'], { 0: 'mention-only' }],
  [['a', 'c', '*'], ['a'], { c: 'mention-only' }],
  [{ '*': 'open', c: 'mention-only' }, ['a'], { b: 'open', c: 'mention-only' }],
  [{ a: 'open', c: 'open' }, ['a'], { c: 'open' }],
])('over the policy %j the mutes %j give %j', (baseline, muted, overlay) => {
  expect(muteOverlay(baseline as never, muted, [{ id: 'a' }, { id: 'b' }])).toEqual(overlay)
})

test('places keep modes of their own, and the bot follows the person’s', async () => {
  const { ask, bot, accountId, wren, garden, cats, config, channels, settings, clock, restart } = await inTwoServers()
  await ask.setDiscordPlaceMode(accountId, 'server', garden.id, 'unrestricted', wren)
  await ask.setDiscordPlaceMode(accountId, 'channel', cats, 'acceptEdits', wren)
  // Null takes the server's own mode away; the mode of #cats inside it has to survive that.
  await ask.setDiscordPlaceMode(accountId, 'server', garden.id, null, wren)
  await expect(ask.setDiscordPlaceMode(accountId, 'server', '01234', null, wren)).rejects.toThrow(
    "isn't a Discord server",
  )
  settings.updateSettings({ permissionMode: 'acceptEdits' })
  await channels.applyChannelPermissionMode()
  expect(await ask.listDiscordPlaces(accountId, wren)).toMatchObject({
    botMode: 'acceptEdits',
    servers: [
      {
        name: 'Garden',
        mode: null,
        channels: [
          { name: 'plans', mode: null },
          { name: 'cats', mode: 'acceptEdits' },
        ],
      },
      { name: 'Work' },
    ],
  })
  // Nothing applies this change by hand: the restart must bring it to the bot, whose config says
  // "standard" for "strict".
  settings.updateSettings({ permissionMode: 'strict' })
  await restart()
  expect((await config()).default_permission_mode).toBe('standard')

  // A failure is remembered for three minutes.
  bot.trouble('/users/@me/guilds', 500)
  await expect(ask.listDiscordPlaces(accountId, wren)).rejects.toThrow('Discord answered 500')
  // With Work and Garden these make 200, the count at which the listing is refused.
  for (let count = 0; count < 198; count++) bot.join(`Server ${count}`)
  await expect(ask.listDiscordPlaces(accountId, wren)).rejects.toThrow('Discord answered 500')
  // Exactly the backoff is enough, since a listing counts only while the time is below its end.
  clock.sleep(180_000)
  await expect(ask.listDiscordPlaces(accountId, wren)).rejects.toThrow('Too many Discord servers')
})
