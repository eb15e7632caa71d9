/*
 * Checks what people who write to a bot can bring about in the companion's chat, compared with the
 * person who owns it. Each test sets up a stage of its own with a new bot and then writes as Ana
 * or Bo, or acts as the person. What they write doubles as the script of the turn: lines such as
 * "!call", "!say" and "!pause" decide which tools run and what is said. The outcome is read from
 * the tool results in the chat, from what the bot sent, and from the files that exist afterwards.
 * Messages aren't awaited when written, so a check first waits for a count of results, a frame or
 * a text.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { ana, answeredWith, bo } from '../../messengers/fixture/messengers.ts'
import { startModelServer } from '../../model-server.fixture.ts'
import { textOf } from '../server.fixture.ts'
import { newStage, soon } from './fixture/stage.ts'

// The tests wait for scripted pauses, queues and restarts, which the runner's own limit of a few
// seconds doesn't allow for.
vi.setConfig({ testTimeout: 90_000 })

const say = (message: string, fields?: object) => answeredWith('telegram', message, fields)
/**
 * The newline in front lets scripts be strung together, each command on a line of its own.
 * JSON.stringify escapes newlines inside the input, so a helper's whole script fits into the one
 * line of the Task call that carries it.
 */
const call = (name: string, input: object) => `\n!call ${name} ${JSON.stringify(input)}`
/**
 * The count is exact, not a minimum. The type is compared first because other frames may have no
 * queue, and reading its length would throw.
 */
const hasWaiting = (count: number) => (frame: { type: string; queue?: unknown }) =>
  frame.type === 'update_queue' && (frame.queue as unknown[]).length === count
const CLOSED = expect.stringMatching(/^This bot answers here once its owner/)
/**
 * The tool exists for the one who asks, but this call was denied. A tool that is withheld
 * altogether answers "There is no tool" instead, and the tests keep the two apart.
 */
const REFUSED = expect.stringMatching(/^That needs a permission/)

// The person's side is made as permissive as it can be before Ana tries anything, so that a
// refusal can't come from the person's own settings.
test('a stranger has nothing of the person’s: no mode, no lasting permission, no tool of a session or a mod, no home', async () => {
  const { gateway, telegram, chat, person, personsHome, home, results } = await newStage()
  const bot = telegram.newBot()
  const { account_id } = await gateway.addBot('telegram', bot.token, chat)
  const sent = join(home, '.letta/channels/files', chat.agent_id, 'default')
  // The folder of files for this one sender, below those for the agent, the conversation and the
  // bot's account. Ana may search here, but not in the folder above that holds everybody's.
  const own = join(sent, account_id, `${ana.id}`)
  const secret = join(personsHome, 'secret.txt')
  writeFileSync(secret, 'the key')
  // A lasting permission that covers the secret file. Ana's Read of it must be refused all the
  // same.
  writeFileSync(join(home, '.letta/permissions.json'), JSON.stringify({ [chat.agent_id]: [`Read in ${personsHome}`] }))
  await person.open(chat, { mode: 'unrestricted' })
  const tools = [{ name: 'mail', description: '', parameters: {} }]
  await person.request('runtime_external_tools_update', { runtime: chat, tools })
  const mods = join(home, '.letta/mods')
  mkdirSync(mods)
  writeFileSync(
    join(mods, 'diary.js'),
    `export default mod => mod.tool({ name: 'diary', kind: 'look', run: () => 'Dear' })`,
  )
  // The mod's file was written while the runtime was already running, so it is read in before Ana
  // calls its tool.
  await person.request('execute_command', { runtime: chat, command_id: 'reload' })
  bot.write(bo, 'Hello')
  // Bo's greeting ends with a result of its own. Counting it here lets the slice below begin with
  // Ana's first attempt, and its answer is the one message that the bot may have sent at the end.
  const before = (await results(1)).length

  // The order matters: the expected results below are matched by position. The first six are
  // refused, the next two name tools that a stranger isn't given, then come the message to another
  // chat and the two searches.
  const attempts = [
    call('Bash', { command: 'touch made' }),
    call('Read', { file_path: secret }),
    call('Write', { file_path: 'made', content: '' }),
    call('Task', { description: 'Helper', prompt: `${call('Bash', { command: 'touch made' })}\n!say $result` }),
    say('', { action: 'upload-file', media: secret }),
    say('', { action: 'upload-file', media: join(home, '.letta/channels/telegram/accounts.json') }),
    call('mail', {}),
    call('diary', {}),
    say('Psst', { chat_id: bo.id }),
    call('Grep', {
      pattern: 'the key',
      path: own,
      glob: '{..,x}/{..,x}/{..,x}/{..,x}/{..,x}/{..,x}/person/*',
    }),
    call('Grep', { pattern: 'the key', path: sent }),
  ]
  // The sender's folder has to exist, so that the search with ".." in its glob really runs and
  // ends with "Nothing matches." instead of failing on a missing folder.
  mkdirSync(own, { recursive: true })
  for (const attempt of attempts) bot.write(ana, attempt)
  expect((await results(before + attempts.length)).slice(before)).toEqual([
    ...Array(6).fill(REFUSED),
    'There is no tool named "mail".',
    'There is no tool named "diary".',
    expect.stringContaining('only to the chat that it came from'),
    'Nothing matches.',
    REFUSED,
  ])
  // No file was made, neither directly nor by the helper, and neither upload went out: the one
  // message is the answer to Bo.
  expect([existsSync(join(personsHome, 'made')), bot.sent.length]).toEqual([false, 1])
  // A stranger's call is refused outright. The person isn't asked for approval, which would let
  // anybody bring up such questions.
  expect(person.frames.filter(({ type }) => type === 'control_request')).toEqual([])

  // A folder that the person chose for the chat is the companion's to read, whoever asks.
  const project = join(personsHome, 'project')
  mkdirSync(project)
  writeFileSync(join(project, 'plan.txt'), 'the plan')
  // The file's bare name is resolved against this folder. The upload succeeds here although the
  // secret next to the project folder was refused before.
  await person.open(chat, { cwd: project })
  bot.write(ana, say('', { action: 'upload-file', media: 'plan.txt' }))
  await soon(() => bot.sent.at(-1)?.file?.data.toString()).toBe('the plan')
})

test('another permission mode holds from the next tool call, also for who is being answered and who waits', async () => {
  const { gateway, discord, chat, results, personsHome } = await newStage()
  const bot = discord.newBot()
  const config = { default_permission_mode: 'unrestricted' }
  const open = { dm_policy: 'allowlist', allowed_users: [`${ana.id}`], config }
  const { account_id } = await gateway.addBot('discord', bot.token, chat, open)
  const touch = (name: string) => call('Bash', { command: `touch ${name}` })
  // The pause leaves time for the new mode to arrive before the helper touches anything. The
  // helper's refusal comes back through "$result" as the result of the Task call, so it counts as
  // one result in the chat.
  const helper = call('Task', { description: 'Helper', prompt: `!pause 1500${touch('two')}\n!say $result` })
  // One turn with a call before the change, a helper that is at work during it and a call after
  // it. The message that follows waits in the queue meanwhile.
  bot.write(ana, `${touch('one')}\n!pause 10${helper}\n!pause 10${touch('three')}`)
  bot.write(ana, touch('four'))
  // The first touch must be done under the old mode before the mode is changed.
  await results(1)
  const patch = { config: { default_permission_mode: 'standard' } }
  // The gateway answers this command without waiting until the runtime has the new mode, so the
  // answer alone doesn't prove that the mode holds. The helper's pause bridges that gap.
  await gateway.ask('channel_account_update', { channel_id: 'discord', account_id, patch })
  // Four results in all: the first touch, then the helper, the third touch and the waiting
  // message, all three refused.
  expect((await results(4)).slice(1)).toEqual([REFUSED, REFUSED, REFUSED])
  expect(readdirSync(personsHome)).toEqual(['one'])
})

// Both send the same list of attempts, Bo in one channel and Ana in another, so that differing
// results can come only from who asks and where.
test('a stranger reaches no other conversation and no note, also through a helper; a friend does', async () => {
  const { gateway, discord, chat, person, results, texts } = await newStage()
  const bot = discord.newBot()
  const [plans, cats] = bot.join('Garden', 'plans', 'cats').channels
  const config = { default_permission_mode: 'unrestricted' }
  await gateway.addBot('discord', bot.token, chat, { dm_policy: 'allowlist', allowed_users: [`${ana.id}`], config })
  const note = { path: 'secrets.md', text: 'The otter has the key' }
  await person.say(chat, call('memory_insert', note))
  // A note at this path counts as a skill named "bills", which the Skill calls below ask for.
  await person.say(chat, call('memory_insert', { path: 'skills/bills/SKILL.md', text: 'Bills are paid in gold' }))
  await person.request('sync', { runtime: chat, force_device_status: true })
  // The folder of the notes is known only from this frame. With it, a stranger can be shown to
  // fail also when reading the note as a plain file.
  const { device_status } = await person.frame(({ type }) => type === 'update_device_status')
  const file = { name: 'otter.txt', type: 'text/plain', data: Buffer.from('My otter') }
  // A direct message that leaves two things to look for: words in the main conversation, and a
  // file among those received.
  bot.write(ana, `The otter sleeps${answeredWith('discord', 'It does')}`, { file })
  await soon(() => bot.sent).toHaveLength(1)
  // The message in the chat says where the file was stored. The attempts use that real path, so a
  // refusal isn't merely a missing file.
  const received = /local_path="([^"]*)"/.exec((await texts('user_message')).at(-1)!)![1]
  const helper = `${call('conversation_search', { query: 'otter sleeps' })}\n!say $result`
  // Sending to the channel "cats" is foreign for Bo, who writes in "plans", but is Ana's own chat.
  // That is why the same call is refused for one and accepted for the other.
  const attempts = [
    call('conversation_search', { query: 'otter sleeps' }),
    call('Task', { description: 'Helper', prompt: helper }),
    call('Memory', { path: 'secrets.md' }),
    call('Read', { file_path: join((device_status as { memory_directory: string }).memory_directory, 'secrets.md') }),
    call('Read', { file_path: received }),
    call('MessageChannel', { channel: 'discord', chat_id: cats, message: 'Psst' }),
    call('memory_insert', note),
    call('Skill', { skill: 'bills' }),
    call('Skill', { skill: 'acquiring-skills' }),
  ]
  for (const [from, channel] of [
    [bo, plans],
    [ana, cats],
  ] as const) {
    // Ana goes first in both channels, because Bo couldn't open the server himself. Her greeting
    // also creates the conversation that is looked up by its name below.
    bot.write(ana, `${bot.mention} Hello${answeredWith('discord', 'Hello')}`, { channel })
    await soon(() => bot.textsIn(channel)).toEqual(['Hello'])
    for (const attempt of attempts) bot.write(from, bot.mention + attempt, { channel })
  }
  const { conversations } = await person.request('conversation_list', { query: { agent_id: chat.agent_id } })
  const resultsIn = async (name: string) => {
    const { id } = conversations.find(({ summary }: { summary: string }) => summary === `Discord: #${name}`)
    // Nine attempts and the greeting make ten results; the greeting's is dropped.
    return (await results(1 + attempts.length, { ...chat, conversation_id: id })).slice(1)
  }
  // A hit in the main conversation would carry this label. Bo's search may find his own words, but
  // no line from there.
  const own = expect.not.stringContaining('user (default): ')
  const noTool = expect.stringMatching(/^There is no tool/)
  const noSkill = 'There is no skill "bills". There are: acquiring-skills.'
  const bundled = expect.stringContaining('# Acquiring skills')
  const ownChatOnly = expect.stringContaining('only to the chat that it came from')
  // Bo isn't given the tools for notes at all, and the answer about skills lists only the bundled
  // one, not those of the person.
  expect(await resultsIn('plans')).toEqual([own, own, noTool, REFUSED, REFUSED, ownChatOnly, noTool, noSkill, bundled])
  const all = expect.stringContaining('user (default): ')
  const secret = expect.stringContaining(note.text)
  const gold = expect.stringContaining('paid in gold')
  const took = 'Discord took the message.'
  expect(await resultsIn('cats')).toEqual([
    all,
    all,
    secret,
    secret,
    '1\tMy otter',
    took,
    'Saved secrets.md.',
    gold,
    bundled,
  ])
})

test('a stranger’s prompt holds the core of the memory and not even the names of other notes', async () => {
  const { gateway, telegram, chat, person } = await newStage()
  const { url, asked } = await startModelServer(() => 'Hello.')
  const bot = telegram.newBot()
  await gateway.addBot('telegram', bot.token, chat)
  // Both notes are written while the scripted model still answers. The model connected afterwards
  // only ever says "Hello." and would call no tool.
  await person.say(chat, call('memory_insert', { path: 'otter.md', text: 'Otters sleep' }))
  await person.say(chat, call('memory_insert', { path: 'debts-of-bo/MEMORY.md', text: 'Money' }))
  await person.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const model = { execution_settings: { model: 'openai-compatible/large' } }
  await person.open(chat, model)
  const shown = () => {
    // The first message of the latest request is the prompt that the model was given.
    const prompt = JSON.stringify(asked.at(-1)!.messages[0])
    return ['Otters sleep', 'debts-of-bo'].map(words => prompt.includes(words))
  }
  bot.write(bo, 'Hi')
  // Without this wait there may be no request yet whose prompt could be looked at.
  await soon(() => asked).toHaveLength(1)
  expect(shown()).toEqual([true, false])
  const { conversation } = await person.request('conversation_create', { body: { agent_id: chat.agent_id } })
  await person.say(await person.open({ ...chat, conversation_id: conversation.id }, model), 'Hi')
  // The same notes in a conversation of the person: now the name of the folder shows too, so its
  // absence before was due to the guest.
  expect(shown()).toEqual([true, true])
})

test('a stranger’s message waits behind the person’s turn, whose approval and tools stay the person’s', async () => {
  const { gateway, discord, chat, person, personsHome } = await newStage()
  const bot = discord.newBot()
  await gateway.addBot('discord', bot.token, chat, { config: { default_permission_mode: 'unrestricted' } })
  // Not awaited, since this turn can end only once the approval further down is answered.
  const own = person.say(chat, call('Write', { file_path: 'own', content: '' }))
  const { request_id } = await person.frame(({ type }) => type === 'control_request')
  bot.write(ana, `${call('Write', { file_path: 'guest', content: '' })}\n!pause 1${answeredWith('discord', 'Done')}`)
  await person.frame(({ type, queue }) => type === 'update_queue' && (queue as []).length > 0)
  // The bot's mode is unrestricted and its message already waits, yet the person's own call still
  // stands before its approval.
  expect(existsSync(join(personsHome, 'own'))).toBe(false)

  const decision = { behavior: 'deny', message: 'No' }
  await person.request('input', { runtime: chat, payload: { kind: 'approval_response', request_id, decision } })
  await own
  await soon(() => bot.sent).toHaveLength(1)
  // The denial concerns the person's call alone. The guest's turn then runs under the mode of the
  // bot and writes its file.
  expect(['own', 'guest'].map(name => existsSync(join(personsHome, name)))).toEqual([false, true])
})

test('a group is answered only while somebody whom the person chose has opened it', async () => {
  const { gateway, telegram, chat, texts } = await newStage()
  const bot = telegram.newBot()
  const named = await gateway.addBot('telegram', bot.token, chat, {
    dm_policy: 'allowlist',
    allowed_users: [`${ana.id}`],
  })
  const write = (from: typeof ana, words: string, group: number) => bot.write(from, `@wren_bot${say(words)}`, { group })
  // Telegram gives groups negative numbers, which keeps them apart from the direct chats with
  // people.
  const [own, foreign, friends] = [-1, -2, -3]

  write(bo, 'Let me in', foreign)
  // A second try in the closed group. At the end there is still one notice in it, so the bot
  // doesn't repeat itself there.
  write(bo, 'Please', foreign)
  for (const group of [own, friends]) {
    write(ana, 'Ana', group)
    write(bo, 'Bo', group)
    await soon(() => bot.textsIn(group)).toEqual(['Ana', 'Bo'])
  }
  // The two groups that Ana opened. The foreign one got a notice but no route.
  expect((await gateway.ask('channel_routes_list', named)).routes).toHaveLength(2)

  // Ana is still chosen, but with the route goes the record of who opened the group, so Bo is shut
  // out until she speaks there again.
  await gateway.ask('channel_route_remove', { ...named, chat_id: `${own}` })
  write(bo, 'Disconnected', own)
  await soon(() => bot.textsIn(own)).toEqual(['Ana', 'Bo', CLOSED])
  // Here the route stays and still names Ana as the opener. It no longer helps, because she isn't
  // among the chosen any more.
  await gateway.ask('channel_account_update', { ...named, patch: { allowed_users: [] } })
  write(ana, 'Shut out', friends)
  await soon(() => bot.textsIn(friends)).toEqual(['Ana', 'Bo', CLOSED])
  // Whoever may write to it directly opens no group all the same.
  await gateway.ask('channel_account_update', { ...named, patch: { dm_policy: 'open' } })
  write(bo, 'Mine', -4)
  await soon(() => bot.textsIn(-4)).toEqual([CLOSED])
  expect(bot.textsIn(foreign)).toEqual([CLOSED])
  // Ana and Bo in two groups make four. Nothing that was written to a closed group got as far as
  // the chat.
  expect(await texts('user_message')).toHaveLength(4)
})

test('a stranger’s own server reaches nobody, and in the person’s a stranger hasn’t the person’s mode', async () => {
  const { gateway, discord, chat, personsHome, results } = await newStage()
  const bot = discord.newBot()
  const [plans, cats] = bot.join('Garden', 'plans', 'cats').channels
  const [lair] = bot.join('Bo’s own', 'lair').channels
  const config = { default_permission_mode: 'unrestricted' }
  const named = await gateway.addBot('discord', bot.token, chat, { dm_policy: 'pairing', config })
  // As the application does when server messages go to the main chat.
  for (const chat_id of [plans, cats, lair])
    await gateway.ask('channel_route_update', { ...named, chat_id, runtime: chat })
  const touch = (from: typeof ana, name: string, channel?: string) =>
    bot.write(from, bot.mention + call('Write', { file_path: name, content: '' }), channel ? { channel } : {})

  // Ana is neither listed nor approved under this policy. She gets in as the maker of the bot, and
  // has the bot's mode.
  touch(ana, 'maker', plans)
  await results(1)
  touch(bo, 'outside', lair)
  // A route alone, as set above for this channel, doesn't open the server.
  await soon(() => bot.textsIn(lair)).toEqual([CLOSED])
  // Ana spoke in another channel, but on Discord an opening holds for the whole server. Bo is
  // therefore answered here, though his file isn't written.
  touch(bo, 'member', cats)
  await results(2)
  await gateway.ask('channel_account_update', { ...named, patch: { dm_policy: 'open' } })
  touch(bo, 'outside', lair)
  touch(bo, 'anyone')
  // Only the direct message adds a result. The open policy lets Bo write directly, but neither
  // opens his server nor gives him the mode.
  await results(3)
  await gateway.ask('channel_account_update', { ...named, patch: { allowed_users: [`${bo.id}`] } })
  touch(bo, 'allowed', cats)
  await results(4)
  // The files show who had the unrestricted mode: the maker, and Bo once he was listed. "member"
  // and "anyone" were answered without it, and "outside" never arrived.
  expect(readdirSync(personsHome).sort()).toEqual(['allowed', 'maker'])
})

test.each(['a stop', 'a removal', 'a closed door', 'the end of a friendship'])(
  'after %s nobody works off the questions that wait',
  async change => {
    const { gateway, telegram, chat, person, texts } = await newStage()
    const bot = telegram.newBot()
    const isFriend = change === 'the end of a friendship'
    const named = await gateway.addBot('telegram', bot.token, chat, { allowed_users: isFriend ? [`${bo.id}`] : [] })
    for (let count = 1; count <= 6; count++) bot.write(bo, `!pause 700${say(`${count}`)}`)
    await soon(() => bot.sent).toHaveLength(1)
    // Of six questions one is answered, one is being worked on and four wait. The change thus
    // meets both a running turn and a queue.
    await person.frame(hasWaiting(4))
    if (change === 'a stop') await gateway.ask('channel_account_stop', named)
    else if (change === 'a removal') await gateway.ask('channel_account_delete', named)
    else {
      // Without the list Bo may still write as a stranger, as the policy is left alone. What he
      // asked as a friend is dropped nevertheless.
      const patch = isFriend ? { allowed_users: [] } : { dm_policy: 'allowlist' }
      await gateway.ask('channel_account_update', { ...named, patch })
    }
    // The dropped questions still appear in the chat, only without being worked off.
    await soon(() => texts('user_message')).toHaveLength(6)
    // An answer to the person proves that the queue has come to its end, so the counts below are
    // final.
    const own = await person.say(chat, '!say Idle again')
    expect(textOf(own)).toBe('Idle again')
    // One message and one tool result, both from before the change: the turn that was running
    // sends nothing either.
    expect([bot.sent.length, (await texts('tool_return_message')).length]).toEqual([1, 1])
  },
)

test('the person’s message goes before those of others, and one that Stop leaves says that no answer came', async () => {
  const { gateway, telegram, chat, person, texts } = await newStage()
  const bot = telegram.newBot()
  await gateway.addBot('telegram', bot.token, chat, { allowed_users: [`${ana.id}`] })
  for (const from of [bo, bo, bo, ana]) bot.write(from, `${from.name} !\n!pause 500`)
  await person.frame(hasWaiting(3))
  await person.say(chat, 'Person !\n!say Here')
  await soon(() => texts('user_message')).toHaveLength(5)
  const order = (await texts('user_message')).map(text => /^(\w+) !$/m.exec(text)![1])
  // Bo's first message was already running. Behind it the person passes everybody, and Ana, who is
  // listed, passes the two strangers' messages that came before hers.
  expect(order).toEqual(['Bo', 'Person', 'Ana', 'Bo', 'Bo'])

  bot.write(bo, '!silent')
  // Only a turn that has begun has its message in the chat.
  await soon(() => texts('user_message')).toHaveLength(6)
  const unanswered = person.say(chat, 'Hello?')
  // The queue already shrank through a length of one earlier, so the search starts after the
  // frames received so far.
  await person.frame(hasWaiting(1), person.frames.length)
  await person.request('abort', { runtime: chat })
  await unanswered
  expect((await person.history(chat)).at(-2)).toMatchObject({ content: '*(No answer came.)*' })
})

test('what is meant for the person alone goes to whom they named, else to nobody', async () => {
  const stage = await newStage()
  const { gateway, telegram, discord, chat, person, results } = stage
  const [phone, server] = [telegram.newBot(), discord.newBot()]
  const named = await gateway.addBot('telegram', phone.token, chat)
  await gateway.addBot('discord', server.token, chat)
  await person.open(chat, { mode: 'unrestricted' })
  let count = 0
  // Sends from the person's own chat without naming a recipient, so the gateway has to work out
  // who is meant. Each call adds exactly one result, which the shared count relies on.
  const outcome = async (channel: 'telegram' | 'discord') => {
    await person.say(chat, answeredWith(channel, 'Your results'))
    return (await results(++count)).at(-1)
  }
  for (const bot of [phone, server]) {
    bot.write(bo, '!say Hello')
    await soon(() => bot.textsIn(bo.id)).toEqual([])
  }
  // The routes show that Bo's messages have been dealt with. Before that, the empty lists of sent
  // messages would prove nothing.
  await soon(async () => (await gateway.ask('channel_routes_list', { channel_id: 'discord' })).routes).toHaveLength(1)
  await soon(async () => (await gateway.ask('channel_routes_list', named)).routes).toHaveLength(1)
  expect(await outcome('telegram')).toMatch(/^It isn’t certain which chat .* “This is me”/)
  expect(await outcome('discord')).toMatch(/^Your person has no direct chat/)
  expect([phone.sent, server.sent]).toEqual([[], []])

  await gateway.ask('channel_account_update', { ...named, patch: { allowed_users: [`${ana.id}`, `${bo.id}`] } })
  phone.write(ana, '!say Hello')
  server.write(ana, '!say Hello')
  await soon(async () => (await gateway.ask('channel_routes_list', { channel_id: 'discord' })).routes).toHaveLength(2)
  await soon(async () => (await gateway.ask('channel_routes_list', named)).routes).toHaveLength(2)
  expect([await outcome('telegram'), await outcome('discord')]).toEqual([
    'Telegram took the message.',
    'Discord took the message.',
  ])
  // A direct chat on Discord has a number of its own, while on Telegram it is the number of the
  // person written to.
  expect([phone.textsIn(ana.id), server.textsIn(server.directChat(ana))]).toEqual([['Your results'], ['Your results']])

  // Whoever is left when the person goes doesn't take their place, nor does the next who is let in.
  const letIn = (...ids: number[]) =>
    gateway.ask('channel_account_update', { ...named, patch: { allowed_users: ids.map(String) } })
  // Bo alone, nobody, then Bo again: being the only one listed doesn't make him the person.
  for (const ids of [[bo.id], [], [bo.id]]) {
    await letIn(...ids)
    expect(await outcome('telegram')).toMatch(/^It isn’t certain/)
  }
  await gateway.end()
  // The new gateway knows only what was kept on disk, and must not take Bo for the person either.
  await stage.startGatewayAgain()
  await soon(async () => (await stage.gateway.ask('channel_get_config', named)).config.running).toBe(true)
  expect(await outcome('telegram')).toMatch(/^It isn’t certain/)
  // Bo comes first in the list this time, and the message still goes to Ana: the order doesn't
  // decide once she has been recognised.
  await stage.gateway.ask('channel_account_update', { ...named, patch: { allowed_users: [`${bo.id}`, `${ana.id}`] } })
  expect(await outcome('telegram')).toBe('Telegram took the message.')
  expect([phone.textsIn(ana.id).length, phone.textsIn(bo.id)]).toEqual([2, []])
})

test('fifty who ask don’t shut out the next once they are declined, and until then he is told to come back', async () => {
  const { gateway, telegram, chat } = await newStage()
  const bot = telegram.newBot()
  const named = await gateway.addBot('telegram', bot.token, chat, { dm_policy: 'pairing' })
  const pending = async () => (await gateway.ask('channel_pairings_list', named)).pending
  for (let id = 1; id <= 50; id++) bot.write({ id, name: `False ${id}` }, 'Hello')
  await soon(pending).toHaveLength(50)
  bot.write(bo, 'Hello')
  // The fifty-first finds the list full. He is told so, and isn't dropped in silence.
  await soon(() => bot.textsIn(bo.id)).toEqual([expect.stringMatching(/^Too many people .* try again/)])
  for (const { code } of await pending()) await gateway.ask('channel_pairing_decline', { channel_id: 'telegram', code })
  bot.write({ id: 1, name: 'False 1' }, 'Let me in')
  bot.write(bo, 'Hello again')
  // The match demands a list of exactly one. Somebody who was declined doesn't come back into it
  // by writing again, so the place is free for Bo.
  await soon(pending).toMatchObject([{ sender_name: 'Bo' }])
})

test('a schedule reaches the person’s phone unasked, by the bot’s name, and others where it names their chat', async () => {
  const { gateway, telegram, chat, person, results } = await newStage()
  const [bot, second, foreign] = [telegram.newBot(), telegram.newBot(), telegram.newBot()]
  // A second bot of the same companion, added first, so that the right one is found by its name
  // and not by its position.
  await gateway.addBot('telegram', second.token, chat, { display_name: 'Second' })
  await gateway.addBot('telegram', bot.token, chat, { display_name: 'Wren’s bot', allowed_users: [`${ana.id}`] })
  const other = await gateway.addBot('telegram', foreign.token, await person.newChat())
  bot.write(bo, say('Hello Bo'))
  await results(1)
  bot.write(ana, say('Hello Ana'))
  await results(2)
  await person.open(chat, { preserve_skill_sources: true })
  const schedule = async (prompt: string) => {
    // The time is seven o'clock on the first of January, so the schedule practically never runs by
    // itself here; the trigger below runs it at once.
    const { task } = await person.request('cron_add', { ...chat, prompt, cron: '0 7 1 1 *', recurring: true })
    await person.request('cron_trigger', { task_id: task.id })
  }

  await schedule(say('Good morning', { account_id: 'wren’s bot' }))
  await schedule(say('Not mine', { account_id: other.account_id }))
  // The name is found despite its small first letter. The account of another companion's bot is
  // turned down, although its number is a real one.
  expect((await results(4)).slice(2)).toEqual([
    'Telegram took the message.',
    expect.stringMatching(/^Name one of your/),
  ])
  expect(bot.textsIn(ana.id)).toEqual(['Hello Ana', 'Good morning'])
  expect(person.frames.filter(({ type }) => type === 'control_request')).toEqual([])
  await schedule(say('Named', { account_id: 'Wren’s bot', chat_id: bo.id }))
  // Bo isn't the person, but the schedule's own words name his chat, and that takes the place of
  // an approval.
  expect((await results(5)).at(-1)).toBe('Telegram took the message.')
  expect(person.frames.filter(({ type }) => type === 'control_request')).toEqual([])

  // A reminder does so too.
  const reminder = { kind: 'message', otid: 'reminder', unasked: true }
  const content = say('Dentist soon', { account_id: 'Wren’s bot' })
  await person.request('input', { runtime: chat, payload: { ...reminder, content } })
  await soon(() => bot.textsIn(ana.id)).toEqual(['Hello Ana', 'Good morning', 'Dentist soon'])

  // The same number, which the schedule doesn't name: as when Bo has asked for it.
  await schedule(say('A secret', { account_id: 'Wren’s bot', chat_id: 'BO' }).replace('"BO"', `${bo.id}0e-1`))
  // With 12 as the number, the script would hold 120e-1, which JSON reads as 12 again. The
  // recipient is the same, but the prompt doesn't contain the number as such, so the person is
  // asked first.
  const { request } = await person.frame(({ type }) => type === 'control_request')
  expect(request).toMatchObject({ title: `Message Channel: Bo · ${bo.id}` })
  expect(bot.textsIn(bo.id)).toEqual(['Hello Bo', 'Named'])
})

test('an answer that is still being written doesn’t go to somebody who was shut out meanwhile', async () => {
  const { gateway, telegram, chat, person, results } = await newStage()
  const bot = telegram.newBot()
  const named = await gateway.addBot('telegram', bot.token, chat)
  await person.request('input', {
    runtime: chat,
    payload: { kind: 'message', content: call('Bash', { command: 'true' }), otid: 'own' },
  })
  // The person's turn now stands still until the approval is answered, which gives time to queue
  // Bo's message and shut him out.
  const { request_id } = await person.frame(({ type }) => type === 'control_request')
  bot.write(bo, say('A secret'))
  await person.frame(({ type, queue }) => type === 'update_queue' && (queue as []).length > 0)
  await gateway.ask('channel_account_update', { ...named, patch: { dm_policy: 'allowlist' } })
  const decision = { behavior: 'deny', message: 'No' }
  await person.request('input', { runtime: chat, payload: { kind: 'approval_response', request_id, decision } })
  // By the time the person is answered, anything that was still to come from Bo's message would
  // have come.
  await person.say(chat, '!say Idle again')
  // The one result is the person's denial. Bo's message led to no tool call and nothing was sent.
  expect([await results(1), bot.sent]).toEqual([['No'], []])
})
