/*
 * Ends and restarts the gateway or the runtime at awkward moments, or takes away their files, and
 * checks what becomes of messages, sends, schedules, settings and tokens. Each test builds its own
 * stage, adds bots through the gateway and compares both ends: what the bot sent, and what the
 * runtime or the gateway reports. Because the effects cross processes, a test waits for a sign
 * that one step has happened before it brings on the next mishap. Without these waits a kill could
 * come too early and prove nothing.
 */
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { ana, answeredWith } from '../../messengers/fixture/messengers.ts'
import { newStage, soon } from './fixture/stage.ts'

vi.setConfig({ testTimeout: 120_000 })

/**
 * Written to a bot, this makes the companion send the given words back, so the tests can compare
 * what was asked with what the bot sent. Further fields go along with the send, such as another
 * account_id.
 */
const say = (message: string, fields?: object) => answeredWith('telegram', message, fields)

test('a message that the runtime took from a gateway that died before it heard so counts once', async () => {
  const stage = await newStage()
  const bot = stage.telegram.newBot()
  await stage.gateway.addBot('telegram', bot.token, stage.chat)
  await stage.gateway.end()
  // The filter turns down frames with "input_response", so this gateway never hears that the
  // runtime took a message.
  await stage.startGatewayAgain(frame => !frame.includes('input_response'))
  bot.write(ana, say('one'))
  bot.write(ana, say('two'))
  await stage.results(1)
  // From here on Telegram has nothing left to hand out again, so a repetition after the restart
  // could only come from the gateway's own records.
  await soon(() => bot.unconfirmed).toBe(0)
  await stage.gateway.end()
  await stage.startGatewayAgain()
  bot.write(ana, say('three'))
  // The whole list is compared, so a second "one" or a lost "two" would both show.
  await soon(() => bot.textsIn(ana.id)).toEqual(['one', 'two', 'three'])
})

test('killed again and again in a stream of messages, it loses none and doubles none', async () => {
  const stage = await newStage()
  const bot = stage.telegram.newBot()
  await stage.gateway.addBot('telegram', bot.token, stage.chat)
  const numbers = Array.from({ length: 40 }, (_, index) => `${index}`)
  for (const number of numbers) {
    bot.write(ana, say(number))
    // Uneven pauses of up to 60 ms let the kills fall on different stages of the work.
    await new Promise(resolve => setTimeout(resolve, Math.random() * 60))
    // Only 7, 15, 23, 31 and 39 get past this, which makes five kills, the last one right after
    // the final message.
    if (Number(number) % 8 < 7) continue
    await stage.gateway.end()
    await stage.startGatewayAgain()
  }
  // Each turn gets its own time: forty of them take long on a busy computer.
  for (const number of numbers)
    await soon(async () => (await stage.texts('tool_return_message')).length).toBeGreaterThan(+number)
  const results = await stage.results(numbers.length)
  // Equality with the full list shows at once that no message was lost, doubled or put out of
  // order on its way to the runtime.
  expect((await stage.texts('user_message')).map(text => /"message":"(\d+)"/.exec(text)![1])).toEqual(numbers)
  // One that was on its way out at a kill may have arrived or not, and says so.
  const cutOff = numbers.filter((_, index) => results[index]!.startsWith('Delivery unconfirmed'))
  // Results stand in the order of the messages, so an index finds the number that belongs to each.
  // Unconfirmed ones are left out on both sides, since either outcome is right for them.
  const sure = (list: string[]) => list.filter(number => !cutOff.includes(number))
  expect(sure(bot.textsIn(ana.id))).toEqual(sure(numbers))
  // This counts the unconfirmed ones too: they may be missing, but not even they may be sent
  // twice.
  expect(new Set(bot.textsIn(ana.id)).size).toBe(bot.sent.length)
})

test.each(['the gateway dies', 'the runtime dies', 'the person stops it'])(
  'a send is unconfirmed when %s before Telegram has answered',
  async mishap => {
    const stage = await newStage()
    const bot = stage.telegram.newBot()
    await stage.gateway.addBot('telegram', bot.token, stage.chat)
    // The request still arrives and is counted in bot.sent, but its answer never comes.
    bot.trouble('sendMessage', 'swallowed')
    bot.write(ana, say('Perhaps'))
    // The mishap must wait until the request is out; before that, the send would not be in doubt.
    await soon(() => bot.sent).toHaveLength(1)
    // No gateway is started again here, so the result has to come without one.
    if (mishap === 'the gateway dies') await stage.gateway.end()
    else if (mishap === 'the person stops it') await stage.person.request('abort', { runtime: stage.chat })
    else await stage.server.end('SIGKILL').then(stage.startRuntimeAgain)
    expect(await stage.results(1)).toEqual([expect.stringMatching(/^Delivery unconfirmed: .* may or may not/)])
  },
)

test('a schedule that fires before the gateway is back has its tool, and waits for it', async () => {
  const stage = await newStage()
  const bot = stage.telegram.newBot()
  await stage.gateway.addBot('telegram', bot.token, stage.chat, { allowed_users: [`${ana.id}`] })
  bot.write(ana, say('Hello'))
  await stage.results(1)
  await stage.gateway.end('SIGTERM')
  // The gateway is already gone when the runtime starts anew, so the schedule below meets a
  // runtime that no gateway has joined yet.
  await stage.server.end().then(stage.startRuntimeAgain)
  const scheduled_for = new Date().toISOString()
  await stage.person.request('cron_add', { ...stage.chat, prompt: say('Good morning'), scheduled_for })
  // The second message is the schedule's own. Its turn has begun while there is still no gateway,
  // so its send has to wait for the one started next.
  await soon(() => stage.texts('user_message')).toHaveLength(2)
  await stage.startGatewayAgain()
  await soon(() => bot.textsIn(ana.id)).toEqual(['Hello', 'Good morning'])
})

test('a schedule that was to reach the phone and didn’t is no success, and tells only of itself', async () => {
  const stage = await newStage()
  const bot = stage.telegram.newBot()
  const named = await stage.gateway.addBot('telegram', bot.token, stage.chat, {
    display_name: 'Pocket',
    allowed_users: [`${ana.id}`],
  })
  bot.write(ana, `${say('Hello')}\n!say An older answer`)
  await stage.results(1)
  const trailer = '\n\n[Deliver via telegram: "Pocket"] When you are done, send it.'
  // Every call adds a new task and triggers it at once instead of waiting for nine o'clock, so
  // exactly one run is expected in its list.
  const lastRun = async (prompt: string) => {
    const add = { ...stage.chat, cron: '0 9 * * *', recurring: true, prompt: prompt + trailer }
    const { task } = await stage.person.request('cron_add', add)
    await stage.person.request('cron_trigger', { task_id: task.id })
    const entries = async () => (await stage.person.request('cron_runs', { task_id: task.id })).page.entries
    await soon(entries).toHaveLength(1)
    return (await entries())[0]
  }
  const morning = say('Good morning')
  const sent = { status: 'success', error: null, summary: 'Good morning' }
  // The summary is what was sent, not the closing "Done."
  expect(await lastRun(`${morning}\n!say Done.`)).toMatchObject(sent)
  // Its only bot was called otherwise once.
  expect(await lastRun(say('Good evening', { account_id: 'Purse' }))).toMatchObject({ status: 'success' })
  // Words that end a turn without a send don't count as delivered. The earlier "Good morning" must
  // not slip into this run's report either.
  expect(await lastRun('!say Nothing new')).toMatchObject({ status: 'nothing sent', summary: 'Nothing new' })
  await stage.gateway.ask('channel_account_stop', named)
  expect(await lastRun(morning)).toMatchObject({ status: 'error', error: expect.stringContaining('switched off') })
  await stage.gateway.ask('channel_account_delete', named)
  const gone = { status: 'error', error: expect.stringContaining('isn’t this companion’s any more') }
  expect(await lastRun(morning)).toMatchObject(gone)
  // With the bot gone, even a turn that tries no send is an error and not merely "nothing sent".
  expect(await lastRun('!say Good morning')).toMatchObject(gone)
  expect(bot.textsIn(ana.id)).toEqual(['Hello', 'Good morning', 'Good evening'])
})

test('it finds everything in its files, ends with its input, and never takes a damaged file for empty', async () => {
  const stage = await newStage()
  const [on, off] = [stage.telegram.newBot(), stage.telegram.newBot()]
  const first = await stage.gateway.addBot('telegram', on.token, stage.chat, { config: { kept: { b: 1, a: 2 } } })
  const second = await stage.gateway.addBot('telegram', off.token, stage.chat)
  // The patch adds to the config and doesn't replace it: the token is still expected beside "more"
  // below.
  await stage.gateway.ask('channel_account_update', { ...second, patch: { enabled: false, config: { more: 1 } } })
  await stage.gateway.ask('channel_account_stop', second)
  // Nobody has written from chat 7, so this route is known only because it was set here.
  await stage.gateway.ask('channel_route_update', { ...first, chat_id: '7', runtime: stage.chat })
  const everything = async () => [
    (await stage.gateway.ask('channel_accounts_list', { channel_id: 'telegram' })).accounts,
    (await stage.gateway.ask('channel_routes_list', { channel_id: 'telegram' })).routes,
  ]
  const before = await everything()
  expect(before[0]).toMatchObject([
    { running: true, config: { token: on.token, binding: stage.chat, ...stage.chat, kept: { b: 1, a: 2 } } },
    { running: false, enabled: false, config: { token: off.token, more: 1 } },
  ])

  // The end of its input must be enough for the gateway to exit by itself. If it stayed, the next
  // line would wait until the test times out.
  stage.gateway.child.stdin.end()
  await stage.gateway.exited
  await stage.startGatewayAgain()
  // Asked repeatedly, since a bot may not be running yet when the new gateway first answers.
  await soon(everything).toEqual(before)
  await stage.gateway.ask('channel_account_delete', first)
  // The route of the first account goes with it, while the second account stays exactly as it was.
  expect(await everything()).toEqual([[before[0][1]], []])

  await stage.gateway.end()
  // JSON cut off in the middle. Starting with no routes would hide the damage, so the start has to
  // fail.
  writeFileSync(join(stage.home, '.letta/channels/telegram/routes.json'), '{"routes":[')
  await expect(stage.startGatewayAgain()).rejects.toThrow("can't read its file")
})

test('tokens lie sealed, earlier ones too unless other programs share the home, and outlast a missing key', async () => {
  const stage = await newStage()
  const [fresh, earlier] = [stage.telegram.newBot(), stage.telegram.newBot()]
  const path = join(stage.home, '.letta/channels/telegram/accounts.json')
  const key = join(stage.home, '.letta/sealed.key')
  // Tells for the fresh and the earlier token, in this order, whether it can be read in the file
  // as it is.
  const inTheClear = () => [fresh, earlier].map(({ token }) => readFileSync(path, 'utf8').includes(token))
  /** What a new gateway knows, once it has written the file. */
  async function tokensAfterRestart() {
    await stage.gateway.end()
    await stage.startGatewayAgain()
    // The change itself doesn't matter; it makes the gateway write its accounts, so that the file
    // shows how this one stores tokens.
    await stage.gateway.ask('channel_account_update', { ...named, patch: { dm_policy: 'open' } })
    const { accounts } = await stage.gateway.ask('channel_accounts_list', { channel_id: 'telegram' })
    return accounts.map(({ config }: { config: { token?: string } }) => config.token)
  }
  // As a kill left it when the key was first made.
  writeFileSync(key, '')
  const named = await stage.gateway.addBot('telegram', fresh.token, stage.chat)
  const { accounts } = JSON.parse(readFileSync(path, 'utf8'))
  // The earlier token is put into the file by hand and unsealed, beside the one that the gateway
  // stored itself.
  writeFileSync(path, JSON.stringify({ accounts: [...accounts, { accountId: 'earlier', token: earlier.token }] }))

  // Here the person's home is the very one the gateway keeps its files in, so the earlier token
  // stays readable. Once the two differ, it is sealed at the next write.
  stage.gatewayEnv.TALLOWMERE_USER_HOME = stage.home
  expect(await tokensAfterRestart()).toEqual([fresh.token, earlier.token])
  expect(inTheClear()).toEqual([false, true])
  stage.gatewayEnv.TALLOWMERE_USER_HOME = stage.personsHome
  expect(await tokensAfterRestart()).toEqual([fresh.token, earlier.token])
  expect(inTheClear()).toEqual([false, false])

  renameSync(key, `${key}.away`)
  // The accounts are written during this restart too, although no token can be read. That both
  // return with the key shows that the write kept their sealed form.
  expect(await tokensAfterRestart()).toEqual([undefined, undefined])
  renameSync(`${key}.away`, key)
  expect(await tokensAfterRestart()).toEqual([fresh.token, earlier.token])
})

test.each(['telegram', 'discord'] as const)(
  'what comes on %s while the disk takes nothing is answered later',
  async id => {
    const stage = await newStage()
    const bot = stage[id].newBot()
    await stage.gateway.addBot(id, bot.token, stage.chat)
    // A file in place of its folder refuses every write, also root's.
    const inboxes = join(stage.home, '.letta/channels', id, 'inboxes')
    rmSync(inboxes, { recursive: true })
    writeFileSync(inboxes, '')
    bot.write(ana, answeredWith(id, 'One'))
    // The complaint proves that the message came and couldn't be saved. Only then does it mean
    // something that nothing was sent.
    await soon(stage.gateway.complaints).toMatch(/ bot: .*inboxes/)
    expect(bot.sent).toEqual([])

    rmSync(inboxes)
    // Nothing is written again and nothing restarted: the same message has to come back by itself,
    // and be answered once.
    await soon(() => bot.sent.map(({ text }) => text)).toEqual(['One'])
  },
)
