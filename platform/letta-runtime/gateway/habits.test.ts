// What people do every day on both platforms.
import { readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { ana, answeredWith, bo } from '../../messengers/fixture/messengers.ts'
import { STRANGERS_FILE } from '../received-folder.ts'
import { newStage, soon } from './fixture/stage.ts'

// Each test starts a whole stage and waits for messages to pass through it, one of them with a
// pause of two seconds in between, so the five seconds that Vitest allows by default could run
// out.
vi.setConfig({ testTimeout: 90_000 })

/**
 * Gives the text that makes the companion answer on Telegram with `message` once it reaches it.
 * Fields such as `chat_id` go along, which lets a test aim an answer at an id that is no longer
 * current.
 */
const say = (message: string, fields?: object) => answeredWith('telegram', message, fields)

test('a group that becomes a supergroup stays known, told of it or not', async () => {
  const { gateway, telegram, chat, person } = await newStage()
  const bot = telegram.newBot()
  const named = await gateway.addBot('telegram', bot.token, chat, { dm_policy: 'allowlist', allowed_users: ['111001'] })
  const [small, grown, huge] = [-5, -100_500, -100_600]
  // Ana has to speak first: a group is answered only once somebody known has spoken in it. Bo's
  // later messages thus get an answer only if the group is still recognised under its new id.
  bot.write(ana, `@wren_bot${say('One')}`, { group: small })
  await soon(() => bot.textsIn(small)).toEqual(['One'])
  bot.upgrade(small, grown)
  bot.write(bo, `@wren_bot${say('Two')}`, { group: grown })
  await soon(() => bot.textsIn(grown)).toEqual(['Two'])

  // Without a notice the gateway still holds -100500. The companion's “Three” goes to that id and
  // must arrive in -100600, before Bo's message comes in from the new id and has to find the same
  // group.
  bot.upgrade(grown, huge, { tells: false })
  await person.open(chat, { mode: 'unrestricted' })
  await person.say(chat, say('Three', { chat_id: grown }))
  bot.write(bo, `@wren_bot${say('Four')}`, { group: huge })
  await soon(() => bot.textsIn(huge)).toEqual(['Three', 'Four'])
  // A schedule still names it as it was.
  await person.open(chat, { mode: 'standard' })
  const prompt = `To ${grown}:${say('Five', { chat_id: grown })}`
  // This schedule is due only at seven on the first of January, so the test triggers it by hand.
  // Its prompt carries -100500, which by then is one move behind.
  const { task } = await person.request('cron_add', { ...chat, prompt, cron: '0 7 1 1 *', recurring: true })
  await person.request('cron_trigger', { task_id: task.id })
  await soon(() => bot.textsIn(huge)).toEqual(['Three', 'Four', 'Five'])
  const { routes } = await gateway.ask('channel_routes_list', named)
  // The array has to match in length too: after two moves there is one route, under the latest id,
  // and no leftovers under -5 or -100500.
  expect(routes).toMatchObject([{ chat_id: `${huge}`, name: 'Garden', ...chat }])
  // The screen still shows the id of a moment ago.
  await gateway.ask('channel_route_remove', { ...named, chat_id: `${grown}` })
  expect((await gateway.ask('channel_routes_list', named)).routes).toEqual([])
})

test('an album and a text that Telegram cut are one message each, and a photo of somebody else is his own', async () => {
  const { gateway, telegram, chat, texts } = await newStage()
  const bot = telegram.newBot()
  await gateway.addBot('telegram', bot.token, chat, { allowed_users: [`${ana.id}`] })
  // Telegram sends every photo of an album as a message of its own. Only the shared
  // `media_group_id` ties them together, and here just the first one has a caption.
  const album = (from: typeof ana, id: string, caption = '') =>
    bot.write(from, caption, { photo: Buffer.from('A photo'), more: { media_group_id: id } })
  album(ana, '1', 'Four photos')
  for (let count = 0; count < 2; count++) album(ana, '1')
  album(bo, '2', 'Mine')
  // Ana's last photo comes 300 ms late and after Bo's, so an album has to be kept open for a while
  // and told apart from another person's. Hers comes to 1 + 2 + 1 = 4 photos.
  await new Promise(resolve => setTimeout(resolve, 300))
  album(ana, '1')
  // These are 3749 characters, less than the 4096 that Telegram allows, as when a long text is cut
  // between two words. The next piece is exactly full, cut in the middle of a word, and the third
  // is its end. “And then” follows a short piece and must stay separate.
  const words = 'word '.repeat(750).trim()
  for (const piece of [words, 'a'.repeat(4096), `${'a'.repeat(100)} the end`]) bot.write(ana, piece)
  bot.write(ana, 'And then')
  await soon(() => texts('user_message')).toHaveLength(4)
  // In a busy group others write in between, and in a topic everything is a reply to its opening.
  const opening = { reply_to_message: { message_id: 1, forum_topic_created: {} } }
  const inTopic = { group: -7, topic: 3, more: opening }
  // The mention and its space take 10 characters, so 4086 more make a full piece of 4096, which is
  // what lets “the rest” be joined to it without a gap.
  bot.write(ana, `@wren_bot ${'b'.repeat(4086)}`, inTopic)
  bot.write(bo, 'Busy here', inTopic)
  bot.write(ana, 'the rest', inTopic)
  await soon(async () => (await texts('user_message')).at(-1)).toContain('bthe rest\n')
  // Four from before and one from the topic: Bo's words in between neither end Ana's text nor
  // become a message of their own.
  await soon(() => texts('user_message')).toHaveLength(5)
  // Each message is reduced to its number of attachments and whether it is longer than 7000
  // characters. The joined text has 3749 + 1 + 4196 + 8 = 7954. Sorting leaves the order of
  // arrival out of the comparison.
  const read = (await texts('user_message'))
    .slice(0, 4)
    .map(text => [text.split('<attachment').length - 1, text.length > 7000])
  expect(read.toSorted()).toEqual([
    [0, false],
    [0, true],
    [1, false],
    [4, false],
  ])
  // A piece cut between words is joined with a line break, a full one directly: 4096 + 100 letters
  // stand in one unbroken run.
  expect((await texts('user_message')).join()).toMatch(/word\na{4196} the end\n/)
})

test('polls, dice, places, replies and forwards reach the companion as words', async () => {
  const { gateway, telegram, discord, chat, texts } = await newStage()
  const [phone, server] = [telegram.newBot(), discord.newBot()]
  const [plans] = server.join('Garden', 'plans').channels
  await gateway.addBot('telegram', phone.token, chat)
  const named = await gateway.addBot('discord', server.token, chat)
  // A Discord channel without a route would get a new conversation of its own. Pointing it at
  // `chat` brings its messages to where `texts` reads them.
  await gateway.ask('channel_route_update', { ...named, chat_id: plans, runtime: chat })
  const location = { latitude: 47.1, longitude: 8.5 }
  const origin = { type: 'hidden_user', sender_user_name: 'Cleo <3' }
  // Kinds that have no words of their own unset `text`. The venue also repeats its location
  // outside, as Telegram does, and must still be told as one place.
  for (const more of [
    { text: 'Passed on', forward_origin: origin },
    { text: undefined, poll: { question: 'When?', options: [{ text: 'Now' }, { text: 'Later' }] } },
    { text: undefined, dice: { emoji: '🎲', value: 4 } },
    { text: undefined, location, venue: { title: 'Café Otter', address: 'Lake Road 1', location } },
    { text: undefined, contact: { first_name: 'Jo', last_name: 'Reed', phone_number: '+44 20' } },
    { text: 'Yes', reply_to_message: { message_id: 1, from: { id: bo.id, first_name: 'Bo' }, text: 'Shall "we"?' } },
    { text: 'What does she mean?', external_reply: { origin }, quote: { text: 'See you there', position: 0 } },
  ])
    phone.write(ana, '', { more })
  // Telegram's seven are all in before Discord begins, so the thirteen awaited below mean six more
  // from there.
  await soon(() => texts('user_message')).toHaveLength(7)
  const first = server.write(ana, 'Is it raining?', { channel: plans })
  server.write(ana, `${server.roleMention} well?`, { channel: plans, answers: first })
  server.write(ana, '', { forwards: 'Rain at noon' })
  server.write(ana, '', { poll: ['Umbrella?', 'Yes', 'No'] })
  server.write(ana, '', { forwards: { title: 'Storm', description: 'From six on' } })
  server.write(bo, 'It does')
  // Ana's mention becomes her name, but Bo's stays an id: when the writer is known, names are
  // filled in only for people who are known too.
  server.write(ana, `${server.mention} <@${ana.id}> and <@${bo.id}> know`)
  await soon(() => texts('user_message')).toHaveLength(13)
  const all = (await texts('user_message')).join('\n')
  // Names and quoted words stand inside attributes, so `<` and quotation marks in them have to
  // arrive escaped, or they would end the attribute or look like a tag.
  for (const words of [
    '(A poll: When? – Now – Later)',
    '(🎲 shows 4)',
    '(A place: Café Otter, Lake Road 1, 47.1, 8.5)',
    '(A contact: Jo Reed, +44 20)',
    'forwarded_from="Cleo &lt;3"',
    'reply_to="Bo: Shall &quot;we&quot;?"',
    'reply_to="Cleo &lt;3: See you there" reply_to_known="no"',
    'reply_to="Ana: Is it raining?">\n@you well?',
    'forwarded_from="another chat">\nRain at noon',
    'forwarded_from="another chat">\n(A card: Storm – From six on)',
    '(A poll: Umbrella? – Yes – No)',
    `@wren @Ana and &lt;@${bo.id}> know`,
  ])
    expect(all).toContain(words)
})

test('a picture that somebody asks about in a group comes along, and a stranger’s lies with the strangers’', async () => {
  const { gateway, telegram, discord, chat, texts } = await newStage()
  const [phone, server] = [telegram.newBot(), discord.newBot()]
  const [plans] = server.join('Garden', 'plans').channels
  const known = { allowed_users: [`${ana.id}`] }
  await gateway.addBot('telegram', phone.token, chat, known)
  const named = await gateway.addBot('discord', server.token, chat, known)
  await gateway.ask('channel_route_update', { ...named, chat_id: plans, runtime: chat })

  phone.files.set('moss', Buffer.from('A cat'))
  const from = { id: bo.id, first_name: 'Bo' }
  // Ana asks, but the picture is in Bo's message, and he isn't on the list of allowed users. The
  // owner of the file decides, so it belongs with the strangers' files.
  const reply_to_message = { message_id: 1, from, photo: [{ file_id: 'moss', file_size: 5 }] }
  phone.write(ana, '@wren_bot whose is it?', { group: -9, more: { reply_to_message } })
  await soon(() => texts('user_message')).toHaveLength(1)
  const file = { name: 'cat.png', type: 'image/png', data: Buffer.from('A cat') }
  // Ana shows this picture herself, which makes it the one `false` below. “Look” doesn't address
  // the bot and isn't passed on alone; the picture comes along with the question that answers it.
  const shown = server.write(ana, 'Look', { channel: plans, file })
  server.write(ana, `${server.mention} whose is it?`, { channel: plans, answers: shown })
  await soon(() => texts('user_message')).toHaveLength(2)
  // One may also answer it in the bot's own chat.
  const { photo } = reply_to_message
  const origin = { type: 'user', sender_user: from }
  phone.write(ana, 'And whose is this?', { more: { external_reply: { origin, photo } } })
  await soon(() => texts('user_message')).toHaveLength(3)
  // Each message has one attachment, so the paths come in the order of the three questions: Bo's
  // picture, Ana's, Bo's again.
  const paths = (await texts('user_message')).map(text => /local_path="([^"]*)"/.exec(text)![1]!)
  expect(paths.map(path => readFileSync(path, 'utf8'))).toEqual(['A cat', 'A cat', 'A cat'])
  expect(paths.map(path => STRANGERS_FILE.test(path))).toEqual([true, false, true])
})

test('forwards come with their comment, links with their address, and all of it says when it was written', async () => {
  const { gateway, telegram, chat, person, texts } = await newStage()
  const bot = telegram.newBot()
  await gateway.addBot('telegram', bot.token, chat, { allowed_users: [`${ana.id}`] })
  // Telegram counts in whole seconds. Nine hours back is far enough that the time of arrival can't
  // be mistaken for the time of writing.
  const date = Math.floor(Date.now() / 1000) - 9 * 3600
  // Offset 4 and length 9 cover “timetable” in “The timetable”, so the address has to appear right
  // after that word.
  const link = { type: 'text_link', offset: 4, length: 9, url: 'https://example.org/ferry' }
  const forward_origin = { type: 'hidden_user', sender_user_name: 'Cleo' }
  bot.write(ana, 'Can I still go?', { more: { date } })
  // The comment comes first and its forwards a moment later. It has to be held back for them, or
  // the companion would get a question without what it is about.
  await new Promise(resolve => setTimeout(resolve, 100))
  bot.write(ana, '', { more: { date, text: 'The timetable', entities: [link], forward_origin } })
  bot.write(ana, '', { more: { date, text: 'It is off today', forward_origin } })
  await soon(() => texts('user_message')).toHaveLength(1)
  // Ana is known here and Cleo has no id by which he could be, so his name gives way to “another
  // chat”.
  expect((await texts('user_message'))[0]).toMatch(
    /forwarded_from="another chat">\nCan I still go\?\n\(Forwarded:\)\nThe timetable \(https:\/\/example.org\/ferry\)\n\(Forwarded:\)\nIt is off today\n/,
  )
  expect((await person.history(chat))[0].date).toBe(new Date(date * 1000).toISOString())
})

test('a start leaves a bot, also one that nobody ever wrote to, with the program that has taken it', async () => {
  const stage = await newStage()
  const bot = stage.telegram.newBot()
  const named = await stage.gateway.addBot('telegram', bot.token, stage.chat)
  // The gateway ends before the webhook is set, so that it is the next start that finds it.
  await stage.gateway.end('SIGTERM')
  bot.hasWebhook = true
  await stage.startGatewayAgain()
  const state = async () => (await stage.gateway.ask('channel_get_config', named)).config
  await soon(state).toMatchObject({ running: false, problem: expect.stringMatching(/messages sent to it/) })
  // Removing the webhook would take the messages away from the other program. A mere start
  // therefore reports the problem and leaves it in place.
  expect(bot.hasWebhook).toBe(true)
})

test('a bot whose messages another program takes isn’t running, and says why', async () => {
  const { gateway, telegram, chat, url } = await newStage()
  const bot = telegram.newBot()
  bot.hasWebhook = true
  const named = await gateway.addBot('telegram', bot.token, chat)
  const state = async () => (await gateway.ask('channel_get_config', named)).config
  // A webhook set earlier doesn't keep a bot from running when a person adds it, unlike at a start
  // of the gateway.
  expect(await state()).toMatchObject({ running: true, problem: null })
  // The first answer asks for a pause of three seconds, the other four are failures of the server.
  // `troubles` counts those still to come.
  bot.trouble('getUpdates', { wait: 3 }, 502, 502, 502, 502)
  bot.write(ana, '!say Hello')
  await soon(() => bot.troubles).toBe(4)
  // Two seconds are less than the three asked for. The count staying at 4 shows that the bot
  // really waits instead of asking again.
  await new Promise(resolve => setTimeout(resolve, 2000))
  expect(bot.troubles).toBe(4)
  await soon(state).toMatchObject({ running: true, problem: expect.stringMatching(/network/) })
  await soon(state).toMatchObject({ running: true, problem: null })
  const rival = new AbortController()
  // Telegram lets one program at a time ask for updates. This loop keeps asking until aborted, and
  // swallowing the errors lets `polls` end quietly instead of failing the test.
  const polls = (async () => {
    const body = JSON.stringify({ timeout: 30 })
    const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body, signal: rival.signal }
    while (!rival.signal.aborted) await fetch(`${url}/bot${bot.token}/getUpdates`, request).catch(() => {})
  })()
  await soon(state).toMatchObject({ running: false, problem: expect.stringMatching(/^Another program receives/) })
  rival.abort()
  // The rival's last request must be over before the bot starts again, or the two would collide
  // once more.
  await polls
  await gateway.ask('channel_account_start', named)
  bot.write(ana, say('Back'))
  await soon(() => bot.textsIn(ana.id)).toEqual(['Back'])
  expect(await state()).toMatchObject({ running: true, problem: null })

  // Set by a program that nobody can end any more.
  await gateway.ask('channel_account_stop', named)
  bot.hasWebhook = true
  // A plain start is refused while a webhook is set. Only `takes_over` lets the person claim the
  // bot, and messages then arrive again.
  await expect(gateway.ask('channel_account_start', named)).rejects.toThrow('Stop and start the bot here')
  await gateway.ask('channel_account_start', { ...named, takes_over: true })
  bot.write(ana, say('Here'))
  await soon(() => bot.textsIn(ana.id)).toEqual(['Back', 'Here'])
})
