// Bots whose companion has a small model at home.
import { expect, test, vi } from 'vitest'
import { MAY_STAY_QUIET } from '../../../ground/marks/schedule-message.ts'
import { ana, bo } from '../../messengers/fixture/messengers.ts'
import { type Asked, listOf, playProvider } from '../models/fixture/played-provider.ts'
import { chatCall, chatStream, chunks, piece, type Reply, refusal, says } from '../models/fixture/wire-formats.ts'
import type { Json } from '../protocol/frames.ts'
import { newStage, soon } from './fixture/stage.ts'

vi.setConfig({ testTimeout: 90_000 })

// Two models share one played provider. The first must find the tool in a request cut to its 4,096
// tokens; the second refuses whatever offers tools, so its plain words have to be delivered as the
// answer.
test('a bot answers with a model that has little room, and with one that can call no tool', async () => {
  const { url, chats } = await playProvider({
    '/v1/models': listOf({ id: 'small', meta: { n_ctx: 4_096 } }, { id: 'gemma', meta: { n_ctx: 4_096 } }),
    '/chat/completions'({ body, text }) {
      if (body.model === 'gemma' && body.tools) return refusal(400, 'gemma does not support tools')
      const isQuiet = JSON.stringify(body.messages.at(-1)).includes('answer only “Nothing to send.”')
      if (body.model === 'gemma') return says(isQuiet ? 'Nothing to send.' : 'Hello Ana.')
      // Calls only if the request still offers the tool. Otherwise these words end the turn, and
      // the wait for "Called." would fail. They also end the turn after the tool's result, and
      // must not reach Ana then.
      if (!text.includes('"MessageChannel"') || body.messages.at(-1).role === 'tool') return says('I can’t reach you.')
      return chatStream(
        [chatCall('call_hello', 'MessageChannel', { channel: 'telegram', message: 'Called.' })],
        'tool_calls',
      )
    },
  })
  const { gateway, telegram, person, chat } = await newStage()
  const bot = telegram.newBot()
  const patch = { dm_policy: 'allowlist', allowed_users: [`${ana.id}`] }
  // The quotation marks in the name have to survive in the delivery line of the schedule below,
  // where they stand escaped.
  await gateway.addBot('telegram', bot.token, chat, { ...patch, display_name: 'Wren "1"' })
  await person.request('connect_provider', { provider_id: 'llama-cpp', fields: { baseUrl: url } })
  const choose = (model: string) =>
    person.request('agent_update', { agent_id: chat.agent_id, body: { model: `llama-cpp/${model}` } })

  await choose('small')
  bot.write(ana, 'Hello')
  await soon(() => bot.textsIn(ana.id)).toEqual(['Called.'])

  await choose('gemma')
  // The model refuses tools on both turns, and each message must still bring exactly one more
  // answer: "Called." and one make 2, then 3.
  for (const count of [2, 3]) {
    bot.write(ana, 'Hello again')
    await soon(() => bot.textsIn(ana.id)).toHaveLength(count)
  }
  const prompt =
    'Say good morning.\n\n[Deliver via telegram: "Wren \\"1\\""] When you’re done, send it with the MessageChannel tool.'
  // The cron is due once a year, on 1 January at seven, so the run comes from `cron_trigger`.
  const { task } = await person.request('cron_add', { ...chat, prompt, cron: '0 7 1 1 *', recurring: true })
  await person.request('cron_trigger', { task_id: task.id })
  await soon(() => bot.textsIn(ana.id)).toEqual(['Called.', 'Hello Ana.', 'Hello Ana.', 'Hello Ana.'])
  // To the model it is a talk like any other.
  const { messages } = chats().at(-1)!.body
  expect(messages.slice(-2)).toMatchObject([
    { content: 'Hello Ana.' },
    { content: expect.stringContaining('Say good morning') },
  ])
  // Neither the call that the first model made nor the schedule's delivery line may name the tool
  // to a model that can't call it. The first message is left out of this check.
  expect(JSON.stringify(messages.slice(1))).not.toContain('MessageChannel')
  for (const who of ['The sender', 'Your person'])
    expect(JSON.stringify(messages)).toContain(`${who} reads your answer as you write it, so write no Markdown.`)

  const heartbeat = prompt.replace('Say good morning.', MAY_STAY_QUIET)
  await person.request('cron_update', { task_id: task.id, prompt: heartbeat })
  await person.request('cron_trigger', { task_id: task.id })
  // A quiet run sends nothing that could be waited for, so its entry in the list of runs shows
  // that it is over. The chat then still holds four texts.
  await soon(async () => (await person.request('cron_runs', { task_id: task.id })).page.entries).toHaveLength(2)
  expect(bot.textsIn(ana.id)).toHaveLength(4)
})

// The model numbers a call by the calls it sees in the request. Each stranger's talk starts
// without the other's, so both calls come out as number 0, and the two ids clash once one history
// holds both.
test('calls that a model counts anew for each stranger stay apart in the chat, and for the next model', async () => {
  const callsIn = ({ messages }: Asked['body']) => messages.flatMap((message: Json) => message.tool_calls ?? [])
  const { url, chats } = await playProvider({
    '/v1/models': listOf('counting', 'other'),
    '/chat/completions'({ body }) {
      if (body.model === 'other' || body.messages.at(-1).role === 'tool') return says('Done.')
      const id = `functions.MessageChannel:${callsIn(body).length}`
      return chatStream([chatCall(id, 'MessageChannel', { channel: 'telegram', message: 'Hello.' })], 'tool_calls')
    },
  })
  const { gateway, telegram, person, chat, results } = await newStage()
  const bot = telegram.newBot()
  await gateway.addBot('telegram', bot.token, chat)
  await person.request('connect_provider', { provider_id: 'llama-cpp', fields: { baseUrl: url } })
  await person.request('agent_update', { agent_id: chat.agent_id, body: { model: 'llama-cpp/counting' } })
  for (const [index, stranger] of [ana, bo].entries()) {
    bot.write(stranger, 'Hello')
    // Waits for the result of one stranger before the other writes, so the turns follow one
    // another.
    await results(index + 1)
  }
  await person.request('agent_update', { agent_id: chat.agent_id, body: { model: 'llama-cpp/other' } })
  await person.say(chat, 'Who was there?')
  const ids = callsIn(chats().at(-1)!.body).map(({ id }: Json) => id)
  // Two ids show that the next model is given both calls, and a set of two that they no longer
  // share an id.
  expect([ids.length, new Set(ids).size]).toEqual([2, 2])
})

// `answers` is a script: each request with tools takes the next reply from it. A row names the
// replies and then what Ana must receive, so both a missing reminder and a needless one show.
test('a companion that forgets to send is reminded once, and whoever gets no answer is told', async () => {
  const send = (fields: object) =>
    chatStream([chatCall('', 'MessageChannel', { channel: 'telegram', message: 'Sent.', ...fields })], 'tool_calls')
  const look = chatStream([chatCall('', 'LS', {})], 'tool_calls')
  // Goes to a chat that isn't Ana's, so it must not count as an answer to her.
  const other = send({ chat_id: '5' })
  const moment = send({ message: 'One moment.' })
  // Both calls in a single reply, where `moment` and `look` take two. The companion must be
  // reminded in either case.
  const momentAndLook = chatStream(
    [
      chatCall('moment', 'MessageChannel', { channel: 'telegram', message: 'One moment.' }),
      chatCall('look', 'LS', {}, { index: 1 }),
    ],
    'tool_calls',
  )
  const note = chatStream([chatCall('', 'memory_insert', { path: 'ana.md', text: 'Hm.', description: 'Ana' })])
  const words = says('In words.')
  // Holds reasoning and no words, which must lead to a reminder just as plain words do.
  const thought = chatStream([{ reasoning_content: 'Hello Ana!' }])
  let answers: Reply[] = []
  // Settled by hand, so that the helper reports only after the turn that sent it has finished.
  let helper = Promise.withResolvers<Reply>()
  const { url, chats } = await playProvider({
    '/v1/models': listOf({ id: 'small', meta: { n_ctx: 32_768 } }),
    '/chat/completions'({ body }) {
      // A request that ends with the helper's prompt is the helper's own. It waits for the test
      // and takes nothing from the script.
      if (body.messages.at(-1).content.includes('Find the tide')) return helper.promise
      // Requests without tools are answered with a summary and leave the script alone, so
      // summarising can't shift the replies of a row.
      return body.tools ? answers.shift()! : says('A summary.')
    },
  })
  const { gateway, telegram, discord, person, chat } = await newStage()
  const bot = telegram.newBot()
  const patch = { dm_policy: 'allowlist', allowed_users: [`${ana.id}`], display_name: 'Wren' }
  await gateway.addBot('telegram', bot.token, chat, patch)
  await person.request('connect_provider', { provider_id: 'llama-cpp', fields: { baseUrl: url } })
  await person.request('agent_update', { agent_id: chat.agent_id, body: { model: 'llama-cpp/small' } })

  // Runs one scripted turn to its end and gives the number of messages the bot had sent before it.
  // That number serves as an index into Ana's texts only because this bot writes to nobody else.
  async function turn(given: readonly Reply[], begin: () => unknown) {
    answers = [...given]
    // Read before `begin`, or the end of a quick turn could be missed.
    const [from, told] = [person.frames.length, bot.sent.length]
    await begin()
    await person.frame(({ type }) => type === 'turn_finished', from)
    return told
  }

  // Words alone bring one reminder; words again after it mean that Ana is told she couldn't be
  // answered. "Nothing to send" is accepted after a reminder, but as a first reply it brings one.
  // A message followed by words is enough, while a message followed by more work needs another
  // message or brings a reminder. If the model fails after such work, Ana hears that something may
  // be missing; if it fails right after its message, she hears nothing more.
  for (const [given, sent] of [
    [[words, send({}), words], ['Sent.']],
    [[other, words, send({}), words], ['Sent.']],
    [[look, thought, send({}), words], ['Sent.']],
    [[words, says('Nothing to send.')], []],
    [[words, says('OK. Nothing to send: Ana only said thanks.')], []],
    [[words, says('There’s nothing more to send.')], []],
    [[says('No. Nothing to send today.'), send({}), words], ['Sent.']],
    [[words, words], [expect.stringContaining('couldn’t be answered')]],
    [
      [moment, look, words, send({}), words],
      ['One moment.', 'Sent.'],
    ],
    [
      [momentAndLook, words, send({}), words],
      ['One moment.', 'Sent.'],
    ],
    [
      [moment, look, note, words, send({}), words],
      ['One moment.', 'Sent.'],
    ],
    [
      [send({ action: 'react', emoji: '👍' }), words, send({}), words],
      ['👍', 'Sent.'],
    ],
    [[moment, look, words, words], ['One moment.']],
    [[moment, words], ['One moment.']],
    [[moment, refusal(400, 'No.')], ['One moment.']],
    [
      [moment, look, refusal(400, 'No.')],
      ['One moment.', expect.stringContaining('something may be missing')],
    ],
  ] as const) {
    const told = await turn(given, () => bot.write(ana, 'Hello'))
    await soon(() => bot.textsIn(ana.id).slice(told)).toEqual(sent)
    // Shows that every scripted reply was asked for, so a row can't pass with a reminder left out.
    expect(answers).toEqual([])
  }

  // A helper's report begins a turn of its own.
  const task = { description: 'Tide', prompt: 'Find the tide', run_in_background: true }
  const sendsHelper = chatStream([chatCall('', 'Task', task)], 'tool_calls')
  const STUCK = expect.stringContaining('something may be missing')
  // Each row gives the replies before the report, those after it, and the texts of both turns
  // together. When both turns fail, Ana is told once and not twice. Being told doesn't keep a
  // later report from bringing its message, and after a full answer a report that ends in words
  // adds nothing.
  for (const [given, afterReport, sent] of [
    [[moment, sendsHelper, says('Nothing to send.')], [refusal(400, 'No.')], ['One moment.', STUCK]],
    [[moment, sendsHelper, refusal(400, 'No.')], [refusal(400, 'No.')], ['One moment.', STUCK]],
    [
      [moment, sendsHelper, refusal(400, 'No.')],
      [words, send({}), words],
      ['One moment.', STUCK, 'Sent.'],
    ],
    [[send({}), sendsHelper, says('Nothing to send.')], [words, words], ['Sent.']],
    [
      [sendsHelper, moment, words],
      [words, send({}), words],
      ['One moment.', 'Sent.'],
    ],
  ] as const) {
    // Must be new before the turn begins, since the helper's request takes whichever promise
    // stands here.
    helper = Promise.withResolvers()
    const told = await turn(given, () => bot.write(ana, 'When is high tide?'))
    // The report is let go inside `begin`, after `turn` has noted where the frames stand, so the
    // end it waits for is that of the second turn.
    await turn(afterReport, () => helper.resolve(says('At six.')))
    await soon(() => bot.textsIn(ana.id).slice(told)).toEqual(sent)
  }

  helper = Promise.withResolvers()
  const told = await turn([moment, sendsHelper, says('Nothing to send.')], () => bot.write(ana, 'And low tide?'))
  // This reply begins and doesn't end, which keeps the turn open until it is aborted. An empty
  // script shows that the model has been asked, so the abort hits a running turn; Ana must be told
  // all the same.
  await turn([{ ...chunks(piece({ content: 'At' })), end: 'never' }], async () => {
    helper.resolve(says('At noon.'))
    await soon(() => answers).toEqual([])
    await person.request('abort', { runtime: chat })
  })
  await soon(() => bot.textsIn(ana.id).slice(told)).toEqual(['One moment.', STUCK])

  // With full permissions it may write elsewhere, which answers nobody here.
  const second = discord.newBot()
  const [plans] = second.join('Garden', 'plans').channels
  await gateway.addBot('discord', second.token, chat, { config: { default_permission_mode: 'unrestricted' } })
  const toPlans = send({ channel: 'discord', chat_id: plans })
  // The first call goes to the channel and leaves Ana without an answer, so the words after it
  // bring a reminder. The second names no chat and must land in her direct chat.
  await turn([toPlans, words, send({ channel: 'discord' }), words], () => second.write(ana, 'Tell the others'))
  expect([second.textsIn(plans), second.textsIn(second.directChat(ana))]).toEqual([['Sent.'], ['Sent.']])

  // What it has sent may be summarised by the time it ends.
  const long = Array.from({ length: 4_000 }, (_, index) => `word${index}`).join(' ')
  // Four rounds of 4,000 words each overfill the 32,768 tokens within a single turn, and so force
  // a summary after the message has been sent.
  const looks = [1, 2, 3, 4].map(() => chatStream([{ content: long }, chatCall('', 'LS', {})], 'tool_calls'))
  const from = person.frames.length
  await turn([send({}), ...looks, words, says('Nothing to send.')], () => bot.write(ana, 'Hello'))
  expect(await person.frame(({ type }) => type === 'turn_finished', from)).toMatchObject({ success: true })
  // Without this check the turn could pass although nothing had been summarised.
  expect(JSON.stringify(chats().at(-1)!.body.messages)).toContain('A summary.')

  // A schedule that expects a message is reminded like a chat. One that may stay quiet ends with
  // its words: no reminder is sent, and nobody gets a text.
  for (const [prompt, given, sent] of [
    ['Look around.', [words, send({}), words], ['Sent.']],
    [MAY_STAY_QUIET, [words], []],
  ] as const) {
    const told = await turn(given, async () => {
      const delivery = '[Deliver via telegram: "Wren"] When you’re done, send it with the MessageChannel tool.'
      const fields = { ...chat, prompt: `${prompt}\n\n${delivery}`, cron: '0 7 1 1 *', recurring: true }
      const { task } = await person.request('cron_add', fields)
      await person.request('cron_trigger', { task_id: task.id })
    })
    expect([bot.textsIn(ana.id).slice(told), answers]).toEqual([sent, []])
  }
})

// The first three models call the tool but go round in circles or don't stop; the last can't call
// it and writes its calls, or half an answer, as text. `sent` grows through the whole test, so a
// text that arrives twice fails each check after it.
test('a bot sends once, and in plain words, what a small model calls, copies, repeats or can’t end', async () => {
  const call = { channel: 'telegram', message: 'Hello "Ana".', emoji: '☀️' }
  // In order: a call written as plain JSON, a call copied in brackets behind some prose, an answer
  // cut by length, reasoning cut before any answer, and one that repeats itself 1,300 times. The
  // sixth question finds the list empty and gets "Once more."
  const answers = [
    says(JSON.stringify({ name: 'MessageChannel', arguments: call })),
    says(`I greet her. [Called MessageChannel with ${JSON.stringify({ ...call, message: 'Copied.' })}]`),
    chatStream([{ content: 'Once upon a' }], 'length'),
    chatStream([{ reasoning_content: 'I should greet her.' }], 'length'),
    chatStream([{ content: 'Dear Ana. ' }, ...Array(1_300).fill({ content: 'And so on. ' })]),
  ]
  // Different ways to address the same chat, one for each request. The message must be known as
  // the same one however it is addressed.
  const waysToAna: object[] = [{}, { chat_id: `${ana.id}` }, { chat_id: ana.id, account_id: 'Wren' }]
  let greetings = 0
  // Three rounds of the same text, each followed by a null that stands for a look, then a new
  // text. Of the four messages two may arrive: the repeated one once, and the last.
  const waiting = [...Array(3).fill(['Still rendering …', null]), 'It is done.'].flat()
  const { url, chats } = await playProvider({
    '/v1/models': listOf(...['circling', 'waiting', 'flooding', 'gemma'].map(id => ({ id, meta: { n_ctx: 32_768 } }))),
    '/chat/completions'({ body }) {
      if (body.model === 'waiting' && waiting.length === 0) return says('Told.')
      // False for the other models, while null asks for the look; that is why null is tested
      // before the check for a text.
      const message = body.model === 'waiting' && waiting.shift()
      if (message === null) return chatStream([chatCall('', 'LS', {})], 'tool_calls')
      if (message) return chatStream([chatCall('', 'MessageChannel', { ...call, message })], 'tool_calls')
      if (body.model === 'circling') {
        const greeting = chatCall('greet', 'MessageChannel', { ...call, ...waysToAna.shift() })
        const hello = { path: 'ana.md', text: 'Says hello.', description: 'Ana' }
        return chatStream([greeting, chatCall('note', 'memory_insert', hello, { index: 1 })], 'tool_calls')
      }
      // The number makes every greeting new, so here the limit on messages has to stop the model
      // and not the check for repeats.
      const next = { ...call, message: `Hello ${++greetings}` }
      if (body.model === 'flooding') return chatStream([chatCall('', 'MessageChannel', next)], 'tool_calls')
      return body.tools ? refusal(400, 'gemma does not support tools') : (answers.shift() ?? says('Once more.'))
    },
  })
  const { gateway, telegram, person, chat } = await newStage()
  const bot = telegram.newBot()
  const patch = { dm_policy: 'allowlist', allowed_users: [`${ana.id}`], display_name: 'Wren' }
  const { account_id } = await gateway.addBot('telegram', bot.token, chat, patch)
  // Added late because the id is known only once the bot exists.
  waysToAna.push({ account_id })
  await person.request('connect_provider', { provider_id: 'llama-cpp', fields: { baseUrl: url } })
  const choose = (model: string) =>
    person.request('agent_update', { agent_id: chat.agent_id, body: { model: `llama-cpp/${model}` } })

  const sent: unknown[] = [call.message]
  // Circling must come first: its check counts all requests so far. It adds nothing to `sent`,
  // which starts with its one greeting. Flooding gets 30 messages through; then the turn fails and
  // Ana is told that something may be missing.
  for (const [model, told, success] of [
    ['circling', 'You have sent this very message', true],
    ['waiting', 'You have sent this very message', true],
    ['flooding', 'you can send to this chat 5 more', false],
  ] as const) {
    await choose(model)
    const from = person.frames.length
    bot.write(ana, 'Hello')
    expect(await person.frame(({ type }) => type === 'turn_finished', from)).toMatchObject({ success })
    // Looks into the last request, so the model itself has been told and not just a log.
    expect(JSON.stringify(chats().at(-1)!.body.messages)).toContain(told)
    // One request for each of the four ways to Ana, after which the turn ends although the model
    // would go on calling.
    if (model === 'circling') expect(chats()).toHaveLength(4)
    else if (model === 'waiting') sent.push('Still rendering …', 'It is done.')
    else {
      for (let count = 1; count <= 30; count++) sent.push(`Hello ${count}`)
      sent.push(expect.stringContaining('something may be missing'))
    }
    await soon(() => bot.textsIn(ana.id)).toEqual(sent)
  }

  await choose('gemma')
  const cut = '…\n\n(The answer was cut off here.)'
  // What Ana must read for each reply in `answers`. Reasoning isn't shown to her, so the fourth is
  // the notice alone, and the endless one is cut back to the first "And so on".
  for (const text of [
    ...[call.message, 'Copied.', `Once upon a${cut}`, cut],
    ...[`Dear Ana. And so on${cut}`, 'Once more.'],
  ]) {
    bot.write(ana, 'And now?')
    sent.push(text)
    await soon(() => bot.textsIn(ana.id)).toEqual(sent)
  }
  // The refused requests carried tools and are left out, which leaves one request for each of the
  // six questions.
  const asked = chats().filter(({ body }) => body.model === 'gemma' && !body.tools)
  expect(asked).toHaveLength(6)
  // What goes back to the model as history may hold neither the written calls nor the notice that
  // was added for Ana.
  for (const { body } of asked) expect(JSON.stringify(body.messages.slice(1))).not.toMatch(/MessageChannel|cut off/)
})
