// Small models, on servers that count their tokens otherwise than the runtime guesses them.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Asked, connected, deltasOf, listed, listOf, type Routes } from '../../models/fixture/played-provider.ts'
import {
  chatCall,
  chatStream,
  chunks,
  json,
  piece,
  type Reply,
  refusal,
  says,
} from '../../models/fixture/wire-formats.ts'
import type { Json } from '../../protocol/frames.ts'
import { textOf } from '../../server.fixture.ts'
import { fitMessages } from './fit-messages.ts'

/**
 * This plays the server's own count, at 3.7 characters a token. It need not agree with the
 * runtime's estimate, and that gap is what makes the runtime meet refusals here.
 */
const tokensOf = ({ text }: Asked) => Math.ceil(text.length / 3.7)
/**
 * One round is ten characters, so a token is reckoned at four: words(900) gives 360 rounds, or
 * 3,600 characters, which tokensOf counts as 973. A text is thus somewhat larger for the played
 * server than its argument says.
 */
const words = (tokens: number) => 'and so on '.repeat(tokens * 0.4)
/**
 * Requests for a summary go to the same route as the chat, and only the opening words of their
 * system message tell them apart. If that prompt began otherwise, the tests would take a summary
 * for a turn of the chat.
 */
const isSummary = ({ body }: Asked) => body.messages[0].content.startsWith('You summarise')

/**
 * The set counts a fact once, however often the request repeats it. A text without facts gives
 * null from match, which becomes an empty set.
 */
const factsIn = ({ text }: Asked) => new Set(text.match(/fact-\d+/g))

/** Its summary is the facts that it was told. */
const answer = (asked: Asked): Reply => says(isSummary(asked) ? `Known: ${[...factsIn(asked)].join(' ')}` : 'Noted.')

/**
 * Both numbers stand in fields of their own, so the size can be had from a single refusal.
 */
const llamaCpp = (n_prompt_tokens: number, n_ctx: number) =>
  refusal(400, 'the request exceeds the available context size, try increasing it', {
    type: 'exceed_context_size_error',
    n_prompt_tokens,
    n_ctx,
  })
/**
 * The arguments that `refusing` passes are ignored, so the runtime has only the bare fact that its
 * request was too long. That is why the test below accepts whatever size of four digits it settles
 * on.
 */
const withoutNumbers = () => refusal(400, 'Your input exceeds the context window of this model.')

/**
 * Here the numbers stand only in the wording, and the status is that of a rate limit. Waiting
 * would not help, as the request is larger than a whole minute's limit, so the limit has to be
 * treated as the model's size.
 */
const perMinute = (tokens: number, size: number) =>
  refusal(
    429,
    `Request too large for small in organization org-1 on tokens per min (TPM): Limit ${size}, Requested ${tokens}.`,
    { code: 'rate_limit_exceeded' },
  )

/** Anthropic says the same of a minute that is used up, and of a request that is larger than any minute. */
const claude = (_tokens: number, size: number): Reply => ({
  ...refusal(
    429,
    `This request would exceed your organization's rate limit of ${size.toLocaleString('en')} input tokens per minute (org: 6ae2, model: small). Please reduce the prompt length or the maximum tokens requested, or try again later.`,
  ),
  headers: { 'retry-after-ms': '1' },
})

/** The minute is used up whenever something is asked for the first time. */
function afterWaiting(size: number) {
  // The flag lives as long as the routes do and is shared by all requests that fit, those for a
  // summary included.
  let isUsedUp = false
  // The flag flips with every call: the first is refused, the second answered, the third refused
  // again. This stands for "first time" only as long as a refused request is repeated before
  // another one is sent. The count given to `claude` is 0 because that reply doesn't use it.
  return (asked: Asked) => ((isUsedUp = !isUsedUp) ? claude(0, size) : answer(asked))
}

/**
 * The size is read from the object with each request, so a test can enlarge a running server by
 * setting `server.size`. A request of exactly that size still passes. What `otherwise` gets has
 * therefore already fitted.
 */
const refusing = (
  server: { size: number },
  refuse = llamaCpp,
  otherwise: (asked: Asked) => Reply | Promise<Reply> = answer,
): Routes => ({
  '/v1/models': listOf('small'),
  '/chat/completions': asked =>
    tokensOf(asked) > server.size ? refuse(tokensOf(asked), server.size) : otherwise(asked),
})

/**
 * This server never refuses for length: a request that is too long gets a normal reply, "Cut in
 * silence.", so a test notices an overflow only by that text. The size can be read from /api/ps,
 * but only after /api/generate has loaded the model.
 */
function ollama(server: { size: number }): Routes {
  let isLoaded = false
  return {
    '/v1/models': listOf({ id: 'small', owned_by: 'library' }),
    '/api/show': () => json({ capabilities: ['completion', 'tools'] }),
    '/api/ps': () => json({ models: isLoaded ? [{ name: 'small:latest', context_length: server.size }] : [] }),
    '/api/generate'() {
      // From here on /api/ps lists the model with its size. Before that the list is empty, as with
      // a server that has just been started.
      isLoaded = true
      return json({ done: true })
    },
    '/chat/completions': asked => (tokensOf(asked) > server.size ? says('Cut in silence.') : answer(asked)),
  }
}

// Every row holds its own routes, built once when the table is read, so what one server remembers
// doesn't reach the next. The last column is what the model list has to show at the end, which
// proves that the size was learned and kept.
test.each([
  ['names its size', 'llama-cpp', refusing({ size: 8_192 }), 'small 8192'],
  [
    'refuses without a number',
    'openai-compatible',
    refusing({ size: 8_192 }, withoutNumbers),
    expect.stringMatching(/^small \d{4}$/),
  ],
  ['allows only so much in a minute', 'openai-compatible', refusing({ size: 8_192 }, perMinute), 'small 8192'],
  [
    'allows less in a minute than the chat has',
    'openai-compatible',
    refusing({ size: 8_192 }, claude, afterWaiting(8_192)),
    'small 8192',
  ],
  ['would cut in silence', 'ollama', ollama({ size: 8_192 }), 'small 8192'],
])('a chat outgrows a server that %s, and goes on with all that was said', async (_, id, routes, model) => {
  const { client, chatWith, chats } = await connected(id, '', routes)
  const chat = await chatWith('small')
  // One question takes about 975 tokens by the server's count, so twelve come to some 11,700 and
  // can't fit into 8,192 even without instructions and answers.
  for (let turn = 1; turn <= 12; turn++) {
    expect(textOf(await client.say(chat, `fact-${turn} ${words(900)}`))).toBe('Noted.')
  }
  expect(deltasOf(client.frames, 'summary_message').length).toBeGreaterThan(0)
  // Facts may reach the last request in the summary or in the messages kept beside it. Since the
  // played summary repeats the facts it was given, one that is missing was lost by the runtime,
  // either between two summaries or at the split.
  expect(factsIn(chats().at(-1)!).size).toBe(12)
  expect(await listed(client)).toEqual([model])
})

test('a chat for which a minute has room is asked again word for word when the minute was used up', async () => {
  // By the server's count the two texts take about 10,270 and 7,700 tokens, well below 30,000. The
  // refusals are therefore about the minute alone, and shortening or summarising would lose words
  // for nothing.
  const routes = refusing({ size: 30_000 }, claude, afterWaiting(30_000))
  const { client, chatWith, chats } = await connected('openai-compatible', 'https://models.example/v1', routes)
  const chat = await chatWith('small')
  // Our count of the table alone is half as much again as that of the vendor.
  for (const text of [words(9_500), '2026-12-28;1204.50\n'.repeat(1_500)]) await client.say(chat, text)
  // These are the two attempts at the second question. Equal texts mean that nothing was cut or
  // summarised after the refusal.
  const [refused, answered] = chats().slice(-2)
  expect(answered!.text).toBe(refused!.text)
  // Two questions, each refused once and then answered, make four requests. A fifth would be a
  // summary or a needless retry.
  expect(chats()).toHaveLength(4)
})

test('a talk of very short messages outgrows no small model, and is summarised only now and then', async () => {
  const size = 4_096
  // Beside the text, this server charges 12 tokens for every message. For "And?" that is far more
  // than its four characters cost, so an estimate from the length of the text alone would fall
  // further behind with every turn.
  const counted = ({ text, body }: Asked) => Math.ceil(text.length / 3.3) + 12 * body.messages.length
  const { client, chatWith, chats } = await connected('ollama', '', {
    ...ollama({ size }),
    '/chat/completions'(asked) {
      const usage = { prompt_tokens: counted(asked), completion_tokens: 3, total_tokens: counted(asked) + 3 }
      // The summary is long on purpose, 4,500 characters, as a short one would leave plenty of
      // room by itself and prove nothing about how far apart summaries are.
      const content = isSummary(asked) ? 'They said yes. '.repeat(300) : 'Yes.'
      const reasoning = 'Should I say more than yes? '.repeat(50)
      return chunks(piece({ reasoning }), piece({ content }), piece({}, 'stop'), { choices: [], usage })
    },
  })
  const chat = await chatWith('small')
  const summarised: number[] = []
  for (let turn = 1; turn <= 65; turn++) {
    if (deltasOf(await client.say(chat, 'And?'), 'summary_message').length > 0) summarised.push(turn)
  }
  // No refusal is played here, so this maximum is the only sign of a request that was too long. It
  // covers the requests for summaries too.
  expect(Math.max(...chats().map(counted))).toBeLessThan(size)
  expect(summarised.length).toBeGreaterThan(1)
  // This holds `compact` to leaving room free beside the summary and the kept messages. If it
  // filled the context to the brim, the next summary would be due after a turn or two.
  expect(summarised[1]! - summarised[0]!).toBeGreaterThan(8)
})

/**
 * Like `answer`, but the last chunk reports the usage, so the runtime gets the server's real count
 * and needn't rely on its estimate.
 */
function counting(asked: Asked): Reply {
  const usage = { prompt_tokens: tokensOf(asked), completion_tokens: 3, total_tokens: tokensOf(asked) + 3 }
  return chunks(piece({ content: 'Noted.' }), piece({}, 'stop'), { choices: [], usage })
}

test('a short chat stays word for word however often it goes from a large model to a small one and back', async () => {
  // The first answer thinks for 24,000 characters and then calls a tool. If those thoughts were
  // counted or sent on, the chat would look far too long for the small model and be summarised
  // without need.
  const thinking = chatStream([{ reasoning: words(6_000) }, chatCall('call_look', 'LS', {})], 'tool_calls')
  const answers = [thinking]
  const { client, chatWith, chats } = await connected('llama-cpp', '', {
    '/v1/models': listOf({ id: 'large', meta: { n_ctx: 131_072 } }, { id: 'small', meta: { n_ctx: 4_096 } }),
    '/chat/completions': asked => answers.shift() ?? counting(asked),
  })
  const chat = await chatWith('large')
  // The instructions alone take about 7,000 tokens, more than the small model's whole context. So
  // it is they that have to be shortened, not the chat.
  await client.request('agent_update', { agent_id: chat.agent_id, body: { system: `I am Fern.\n\n${words(6_500)}` } })
  for (const model of ['large', 'small', 'large', 'small']) {
    await client.open(chat, { execution_settings: { model: `llama-cpp/${model}` } })
    await client.say(chat, 'My dog is called Bello.')
  }
  // The tool call makes the first turn take two requests, to the large model both times. The third
  // request is thus the first that the small model gets.
  const [large, , small] = chats().map(tokensOf) as [number, number, number]
  expect(large).toBeGreaterThan(4_096)
  expect(small).toBeLessThan(3_000)
  expect(deltasOf(client.frames, 'summary_message')).toEqual([])
  expect(chats().filter(isSummary)).toEqual([])
})

// The ten questions come to about 21,600 tokens, more than twice what the model takes, so even the
// request for a summary has to be split.
test('a long chat that moves to a small model is summarised in pieces that fit', async () => {
  const { client, chats } = await connected('llama-cpp', '', refusing({ size: 8_192 }))
  const chat = await client.newChat()
  for (let turn = 1; turn <= 10; turn++) await client.say(chat, `!say Yes.\nfact-${turn} ${words(2_000)}`)
  await client.open(chat, { execution_settings: { model: 'llama-cpp/small' } })
  expect(textOf(await client.say(chat, 'Well?'))).toBe('Noted.')
  // The one request that is too large is the one whose refusal tells the size. All others have to
  // fit, the pieces of the summary included.
  expect(chats().filter(asked => tokensOf(asked) > 8_192)).toHaveLength(1)
  expect(factsIn(chats().at(-1)!).size).toBe(10)
  const listed = await client.history(chat)
  // However many pieces were needed, the history shows a single summary.
  expect(listed.filter(({ message_type }: Json) => message_type === 'summary_message')).toHaveLength(1)
  expect(listed.at(-1).content).toBe('Noted.')
})

test('a summary for a small model tells of all that a large one was told, with the built-in model in between', async () => {
  const { client, chatWith, chats } = await connected('llama-cpp', '', {
    '/v1/models': listOf({ id: 'large', meta: { n_ctx: 262_144 } }, { id: 'small', meta: { n_ctx: 8_192 } }),
    '/chat/completions': answer,
  })
  const chat = await chatWith('large')
  // Ten questions of 48,000 characters make about 130,000 tokens: the large model holds them all,
  // while the small one can hold not even one.
  for (let turn = 1; turn <= 10; turn++) await client.say(chat, `fact-${turn} ${words(12_000)}`)
  // `compact` gives null for the built-in model when another model has answered in the chat,
  // because its plain summary would take the place of all those words. The full messages are then
  // still there for the small model to summarise.
  for (const model of ['built-in/companion', 'llama-cpp/small']) {
    await client.open(chat, { execution_settings: { model } })
    await client.say(chat, 'Well?')
  }
  const known = chats()
    .at(-1)!
    .text.match(/fact-\d+/g)
  expect(new Set(known).size).toBe(10)
  // Exactly one summary shows that the built-in model made none on the way.
  expect(deltasOf(client.frames, 'summary_message')).toHaveLength(1)
})

test('a companion knows its notes also after a summary, and what others note while it replies', async () => {
  const text = 'Ana is allergic to nuts.'
  const noting = chatStream([chatCall('call_note', 'memory_insert', { path: 'ana.md', text })], 'tool_calls')
  // Functions rather than replies, so that an answer can be made to wait for something else.
  // Requests for a summary don't draw from this list, and once it is empty `answer` takes over.
  const answers: (() => Reply | Promise<Reply>)[] = [() => noting]
  const { client, chatWith, chats } = await connected(
    'llama-cpp',
    '',
    refusing({ size: 8_192 }, llamaCpp, asked => (!isSummary(asked) && answers.shift()?.()) || answer(asked)),
  )
  const chat = await chatWith('small')
  const prompt = () => chats().at(-1)!.body.messages[0].content
  await client.say(chat, 'Note it')
  // A new note doesn't change the instructions at once. The model still has its own call before it
  // in the messages, until a summary takes that away.
  expect(prompt()).not.toContain(text)
  // Five questions of about 1,620 tokens nearly fill the 8,192 by themselves, so with the
  // instructions a summary becomes due.
  for (let turn = 1; turn <= 5; turn++) await client.say(chat, `fact-${turn} ${words(1_500)}`)
  expect(chats().some(isSummary)).toBe(true)
  expect(prompt()).toContain(text)

  const note = { path: 'leo.md', content: '---\nname: leo\ndescription: A friend\n---\nLeo has moved.' }
  // Not awaited here on purpose: the reply queued next waits for it, so the answer to "Hello"
  // can't end before the note is written.
  const meanwhile = client.request('write_memory_file', { agent_id: chat.agent_id, ...note })
  answers.push(() => meanwhile.then(() => says('Well.')))
  await client.say(chat, 'Hello')
  // The instructions for "Hello" were sent before its reply ended, so only the next request can
  // show that the note has arrived.
  await client.say(chat, 'And?')
  expect(prompt()).toContain('Leo has moved.')
})

test('a message and a result that can’t fit go shortened and say so, and stay whole in the transcript', async () => {
  const long = chatStream([chatCall('call_long', 'Bash', { command: 'seq 100000 104000' })], 'tool_calls')
  // Only a request whose last message ends in "Count" gets the call. Once the result has been
  // added, that is the last message, and the turn can end instead of calling again.
  const calling = (asked: Asked) => (asked.body.messages.at(-1).content.endsWith('Count') ? long : answer(asked))
  const { client, chats } = await connected('llama-cpp', '', refusing({ size: 8_192 }, llamaCpp, calling))
  const chat = await client.newChat({ mode: 'unrestricted', execution_settings: { model: 'llama-cpp/small' } })
  await client.say(chat, 'fact-1')
  // The letter has 600,000 characters. Its greeting and its question stand at opposite ends, so
  // the check below shows that the middle is cut and both ends stay.
  const letter = `Dear Wren, ${words(150_000)} what do you say?`
  expect(textOf(await client.say(chat, letter))).toMatch(/^Noted\..*small has read only a part of your message/s)
  expect(chats().at(-1)!.text).toMatch(/fact-1.*Dear Wren.*Shortened to fit.*what do you say\?/)
  expect((await client.history(chat)).some(({ content }: Json) => content === letter)).toBe(true)

  expect(textOf(await client.say(chat, 'Count'))).toContain('only a part of what its tools gave it')
  expect(chats().at(-1)!.body.messages.at(-1).content).toMatch(/^100000.*Shortened to fit.*104000/s)
  expect(chats().at(-1)!.text).toContain('fact-1')
  const result = (await client.history(chat)).find(({ tool_return }: Json) => tool_return)
  // 102000 is the middle of the output, the part that goes first when a result is shortened.
  // Finding it here shows that only the request was cut, not what is stored.
  expect(result.tool_return).toContain('\n102000\n')
})

test('a long letter leaves room for the answer, in a language that takes more tokens than most', async () => {
  const size = 4_096
  const counted = ({ text }: Asked) => Math.ceil(text.length / 3.4)
  const { client, chatWith, chats } = await connected('llama-cpp', '', {
    '/v1/models': listOf({ id: 'small', meta: { n_ctx: size } }),
    '/chat/completions'(asked) {
      const usage = { prompt_tokens: counted(asked), completion_tokens: 3 }
      return chunks(piece({ content: 'Gut.' }), piece({}, 'stop'), { choices: [], usage })
    },
  })
  const chat = await chatWith('small')
  // The letter has 14,400 characters, or 4,236 tokens at 3.4 characters each, which is more than
  // the whole context. The two short turns before it give the runtime the server's counts to go
  // by.
  for (const text of ['Hallo', 'Was gibt es?', 'Sehr geehrte Frau Berg, '.repeat(600)]) await client.say(chat, text)
  // The server refuses nothing, so the limit is checked here: at least a tenth of the context has
  // to be left for the answer.
  expect(Math.max(...chats().map(counted))).toBeLessThan(size * 0.9)
})

test('a table leaves the question in Ollama’s sight, though the model takes each digit by itself', async () => {
  const size = 8_192
  // Replacing a digit by four characters and dividing by four makes it one whole token. A line of
  // six digits then costs 6.25 tokens, and the 2,001 lines about 12,500, while by their length
  // alone they would seem to take less than 4,000.
  const counted = ({ text }: Asked) => Math.ceil(text.replace(/\d/g, '1234').length / 4)
  const table = chatStream([chatCall('call_table', 'Bash', { command: 'seq 100000 102000' })], 'tool_calls')
  const { client, chatWith, chats } = await connected('ollama', '', {
    ...ollama({ size }),
    '/chat/completions': asked => (chats().length === 1 ? table : answer(asked)),
  })
  const chat = await chatWith('small', { mode: 'unrestricted' })
  expect(textOf(await client.say(chat, 'Add it up'))).toContain('only a part of what its tools gave it')
  // The route above replaces the one that cuts in silence, so only this count shows whether the
  // table would have pushed the question out.
  expect(Math.max(...chats().map(counted))).toBeLessThan(size)
})

test('a table that a large model takes, with several digits in a token, reaches it whole', async () => {
  // Up to three digits share a token here. A booking like "2026-03-12;-1000.50" has seven such
  // groups and six other characters with its line break, which makes 8.5 tokens, or about 20,400
  // for all 2,400. Taken digit by digit it would be 15.5, or 37,200, and the table would be cut
  // although it fits.
  const counted = ({ text }: Asked) => Math.ceil(text.replace(/\d{1,3}/g, '1234').length / 4)
  const { client, chatWith, chats } = await connected('openai-compatible', 'https://models.example/v1', {
    '/v1/models': listOf({ id: 'large', context_length: 32_768 }),
    '/chat/completions': answer,
  })
  const chat = await chatWith('large')
  const bookings = Array.from({ length: 2_400 }, (_, index) => `2026-03-12;-${1_000 + index}.50`)
  expect(textOf(await client.say(chat, `${bookings.join('\n')}\nAdd it up`))).toBe('Noted.')
  expect(counted(chats()[0]!)).toBeLessThan(32_768 * 0.8)
})

test('a file whose pages didn’t fit into the model together isn’t overwritten by it', async () => {
  // The four pages cover all 400 lines, about 28,400 characters. With the instructions that is
  // more than 8,192 tokens, so although the whole file was read, the model can't have seen it
  // whole.
  const pages = [0, 1, 2, 3].map(index =>
    chatCall(`call_${index}`, 'Read', { file_path: 'a.txt', offset: index * 100 + 1, limit: 100 }, { index }),
  )
  const steps = [
    chatStream(pages, 'tool_calls'),
    chatStream([chatCall('call_write', 'Write', { file_path: 'a.txt', content: 'Short.' })], 'tool_calls'),
  ]
  const { client, chatWith, chats } = await connected('llama-cpp', '', {
    ...refusing({ size: 8_192 }, llamaCpp, asked =>
      isSummary(asked) ? answer(asked) : (steps.shift() ?? says('Done.')),
    ),
  })
  const chat = await chatWith('small', { mode: 'unrestricted' })
  const text = `${'x'.repeat(70)}\n`.repeat(400)
  writeFileSync(join(client.folder, 'a.txt'), text)
  await client.say(chat, 'Go')
  expect(chats().at(-1)!.text).toContain('you don’t have the whole of it before you')
  // The message to the model isn't enough: the file on disk has to be unchanged as well.
  expect(readFileSync(join(client.folder, 'a.txt'), 'utf8')).toBe(text)
})

test('when no summary can be had, the oldest messages are left out of that one request', async () => {
  const failing = (asked: Asked) => (isSummary(asked) ? refusal(500, 'Out of memory') : answer(asked))
  const { client, chatWith, chats } = await connected('llama-cpp', '', refusing({ size: 8_192 }, llamaCpp, failing))
  const chat = await chatWith('small')
  // Eight questions of about 1,400 tokens outgrow the context. Each turn must still end in the
  // plain answer, with no error from the failed summary.
  for (let turn = 1; turn <= 8; turn++) expect(textOf(await client.say(chat, words(1_300)))).toBe('Noted.')
  expect(chats().at(-1)!.text).toContain('Earlier messages are left out')
  // Eight questions and eight answers: what was left out of a request stays in the history, and no
  // summary was added.
  expect(await client.history(chat)).toHaveLength(16)
})

test('a summary that is refused or has no end costs a turn one question, and Stop ends it', async () => {
  const call = chatStream([chatCall('call_look', 'Bash', { command: `echo ${words(400)}` })], 'tool_calls')
  let steps = 0
  let summary: Reply = refusal(400, 'No.')
  // Every twelfth step ends the turn, so both chats get eleven calls and then "Done." Requests for
  // a summary don't count as steps, nor do those refused for their length, as they don't get this
  // far.
  const working = (asked: Asked) => (isSummary(asked) ? summary : ++steps % 12 ? call : says('Done.'))
  const { client, chatWith, chats } = await connected('llama-cpp', '', refusing({ size: 8_192 }, llamaCpp, working))
  const chat = await chatWith('small', { mode: 'unrestricted' })
  expect(textOf(await client.say(chat, 'Go'))).toMatch(/^Done\..*only a part of what its tools gave it/s)
  // Several steps may find the context full, but after one refusal the turn doesn't ask for a
  // summary again. It shortens the results instead, which is why the answer ends with that remark.
  expect(chats().filter(isSummary)).toHaveLength(1)

  const echo = { ...chatStream([{ content: 'So it was. ' }], null), end: 'again' as const }
  // Without the closing line, and with no reason for stopping, the stream doesn't say that it is
  // complete. The turn still has to finish, and with a summary made of what came.
  summary = { ...echo, body: echo.body.replace('data: [DONE]\n\n', '') }
  const other = await chatWith('small', { mode: 'unrestricted' })
  expect(textOf(await client.say(other, 'Go'))).toBe('Done.')
  expect(deltasOf(client.frames, 'summary_message').length).toBeGreaterThan(0)
})

// In the first row the steps are large, about 1,950 tokens each. In the second the question itself
// takes some 3,800, nearly half the context, so even small steps soon fill the rest.
test.each([
  ['few', '', 900],
  ['many', words(3_500), 150],
])(
  'what a long turn was asked in %s words stays whole, and first, while its steps are summarised',
  async (_, about, size) => {
    const call = chatStream([chatCall('call_look', 'Bash', { command: `echo ${words(size)}` })], 'tool_calls')
    let steps = 0
    const working = (asked: Asked) => (isSummary(asked) ? says('Looked around.') : ++steps < 15 ? call : says('Done.'))
    const { client, chatWith, chats } = await connected('llama-cpp', '', refusing({ size: 8_192 }, llamaCpp, working))
    const chat = await chatWith('small', { mode: 'unrestricted' })
    const request = `Tidy up, ${about}and never touch the folder “taxes”.`
    const frames = await client.say(chat, request)
    expect(textOf(frames)).toContain('Done.')
    // More than one summary within the same turn matters, since the question has to outlast not
    // only the first but also the summaries that follow. `compact` sees to that by listing it in
    // `alsoKept`.
    expect(deltasOf(frames, 'summary_message').length).toBeGreaterThan(1)
    // Clients drop what came before, and show the rest in the order in which it comes.
    const last = frames.findLastIndex(({ delta }) => (delta as Json)?.message_type === 'retry')
    const again = frames.slice(last + 1).flatMap(({ delta }) => (delta as Json)?.message_type ?? [])
    // After a retry the clients build the turn anew from these frames. If the question came later
    // than the summary or a call, it would be shown in the wrong place.
    expect(again[0]).toBe('user_message')
    // Fourteen calls come before "Done.", and all of them are shown again, though the model has
    // most of them only as a summary.
    expect(again.filter(type => type === 'tool_call_message')).toHaveLength(14)
    expect(chats().every(asked => isSummary(asked) || asked.text.includes(request))).toBe(true)
    expect((await client.history(chat))[0]).toMatchObject({ message_type: 'user_message', content: request })
  },
)

test('a long question goes whole, though the answer before it has to give way to a summary', async () => {
  // Two answers of about 2,160 tokens and a question of about 3,570 come to some 7,900, so with
  // the instructions something has to go. `firstKept` keeps the last exchange whole only while it
  // takes no more than `most`, so here the old answer yields and not the new question.
  const talking = (asked: Asked) => says(isSummary(asked) ? 'We talked.' : `Well, ${words(2_000)}`)
  const { client, chatWith, chats } = await connected('llama-cpp', '', refusing({ size: 8_192 }, llamaCpp, talking))
  const chat = await chatWith('small')
  for (const question of ['Hello', 'And?']) await client.say(chat, question)
  const request = `Translate ${words(3_300)}into French.`
  expect(textOf(await client.say(chat, request))).not.toContain('only a part')
  expect(chats().at(-1)!.text).toContain(request)
})

// The rows hold the functions and not finished routes, because the test keeps the `server` object
// to change its size later.
test.each([
  ['llama-cpp', refusing, 'start llama.cpp with a larger --ctx-size'],
  ['ollama', ollama, 'OLLAMA_CONTEXT_LENGTH'],
  ['openai-compatible', ollama, 'OLLAMA_CONTEXT_LENGTH'],
])('%s too small for the instructions says both sizes, and answers once it has more', async (id, routes, where) => {
  const server = { size: 256 }
  const { client, chatWith } = await connected(id, '', routes(server))
  const chat = await chatWith('small')
  const { error } = (await client.say(chat, 'Hello')).at(-1)!
  expect(error).toMatch(
    /^The companion’s instructions and tools alone need about \d00 tokens, and small runs with 256, /,
  )
  expect(error).toContain(where)
  // The same server now has more room. The runtime must not hold on to the 256 it has seen, or the
  // chat would stay unusable.
  server.size = 32_768
  expect(textOf(await client.say(chat, 'Hello'))).toContain('Noted.')
  // A summary can't help when the instructions alone are too long, so none may have been tried.
  expect(deltasOf(client.frames, 'summary_message')).toEqual([])
})

test.each([
  ['llama-cpp', refusing],
  ['ollama', ollama],
])(
  'a companion with long instructions talks on 4,096 tokens of %s, and knows what it said last',
  async (id, routes) => {
    const size = 4_096
    const talking = (asked: Asked) =>
      isSummary(asked)
        ? says('We talked.')
        : says(`Answer ${asked.body.messages.at(-1).content.match(/\d+$/)}: ${words(250)}`)
    // Both kinds of server get a route that refuses what is too long, so that requests over the
    // limit can be counted in the same way for both.
    const { client, chatWith, chats } = await connected(id, '', {
      ...routes({ size }),
      '/chat/completions': asked => (tokensOf(asked) > size ? llamaCpp(tokensOf(asked), size) : talking(asked)),
    })
    const chat = await chatWith('small')
    await client.request('agent_update', { agent_id: chat.agent_id, body: { system: `I am Fern.\n\n${words(6_500)}` } })
    for (let turn = 1; turn <= 8; turn++) {
      expect((await client.say(chat, `Question ${turn}`)).at(-1)).toMatchObject({ error: null })
      const { body, text } = chats().findLast(asked => !isSummary(asked))!
      expect(text).toContain('I am Fern.')
      expect(body.tools.map((tool: Json) => (tool.function as Json).name)).toContain('memory_insert')
      // This is the last exchange that `firstKept` tries to keep whole: a question may refer to
      // the very words of the answer before it.
      if (turn > 1) expect(text).toContain(`Answer ${turn - 1}`)
    }
    // At most one request may be too large, the one from which the size is learned.
    expect(chats().filter(asked => tokensOf(asked) > size).length).toBeLessThan(2)
    const remarks = (await client.history(chat)).filter(({ content }: Json) =>
      String(content).includes('runs with 4,096'),
    )
    // Matching against an array of one also checks its length: in eight turns the person is told
    // once that the context is small, not with every answer.
    expect(remarks).toMatchObject([{ content: expect.stringMatching(/ctx-size|context length/) }])
  },
)

test('Ollama’s size is the one that the question will meet, whatever another program has loaded', async () => {
  let size = 65_536
  const { client, chatWith } = await connected('ollama', '', {
    '/v1/models': listOf('small'),
    '/api/show': () => json({ capabilities: ['completion', 'tools'] }),
    '/api/ps': () => json({ models: [{ name: 'small:latest', context_length: size }] }),
    '/api/generate'() {
      size = 8_192
      return json({ done: true })
    },
    '/chat/completions': asked => (tokensOf(asked) > size ? says('Cut in silence.') : answer(asked)),
  })
  const chat = await chatWith('small')
  for (let turn = 1; turn <= 3; turn++) {
    // Another program has loaded the model with a larger context before each turn. Two questions
    // of about 5,400 tokens would fit into that, but not into the 8,192 that /api/generate brings,
    // so a size read before loading would lead to a cut.
    size = 65_536
    expect(textOf(await client.say(chat, words(5_000)))).toContain('Noted.')
  }
  expect(await listed(client)).toEqual(['small 8192'])
})

test('a model that Ollama can’t load fails with that reason, not with a guess at its size', async () => {
  const noMemory = () => json({ error: 'model requires more system memory' }, 400)
  const routes = { ...ollama({ size: 4_096 }), '/api/generate': noMemory, '/chat/completions': noMemory }
  const { client, chatWith } = await connected('ollama', '', routes)
  const chat = await chatWith('small')
  // Instructions longer than the context make it tempting to blame the size. The error has to name
  // the reason that the server gave.
  await client.request('agent_update', { agent_id: chat.agent_id, body: { system: words(6_000) } })
  const { error } = (await client.say(chat, 'Hello')).at(-1)!
  expect(error).toBe('Ollama refused the request: model requires more system memory.')
})

test('a summary waits for a model that is still being loaded', async () => {
  const loading = { status: 503, body: '{"error":{"code":503,"message":"Loading model","type":"unavailable_error"}}' }
  let refusals = 0
  // Only requests for a summary move the counter: the first two find the model loading, and the
  // third is answered.
  const slow = (asked: Asked) => (isSummary(asked) && refusals++ < 2 ? loading : answer(asked))
  const { client, chatWith, chats } = await connected('llama-cpp', '', refusing({ size: 8_192 }, llamaCpp, slow))
  const chat = await chatWith('small')
  // The loop stops after the turn in which the first summary was asked for, however many turns
  // that takes.
  for (let turn = 1; refusals === 0; turn++) await client.say(chat, `fact-${turn} ${words(900)}`)
  expect(refusals).toBeGreaterThan(2)
  // The exact list shows that two refusals lead to one notice about loading, and that it comes
  // after the one about the summary.
  expect(deltasOf(client.frames, 'retry').map(({ activity }) => activity)).toEqual([
    'Summarising older messages',
    'Loading the model',
  ])
  expect(chats().at(-1)!.text).toContain('fact-1 ')
})

test('where a server counts nothing, thoughts that no model reads again take no room', async () => {
  // These are some 48,900 characters, or about 12,000 tokens. If they were counted as part of the
  // chat, the second turn would exceed the 1,000 allowed below many times over.
  const reasoning = Array.from({ length: 5_000 }, (_, index) => `No. ${index}?`).join(' ')
  const { client, chatWith } = await connected('llama-cpp', '', {
    '/v1/models': listOf({ id: 'small', meta: { n_ctx: 32_768 } }),
    '/chat/completions': () => chatStream([{ reasoning }, { content: 'Yes.' }]),
  })
  const chat = await chatWith('small')
  const taken = async () => Number(deltasOf(await client.say(chat, 'Is it?'), 'usage_statistics')[0]!.context_tokens)
  const before = await taken()
  expect((await taken()) - before).toBeLessThan(1_000)
})

test('where a server counts nothing, every answer has its room beside instructions and tools', async () => {
  const size = 4_096
  const left: number[] = []
  const { client, chatWith } = await connected('llama-cpp', '', {
    '/v1/models': listOf({ id: 'small', meta: { n_ctx: size } }),
    '/chat/completions'(asked) {
      left.push(size - tokensOf(asked))
      // Fewer than three messages means the instructions and the first question, so the first
      // answer is long and later ones are short. A runtime that kept no room for the long one
      // could misjudge the next request.
      return says(isSummary(asked) ? 'We talked.' : words(asked.body.messages.length < 3 ? 1_000 : 100))
    },
  })
  const chat = await chatWith('small')
  await client.request('agent_update', { agent_id: chat.agent_id, body: { system: 'I am Fern.\n\n'.repeat(400) } })
  for (let turn = 1; turn <= 14; turn++) await client.say(chat, turn === 1 ? 'A long answer' : words(50))
  // An eighth is 512 tokens. The server doesn't complain about a tight request, so the smallest
  // rest over all requests is what counts, those for summaries included.
  expect(Math.min(...left)).toBeGreaterThan(size / 8)
})

test('a server that doesn’t tell its size shows with a longer answer that it was given more', async () => {
  const server = { size: 4_096 }
  const longer = (asked: Asked) => {
    // The answer is reported as a quarter of the server's size: 1,024 tokens at first, 8,192 after
    // the change. The second is more than the 4,096 noted before could ever hold, which proves the
    // old size wrong.
    const usage = { prompt_tokens: tokensOf(asked), completion_tokens: server.size / 4 }
    return chunks(piece({ content: 'Noted.' }), piece({}, 'stop'), { choices: [], usage })
  }
  const { client, chatWith } = await connected('openai-compatible', '', refusing(server, llamaCpp, longer))
  const chat = await chatWith('small')
  await client.request('agent_update', { agent_id: chat.agent_id, body: { system: words(6_000) } })
  await client.say(chat, 'Hello')
  expect(await listed(client)).toEqual(['small 4096'])
  server.size = 32_768
  await client.say(chat, 'And now?')
  // The noted size is dropped, not replaced by another guess. 128000 is also what is listed
  // further down for a server from which no size was learned.
  expect(await listed(client)).toEqual(['small 128000'])
})

test('a size that the server tells with its first answer is in force at once', async () => {
  const { client, chatWith } = await connected('ollama', '', ollama({ size: 16_384 }))
  const frames = await client.say(await chatWith('small'), 'Hello')
  // The first turn already reports 16,384, although /api/ps has nothing to tell until the model
  // has been loaded.
  expect(deltasOf(frames, 'usage_statistics')).toMatchObject([{ context_window: 16_384 }])
})

test.each([
  [30, 'Noted.'],
  [300, expect.stringContaining('Switch off connectors that you don’t need, or raise')],
])('a connector with %i tools, and far more words, leaves room for the chat', async (count, said) => {
  const { client, chatWith, chats } = await connected('ollama', '', ollama({ size: 16_384 }))
  const chat = await chatWith('small')
  // Some repeat in each tool what only a few of them need.
  const parameters = {
    type: 'object',
    properties: { page: { type: 'string' } },
    $defs: { block: { title: words(500) } },
  }
  const tools = Array.from({ length: count }, (_, index) => ({
    name: `notes__${index}`,
    description: 'Notes',
    parameters,
  }))
  // In others each definition names all of them.
  const properties = Object.fromEntries([...'abcdefgh'].map(name => [name, { $ref: `#/$defs/${name}` }]))
  // Each of the eight definitions refers to all eight, itself included. Writing out every
  // reference in place would never come to an end, so the tools have to be made smaller in another
  // way.
  const $defs = Object.fromEntries([...'abcdefgh'].map(name => [name, { properties }]))
  tools.push({ name: 'notes__find', description: 'Finds', parameters: { type: 'object', properties, $defs } as never })
  await client.request('runtime_external_tools_update', { runtime: chat, tools })
  await client.say(chat, 'Hello')
  // With 30 tools the chat just goes on. With 300 the person is told what to do about it.
  expect((await client.history(chat)).at(-1)).toMatchObject({ content: said })
  const { tools: offered } = chats().at(-1)!.body
  expect(offered.length).toBeGreaterThan(40)
  // This tool was added last and has the tangled definitions. It must still be offered, and not be
  // dropped because it is hard to shorten.
  expect(JSON.stringify(offered)).toContain('notes__find')
})

test('of a million tokens a chat takes a moderate part, and more where the person has chosen so', async () => {
  const routes = {
    '/models': listOf({ id: 'vast', context_length: 1_000_000 }),
    '/chat/completions': () => says('Noted.'),
  }
  const { client, chatWith } = await connected('openai-compatible', '', routes)
  const chat = await chatWith('vast')
  const { agent_id } = chat
  await client.request('agent_update', { agent_id, body: { model: 'openai-compatible/vast' } })
  // The first round sees the moderate size that is used without a choice. The limit is set at its
  // end, so the second round sees 500,000.
  for (const size of [200_000, 500_000]) {
    const { agent } = await client.request('agent_retrieve', { agent_id })
    expect(agent.llm_config.context_window).toBe(size)
    expect(deltasOf(await client.say(chat, 'Hello'), 'usage_statistics')).toMatchObject([{ context_window: size }])
    await client.request('agent_update', { agent_id, body: { context_window_limit: 500_000 } })
  }
})

test.each([10_000, 20_000])('a limit of %i that the person has set is no lack of the model’s', async limit => {
  const { client, chatWith, chats } = await connected('llama-cpp', '', {
    '/v1/models': listOf({ id: 'large', meta: { n_ctx: 131_072 } }),
    '/chat/completions': counting,
  })
  const chat = await chatWith('large')
  await client.request('agent_update', { agent_id: chat.agent_id, body: { context_window_limit: limit } })
  const tool = { description: words(800), parameters: { type: 'object' } }
  // Twenty descriptions of 3,200 characters take about 17,000 tokens, more than the lower limit by
  // themselves. The model has far more room, so no remark about a model that is too small may
  // appear.
  const tools = Array.from({ length: 20 }, (_, index) => ({ name: `notes__${index}`, ...tool }))
  await client.request('runtime_external_tools_update', { runtime: chat, tools })
  for (const text of ['Hello', words(500), 'And now?']) await client.say(chat, text)
  expect((await client.history(chat)).at(-1)).toMatchObject({ content: 'Noted.' })
  expect(chats().some(isSummary)).toBe(false)
  // Under the higher limit no tool may be left out: the twenty from here and fifteen others.
  if (limit === 20_000) expect(chats().at(-1)!.body.tools).toHaveLength(35)
})

test('an answer that a full context cut off is written again with more room', async () => {
  const size = 4_096
  let cuts = 0
  const thinking = (asked: Asked) => {
    if (!asked.text.includes('Why?') || isSummary(asked)) return answer(asked)
    const left = size - tokensOf(asked)
    // Whoever leaves less than 1,200 tokens gets thoughts and no answer, ended with "length". That
    // is how a server looks when its context runs full in the middle of thinking.
    const isCut = left < 1_200
    if (isCut) cuts++
    const usage = { prompt_tokens: size - left, completion_tokens: isCut ? left : 1_200 }
    const end = isCut ? piece({}, 'length') : piece({ content: 'Because.' }, 'stop')
    return chunks(piece({ reasoning_content: 'Hm. ' }), end, { choices: [], usage })
  }
  const routes = {
    ...refusing({ size }, llamaCpp, thinking),
    '/v1/models': listOf({ id: 'small', meta: { n_ctx: size } }),
  }
  const { client, chatWith, chats } = await connected('llama-cpp', '', routes)
  const chat = await chatWith('small')
  // The loop ends once a request has reached 2,900 tokens. The next one would then leave less than
  // 1,196 of the 4,096, just below the 1,200 needed, so "Why?" is cut at its first attempt.
  do await client.say(chat, `fact-1 ${words(100)}`)
  while (tokensOf(chats().at(-1)!) < 2_900)
  const frames = await client.say(chat, 'Why?')
  expect(textOf(frames)).toContain('Because.')
  expect(frames.at(-1)).toMatchObject({ error: null })
  // One cut and no more: the second attempt had to be sent with a shorter chat, or it would have
  // been cut in the same way.
  expect(cuts).toBe(1)
})

// In the first row only thoughts came before the cut, so the answer can be asked for again. In the
// second the person has already seen words of it, and those have to stay.
test.each([
  [4_096, { reasoning_content: 'Hm. ' }, 'Hello!'],
  [20_000, { content: 'Once upon a time' }, 'Once upon a time'],
])(
  'of a first answer for which LM Studio loads the model with %i tokens no word is lost',
  async (size, begun, said) => {
    let isLoaded = false
    const { client, chatWith } = await connected('lmstudio', '', {
      '/api/v1/models': () => {
        // The size in use is told only once the model is loaded, which happens with the first chat
        // request. Until then there is just the maximum of 40,960, larger than either row really
        // gets.
        const loaded_instances = isLoaded ? [{ id: 'small', config: { context_length: size } }] : []
        return json({ models: [{ type: 'llm', key: 'small', max_context_length: 40_960, loaded_instances }] })
      },
      '/v1/models': listOf('small'),
      '/chat/completions'(asked) {
        isLoaded = true
        const prompt_tokens = tokensOf(asked)
        if (prompt_tokens < 2_000) return says('Hello!')
        // Prompt and answer add up to exactly the loaded size, which marks the context as the
        // reason for the cut.
        const usage = { prompt_tokens, completion_tokens: size - prompt_tokens }
        return chunks(piece(begun), piece({}, 'length'), { choices: [], usage })
      },
    })
    const chat = await chatWith('small')
    await client.say(chat, 'Hello')
    expect(await client.history(chat)).toContainEqual(expect.objectContaining({ content: said }))
  },
)

// Both rows add up to 4,096, so the sum alone can't decide. An answer of 1,181 tokens points to a
// full context, while exactly 512 is taken as a limit for answers, from which no size may be
// learned.
test.each([
  ['its context', 2_915, 1_181, 'small 4096'],
  ['a limit for each answer', 3_584, 512, 'small 128000'],
])(
  'a server whose first answer filled %s, and that doesn’t tell its size',
  async (_, prompt_tokens, completion_tokens, size) => {
    let cuts = 0
    const { client, chatWith } = await connected('openai-compatible', '', {
      '/v1/models': listOf('small'),
      '/chat/completions'() {
        if (cuts++ > 0) return says('Hello!')
        const usage = { prompt_tokens, completion_tokens }
        return chunks(piece({ reasoning_content: 'Hm. ' }), piece({}, 'length'), { choices: [], usage })
      },
    })
    const frames = await client.say(await chatWith('small'), 'Hello')
    // Only where the context was full is the question sent again. With a limit on answers another
    // attempt would end at the same point.
    expect(textOf(frames).includes('Hello!')).toBe(size === 'small 4096')
    expect(await listed(client)).toEqual([size])
  },
)

test('of many files that were read at once, a model with little room is told which is which', () => {
  const calls = Array.from({ length: 30 }, (_, index) => ({
    type: 'toolCall',
    id: `call-${index}`,
    name: 'Read',
    arguments: { file_path: `Receipts/Scan ${index} of March.pdf` },
  }))
  const results = calls.map(({ id }) => ({ role: 'toolResult', toolCallId: id, content: words(1_000) }))
  // Thirty results of 4,000 characters compete for 9,000 tokens, so they have to be cut hard.
  const [asked, result] = fitMessages([{ role: 'assistant', content: calls }, ...results] as never, 9_000, 0)
  // The calls must come through unchanged: their paths are what tells the model which shortened
  // result belongs to which file.
  expect(asked!.content).toEqual(calls)
  expect(JSON.stringify(result)).toContain('Shortened to fit')
})
