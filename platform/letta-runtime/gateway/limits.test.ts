import { expect, test, vi } from 'vitest'
import { ana, answeredWith } from '../../messengers/fixture/messengers.ts'
import { newStage, soon } from './fixture/stage.ts'

vi.setConfig({ testTimeout: 90_000 })

test.each(['telegram', 'discord'] as const)(
  'a limit of %s is waited out while it is short, and ends with Stop',
  async id => {
    const { gateway, chat, person, results, ...messengers } = await newStage()
    const bot = messengers[id].newBot()
    const path = id === 'telegram' ? 'sendMessage' : '/messages'
    await gateway.addBot(id, bot.token, chat, { allowed_users: [`${ana.id}`] })
    const say = (message: string) => bot.write(ana, answeredWith(id, message))
    // The first message meets an hour's limit and is given up at once. The second is tried all the
    // same, meets one second and is delivered after it.
    bot.trouble(path, { wait: 3600 }, { wait: 1 })
    say('Too much')
    say('Soon')
    const name = id === 'telegram' ? 'Telegram' : 'Discord'
    expect(await results(2)).toEqual([
      `${name} takes nothing more from this bot for 60 minutes. Nothing was sent.`,
      `${name} took the message.`,
    ])

    // All pieces of a text have the same minute.
    bot.trouble(path, { wait: 2 }, null, { wait: 59 })
    // 4,500 characters exceed one message on either platform. The first piece waits 2 seconds and
    // passes on the `null`; the second is told 59, and 2 + 59 is more than the minute, though 59
    // alone would fit.
    say('Long '.repeat(900))
    expect((await results(3)).at(-1)).toMatch(/takes nothing more .* 59 seconds.* The first 1 of \d pieces/)
    bot.sent.length = 0

    bot.trouble(path, { wait: 3 })
    say('Stopped')
    // Once the trouble is used up, the gateway is inside its 3 seconds of waiting, which is when
    // the stop has to reach it.
    await soon(() => bot.troubles).toBe(0)
    // On a busy machine the gateway hears of the stop and of the end of the turn together.
    gateway.child.kill('SIGSTOP')
    await person.request('abort', { runtime: chat })
    await new Promise(resolve => setTimeout(resolve, 200))
    gateway.child.kill('SIGCONT')
    say('After it')
    await soon(() => bot.sent.map(({ text }) => text)).toEqual([
      expect.stringMatching(/couldn’t be answered/),
      'After it',
    ])
  },
)

test.each(['telegram', 'discord'] as const)(
  'what is sent while %s can’t be reached leaves a moment later',
  async id => {
    const { gateway, chat, texts, goAway, ...messengers } = await newStage()
    const bot = messengers[id].newBot()
    await gateway.addBot(id, bot.token, chat, { allowed_users: [`${ana.id}`] })
    bot.write(ana, `!pause 1000${answeredWith(id, 'Take your pill')}`)
    await soon(() => texts('user_message')).toHaveLength(1)
    const comeBack = goAway()
    // Longer than the pause of 1000 ms, so the answer falls due while the platform is away.
    await new Promise(resolve => setTimeout(resolve, 2_000))
    await comeBack()
    await soon(() => bot.sent.map(({ text }) => text)).toEqual(['Take your pill'])
  },
)

test.each(['telegram', 'discord'] as const)(
  'a bot of %s that found no network when it started can send as soon as there is one',
  async id => {
    const { gateway, chat, person, goAway, startGatewayAgain, results, ...messengers } = await newStage()
    const bot = messengers[id].newBot()
    await gateway.addBot(id, bot.token, chat, { allowed_users: [`${ana.id}`] })
    bot.write(ana, answeredWith(id, 'Hello'))
    await results(1)
    await gateway.end()
    const comeBack = goAway()
    await startGatewayAgain()
    // Without a network no message can come in to start a turn, so a scheduled task does,
    // triggered by hand whatever the hour.
    const daily = { ...chat, cron: '0 9 * * *', recurring: true, prompt: answeredWith(id, 'Take your pill') }
    const { task } = await person.request('cron_add', daily)
    await person.request('cron_trigger', { task_id: task.id })
    await new Promise(resolve => setTimeout(resolve, 2_000))
    await comeBack()
    await soon(() => bot.sent.map(({ text }) => text)).toEqual(['Hello', 'Take your pill'])
  },
)

test('a bot that doesn’t start holds up no other of its companion', async () => {
  const { gateway, chat, telegram } = await newStage()
  const [stuck, bot] = [telegram.newBot(), telegram.newBot()]
  const account = await gateway.addBot('telegram', stuck.token, chat)
  await gateway.addBot('telegram', bot.token, chat)
  await gateway.ask('channel_account_stop', account)
  stuck.trouble('getMe', 'silent')
  // Not awaited, since `getMe` gets no reply. The empty catch keeps a late rejection from failing
  // the run as an unhandled one.
  void gateway.ask('channel_account_start', account).catch(() => {})
  await soon(() => stuck.troubles).toBe(0)
  bot.write(ana, answeredWith('telegram', 'Hello'))
  await expect.poll(() => bot.textsIn(ana.id), { timeout: 10_000 }).toEqual(['Hello'])
})
