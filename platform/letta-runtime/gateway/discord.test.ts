/*
 * Plays whole conversations through the gateway and a Discord that the fixture provides: a test
 * adds a bot by its token, lets people write to it, and compares what the bot sent in the end.
 * Answers come in their own time, so the checks poll with `soon` or wait for a number of
 * `results`, which is counted from the start of the test. Several tests end the gateway or cut the
 * connection, write meanwhile, and start the gateway again on the same stage. The last two need no
 * stage and ask the rules of listening and of modes directly.
 */
import { readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { ana, answeredWith, bo } from '../../messengers/fixture/messengers.ts'
import { newStage, soon } from './fixture/stage.ts'
import { BotInputs, listeningIn, modeIn } from './listening.ts'

// Reconnects and restarts of the gateway can outlast vitest's default of five seconds.
vi.setConfig({ testTimeout: 90_000 })

/**
 * The message itself says what is to come back: `say('one')` has the companion send "one", and
 * `fields` such as `action` turn the answer into a reaction or a file.
 */
const say = (message: string, fields?: object) => answeredWith('discord', message, fields)

test('a channel and a thread each get a chat, and a thread listens as its parent does', async () => {
  const { gateway, discord, chat, person } = await newStage()
  const bot = discord.newBot()
  const [plans, cats] = bot.join('Garden', 'plans', 'cats').channels
  const thread = bot.threadIn(plans, 'roses')
  const named = await gateway.addBot('discord', bot.token, chat)
  // Takes effect without a restart, because the channel reads the account's settings anew for each
  // message it may hear. The whole of `allowed_channels` is replaced.
  const listen = (allowed_channels: object) =>
    gateway.ask('channel_account_update', { ...named, patch: { config: { allowed_channels } } })

  // Without a policy a channel is heard only when the bot is mentioned. "unasked" has no mention,
  // and the exact list below would show an answer to it.
  bot.write(ana, say('unasked'), { channel: plans })
  bot.write(ana, bot.mention + say('one'), { channel: plans })
  await soon(() => bot.textsIn(plans)).toEqual(['one'])
  bot.write(ana, bot.mention + say('two'), { channel: thread })
  await soon(() => bot.textsIn(thread)).toEqual(['two'])
  const { routes } = await gateway.ask('channel_routes_list', { channel_id: 'discord', agent_id: chat.agent_id })
  expect(routes).toMatchObject([
    { chat_id: plans, chat_type: 'channel', thread_id: null },
    { chat_id: thread, chat_type: 'channel', thread_id: thread },
  ])
  const { conversation } = await person.request('conversation_retrieve', { conversation_id: routes[1].conversation_id })
  expect(conversation.summary).toBe('Discord: #roses')

  // Now only `cats` is listed, so `plans` falls silent even for a mention, and the thread with it.
  await listen({ [cats]: 'open' })
  for (const channel of [plans, thread]) bot.write(ana, bot.mention + say('muted'), { channel })
  // One character more than Discord takes in a message, hence pieces of 2000 and 1. The slice
  // leaves out "one" and "two".
  bot.write(ana, say('x'.repeat(2001)), { channel: cats })
  await soon(() => bot.sent.slice(2).map(({ text }) => text.length)).toEqual([2000, 1])

  // Discord reads what stands outside a block of code as Markdown: "__init__" would lose its signs.
  const code = Array.from({ length: 120 }, (_, line) => `    def __init__(self, *args): # ${line}`).join('\n')
  bot.write(ana, say(`Here:\n\`\`\`py\n${code}\n\`\`\`\nThat is all.`), { channel: cats })
  // The pieces arrive one after another, so the last is awaited before any are compared.
  await soon(() => bot.sent.at(-1)!.text).toMatch(/```\nThat is all\.$/)
  // The 120 lines come to 4329 characters and need at least three messages. Each must be a closed
  // block of its own, or the pattern gives undefined for it. Joined by line breaks, the insides
  // must be the code again, which shows that no line was cut or lost.
  const pieces = bot.sent
    .slice(4)
    .map(({ text }) => /^(?:Here:\n)?```py\n([^`]+)\n```(?:\nThat is all\.)?$/.exec(text)?.[1])
  expect(pieces.join('\n')).toBe(code)
})

test('in a busy channel one answer goes to all that was said meanwhile, and each question has its own', async () => {
  const { gateway, discord, chat, texts } = await newStage()
  const bot = discord.newBot()
  const [channel] = bot.join('Garden', 'cats').channels
  const named = await gateway.addBot('discord', bot.token, chat, { config: { allowed_channels: { '*': 'open' } } })
  // Puts the channel into the stage's own conversation beforehand; otherwise it would get one of
  // its own, and `texts` is asked about this one.
  await gateway.ask('channel_route_update', { ...named, chat_id: channel, runtime: chat })
  bot.write(ana, `${bot.mention}\n!pause 2000${say('Here')}`, { channel })
  // The first turn must have begun before the rest is written, and its pause keeps it busy until
  // all of that has come.
  await soon(() => texts('user_message')).toHaveLength(1)
  for (const talk of ['One', 'Two', 'Three']) bot.write(bo, say(talk), { channel })
  bot.write(bo, `${bot.mention}${say('Asked')}`, { channel })
  for (const talk of ['Four', 'Five']) bot.write(bo, say(talk), { channel })
  for (const talk of ['Six', 'Seven']) bot.write(ana, say(talk), { channel })
  // Of the eight that came meanwhile three are answered: "Seven", the last of Ana's, "Asked",
  // which has the mention, and "Five", the last of Bo's plain talk. The companion still gets to
  // read all nine.
  await soon(() => bot.textsIn(channel)).toEqual(['Here', 'Seven', 'Asked', 'Five'])
  expect(await texts('user_message')).toHaveLength(9)
})

test('other bots are noticed by the policy, and only twelve times in a row', async () => {
  const { gateway, discord, chat, texts } = await newStage()
  const bot = discord.newBot()
  const [channel] = bot.join('Garden', 'bots').channels
  // Plain talk of other bots is let in, their mentions are not.
  const config = { tallowmere_companion_policy: { version: 1, ambient: true, mentions: false } }
  const named = await gateway.addBot('discord', bot.token, chat, { config })
  await gateway.ask('channel_route_update', { ...named, chat_id: channel, runtime: chat })
  const other = { id: 77_777, name: 'Other', isBot: true }
  bot.write(ana, bot.mention + say('Ana'), { channel })
  await soon(() => bot.textsIn(channel)).toEqual(['Ana'])
  bot.write(other, bot.mention + say('mentioned'), { channel })
  for (let count = 1; count <= 15; count++) bot.write(other, say(`${count}`), { channel })

  // "mentioned" is neither heard nor counted: had it used up one of the twelve, the last answer
  // would be "11". Ana's message and twelve from the bot make thirteen.
  await soon(() => bot.textsIn(channel).at(-1)).toBe('12')
  expect(await texts('user_message')).toHaveLength(13)
  // One counter is asked three times in a row, with seconds turned into milliseconds: of thirteen
  // at second 0 twelve pass, at 29 none does, and at 30 there is room again.
  const inputs = new BotInputs()
  const admitted = (times: number[]) => times.filter(time => inputs.admits('room', time * 1000)).length
  expect([admitted(Array(13).fill(0)), admitted([29]), admitted([30])]).toEqual([12, 0, 1])
})

test('a direct chat: pairing, a file each way, a reaction, and a new code after it was disconnected', async () => {
  const { gateway, discord, chat, texts, results } = await newStage()
  const bot = discord.newBot()
  const named = await gateway.addBot('discord', bot.token, chat, { dm_policy: 'pairing' })
  const pending = async () => (await gateway.ask('channel_pairings_list', named)).pending
  // A stranger's first message becomes a request and isn't answered.
  bot.write(ana, 'Hello?')
  await soon(pending).toHaveLength(1)
  const [{ code, chat_id }] = await pending()
  await gateway.ask('channel_pairing_bind', { ...named, code, runtime: chat })

  const file = { name: 'cat.png', type: 'image/png', data: Buffer.from('a cat') }
  const messageId = bot.write(ana, say('', { action: 'react', emoji: '👍' }), { file })
  await results(1)
  // The companion learns of the file through a path in the message's text. That this is the first
  // text also shows that "Hello?" wasn't handed over.
  const media = /local_path="([^"]*\.png)"/.exec((await texts('user_message'))[0]!)![1]!
  expect(readFileSync(media, 'utf8')).toBe('a cat')
  // Too many requests is a passing refusal: the file must still arrive, and the companion hears
  // nothing of it.
  bot.trouble('/messages', 429)
  bot.write(ana, say('Yours', { action: 'upload-file', media, filename: 'back.png' }))
  await results(2)
  expect(bot.sent.slice(-2)).toMatchObject([
    { kind: 'reaction', text: '👍', messageId },
    { kind: 'document', text: 'Yours', file: { name: 'back.png', data: file.data } },
  ])
  // The first of the next two sends is refused outright, which is certain. After a 500 nobody can
  // tell whether the message got through, so it is reported as unconfirmed.
  bot.trouble('/messages', 403, 500)
  bot.write(ana, say('Refused'))
  bot.write(ana, say('Who knows'))
  expect((await results(4)).slice(2)).toEqual([
    'Discord refused: Missing Permissions',
    expect.stringMatching(/^Delivery unconfirmed/),
  ])

  // Ana had been approved, yet without a route her next message has to ask anew, and under another
  // code.
  await gateway.ask('channel_route_remove', { channel_id: 'discord', chat_id })
  bot.write(ana, 'Again?')
  await soon(pending).toMatchObject([{ sender_id: `${ana.id}`, code: expect.not.stringContaining(code) }])
})

test('what was written while the connection or the gateway was away is answered once', async () => {
  const stage = await newStage()
  const bot = stage.discord.newBot()
  const [channel] = bot.join('Garden', 'plans').channels
  await stage.gateway.addBot('discord', bot.token, stage.chat)
  // Joined into one text, so that a second answer or a wrong order shows up as well.
  const answered = () => bot.sent.map(({ text }) => text).join(' ')
  const settled = (words: string) => soon(answered).toBe(words)
  bot.write(bo, say('1'))
  await settled('1')

  bot.disconnect()
  bot.write(bo, say('2'))
  await settled('1 2')
  // SIGKILL leaves the gateway no moment to save anything, so what it needs for catching up must
  // already be on disk.
  await stage.gateway.end('SIGKILL')
  bot.write(ana, bot.mention + say('3'), { channel })
  await stage.startGatewayAgain()
  await settled('1 2 3')
  await stage.gateway.end('SIGTERM')
  bot.disconnect({ forGood: true })
  bot.write(bo, say('4'))
  bot.write(bo, say('5'))
  // Has no mention, so it must stay unanswered even when read afterwards. The next two count as
  // addressed, one by the bot's name and one by its role, in a thread that began while the gateway
  // was away.
  bot.write(ana, say('Only said beside it'), { channel })
  bot.write(ana, bot.mention + say('6'), { channel })
  bot.write(ana, bot.roleMention + say('7'), { channel: bot.threadIn(channel, 'Roses') })
  await stage.startGatewayAgain()
  // Each chat by itself is in order.
  await soon(() => bot.sent.map(({ text }) => text).toSorted()).toEqual(['1', '2', '3', '4', '5', '6', '7'])
})

test('what the same bot has answered from another computer meanwhile isn’t answered again', async () => {
  const stage = await newStage()
  const bot = stage.discord.newBot()
  const [channel] = bot.join('Garden', 'plans').channels
  await stage.gateway.addBot('discord', bot.token, stage.chat)
  bot.write(bo, say('before'))
  await stage.results(1)
  await stage.gateway.end('SIGTERM')
  bot.disconnect({ forGood: true })
  // The same is played in a direct chat and in a channel. What the bot itself wrote there marks
  // everything before it as answered, so "again" gets nothing and "since then" does.
  for (const [person, place] of [
    [bo, bot.directChat(bo)],
    [ana, channel],
  ] as const) {
    bot.write(person, bot.mention + say('again'), { channel: place })
    bot.change('POST', `/channels/${place}/messages`, { fields: { content: 'there' }, file: undefined })
    bot.write(person, bot.mention + say('since then'), { channel: place })
  }
  await stage.startGatewayAgain()
  await soon(() => bot.sent.map(({ text }) => text)).toEqual(['before', 'there', 'there', 'since then', 'since then'])
})

// The counterpart to the test before: here the bot's later message came from this gateway's own
// schedule, and so it doesn't prove that "unheard" was dealt with.
test('what nobody heard is answered after a restart, though a schedule wrote there later', async () => {
  const stage = await newStage()
  const bot = stage.discord.newBot()
  await stage.gateway.addBot('discord', bot.token, stage.chat)
  bot.write(ana, say('before'))
  await stage.results(1)
  bot.disconnect({ forGood: true, unnoticed: true })
  bot.write(ana, say('unheard'))
  // Due at once, so the schedule writes while Ana's message is still unheard.
  const scheduled_for = new Date().toISOString()
  await stage.person.request('cron_add', { ...stage.chat, prompt: say('Good morning'), scheduled_for })
  await stage.results(2)
  await stage.gateway.end('SIGKILL')
  await stage.startGatewayAgain()
  await soon(() => bot.sent.map(({ text }) => text)).toEqual(['before', 'Good morning', 'unheard'])
})

test('missed direct messages are read although the first try fails, newer ones come, and the gateway dies', async () => {
  const stage = await newStage()
  const bot = stage.discord.newBot()
  await stage.gateway.addBot('discord', bot.token, stage.chat)
  bot.write(bo, say('before'))
  await stage.results(1)
  await stage.gateway.end('SIGTERM')
  bot.disconnect({ forGood: true })
  // More than Discord gives at once, and none of them a message for the companion.
  for (let count = 0; count < 120; count++) bot.write(bo, '')
  bot.write(bo, say('missed'))
  // Reading Bo's chat fails twice, first without any reply and then with a 500.
  bot.trouble(`${bot.directChat(bo)}/messages`, 'silent', 500)
  await stage.startGatewayAgain()
  await soon(() => bot.isOnline).toBe(true)
  // Answering Ana must not make Bo's chat count as read: "missed" has to survive the second
  // restart too.
  bot.write(ana, say('newer'))
  await stage.results(2)
  await stage.gateway.end()
  await stage.startGatewayAgain()
  await soon(() => bot.sent.map(({ text }) => text)).toEqual(['before', 'newer', 'missed'])
})

test('a refused token and missing intents fail the start; a stopped bot stays away', async () => {
  const { gateway, discord, chat } = await newStage()
  const [plain, good] = [discord.newBot(), discord.newBot()]
  // Without this intent Discord would hide what people write, so the start has to fail instead of
  // leaving a deaf bot.
  plain.messageContentIntent = false
  await expect(gateway.addBot('discord', 'nonsense', chat)).rejects.toThrow('401')
  await expect(gateway.addBot('discord', plain.token, chat)).rejects.toThrow('disallowed intents')

  const named = await gateway.addBot('discord', good.token, chat)
  const running = async () => (await gateway.ask('channel_get_config', named)).config.running
  // Stopped while the library waits to connect again.
  good.disconnect()
  await soon(() => good.isOnline).toBe(false)
  await gateway.ask('channel_account_stop', named)
  // That something doesn't happen can't be polled for. The second gives a pending reconnect time
  // to show itself.
  await new Promise(resolve => setTimeout(resolve, 1000))
  expect([good.isOnline, await running()]).toEqual([false, false])
  await gateway.ask('channel_account_start', named)
  // Discord's close code for failed authentication. The bot has to stop counting as running
  // without anyone stopping it.
  good.disconnect({ code: 4004 })
  await soon(running).toBe(false)
})

// With no list, or an empty one, a mention is needed everywhere. Any entry shuts out the channels
// that aren't named, unless "*" stands for them, and a channel's own entry goes before "*".
test.each([
  [undefined, 'mention-only'],
  [[], 'mention-only'],
  [['1'], 'mention-only'],
  [['2'], null],
  [{ 2: 'open' }, null],
  [{ '*': 'open' }, 'open'],
  [{ 1: 'mention-only', '*': 'open' }, 'mention-only'],
])('with the policy %j channel 1 is heard as %s', (allowed_channels, mode) => {
  expect(listeningIn({ allowed_channels }, '1')).toBe(mode)
})

test('a channel’s mode wins over its server’s, that over the bot’s, which no stranger has', () => {
  const tallowmere_places = {
    version: 1,
    servers: { s: { mode: 'acceptEdits' } },
    channels: { c: { mode: 'standard' } },
  }
  const settings = { tallowmere_places, default_permission_mode: 'unrestricted' }
  // The last argument tells whether the sender is known. In the server's room "d" even a stranger
  // gets "acceptEdits", but the bot's own "unrestricted" goes only to someone known; a stranger
  // falls back to "standard", as does everyone where nothing is set.
  const modes = [
    modeIn('discord', settings, { serverId: 's', room: 'c' }, true),
    modeIn('discord', settings, { serverId: 's', room: 'd' }, false),
    modeIn('discord', settings, { serverId: 't', room: 'd' }, true),
    modeIn('discord', settings, { serverId: 't', room: 'd' }, false),
    modeIn('discord', {}, { serverId: 's', room: 'c' }, true),
  ]
  expect(modes).toEqual(['standard', 'acceptEdits', 'unrestricted', 'standard', 'standard'])
})
