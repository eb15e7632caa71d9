/*
 * Checks listing from a client's side: a played provider answers at the given routes, a client
 * connects to it, and what it lists is compared as lines of name, size and efforts. An answer
 * passes through the reading of rows, the corrections for local servers and the sorting before it
 * becomes such a line. Several tests keep a variable that the routes read at each request, so the
 * server changes between two looks. There the order of the steps matters, because a provider keeps
 * its last list and the next look builds on it.
 */
import { expect, test } from 'vitest'
import type { Json } from '../../protocol/frames.ts'
import { textOf } from '../../server.fixture.ts'
import { connected, KEY, listed, listOf, type Routes } from '../fixture/played-provider.ts'
import { json, refusal, says } from '../fixture/wire-formats.ts'

/**
 * `completion` is in dollars for a million tokens, while the row carries dollars for one token as
 * a string: 10 becomes "0.00001", which `factsIn` multiplies back to 10. `more` is spread last, so
 * a case can replace the tools or add an architecture.
 */
const routed = (id: string, completion: number, more = {}) => ({
  id,
  context_length: 200_000,
  pricing: { completion: String(completion / 1e6) },
  supported_parameters: ['tools'],
  ...more,
})

/**
 * Each case holds a provider, its address, its routes and the lines expected in order. Models
 * missing from the last part are the ones to be dropped: `tts-1` by its name, `some/painter`
 * because it puts out no text, `bge-m3` because Ollama shows no completion, `flux` by its type.
 * For Ollama, `qwen3:8b` has the size it is loaded with, `own` the 16384 of its `num_ctx`, and
 * `gemma:2b` falls to 4096, although it could take 131072. The llama.cpp path has "image" in a
 * folder, which must not count as part of the model's name.
 */
const LISTS: [string, string | null, Routes, string[]][] = [
  [
    'openai',
    null,
    {
      '/v1/models': listOf(
        'gpt-4-0613',
        'davinci-002',
        'gpt-3.5-turbo-instruct',
        'gpt-6.3-astra',
        'tts-1',
        'gpt-6-luna',
        'gpt-6.2-sol',
        'gpt-4.1-2025-04-14',
      ),
    },
    [
      'gpt-6.2-sol 272000 low medium* high xhigh',
      'gpt-6.3-astra 272000 low medium* high xhigh',
      'gpt-6-luna 272000 none low medium* high xhigh',
      'gpt-4.1-2025-04-14 1047576',
      'gpt-4-0613 8192',
    ],
  ],
  [
    'anthropic',
    null,
    {
      '/v1/models': listOf('claude-fable-5-2', 'claude-haiku-4-5', 'claude-sonnet-5-5', {
        id: 'claude-next',
        max_input_tokens: 2e6,
      }),
    },
    [
      'claude-sonnet-5-5 1000000 low medium* high xhigh',
      'claude-haiku-4-5 200000 none minimal low medium* high',
      'claude-fable-5-2 1000000 low medium* high xhigh',
      'claude-next 2000000',
    ],
  ],
  [
    'openrouter',
    null,
    {
      '/api/v1/models': listOf(
        routed('some/story-9', 10, { supported_parameters: [] }),
        routed('some/painter', 10, { architecture: { output_modalities: ['image'] } }),
        routed('some/llama-8b-instruct', 0.1),
        routed('anthropic/claude-sonnet-5.5', 10),
      ),
    },
    [
      'anthropic/claude-sonnet-5.5 200000 low medium* high xhigh',
      'some/llama-8b-instruct 200000',
      'some/story-9 200000',
    ],
  ],
  [
    'ollama',
    '',
    {
      '/v1/models': listOf('gemma:2b', 'bge-m3:latest', 'qwen3:8b', 'own:latest'),
      '/api/ps': () => json({ models: [{ name: 'qwen3:8b', context_length: 32_768 }] }),
      '/api/show': ({ body }) =>
        json(
          {
            'gemma:2b': { capabilities: ['completion'], model_info: { 'gemma.context_length': 131_072 } },
            'bge-m3:latest': { capabilities: ['embedding'] },
            'qwen3:8b': { capabilities: ['completion', 'tools', 'thinking'] },
            'own:latest': { capabilities: ['completion', 'tools'], parameters: 'stop "<end>"\nnum_ctx     16384' },
          }[body.model as string],
        ),
    },
    ['qwen3:8b 32768 none medium*', 'own:latest 16384', 'gemma:2b 4096'],
  ],
  [
    'lmstudio',
    '/v1',
    {
      '/api/v1/models': () =>
        json({
          models: [
            { key: 'resting', type: 'llm', max_context_length: 32_768, loaded_instances: [] },
            { key: 'nomic', type: 'embedding' },
            {
              key: 'loaded',
              type: 'llm',
              max_context_length: 131_072,
              loaded_instances: [{ config: { context_length: 8_192 } }],
            },
          ],
        }),
      '/v1/models': listOf('resting', 'nomic', 'loaded'),
    },
    ['loaded 8192', 'resting 32768'],
  ],
  [
    'llama-cpp',
    '',
    { '/v1/models': listOf({ id: '/home/ana/ai-images/own.gguf', meta: { n_ctx: 16_384, n_ctx_train: 131_072 } }) },
    ['/home/ana/ai-images/own.gguf 16384'],
  ],
  [
    'openai-compatible',
    'https://api.together.xyz',
    {
      '/v1/models': () =>
        json([
          { id: 'flux', type: 'image' },
          { id: 'llama', type: 'chat', context_length: 8_192 },
        ]),
    },
    ['llama 8192'],
  ],
]

// `toEqual` compares the order too, so a change to the sorting fails here even when the same
// models are listed.
test.each(LISTS)(
  '%s lists what chats, with true sizes and efforts, the best choice first',
  async (id, address, routes, models) => {
    const { client } = await connected(id, address, routes)
    expect(await listed(client)).toEqual(models)
  },
)

test('a server that is started later is listed at the next look, and answers where its list was found', async () => {
  let isUp = false
  const { client, chatWith, chats } = await connected('openai-compatible', '/api', {
    '/api/models': () => (isUp ? listOf('late')() : refusal(503, 'Loading')),
    '/api/chat/completions': () => says('Here.'),
  })
  // A 503 gives no rows, so nothing is kept. With no models the list never counts as fresh, and
  // the next look asks again without being forced.
  expect(await listed(client)).toEqual([])
  isUp = true
  expect(await listed(client)).toEqual(['late 128000'])
  isUp = false
  // The refusal doesn't empty the list: only an answer with rows replaces what is kept. 128000 is
  // the assumed size, as the row tells none.
  expect(await listed(client, true)).toEqual(['late 128000'])
  expect(textOf(await client.say(await chatWith('late'), 'Hello'))).toBe('Here.')
  expect(chats()).toHaveLength(1)
})

test('a server without a model isn’t connected, and a model without tools is listed as one', async () => {
  // Filled later by `push`; the route reads it at each request, so it has to stay the same array.
  const models: object[] = []
  // While there are no models the route gives null for `data`, as Ollama does. Together with
  // `object: 'list'` that is read as an empty list and not as a missing one, which leads to the
  // advice to pull a model.
  const routes: Routes = {
    '/v1/models': () => json({ object: 'list', data: models.length > 0 ? models : null }),
    '/api/ps': () => json({ models: [] }),
    '/api/show': () => json({ capabilities: ['completion'] }),
  }
  const { client, url } = await connected('llama-cpp', '/v1', routes)
  const connect = () => client.ask('connect_provider', { provider_id: 'ollama', fields: { baseUrl: url } })
  expect(await connect()).toMatchObject({ success: false, error: expect.stringContaining('ollama pull') })
  const { providers } = await client.request('list_connect_providers', { target: 'local' })
  expect(providers.find(({ id }: { id: string }) => id === 'ollama').connected_providers).toEqual([])
  models.push({ id: 'gemma:2b' }, { id: '/models/own.gguf' })
  expect(await connect()).toMatchObject({ success: true })
  const { entries } = await client.request('list_models', { force: true })
  const labelOf = (model: string) => entries.find(({ handle }: { handle: string }) => handle === model).label
  // Ollama's capabilities lack "tools", which makes `tools` false. For llama.cpp nobody tells, so
  // it stays undefined and its label has no such remark.
  expect(labelOf('ollama/gemma:2b')).toBe('gemma:2b (no tools)')
  // The handle has two slashes because the id is itself a path that begins with one.
  expect(labelOf('llama-cpp//models/own.gguf')).toBe('own')
})

test('a model server that refuses the key, or has no list of models, isn’t connected, and says so', async () => {
  // Refusals of a key come in several forms: 401, a 400 or 403 whose text speaks of a key or of
  // authentication, or LiteLLM's `no_db_connection`. The page answers 200 without JSON and the
  // lost address 404, which both mean that no list is there.
  const { client, url } = await connected('openai-compatible', '', {
    '/google/v1/models': () => json([{ error: { code: 400, message: 'API key not valid.' } }], 400),
    '/litellm/v1/models': () => refusal(400, 'No connected db.', { type: 'no_db_connection' }),
    '/fastapi/v1/models': () => json({ detail: 'Not authenticated' }, 403),
    '/page/v1/models': () => ({ body: '<!doctype html><title>Fast models</title>' }),
    '/lost/v1/models': () => refusal(404, 'Unknown request URL'),
    '/lost/models': () => refusal(404, 'Unknown request URL'),
    '/v1/models': ({ headers }) =>
      headers.authorization === `Bearer ${KEY}` ? listOf('qwen')() : refusal(401, 'Invalid API Key'),
  })
  const connect = (apiKey: string, baseUrl = url, provider_id = 'openai-compatible') =>
    client.ask('connect_provider', { provider_id, fields: { baseUrl, apiKey } })
  // The same refusal reads differently by what was typed: a wrong key was refused, an empty one is
  // asked for. Curly quotes lie outside the characters that an HTTP header can carry.
  for (const [apiKey, address, error] of [
    ['wrong', url, 'The model server refused that key'],
    ['wrong', 'https://api.groq.com/openai/v1', 'refused that key'],
    ['wrong', `${url}/google`, 'refused that key'],
    ['wrong', `${url}/litellm`, 'refused that key'],
    ['', `${url}/fastapi`, 'asks for a key'],
    ['“quoted”', url, 'characters that no key has'],
    [KEY, `${url}/page`, 'has no list of models at'],
    [KEY, `${url}/lost`, 'has no list of models at'],
  ] as const) {
    expect(await connect(apiKey, address)).toMatchObject({ error: expect.stringContaining(error) })
  }
  // A vendor's form takes the address of a server of one's own, too.
  for (const address of ['', url]) {
    expect(await connect('wrong', address, 'openai')).toMatchObject({
      error: expect.stringContaining('OpenAI refused that key'),
    })
  }
  // None of the failed attempts has replaced the connection made at the start with the right key.
  expect(await listed(client, true)).toEqual(['qwen 128000'])
  await client.request('disconnect_provider', { provider_id: 'openai-compatible' })
  expect(await connect('')).toMatchObject({ error: 'The model server asks for a key.' })
  const atHome = { provider_id: 'llama-cpp', fields: { baseUrl: url } }
  const where = expect.stringContaining('“Other model server”')
  // The llama.cpp form is given no key here, so the error has to name the form where a server with
  // a key can be connected.
  expect(await client.ask('connect_provider', atHome)).toMatchObject({ error: where })
})

// The sizes follow the order in `asLmStudioRuns`: what is loaded now, then what was listed before,
// then the most it can take. The second round, with 8192, shows that a newly loaded size wins over
// the remembered 4096.
test('a model that LM Studio has unloaded keeps the size with which it ran', async () => {
  let loaded_instances: Json[] = []
  const { client } = await connected('lmstudio', '', {
    '/api/v1/models': () =>
      json({ models: [{ key: 'any', type: 'llm', max_context_length: 131_072, loaded_instances }] }),
    '/v1/models': listOf('any'),
  })
  const sizes = [await listed(client)]
  for (const context_length of [4_096, 8_192]) {
    loaded_instances = [{ config: { context_length } }]
    sizes.push(await listed(client, true))
    loaded_instances = []
    sizes.push(await listed(client, true))
  }
  expect(sizes.flat()).toEqual(['any 131072', 'any 4096', 'any 4096', 'any 8192', 'any 8192'])
})

// The 401 counts as "may not list" only because its text has "Missing scopes"; a 403 does so
// whatever it says. That is decided before the key could be marked as refused, and the names then
// come from the library's catalogue, so no exact list is expected.
test('a key of OpenAI that may chat and not list has the models that are known', async () => {
  const said = 'You have insufficient permissions for this operation. Missing scopes: api.model.read.'
  for (const status of [401, 403]) {
    const { client } = await connected('openai', null, { '/models': () => refusal(status, said) })
    expect(await listed(client)).not.toEqual([])
  }
})

test('a server is found by the address of a request to it or of its own page, and not where it answers anything else', async () => {
  // The wrong address answers 200 with an error in its JSON. A good status alone therefore proves
  // nothing: without rows it counts as a place that has no list.
  const { client, url } = await connected('lmstudio', '/v1/chat/completions', {
    '/v1/models': listOf('qwen'),
    '/chat/models': () => json({ error: 'Unexpected endpoint or method. Returning 200 anyway' }),
  })
  expect(await listed(client)).toEqual(['qwen 128000'])
  const wrong = { provider_id: 'lmstudio', fields: { baseUrl: `${url}/v1/chat` } }
  expect(await client.ask('connect_provider', wrong)).toMatchObject({
    success: false,
    error: expect.stringContaining('has no list of models at'),
  })
  expect(await listed(client)).toEqual(['qwen 128000'])
  const page = { provider_id: 'llama-cpp', fields: { baseUrl: `${url}/#/chat/7` } }
  expect(await client.ask('connect_provider', page)).toMatchObject({ success: true })
  // One server is now connected under two providers, and each lists its model for itself.
  expect(await listed(client)).toEqual(['qwen 128000', 'qwen 128000'])
})
