// Each provider is played with its own interface, and refuses what the real one refuses.
import { readdirSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../../../cloud/index.ts'
import type { Json } from '../../protocol/frames.ts'
import { TestServer, textOf } from '../../server.fixture.ts'
import { INCOMPLETE } from '../../store/message-records.ts'
import {
  type Asked,
  connected,
  deltasOf,
  inTurn,
  KEY,
  listOf,
  PICTURE,
  playProvider,
  type Routes,
} from '../fixture/played-provider.ts'
import {
  chatCall,
  chatStream,
  chunks,
  events,
  json,
  messagesStream,
  piece,
  type Reply,
  refusal,
  responsesStream,
  says,
} from '../fixture/wire-formats.ts'

const THOUGHT = 'A list would help.'
const call = { id: 'call_Zx81kQ', name: 'LS', input: { path: '.' } }
const look = (more?: Json) => chatCall(call.id, call.name, call.input, more)
/**
 * The OpenRouter row compares these as JSON text, so both entries have to come back whole, with
 * their fields in this order.
 */
const details = [
  { type: 'reasoning.text', text: THOUGHT, signature: 'SEALED', format: 'anthropic-claude-v1', index: 0 },
  { type: 'reasoning.encrypted', data: 'MORE', id: 'x', format: 'anthropic-claude-v1', index: 1 },
]

/** Thinks and calls a tool; then it answers, but only when its own message has come back as it wants it. */
const chatModel = (first: Reply, isBack: (message: Asked['body']) => boolean): Routes => ({
  '/chat/completions'({ body }) {
    // A chat without any call gets `first`. From then on the earliest call in the chat is checked
    // on each request, also after a restart, when the message has to be put together again from
    // what was stored. A refusal quotes the message as it came, so a failing run shows what
    // differs.
    const called = body.messages.find((message: Json) => message.tool_calls)
    if (!called) return first
    return isBack(called) ? says('Two files.') : refusal(400, `Not sent back: ${JSON.stringify(called)}`)
  },
})

/**
 * Chat completions always refuse here, so an answer can only come through `/responses`.
 * `usualInterface` picks that one for the vendor `openai` alone; with the same model behind
 * another address, this refusal is what has to lead there.
 */
const openAi: Routes = {
  '/chat/completions': () =>
    refusal(
      400,
      'Function tools with reasoning_effort are not supported in /v1/chat/completions. Please use /v1/responses instead.',
    ),
  '/responses'({ body }) {
    // Without these two fields the thought would have to be kept by the provider. Here it travels
    // sealed with the chat instead, and has to be asked for in each request.
    if (body.store !== false || !body.include.includes('reasoning.encrypted_content')) return refusal(400, 'Kept here')
    const at = body.input.findIndex(({ type }: Json) => type === 'function_call')
    if (at < 0) return responsesStream({ thinking: THOUGHT, signature: 'SEALED', call })
    // A call that is sent back with its id needs its sealed thought directly before it. Without an
    // id it is taken alone. The closing answer has a seal of its own but no readable thought, and
    // a later test looks for `SILENT` to see that such seals don't reach another provider.
    if (body.input[at].id && body.input[at - 1].encrypted_content !== 'SEALED')
      return refusal(400, 'A call without its thought')
    return responsesStream({ signature: 'SILENT', text: 'Two files.' })
  },
}

const anthropic: Routes = {
  '/v1/messages'({ body, headers, text }) {
    // The key has to come in this header, and at least one part of the request has to be marked
    // for the cache.
    if (headers['x-api-key'] !== KEY || !text.includes('cache_control'))
      return refusal(400, 'No key, or nothing cached')
    const blocks = body.messages.find(({ role }: Json) => role === 'assistant')?.content
    if (!blocks) return messagesStream({ thinking: THOUGHT, signature: 'SEALED', call })
    // The thought has to be the first block of the answer, before the call, with its text and its
    // signature unchanged.
    const isBack = blocks[0].signature === 'SEALED' && blocks[0].thinking === THOUGHT
    return isBack ? messagesStream({ text: 'Two files.' }) : refusal(400, 'Expected `thinking`, but found `tool_use`.')
  },
}

/**
 * The thought comes as a list within the content, not as a field beside it, and has to go back in
 * the same nested form.
 */
const mistral = chatModel(
  chatStream([{ content: [{ type: 'thinking', thinking: [{ type: 'text', text: THOUGHT }] }] }, look()], 'tool_calls'),
  ({ content }) => content[0].thinking[0].text === THOUGHT,
)

const OTHER = 'openai-compatible'
/**
 * Title, provider, address, model, routes, and the thought that the person should see. The last is
 * given only where it isn't `THOUGHT`: Gemini's row sends a signature without words, and its empty
 * string stays empty, as a default replaces `undefined` alone.
 */
const PROVIDERS: [string, string, string | null, string, Routes, string?][] = [
  ['OpenAI', 'openai', null, 'gpt-6.2-sol', openAi],
  ['OpenAI behind another address', OTHER, '/v1', 'gpt-5.4', openAi],
  ['Anthropic', 'anthropic', null, 'claude-sonnet-5-5', anthropic],
  [
    'OpenRouter',
    'openrouter',
    null,
    'anthropic/claude-sonnet-5.5',
    chatModel(
      chatStream([{ reasoning: THOUGHT, reasoning_details: details }, look()], 'tool_calls'),
      ({ reasoning_details }) => JSON.stringify(reasoning_details) === JSON.stringify(details),
    ),
  ],
  [
    'Gemini',
    OTHER,
    'https://generativelanguage.googleapis.com/v1beta/openai',
    'models/gemini-3-flash-preview',
    chatModel(
      chatStream([look({ extra_content: { google: { thought_signature: 'SEALED' } } })]),
      ({ tool_calls }) => tool_calls[0].extra_content.google.thought_signature === 'SEALED',
    ),
    '',
  ],
  [
    'DeepSeek',
    OTHER,
    'https://api.deepseek.com',
    'deepseek-v4-pro',
    chatModel(
      chatStream([{ content: null, reasoning_content: THOUGHT }, look()], 'tool_calls'),
      ({ reasoning_content }) => reasoning_content === THOUGHT,
    ),
  ],
  [
    'Mistral',
    OTHER,
    'https://api.mistral.ai/v1',
    'magistral-medium-latest',
    {
      '/chat/completions'(asked) {
        // Any other field is refused, and the refusal lists each one by its place, such as
        // `['body', 'store']`. The client has to learn from that list what to leave out before the
        // request gets as far as `mistral`, which checks the thought.
        const known = ['model', 'messages', 'stream', 'tools']
        const unknown = Object.keys(asked.body).filter(field => !known.includes(field))
        const detail = unknown.map(field => ({ loc: ['body', field], msg: 'Extra inputs are not permitted' }))
        if (unknown.length > 0) return json({ object: 'error', message: { detail } }, 422)
        return mistral['/chat/completions']!(asked)
      },
    },
  ],
  [
    'a server with tags, and calls without numbers',
    OTHER,
    '',
    'qwen3',
    chatModel(
      chatStream(
        [
          ...['\n<th', `ink>${THOUGHT}</`, 'think', '>\n\n'].map(content => ({ content })),
          { tool_calls: [{ id: 'call_0', function: { name: 'LS', arguments: '{"pa' } }] },
          { tool_calls: [{ function: { arguments: 'th":"."}' } }] },
        ],
        null,
      ),
      ({ content, tool_calls }) => content.includes(THOUGHT) && tool_calls.length === 1,
    ),
  ],
  [
    'a server that doesn’t stream',
    OTHER,
    '/v1',
    'plain',
    chatModel(
      json({
        choices: [{ message: { content: `<think>${THOUGHT}</think>`, ...look({}) }, finish_reason: 'tool_calls' }],
      }),
      () => true,
    ),
  ],
]

test.each(PROVIDERS)(
  '%s thinks, calls a tool and answers, after a restart too',
  async (_, id, address, model, routes, thought = THOUGHT) => {
    // Keys that a person may have in the environment for other programs. The end of this test
    // looks through the headers of every request: each has to carry the connected key, and none of
    // these.
    const foreign = { OPENAI_API_KEY: 'foreign', ANTHROPIC_AUTH_TOKEN: 'foreign', OPENAI_ORG_ID: 'foreign' }
    const played = await connected(id, address, { '/models': listOf(model), ...routes }, foreign)
    const chat = await played.chatWith(model)
    const frames = await played.client.say(chat, 'What is here?')
    expect(frames.at(-1)).toMatchObject({ error: null })
    expect([textOf(frames, 'reasoning_message'), textOf(frames)]).toEqual([thought, 'Two files.'])
    // One call has to arrive with whole arguments, even where the server sent `{"pa` and
    // `th":"."}` apart. `toMatchObject` also compares the length of a list, so a second call would
    // fail here.
    expect(deltasOf(frames, 'tool_call_message')).toMatchObject([
      { tool_call: { name: 'LS', arguments: '{"path":"."}' } },
    ])
    // Stored messages need the ids under which they were streamed, or a client that reads the
    // history would take them for new ones.
    const streamed = new Set(frames.map(({ delta }) => (delta as Json)?.id))
    for (const { id } of await played.client.history(chat)) expect(streamed).toContain(id)

    // The request at `before - 1` is the last one ahead of the restart. With three requests so
    // far, `slice(2)` gives the third as `last` and the first one after the restart as `next`;
    // anything further would be a refusal met twice.
    const before = played.chats().length
    const client = await played.restart()
    expect((await client.say(await client.open(chat), 'And now?')).at(-1)).toMatchObject({ error: null })
    // Nothing that was learned has to be learned again, and what the provider has cached is still the beginning.
    const [last, next, ...more] = played.chats().slice(before - 1)
    expect(more).toEqual([])
    // Cache marks move on to newer messages, and a marked text is written as a list with one
    // block. Both are evened out here, so that only the words and their order count.
    const cached = ({ text }: Asked) =>
      text.replace(/,"cache_control":\{.*?\}/g, '').replace(/\[\{"type":"text","text":("(?:[^"\\]|\\.)*")\}\]/g, '$1')
    // The earlier text closes with two characters where the later one goes on, so these are left
    // out on both sides. The rest has to be the exact beginning of the next request.
    expect(cached(next!).slice(0, cached(last!).length - 2)).toBe(cached(last!).slice(0, -2))
    for (const { headers } of played.asked) {
      expect(JSON.stringify(headers)).toContain(KEY)
      expect(JSON.stringify(headers)).not.toContain('foreign')
    }
  },
)

test('the account’s providers are asked through their own interfaces', async () => {
  const provider = await playProvider({
    '/openai/v1/models': listOf('davinci-002', 'gpt-4.1', 'gpt-6.2-sol'),
    '/models': listOf('claude-sonnet-5-5'),
    ...openAi,
    ...anthropic,
  })
  const cloud = await startCloud()
  onTestFinished(() => cloud.close())
  const LETTA_API_KEY = cloud.createApiKey()
  // Both providers are kept by the account and share one played server. Their base addresses
  // differ by `/openai/v1` and `/anthropic/v1`, which keeps their lists of models and their
  // interfaces apart.
  for (const type of ['openai', 'anthropic']) {
    await fetch(`${cloud.apiUrl}/v1/providers`, {
      method: 'POST',
      headers: { authorization: `Bearer ${LETTA_API_KEY}` },
      body: JSON.stringify({
        name: `lc-${type}`,
        provider_type: type,
        api_key: KEY,
        base_url: `${provider.url}/${type}/v1`,
      }),
    })
  }
  const client = await (
    await TestServer.start({ backend: 'api', env: { LETTA_BASE_URL: cloud.apiUrl, LETTA_API_KEY } })
  ).connect()
  const { entries } = await client.request('list_models', { force: true })
  // Several entries may share a handle, and a set leaves one of each in the order in which they
  // came. That order is part of the check below: `gpt-6.2-sol` comes before `gpt-4.1`, although
  // the provider lists it last, and `davinci-002` isn't offered at all.
  const models = [...new Set<string>(entries.map(({ handle }: Json) => handle))]
  expect(models).toEqual([
    'lc-openai/gpt-6.2-sol',
    'lc-openai/gpt-4.1',
    'lc-anthropic/claude-sonnet-5-5',
    'built-in/companion',
  ])
  // Places 0 and 2 hold one model of each provider.
  for (const model of [models[0], models[2]]) {
    const frames = await client.say(await client.newChat({ execution_settings: { model } }), 'What is here?')
    expect([frames.at(-1)!.error, textOf(frames)]).toEqual([null, 'Two files.'])
  }
  // Two chats with two requests each, one that gets the call and one that brings its result. A
  // first try through the wrong interface would make it five.
  expect(provider.chats()).toHaveLength(4)
})

test('a chat goes on with another provider, which gets its words and calls, its times, and none of its seals', async () => {
  // The list is empty, so both models below are chosen by name without having been listed.
  const routes = { '/models': listOf(), ...openAi, '/v1/messages': () => messagesStream({ text: 'Still two.' }) }
  const played = await connected('openai', null, routes, { TZ: 'Asia/Kolkata' })
  const { client } = played
  await client.request('connect_provider', { provider_id: 'anthropic', fields: { apiKey: KEY } })
  const chat = await client.newChat()
  // A turn that breaks off after its first words. What is left of it has to reach the next
  // providers as a plain answer, without the error.
  await client.say(chat, '!say Hello.\n!fail Lost')
  await client.open(chat, { execution_settings: { model: 'openai/gpt-6.2-sol' } })
  await client.say(chat, 'What is here?')
  await client.open(chat, { execution_settings: { model: 'anthropic/claude-sonnet-5-5' } })
  expect(textOf(await client.say(chat, 'And now?'))).toBe('Still two.')

  const { body, text } = played.chats().at(-1)!
  // A seal is of use only to the provider that made it. The thought in plain words stays behind
  // too.
  expect(text).not.toMatch(/SEALED|SILENT|A list would help/)
  // The first message is passed over. The others are the broken answer, the question, the call and
  // its result, in the order in which they were said.
  const [, broken, question, called, result] = body.messages
  expect(broken.content).toEqual([{ type: 'text', text: 'Hello.' }])
  // `call_Zx81kQ` has an underscore and eleven characters. It becomes nine letters or digits, and
  // the result has to name the same new id, or it would belong to no call.
  expect(called.content[0].id).toMatch(/^[a-z\d]{9}$/i)
  expect(result.content[0].tool_use_id).toBe(called.content[0].id)
  const stored = (await client.history(chat)).find(({ content }: Json) => content === 'What is here?')
  // English gives the weekday. Swedish writes a date with the year first and a time with 24 hours,
  // which is the form that the message uses. Both are worked out for the zone that the server was
  // started with, not for the one that the test runs in.
  const [day, time] = [{ weekday: 'long' } as const, { dateStyle: 'short', timeStyle: 'short' } as const].map(
    (form, index) => new Date(stored.date).toLocaleString(index ? 'sv' : 'en', { ...form, timeZone: 'Asia/Kolkata' }),
  )
  // Some versions of the zone data still call this zone Calcutta, so the name is evened out before
  // the comparison. Other lines may stand between the time and the question, and only the first
  // and the last are looked at.
  const lines = question.content.replace('Calcutta', 'Kolkata').split('\n')
  expect([lines[0], lines.at(-1)]).toEqual([`<sent-at>${day} ${time} +05:30 (Asia/Kolkata)</sent-at>`, 'What is here?'])
})

test('the main chat is answered by the model that its companion is shown with', async () => {
  const routes = { '/models': listOf('one', 'two'), '/completions': () => says('Hello.') }
  const { client, chatWith, chats } = await connected(OTHER, '/v1', routes)
  const chat = await chatWith('one')
  expect((await client.request('agent_retrieve', chat)).agent.model).toBe(`${OTHER}/one`)
  // The chat was opened with `one`, and only the companion is changed here. The request that
  // follows has to name `two`, or the person would see one model and be answered by another.
  await client.request('agent_update', { agent_id: chat.agent_id, body: { model: `${OTHER}/two` } })
  await client.say(chat, 'Hi')
  expect(chats()[0]!.body.model).toBe('two')
})

test.each([
  ['sealed under another key', refusal(400, 'The encrypted content could not be verified.')],
  ['not kept', refusal(404, "Item with id 'rs_SEALED' not found. Items are not persisted when `store` is false.")],
])('reasoning that was %s doesn’t end the chat', async (_, refused) => {
  const played = await connected('openai', null, {
    '/models': listOf('gpt-6.2-sol'),
    '/responses': ({ text }) =>
      text.includes('SEALED') ? refused : responsesStream({ signature: 'SEALED', text: 'Hello.' }),
  })
  const chat = await played.chatWith('gpt-6.2-sol')
  // The first answer brings a seal. The second question sends it back, is refused, and has to be
  // asked again without it. Since the server refuses whatever contains `SEALED`, an answer to
  // "Again" shows that the seal was dropped.
  for (const said of ['Hi', 'Again']) expect(textOf(await played.client.say(chat, said))).toBe('Hello.')
})

test('a call whose id or name its own server doesn’t take back is made, and the chat goes on', async () => {
  // Both parts are odd: the id has hyphens and is too long for the server that made it, and the
  // name carries a token of the model's own format. `LS` has to be run all the same.
  const call = chatCall('chatcmpl-tool-7', 'LS<|channel|>json', {})
  const { client, chatWith } = await connected(OTHER, '/v1', {
    '/models': listOf('any'),
    '/completions'({ text, body }) {
      // The id is looked for in the whole request, so it has to be replaced in the call and in its
      // result alike. Only the result of an `LS` that was really run, "(empty folder)", gets the
      // closing answer; anything else gets the call once more.
      if (text.includes('chatcmpl-tool-7'))
        return refusal(500, 'Tool call IDs should be alphanumeric strings with length 9!')
      return body.messages.at(-1).content === '(empty folder)' ? says('Nothing.') : chatStream([call], 'tool_calls')
    },
  })
  expect(textOf(await client.say(await chatWith('any'), 'What is here?'))).toBe('Nothing.')
})

test('a vendor’s model may think for long without a word', async () => {
  // Further below, 6,000 equal pieces of a call are enough for an answer to be stopped as
  // repeating itself. Twice as many empty ones mustn't count as that, as they are only a sign that
  // the model is still at work.
  const silence = Array(12_000).fill({ content: '' })
  const { client, chatWith } = await connected('openrouter', null, {
    '/models': listOf('any'),
    '/completions': () => chatStream([...silence, { content: 'So be it.' }]),
  })
  expect(textOf(await client.say(await chatWith('any'), 'Well?'))).toBe('So be it.')
})

test('a key that may not read OpenAI’s reasoning gets its answers without it', async () => {
  const { client, chatWith, chats } = await connected('openai', null, {
    '/models': listOf('gpt-7'),
    '/responses': ({ body }) =>
      body.reasoning.summary
        ? refusal(400, 'Your organization must be verified to generate reasoning summaries.')
        : responsesStream({ signature: 'SEALED', text: 'Hello.' }),
  })
  const chat = await chatWith('gpt-7')
  for (const said of ['Hi', 'Again']) expect(textOf(await client.say(chat, said))).toBe('Hello.')
  // "Hi" is refused once and asked again, and "Again" goes out without the summary at once: 2 + 1.
  // The effort is `medium` because none was chosen, and `strict` is sent as false so that optional
  // arguments stay optional.
  expect(chats()).toHaveLength(3)
  // The library doesn't know this model.
  expect(chats()[2]!.body).toMatchObject({ reasoning: { effort: 'medium' }, tools: { 0: { strict: false } } })
})

test('a model without tools and pictures is asked without them from its first refusal on', async () => {
  const { client, chatWith, chats, url } = await connected(OTHER, '/v1', {
    '/models': listOf('gemma'),
    '/chat/completions'({ body, text }) {
      // Calls in the history count as well as the list of tools, so both have to go. Tools are
      // refused before pictures, and each refusal teaches one thing: the first request loses its
      // tools, the second its pictures, and the third is answered.
      if (body.tools || text.includes('tool_call'))
        return refusal(400, 'registry.ollama.ai/library/gemma does not support tools')
      if (text.includes('image_url'))
        return refusal(400, 'Invalid content type. image_url is only supported by certain models.')
      return says('I see nothing.')
    },
  })
  const chat = await client.newChat()
  // A turn of the built-in companion, which leaves a call with the result `a.txt` in the chat
  // before `gemma` takes over.
  await client.say(chat, '!call LS {} => a.txt\n!say One file.')
  await client.open(chat, { execution_settings: { model: `${OTHER}/gemma` } })
  expect(textOf(await client.say(chat, [{ type: 'text', text: 'Look' }, PICTURE, PICTURE]))).toBe('I see nothing.')
  expect(chats()).toHaveLength(3)
  // Each picture leaves a line in its place, and the result of the earlier call stays as text. The
  // model can thus still tell what it was shown and what was found.
  expect(chats()[2]!.text.match(/Here was a picture/g)).toHaveLength(2)
  expect(chats()[2]!.text).toContain('a.txt')
  // Another chat with the same model needs one request, not three: the lessons belong to the
  // model, not to the chat.
  await client.say(await chatWith('gemma'), [PICTURE])
  expect(chats()).toHaveLength(4)
  // The person has updated the server, and connects it once more.
  await client.request('connect_provider', { provider_id: OTHER, fields: { baseUrl: `${url}/v1` } })
  await client.say(await chatWith('gemma'), 'And now?')
  // The fifth request. Connecting once more has made the server forget the lessons, so tools are
  // offered again.
  expect(chats()[4]!.body.tools).toBeDefined()
})

test('a model that takes so many tools at most gets the companion’s own first, and knows that others are missing', async () => {
  const { client, chatWith, chats } = await connected(OTHER, '/v1', {
    '/models': listOf('any'),
    '/chat/completions': ({ body: { tools } }) =>
      tools.length > 40
        ? refusal(
            400,
            `Invalid 'tools': array too long. Expected an array with maximum length 40, but got ${tools.length}.`,
          )
        : says('Gladly.'),
  })
  const chat = await chatWith('any')
  // With the companion's own tools these are well over 40, so at least twenty of them have to be
  // left out.
  const tools = Array.from({ length: 60 }, (_, at) => ({ name: `a_tool_${at}`, description: '', parameters: {} }))
  await client.request('runtime_external_tools_update', { runtime: chat, tools })
  for (const text of ['Hello', 'Again']) expect(textOf(await client.say(chat, text))).toBe('Gladly.')
  // One refusal, the same question with 40 tools, and "Again" with 40 from the start.
  expect(chats()).toHaveLength(3)
  const { body, text } = chats().at(-1)!
  const names = body.tools.map((tool: Json) => (tool.function as Json).name)
  expect(names).toHaveLength(40)
  // The companion's own tools have to be among the forty. What room is left goes to the others,
  // and the last of the sixty is expected to be there.
  expect(names).toEqual(expect.arrayContaining(['Bash', 'memory_insert', 'a_tool_59']))
  expect(text).toContain('fewer tools than you have')
})

test.each([
  [400, "JSON schema conversion failed:\nPattern must start with '^' and end with '$'"],
  [500, 'Failed to initialize samplers: failed to parse grammar'],
  [
    400,
    "Invalid schema for function 'notes__find': In context=('properties', 'signature'), array schema missing items.",
  ],
  [400, 'Error rendering prompt with jinja template: "Cannot apply filter "string" to type: UndefinedValue".'],
  [400, 'json: cannot unmarshal array into Go struct field ToolFunction.tools.function.parameters.type of type string'],
])('one tool with a rule that its server can’t read (%s, %s) silences no companion', async (status, message) => {
  const { client, chatWith, chats } = await connected(OTHER, '/v1', {
    '/models': listOf('any'),
    '/chat/completions': ({ text }) => (text.includes('[a-f]') ? refusal(status, message) : says('Gladly.')),
  })
  const chat = await chatWith('any')
  // The pattern is what the played server stumbles over: it refuses any request that contains
  // `[a-f]`, with words that differ from case to case and don't name this tool.
  const parameters = { type: 'object', properties: { id: { type: 'string', pattern: '[a-f]' } } }
  await client.request('runtime_external_tools_update', { runtime: chat, tools: [{ name: 'a_note', parameters }] })
  for (const text of ['Hello', 'Again']) expect(textOf(await client.say(chat, text))).toBe('Gladly.')
  // A refusal, a second try without the rule, and "Again" without it from the start. The tool
  // itself is still offered: its name is in the last request, and only the pattern is gone.
  expect(chats()).toHaveLength(3)
  expect(chats().at(-1)!.text).toContain('a_note')
})

test.each([
  [400, 'image exceeds 5 MB maximum'],
  [500, 'Failed to process inputs: image: unknown format'],
])('a picture that is refused with %d ends neither the chat nor the seeing of others', async (status, why) => {
  const { client, chatWith, chats } = await connected('anthropic', null, {
    '/models': listOf('claude-sonnet-5-5'),
    '/messages': ({ text }) => (text.includes('HUGE') ? refusal(status, why) : messagesStream({ text: 'Ah.' })),
  })
  const chat = await chatWith('claude-sonnet-5-5')
  // `HUGE` takes two requests, one with the picture and one with a line in its place. `TINY` takes
  // one, in which the line for the first picture comes before the second picture itself. Had the
  // refusal been read as a model that can't see, `TINY` would be missing.
  for (const data of ['HUGE', 'TINY']) {
    expect(textOf(await client.say(chat, [{ ...PICTURE, source: { ...PICTURE.source, data } }]))).toBe('Ah.')
  }
  expect(chats().at(-1)!.text).toMatch(/Here was a picture.*TINY/)
  // It isn't sent again only to be refused again.
  expect(chats()).toHaveLength(3)
})

test.each([
  [1, 'At most 1 image(s) may be provided in one request.'],
  [1, 'vision model only supports a single image per message'],
  [2, 'Too many images provided. This model supports up to 2 images'],
  [2, 'Too much media: 0 document pages + 4 images > 2'],
])('a model that takes %i pictures sees those that it is asked about, not earlier ones: %s', async (most, why) => {
  // Each wording puts the limit in another place. In `0 document pages + 4 images > 2` it is the
  // figure behind the sign, and "a single image" has no figure at all.
  const { client, chatWith, chats } = await connected(OTHER, '/v1', {
    '/models': listOf('any'),
    '/completions': ({ text }) => (text.split('"image_url":').length - 1 > most ? refusal(400, why) : says('Ah.')),
  })
  const chat = await chatWith('any')
  const show = (...all: string[]) =>
    client.say(
      chat,
      all.map(data => ({ ...PICTURE, source: { ...PICTURE.source, data } })),
    )
  // Two earlier messages with a picture each. Where only one is allowed, the second of them
  // already meets the limit; where two are allowed, it is met with the next message, which brings
  // the count to four.
  for (const data of ['TINY', 'TINYTOO']) await show(data)
  expect(textOf(await show(...['MUCHLARGER', 'LARGEASWELL'].slice(0, most)))).toBe('Ah.')
  const { text } = chats().at(-1)!
  // The pictures of the newest message have to be all that is left, in their order. The names are
  // made of letters only, so `\w+` reads each of them whole.
  expect(text.match(/(?<=base64,)\w+/g)).toEqual(['MUCHLARGER', 'LARGEASWELL'].slice(0, most))
})

test('of many large screenshots Claude sees the one that it is asked about', async () => {
  // This refusal speaks of one picture's size, but it holds only for requests with many pictures.
  // The place that it names is that of an old one, and 2000 is a number of pixels, not of
  // pictures.
  const why =
    'messages.0.content.1.image.source.base64.data: At least one of the image dimensions exceed max allowed size for many-image requests: 2000 pixels'
  const { client, chatWith, chats } = await connected('anthropic', null, {
    '/models': listOf('claude-sonnet-5-5'),
    '/messages': ({ text }) =>
      text.split('"type":"image"').length > 21 ? refusal(400, why) : messagesStream({ text: 'Ah.' }),
  })
  const chat = await chatWith('claude-sonnet-5-5')
  const show = (...all: string[]) =>
    client.say(
      chat,
      all.map(data => ({ ...PICTURE, source: { ...PICTURE.source, data } })),
    )
  // Twenty pictures split the text into 21 parts, which is just allowed. `MUCHLARGER` is the
  // twenty-first picture and brings the refusal.
  await show(...Array.from({ length: 20 }, (_, index) => `SHOT${1000 + index}`))
  await show('MUCHLARGER')
  // The last of the twenty, 1000 + 19, has to be there along with the new one. Fewer pictures are
  // enough, so neither the new one nor all the old ones may be given up.
  expect(chats().at(-1)!.text).toMatch(/SHOT1019.*MUCHLARGER/)
})

test.each([
  ['that names another number each time', 3, (id: number) => `Too many images (request id: ${id})`],
  ['by a server that takes none', 2, () => 'At most 0 image(s) may be provided in one prompt.'],
])('a refusal of pictures %s ends', async (_, questions, why) => {
  // The number in the refusal grows with each request, from 1001 on, and could be mistaken for a
  // limit that is new each time. At 1020 the server gives in, so that a client that never stops
  // fails the count below instead of hanging the test.
  let id = 1_000
  const { client, chatWith, chats } = await connected(OTHER, '/v1', {
    '/models': listOf('any'),
    '/completions': ({ text }) => (text.includes('"image_url":') && id < 1_020 ? refusal(400, why(++id)) : says('Ah.')),
  })
  await client.say(await chatWith('any'), [PICTURE])
  expect(chats()).toHaveLength(questions)
})

test('a stop ends an answer that hangs, and the model knows afterwards how far it came', async () => {
  const hanging = { ...chunks(piece({ content: 'Once upon' })), end: 'never' as const }
  const routes = { '/models': listOf('any'), '/completions': inTurn(hanging, says('Gladly.')) }
  const { client, chatWith, chats } = await connected(OTHER, '/v1', routes)
  const chat = await chatWith('any')
  const turn = client.say(chat, 'A story')
  // The stop may come only after the words have been shown. Otherwise there might be nothing to
  // keep, and the check of the next request would depend on chance.
  await client.frame(({ delta }) => (delta as Json)?.content === 'Once upon')
  await client.request('abort', { runtime: chat })
  expect(await turn).toContainEqual(expect.objectContaining({ stop_reason: 'cancelled' }))
  await client.say(chat, 'Go on')
  // Behind the opening message and the question, the model finds its own words exactly as far as
  // they came, with no remark added to them.
  expect(chats()[1]!.body.messages[2]).toEqual({ role: 'assistant', content: 'Once upon' })
})

/**
 * Keeps the waits between the tries at a millisecond, so that the rows with four requests don't
 * slow the test.
 */
const AGAIN = { 'retry-after-ms': '1' }
/**
 * An error within an error: a provider behind the provider has answered, and its words are JSON in
 * a string. The inner message is the one that the person should read, not "Provider returned
 * error".
 */
const raw = JSON.stringify({ error: { code: 400, message: 'The seed is no number.' } })
/**
 * `kept` is the part of the answer that has to stay in the chat. `requests` is 1 where it isn't
 * given, as asking again wouldn't change a refusal; the two rows with 4 are failures of the
 * server, with one try and three more.
 */
const FAILURES: [model: string, reply: Reply, error: string, kept?: string | undefined, requests?: number][] = [
  [
    'any',
    chatStream([{ content: 'Once upon' }], 'length'),
    'The answer was cut off: any reached the length that it may write.',
    'Once upon',
  ],
  ['any', chatStream([], 'content_filter'), 'OpenAI stopped the answer with its content filter.'],
  [
    'any',
    refusal(429, 'You exceeded your current quota.', { code: 'insufficient_quota' }),
    'OpenAI has no credit or usage left for you: You exceeded your current quota.',
  ],
  [
    'any',
    refusal(401, `Incorrect API key provided: ${KEY}, or sk-proj-****abcd.`),
    'OpenAI refused the key: Incorrect API key provided: [key], or [key].',
  ],
  [
    'any',
    json([{ error: { code: 400, message: 'User location is not supported.' } }], 400),
    'OpenAI refused the request: User location is not supported.',
  ],
  [
    'any',
    refusal(400, 'Provider returned error', { metadata: { raw } }),
    'OpenAI refused the request: The seed is no number.',
  ],
  [
    'any',
    json({ message: { detail: [{ loc: ['body', 'tools', 0], msg: 'Field required' }] } }, 422),
    'OpenAI refused the request: Field required (tools.0).',
  ],
  [
    'any',
    chunks(piece({ content: 'So' }), { error: { message: 'Provider returned error', metadata: { raw } } }),
    'OpenAI could not finish its answer: The seed is no number.',
    'So',
  ],
  [
    'any',
    { status: 502, headers: AGAIN, body: '<html><title>Bad Gateway</title></html>' },
    'OpenAI failed: Bad Gateway.',
    undefined,
    4,
  ],
  ['any', json({ odd: {} }, 400), 'OpenAI refused the request (status 400).'],
  [
    'gpt-6-sol',
    responsesStream({ text: 'Once upon', end: 'max_output_tokens' }),
    'The answer was cut off: gpt-6-sol reached the length that it may write.',
    'Once upon',
  ],
  ['gpt-6-sol', responsesStream({ end: 'content_filter' }), 'OpenAI stopped the answer with its content filter.'],
  [
    'claude',
    messagesStream({ text: 'Well', end: 'refusal' }),
    'Claude API stopped the answer with its content filter: The model refused to complete the request.',
    'Well',
  ],
  [
    'claude',
    refusal(400, 'You have reached your specified API usage limits.'),
    'Claude API has no credit or usage left for you: You have reached your specified API usage limits.',
  ],
  [
    'claude',
    refusal(404, 'model: claude-3-opus'),
    'Claude API refused the request: it has no model “claude-3-opus”. Choose another.',
  ],
  [
    'claude',
    json({ type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } }, 529, AGAIN),
    'Claude API failed: Overloaded.',
    undefined,
    4,
  ],
]

test('what goes wrong is said in one sentence, and what was read of the answer stays', async () => {
  // Read anew with each request, so one server and one chat can go through all the failures in
  // turn.
  let reply!: Reply
  const answer = () => reply
  const routes = {
    '/models': listOf('any', 'gpt-6-sol'),
    '/completions': answer,
    '/responses': answer,
    '/messages': answer,
  }
  const { client, chats } = await connected('openai', null, routes)
  await client.request('connect_provider', { provider_id: 'anthropic', fields: { apiKey: KEY } })
  const chat = await client.newChat()
  // `any` is asked through chat completions and `gpt-6-sol` through `/responses`, both at OpenAI,
  // while `claude` is taken to the other provider. The same kind of failure is thus met in each
  // interface.
  for (const [model, played, error, kept, requests = 1] of FAILURES) {
    reply = played
    await client.open(chat, {
      execution_settings: { model: `${model === 'claude' ? 'anthropic' : 'openai'}/${model}` },
    })
    const before = chats().length
    const frames = await client.say(chat, 'Hello')
    // A soft check lets the rows that follow run too, so one run shows each sentence that is
    // wrong.
    expect.soft(frames.at(-1)).toMatchObject({ success: false, error, error_detail: error })
    // Each request after the first is announced by a retry: 4 requests go with 3 of them, and a
    // single one with none.
    expect.soft([chats().length - before, deltasOf(frames, 'retry').length], error).toEqual([requests, requests - 1])
    expect.soft(deltasOf(frames, 'tool_call_message')).toEqual([])
    // The two newest entries: what was read, and then the remark that it is incomplete.
    const listed = (await client.history(chat)).slice(-2).map(({ content }: Json) => content)
    if (kept) expect.soft(listed).toEqual([kept, INCOMPLETE])
  }
})

/** A call whose second half never comes. */
const HALF_CALL = [
  { type: 'message_start', message: { id: 'msg_1', role: 'assistant', usage: {} } },
  {
    type: 'content_block_start',
    index: 0,
    content_block: { type: 'tool_use', id: 'toolu_half', name: 'Bash', input: {} },
  },
  {
    type: 'content_block_delta',
    index: 0,
    delta: { type: 'input_json_delta', partial_json: '{"command":"echo half > made' },
  },
]
/**
 * The answer says that it ends for the sake of a tool, but nothing has closed the block of the
 * call. The stop reason alone is therefore no proof that the call is whole.
 */
const ITS_END = [
  { type: 'message_delta', delta: { stop_reason: 'tool_use' }, usage: { output_tokens: 20 } },
  { type: 'message_stop' },
]

test.each([
  ['never ends', events([...HALF_CALL, ...ITS_END])],
  [
    'gives way to another answer',
    events([...HALF_CALL, ...HALF_CALL, { type: 'content_block_stop', index: 0 }, ...ITS_END]),
  ],
])('a call that %s isn’t run', async (_, broken) => {
  const routes = { '/models': listOf('any'), '/messages': inTurn(broken, messagesStream({ text: 'Whole.' })) }
  const { client, server } = await connected('anthropic', '/v1', routes)
  // Nothing asks for permission in this mode, and the folder is the one that is looked through at
  // the end. If the half command were run, `echo half > made` would leave a file there.
  const settings = { mode: 'unrestricted', cwd: server.home, execution_settings: { model: 'anthropic/any' } }
  const chat = await client.newChat(settings)
  const frames = await client.say(chat, 'Hello')
  // The broken answer is asked for once more, and no call may be shown from it, not even for a
  // moment.
  expect(deltasOf(frames, 'retry')).toHaveLength(1)
  expect(deltasOf(frames, 'tool_call_message')).toEqual([])
  expect(textOf(frames)).toBe('Whole.')
  expect(readdirSync(server.home)).not.toContain('made')
})

/**
 * The arguments break off within a string, so they are no valid JSON, but the path can already be
 * read from them.
 */
const begun = { index: 0, id: 'a', function: { name: 'Write', arguments: '{"file_path":"long.txt","content":"Once' } }
const echo = { tool_calls: [{ index: 0, function: { arguments: ' and again' } }] }

test.each([
  [
    'reaches its length',
    chatStream([{ tool_calls: [begun] }], 'length'),
    'The answer was cut off: any reached the length that it may write.',
  ],
  [
    'has no end',
    chatStream([{ tool_calls: [begun] }, ...Array(6_000).fill(echo)]),
    'any went on saying the same, and was stopped.',
  ],
])('a model sees which call %s, and a chat doesn’t go on for ever with such calls', async (_, long, error) => {
  // The first two replies belong to "Write it". From "Again" on the last one is given for every
  // request: three broken calls, and the turn ends. That makes the five requests below.
  const routes = { '/models': listOf('any'), '/completions': inTurn(long, says('In parts, then.'), long) }
  const { client, chatWith, chats } = await connected(OTHER, '/v1', routes)
  const chat = await chatWith('any')
  expect(textOf(await client.say(chat, 'Write it'))).toBe('In parts, then.')
  // The model gets its call back with as much of the arguments as could be read, and a result
  // which says that nothing was done. Without the two it couldn't know why the file is missing, or
  // that a shorter call might work.
  const [call, result] = chats()[1]!.body.messages.slice(-2)
  expect(call.tool_calls[0].function.arguments).toContain('long.txt')
  expect(result.content).toMatch(/^Nothing was done/)
  expect((await client.say(chat, 'Again')).at(-1)).toMatchObject({ success: false, error })
  expect(chats()).toHaveLength(5)
})

test('a refusal in a field of its own is what the companion says', async () => {
  // These pieces have no `content` at all. Read by that field alone, the answer would seem empty.
  const refusing = chatStream([{ refusal: 'I can’t help' }, { refusal: ' with that.' }])
  const { client, chatWith } = await connected(OTHER, '/v1', {
    '/models': listOf('any'),
    '/completions': () => refusing,
  })
  expect(textOf(await client.say(await chatWith('any'), 'Hello'))).toBe('I can’t help with that.')
})

/**
 * The answer has begun by then, so no status can report the fault. It arrives as one more event in
 * the stream, behind words that were already shown.
 */
const inTheMiddle = (error: Json) => chunks(piece({ content: 'Half' }), { error })

test.each([
  ['is cut', OTHER, { ...chunks(piece({ content: 'Half' })), end: 'cut' as const }, says('Whole.')],
  ['ends without an end', OTHER, chunks(piece({ content: 'Half' })), says('Whole.')],
  [
    'meets an overload',
    'anthropic',
    events([{ type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } }]),
    messagesStream({ text: 'Whole.' }),
  ],
  ['meets a server’s fault', OTHER, inTheMiddle({ message: 'Sorry.', type: 'server_error' }), says('Whole.')],
  ['meets a fault on its way', OTHER, inTheMiddle({ message: 'Provider returned error', code: 502 }), says('Whole.')],
  ['ends with an error', OTHER, chatStream([{ content: 'Half' }], 'error'), says('Whole.')],
])('an answer that %s is asked for again where the person sees it', async (_, id, broken, whole) => {
  // One queue serves both interfaces: whichever is asked, the first request gets the broken answer
  // and the second the whole one.
  const answer = inTurn(broken, whole)
  const { client, chatWith } = await connected(id, '/v1', {
    '/models': listOf('any'),
    '/completions': answer,
    '/messages': answer,
  })
  const chat = await chatWith('any')
  expect(deltasOf(await client.say(chat, 'Hello'), 'retry')).toHaveLength(1)
  // The half that was shown before the retry is not stored, or the chat would hold the beginning
  // twice.
  expect((await client.history(chat)).map(({ content }: Json) => content)).toEqual(['Hello', 'Whole.'])
})

test.each([
  ['is refused', refusal(402, 'No credit.')],
  ['is empty', says('')],
])('what was read of an answer that broke off stays when the next %s', async (_, next) => {
  // The connection is cut after "Half", which leads to a second request. That one brings nothing
  // better, so the half is all there is.
  const half = { ...chunks(piece({ content: 'Half' })), end: 'cut' as const }
  const answer = inTurn(half, next)
  const { client, chatWith } = await connected(OTHER, '/v1', { '/models': listOf('any'), '/completions': answer })
  const chat = await chatWith('any')
  const frames = await client.say(chat, 'Hello')
  // With the retry, clients have dropped it.
  const retry = frames.findIndex(({ delta }) => (delta as Json)?.message_type === 'retry')
  // Only what comes behind the retry counts, so the half has to be sent a second time. A client
  // would otherwise show less than the history holds.
  expect(textOf(frames.slice(retry))).toContain('Half')
  expect((await client.history(chat)).map(({ content }: Json) => content)).toEqual([
    'Hello',
    'Half',
    expect.stringContaining('is incomplete'),
  ])
})

test('a server that still loads its model is waited for, in words that say so', async () => {
  const loading = { status: 503, body: '{"error":{"code":503,"message":"Loading model","type":"unavailable_error"}}' }
  // Three replies in two wordings, with the statuses 503 and 400, all mean that the model isn't
  // ready yet.
  const answers = inTurn(loading, loading, json({ error: 'Model unloaded.' }, 400), says('Here.'))
  const routes = { '/models': listOf('any'), '/completions': answers }
  const { client, chatWith, chats } = await connected('llama-cpp', '/v1', routes)
  const frames = await client.say(await chatWith('any'), 'Hello')
  expect(textOf(frames)).toBe('Here.')
  expect(chats()).toHaveLength(4)
  // Three waits lead to one notice, as the person needs to hear of the loading only once.
  expect(deltasOf(frames, 'retry')).toMatchObject([{ activity: 'Loading the model' }])
})

test.each([
  ['ollama', 'SENDING_API_REQUEST'],
  ['lmstudio', 'PROCESSING_API_RESPONSE'],
])('%s loads its model in silence, and the chat says so', async (id, status) => {
  // The state of the played server. The first load takes 2.5 seconds, and later replies come at
  // once until a crash sets `isLoaded` back. Both kinds of list, `loaded_instances` and `/api/ps`,
  // are drawn from the same flag, so a client that looks sees what is true at that moment.
  let isLoaded = false
  let crashes = false
  const load = async (reply: Reply) => {
    if (!isLoaded) await wait(2_500)
    isLoaded = true
    return reply
  }
  const instances = () => (isLoaded ? [{ id: 'any', config: { context_length: 32_768 } }] : [])
  const { client, chatWith } = await connected(id, '', {
    '/api/v1/models': () => json({ models: [{ key: 'any', type: 'llm', loaded_instances: instances() }] }),
    '/v1/models': listOf('any'),
    '/api/show': () => json({ capabilities: ['completion'] }),
    '/api/ps': () => json({ models: isLoaded ? [{ name: 'any:latest', context_length: 32_768 }] : [] }),
    '/api/generate': () => load(json({ done: true })),
    '/completions'() {
      if (!crashes) return load(says('Here.'))
      // The crash happens once: both flags are cleared before the refusal goes out, so the next
      // request loads the model again and is answered.
      crashes = isLoaded = false
      return json({ error: 'Model has unloaded or crashed.' }, 400)
    },
  })
  const chat = await chatWith('any')
  const frames = await client.say(chat, 'Hello')
  const told = frames.findIndex(({ delta }) => (delta as Json)?.activity === 'Loading the model')
  expect(told).toBeGreaterThan(0)
  // The notice has to give way to the status that fits. One server has loaded its model before the
  // question is sent, so sending comes next; the other loads it with the question, and what
  // follows is the reading of its answer.
  const [next] = frames.slice(told).filter(({ type }) => type === 'update_loop_status')
  expect(next).toMatchObject({ loop_status: { status } })
  expect(textOf(frames)).toBe('Here.')
  // The model is loaded by now, so nothing is announced.
  expect(deltasOf(await client.say(chat, 'And now?'), 'retry')).toEqual([])
  crashes = true
  const retries = deltasOf(await client.say(chat, 'Once more'), 'retry')
  // First the crash is told, and then the loading that asking again brings with it.
  expect(retries).toMatchObject([{ message: expect.stringContaining('crashed') }, { activity: 'Loading the model' }])
})

test('a model that LM Studio has to load waits for the answer of another, which would be ended for it', async () => {
  const models = ['one', 'other']
  let loaded = ''
  // Ends the answer that is under way. It does nothing before the first request, and nothing more
  // once an answer has been given.
  let unload = () => {}
  const asked: string[] = []
  const rows = () =>
    models.map(key => ({
      key,
      type: 'llm',
      loaded_instances: key === loaded ? [{ config: { context_length: 32_768 } }] : [],
    }))
  const { client, chatWith } = await connected('lmstudio', '', {
    '/api/v1/models': () => json({ models: rows() }),
    '/v1/models': listOf(...models),
    '/completions': async ({ body: { model } }) => {
      asked.push(model)
      // The order matters: the former answer is ended before this request puts its own `unload` in
      // place. Whichever comes first then decides, the refusal or the answer after a second.
      unload()
      loaded = model
      const unloaded = new Promise<Reply>(resolve => {
        unload = () => resolve(json({ error: 'Model unloaded.' }, 400))
      })
      return await Promise.race([unloaded, wait(1_000, says(`Here is ${model}.`))])
    },
  })
  const [one, other] = [await chatWith('one'), await chatWith('other')]
  const first = client.say(one, 'Hello')
  // The first question has to be at the server before the second is put, or `other` might be asked
  // first and have nothing to wait for.
  await expect.poll(() => asked).toEqual(['one'])
  const [, frames] = await Promise.all([first, client.say(other, 'Hello')])
  // Each model is asked once. If `other` hadn't waited, `one` would have been unloaded and asked a
  // second time, and its name would be here twice.
  expect(asked).toEqual(models)
  expect(deltasOf(frames, 'retry')).toMatchObject([{ activity: 'Waiting for the model' }])
})

test('thoughts without a beginning and calls that were written as text are what they are', async () => {
  const call = '<tool_call>{"name": "LS", "arguments": {"path": "."}}</tool_call>'
  const routes = {
    '/models': listOf('any'),
    '/completions': inTurn(
      says(`I should look. </think>${call}`),
      says('So. </think>Two files.'),
      chatStream([{ content: 'Let me think' }], 'length'),
      says('No thought.'),
    ),
  }
  const { client, chatWith } = await connected('llama-cpp', '/v1', routes)
  const chat = await chatWith('any')
  const frames = await client.say(chat, 'What is here?')
  // Until `</think>` arrives, the first words look like an answer and are shown as one. A retry
  // takes them back, and they come again as a thought. Both thoughts are found behind the last
  // retry, so the second answer needed none: by then it was known that this model leaves out the
  // beginning.
  const shown = frames.slice(frames.findLastIndex(({ delta }) => (delta as Json)?.message_type === 'retry'))
  expect([textOf(shown, 'reasoning_message'), textOf(shown)]).toEqual(['I should look.So. ', 'Two files.'])
  const kinds = async () => (await client.history(chat)).map(({ message_type }: Json) => message_type)
  const first = ['user_message', 'reasoning_message', 'tool_call_message', 'tool_return_message']
  // The call was written as text, and still has to be stored as a call with its result, not as
  // words of the answer.
  expect(await kinds()).toEqual([...first, 'reasoning_message', 'assistant_message'])
  // Cut off by its length before any `</think>`, this text can only be a thought, so no answer is
  // shown.
  expect(textOf(await client.say(chat, 'Are you sure?'))).toBe('')
  await client.say(chat, 'Thanks')
  // "No thought." has no closing tag either, but it ended by itself, so it counts as the answer.
  expect((await kinds()).slice(-2)).toEqual(['user_message', 'assistant_message'])
  expect((await client.history(chat)).find(({ reasoning }: Json) => reasoning === 'Let me think')).toBeDefined()
})
