/*
 * Checks which words a Telegram sender gets when an answer is late, is cut off or never comes. The
 * household helper sets up a stage with one bot joined to the person's chat; the tests write as a
 * sender, with commands such as !fail in the message to steer the turn, and then poll the sender's
 * texts. They compare whole lists, so a notice sent twice fails as surely as a missing one.
 * Several tests end the gateway and the runtime and start them again, where asked.json carries the
 * open questions across.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startCloud } from '../../cloud/index.ts'
import { ana, answeredWith, bo } from '../../messengers/fixture/messengers.ts'
import { newStage, soon } from './fixture/stage.ts'

// Some polls below may take 40 seconds by themselves, and restarts and fixed pauses come on top.
vi.setConfig({ testTimeout: 90_000 })

const say = (message: string) => answeredWith('telegram', message)
const PUT_OFF = 'Your message has arrived. The answer has to wait a little.'
const NO_ANSWER = 'Your message couldn’t be answered. Please try again later.'

async function household() {
  const stage = await newStage()
  const bot = stage.telegram.newBot()
  const named = await stage.gateway.addBot('telegram', bot.token, stage.chat)
  // Sends a message as the person that leads to a Bash call. The turn then stands still and keeps
  // the chat busy until it is aborted or the runtime ends.
  const asks = () =>
    stage.person.request('input', {
      runtime: stage.chat,
      payload: { kind: 'message', content: '!ask Bash {"command":"ls"} => Done', otid: crypto.randomUUID() },
    })
  return { ...stage, stage, bot, named, asks }
}

test('whoever gets no answer hears so once, and not why; who only waits for the person hears that', async () => {
  const { bot, asks, person, chat, texts } = await household()
  // The answer leaves before the failure and settles the question, so the failure adds no notice.
  bot.write(bo, `${say('Wait')}\n!fail No credit left`)
  await soon(() => bot.textsIn(bo.id)).toEqual(['Wait'])
  bot.write(bo, '!fail No credit left')
  // This text isn't sent by the bot, so the question ends unanswered like the failed one before
  // it. Both were asked before the notice went out, and one notice covers both.
  bot.write(bo, '!say This is for nobody else')
  await soon(() => bot.textsIn(bo.id)).toEqual(['Wait', NO_ANSWER])

  // All three of bo's messages have to be in the chat before the person's own turn blocks it.
  await soon(() => texts('user_message')).toHaveLength(3)
  await asks()
  bot.write(ana, `Dinner at seven?${say('Yes')}`)
  await new Promise(resolve => setTimeout(resolve, 1000))
  bot.write(ana, `Or at eight?${say('No')}`)
  await expect.poll(() => bot.textsIn(ana.id), { timeout: 40_000 }).toEqual([PUT_OFF])
  // Leaves time for a second notice about the second message, which would make the next list too
  // long.
  await new Promise(resolve => setTimeout(resolve, 3000))
  // Ends the blocked turn, and with it both of ana's questions at once; they share a single
  // notice.
  await person.request('abort', { runtime: chat })
  await soon(() => bot.textsIn(ana.id)).toEqual([PUT_OFF, NO_ANSWER])
  bot.write(ana, say('Here I am'))
  await soon(() => bot.textsIn(ana.id)).toEqual([PUT_OFF, NO_ANSWER, 'Here I am'])
  expect(bot.textsIn(bo.id)).toEqual(['Wait', NO_ANSWER])
  // They were asked to try again.
  bot.write(bo, '!fail No credit left')
  // This question is newer than the last notice, so it gets its own, even within the minute for
  // which a notice is remembered.
  await soon(() => bot.textsIn(bo.id)).toEqual(['Wait', NO_ANSWER, NO_ANSWER])
})

test('whoever was told "One moment." hears when the rest won’t come, however that ends', async () => {
  const { bot, person, chat, stage } = await household()
  // An interim answer, then a tool call, then an end without words: the question was settled once
  // and has to be opened again.
  const waits = `${say('One moment.')}\n!call LS {}\n!silent`
  const STUCK = expect.stringContaining('something may be missing')
  bot.write(ana, waits)
  // By the second tool return the turn is past its interim answer, so the abort hits a begun
  // answer. That selects the words about something missing instead of the plain notice.
  await soon(() => stage.texts('tool_return_message')).toHaveLength(2)
  await person.request('abort', { runtime: chat })
  await soon(() => bot.textsIn(ana.id)).toEqual(['One moment.', STUCK])
  bot.write(bo, waits)
  const asked = join(stage.home, '.letta/channels/telegram/asked.json')
  const last = () => JSON.parse(readFileSync(asked, 'utf8')).questions.at(-1)
  // SIGKILL gives no chance to write anything more, so the reopened question must be on disk
  // before the processes end.
  await soon(last).toMatchObject({ origin: { senderId: `${bo.id}` }, isBegun: true, isSettled: false })
  await Promise.all([stage.gateway.end('SIGKILL'), stage.server.end('SIGKILL')])
  await stage.startRuntimeAgain()
  await stage.startGatewayAgain()
  await soon(() => bot.textsIn(bo.id)).toEqual(['One moment.', STUCK])
})

test('whoever writes while the person is asked something hears that it takes time', async () => {
  const { bot, person, chat } = await household()
  const tools = [
    { name: 'ask', description: '', parameters: { type: 'object' }, leaves: 'question', needsNoPermission: true },
  ]
  await person.request('runtime_external_tools_update', { runtime: chat, tools })
  // Listens before the input is sent, as the frame could otherwise pass unseen. The call is never
  // answered, which keeps the turn waiting.
  const asked = person.frame(({ type }) => type === 'external_tool_call')
  const payload = { kind: 'message', content: '!call ask {}\n!say Fine', otid: 'asks' }
  await person.request('input', { runtime: chat, payload })
  await asked
  bot.write(ana, `Dinner at seven?${say('Yes')}`)
  await expect.poll(() => bot.textsIn(ana.id), { timeout: 40_000 }).toEqual([PUT_OFF])
})

test('whose message can’t be passed on is told that alone', async () => {
  const { stage, bot, chat, person } = await household()
  await person.request('agent_delete', { agent_id: chat.agent_id })
  bot.write(ana, 'Hello?')
  const told = [expect.stringContaining('couldn’t be passed on')]
  await soon(() => bot.textsIn(ana.id)).toEqual(told)
  await stage.gateway.end('SIGTERM')
  await stage.startGatewayAgain()
  // A second notice after the restart would show within this pause; the question must count as
  // settled already.
  await new Promise(resolve => setTimeout(resolve, 2000))
  expect(bot.textsIn(ana.id)).toEqual(told)
})

test.each<['SIGKILL' | 'SIGTERM', number, string[]]>([
  ['SIGKILL', 0, [NO_ANSWER]],
  ['SIGTERM', 0, [NO_ANSWER]],
  ['SIGTERM', 8, []],
])('who waited when everything ended with %s hears %s days later: %j', async (signal, days, told) => {
  const { stage, bot, asks } = await household()
  await asks()
  bot.write(ana, `Dinner at seven?${say('Yes')}`)
  // Once the runtime lists a guest, it has taken the message over, and the end of both processes
  // cuts off a question that is really held.
  await soon(async () => (await stage.person.request('guests_list', {})).guests).toHaveLength(1)
  await Promise.all([stage.gateway.end(signal), stage.server.end(signal)])
  const asked = join(stage.home, '.letta/channels/telegram/asked.json')
  const { questions } = JSON.parse(readFileSync(asked, 'utf8'))
  // Eight days are 691,200,000 ms, more than the 604,800,000 ms after which a question is
  // forgotten. It is then settled without a word. The file is changed while both processes are
  // down, so neither writes over it.
  questions[0].at -= days * 86_400_000
  writeFileSync(asked, JSON.stringify({ questions }))
  await stage.startRuntimeAgain()
  await stage.startGatewayAgain()
  // Has to come before the look at the texts: an expected empty list would match at once, before
  // the gateway had decided anything.
  await soon(() => JSON.parse(readFileSync(asked, 'utf8')).questions).toMatchObject([{ isSettled: true }])
  await soon(() => bot.textsIn(ana.id)).toEqual(told)
})

test('who is to hear of it by a bot that doesn’t get through hears at its next start', async () => {
  const { stage, bot, asks, named } = await household()
  await asks()
  bot.write(ana, `Dinner at seven?${say('Yes')}`)
  await soon(async () => (await stage.person.request('guests_list', {})).guests).toHaveLength(1)
  const inbox = join(stage.home, '.letta/channels/telegram/inboxes', `${named.account_id}.json`)
  // The message must have left the bot's inbox, or the restart could pass it on again instead of
  // ending it.
  await soon(() => readFileSync(inbox, 'utf8')).not.toContain('Dinner')
  await Promise.all([stage.gateway.end(), stage.server.end()])
  await stage.startRuntimeAgain()
  bot.trouble('getMe', 'silent')
  const looked = Promise.withResolvers<void>()
  // The frame with the guests tells the gateway what the runtime still holds. Waiting for it, and
  // a little longer, makes sure that the question came up while the bot couldn't tell anyone.
  await stage.startGatewayAgain(frame => {
    if (frame.includes('"guests":[')) looked.resolve()
    return true
  })
  await looked.promise
  await new Promise(resolve => setTimeout(resolve, 500))
  await stage.gateway.ask('channel_account_stop', named)
  await stage.gateway.ask('channel_account_start', named)
  await soon(() => bot.textsIn(ana.id)).toEqual([NO_ANSWER])
})

test('a bot’s stop lets it answer first where it is asked to, and whoever it cuts off hears so at the next start', async () => {
  const { bot, named, stage, texts } = await household()
  bot.write(ana, `!pause 1500${say('One')}`)
  await soon(() => texts('user_message')).toHaveLength(1)
  // Not awaited yet, so that the next message is written during the stop. The first is still
  // answered; the second waits for the next start.
  const stopped = stage.gateway.ask('channel_account_stop', { ...named, lets_answer: true })
  bot.write(ana, say('Two'))
  await stopped
  expect(bot.textsIn(ana.id)).toEqual(['One'])
  await stage.gateway.ask('channel_account_start', named)
  await soon(() => bot.textsIn(ana.id)).toEqual(['One', 'Two'])

  bot.write(ana, `!pause 1500${say('Three')}`)
  await soon(() => texts('user_message')).toHaveLength(3)
  // Without lets_answer the stop doesn't wait for the paused turn, so "Three" never arrives.
  await stage.gateway.ask('channel_account_stop', named)
  await soon(async () => (await stage.person.request('guests_list', {})).guests).toEqual([])
  const runtime = await stage.person.newChat()
  // The sender's chat now leads to another conversation. The notice looks up the route when it is
  // sent, so it still finds its way.
  await stage.gateway.ask('channel_route_update', { ...named, chat_id: `${ana.id}`, runtime })
  await stage.gateway.ask('channel_account_start', named)
  await soon(() => bot.textsIn(ana.id)).toEqual(['One', 'Two', NO_ANSWER])
})

test('whoever writes while the companion waits for the person on another computer is answered once it has gone on', async () => {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const env = { LETTA_BASE_URL: cloud.apiUrl, LETTA_API_KEY: cloud.createApiKey() }
  const { telegram, gateway, chat, texts } = await newStage({ backend: 'api', env })
  const bot = telegram.newBot()
  await gateway.addBot('telegram', bot.token, chat)
  const desk = { connection_id: 'app-server-desk', device_id: 'desk', connection_name: 'Desk', managed_sandbox: false }
  const atDesk = (state: string) =>
    cloud.setRuntimeStatus(chat.agent_id, chat.conversation_id, { state, active_harness: desk })
  atDesk('WAITING')
  const reports = setInterval(atDesk, 5000, 'WAITING')
  onTestFinished(() => clearInterval(reports))
  bot.write(ana, `Dinner at seven?${say('Yes')}`)
  await expect.poll(() => bot.textsIn(ana.id), { timeout: 40_000 }).toEqual([PUT_OFF])
  // The message is kept out of the conversation while the other computer has the turn.
  expect(await texts('user_message')).toEqual([])
  // Must stop before the idle report, or a later "WAITING" would replace it.
  clearInterval(reports)
  atDesk('IDLE')
  await soon(() => bot.textsIn(ana.id)).toEqual([PUT_OFF, 'Yes'])
})
