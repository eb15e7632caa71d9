/*
 * Runs a real `TestServer` against a played model server and checks both ends: the frames that the
 * client gets, and the requests that the model server was sent. Each test queues the replies
 * first, connects the provider, opens a chat and speaks in it, and only then reads `asked()`. One
 * turn can use up several replies, because a retry and the round after a tool call are requests of
 * their own, so the order of the replies is part of each test.
 */
import { expect, test } from 'vitest'
import type { Json } from '../protocol/frames.ts'
import { TestServer, textOf } from '../server.fixture.ts'
import { inTurn, listOf, playProvider } from './fixture/played-provider.ts'
import { json, piece, type Reply, chunks as stream } from './fixture/wire-formats.ts'

/** A model server that answers the chats as told, in order; the last answer stays. */
async function modelServer(answers: Reply[]) {
  // The list also names an embedding model, which the first test expects to be missing among the
  // handles.
  const { url, chats } = await playProvider({
    '/v1/models': listOf({ id: 'small', context_length: 9_000 }, 'text-embedding'),
    '/v1/chat/completions': inTurn(...answers),
  })
  // `asked` is a function, so it has to be called after the turn whose requests are wanted.
  return { asked: chats, baseUrl: `${url}/v1` }
}

test('a model server streams, calls tools, sees images and is tried again', async () => {
  // One streamed piece of a tool call. Later pieces carry no id and no name, so only `index` ties
  // them to the first.
  const call = (index: number, id: string | undefined, name: string | undefined, text: string) =>
    piece({ tool_calls: [{ index, id, function: { name, arguments: text } }] })
  // All three replies belong to a single turn: a refusal that is to be tried again after a second,
  // a tool call whose arguments are split in the middle of a word, and the closing text.
  const { asked, baseUrl } = await modelServer([
    json({ error: { message: 'Busy' } }, 503, { 'retry-after': '1' }),
    stream(
      piece({ reasoning_content: 'A list would help.' }),
      call(0, 'call_1', 'LS', '{"pa'),
      call(0, undefined, undefined, 'th":"."}'),
      piece({}, 'tool_calls'),
      { choices: [], usage: { prompt_tokens: 100, completion_tokens: 7 } },
    ),
    stream(piece({ content: 'Two ' }), piece({ content: 'files.' }), piece({}, 'stop')),
  ])
  const server = await TestServer.start()
  const client = await server.connect()
  // The slash at the end is on purpose: the address must work with it as well.
  const fields = { baseUrl: `${baseUrl}/`, apiKey: 'secret-key' }
  const { providers } = await client.request('connect_provider', {
    target: 'local',
    provider_id: 'openai-compatible',
    fields,
  })
  // The key goes in through this request, but must not come back in its answer.
  expect(JSON.stringify(providers)).not.toContain('secret-key')

  // Right after connecting, the connections are still settling, which shows as an empty
  // `available_handles`. The field disappears once they have settled, so the poll waits for
  // `undefined`.
  const settling = await client.request('list_models', { force: true })
  expect(settling.available_handles).toEqual([])
  const handles = settling.entries.map(({ handle }: Json) => handle)
  expect(handles).toEqual(['openai-compatible/small', 'built-in/companion'])
  await expect
    .poll(async () => (await client.request('list_models', { force: false })).available_handles)
    .toBeUndefined()

  const chat = await client.newChat({ execution_settings: { model: 'openai-compatible/small' } })
  const image = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'iVBORw0K' } }
  const frames = await client.say(chat, [{ type: 'text', text: 'What is here?' }, image])
  expect(textOf(frames)).toBe('Two files.')
  expect(frames.some(({ delta }) => (delta as Json)?.message_type === 'retry')).toBe(true)
  const usage = frames.find(({ delta }) => (delta as Json)?.message_type === 'usage_statistics')!.delta
  // The context is the sum of both counts: 100 + 7 = 107.
  expect(usage).toMatchObject({ context_tokens: 107, prompt_tokens: 100, completion_tokens: 7 })

  // The last request is the one after the tool has run, so it holds the call and its result as
  // well as the question.
  const { body, headers } = asked().at(-1)!
  expect(headers.authorization).toBe('Bearer secret-key')
  const messages = body.messages as Json[]
  expect(messages.map(({ role }) => role)).toEqual(['system', 'user', 'assistant', 'tool'])
  expect(messages[1]!.content).toContainEqual({
    type: 'image_url',
    image_url: { url: 'data:image/png;base64,iVBORw0K' },
  })
  // The two halves `{"pa` and `th":"."}` come back as one argument text. The id is compared with
  // that of the tool message, as the pair has to match whatever the id is.
  expect(messages[2]!.tool_calls).toEqual([
    { id: messages[3]!.tool_call_id, type: 'function', function: { name: 'LS', arguments: '{"path":"."}' } },
  ])

  // The chat still names the model after its provider is gone, so the turn has to end with an
  // error that says so.
  await client.request('disconnect_provider', { target: 'local', provider_id: 'openai-compatible' })
  expect((await client.say(chat, 'And now?')).at(-1)).toMatchObject({
    success: false,
    error: expect.stringContaining('isn’t connected'),
  })
})

test('a conversation with instructions of its own has those alone, and every call an id of its own', async () => {
  // Used for two replies in a row, so both calls arrive with the id `call_0`.
  const look = stream(
    piece({ tool_calls: [{ index: 0, id: 'call_0', function: { name: 'LS', arguments: '{}' } }] }),
    piece({}, 'tool_calls'),
  )
  const { asked, baseUrl } = await modelServer([look, look, stream(piece({ content: 'Done.' }, 'stop'))])
  const client = await (await TestServer.start()).connect()
  await client.request('connect_provider', { target: 'local', provider_id: 'openai-compatible', fields: { baseUrl } })
  const { agent_id } = await client.newChat()
  const body = { agent_id, system: 'Look twice.', model: 'openai-compatible/small' }
  const { conversation } = await client.request('conversation_create', { body })
  // The effort is set for the chat, yet the request for `small` must not name it.
  const execution_settings = { reasoning_effort: 'high' }
  const chat = await client.open({ agent_id, conversation_id: conversation.id }, { execution_settings })
  expect(textOf(await client.say(chat, 'Go'))).toBe('Done.')
  expect((asked()[0]!.body.messages as Json[])[0]).toEqual({ role: 'system', content: 'Look twice.' })
  expect(asked()[0]!.body).not.toHaveProperty('reasoning_effort')
  // The history holds both calls. Had the repeated `call_0` been kept, the set would have one id
  // instead of two.
  const calls = (await client.history(chat)).flatMap(({ tool_call }: Json) => tool_call ?? [])
  expect(new Set(calls.map(({ tool_call_id }: Json) => tool_call_id)).size).toBe(2)
})

test('a companion knows at once what was changed in its memory elsewhere, and keeps its prompt for what it wrote itself', async () => {
  const text = '- Ana sails'
  // The arguments are themselves JSON inside the JSON of the chunk, hence the separate
  // `stringify`.
  const input = JSON.stringify({ path: 'ana.md', text, description: 'Ana' })
  const write = piece({ tool_calls: [{ index: 0, id: 'call', function: { name: 'memory_insert', arguments: input } }] })
  const { asked, baseUrl } = await modelServer([
    stream(write, piece({}, 'tool_calls')),
    stream(piece({ content: 'Ah.' }, 'stop')),
  ])
  const client = await (await TestServer.start()).connect()
  await client.request('connect_provider', { target: 'local', provider_id: 'openai-compatible', fields: { baseUrl } })
  const chat = await client.newChat({ execution_settings: { model: 'openai-compatible/small' } })
  await client.say(chat, 'Ana sails.')
  await client.say(chat, 'Does she?')
  const content = '---\nname: boat\ndescription: The boat\n---\n\nIt is red.\n'
  const file = { agent_id: chat.agent_id, path: 'boat.md', content, commit_message: 'Add the boat' }
  // This write comes from the client and not from a tool call of the companion, which is the
  // difference that the test is about.
  await client.request('write_memory_file', file)
  await client.say(chat, 'What colour is it?')
  // Four requests are expected: two for the first turn, with its tool call, and one for each of
  // the others.
  const prompts = asked().map(({ body }) => String((body.messages as Json[])[0]!.content))
  // The companion's own note about Ana leaves the prompt as it was, through the third request. The
  // fourth has both that note and the boat.
  expect(new Set(prompts.slice(0, 3)).size).toBe(1)
  expect(prompts[3]).toMatch(/Ana sails[\s\S]*It is red/)
})

test('a refused key ends the turn in the provider’s words, and a missing one says where it belongs', async () => {
  const { baseUrl, asked } = await modelServer([json({ error: { message: 'No such key' } }, 401)])
  const client = await (await TestServer.start()).connect()
  for (const [provider_id, apiKey, error] of [
    ['openai-compatible', 'wrong', 'The model server refused the key: No such key.'],
    ['llama-cpp', '', 'llama.cpp asks for a key. Connect it as “Other model server”, where you can enter one.'],
  ]) {
    await client.request('connect_provider', { target: 'local', provider_id, fields: { baseUrl, apiKey } })
    const chat = await client.newChat({ execution_settings: { model: `${provider_id}/small` } })
    expect((await client.say(chat, 'Hello')).at(-1)!.error).toBe(error)
  }
  // One request for each provider: a refused key isn't tried again.
  expect(asked()).toHaveLength(2)
})
