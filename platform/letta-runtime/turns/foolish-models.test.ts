// What a model does that has lost its way, and what the runtime lets it do.
import { expect, test } from 'vitest'
import { startModelServer } from '../../model-server.fixture.ts'
import type { Json } from '../protocol/frames.ts'
import { TestServer, textOf } from '../server.fixture.ts'

async function chatWith(answer: Parameters<typeof startModelServer>[0], fields: object = {}) {
  const { url, asked } = await startModelServer(answer)
  const server = await TestServer.start()
  const client = await server.connect()
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const settings = { cwd: server.home, execution_settings: { model: 'openai-compatible/large' }, ...fields }
  return { server, client, asked, chat: await client.newChat(settings) }
}

test('a call that fails again and again is told so, and then ends the turn with a sentence', async () => {
  const { client, chat, asked } = await chatWith(() => ({ tool: 'Read', input: { file_path: 'missing.txt' } }))
  const frames = await client.say(chat, 'Read it')
  expect(frames.at(-1)).toMatchObject({
    success: false,
    error: 'large went on calling Read with the same result, and was stopped.',
  })
  expect(asked.length).toBeLessThan(10)
  expect(JSON.stringify(asked.at(-1)!.messages)).toContain('You have made this very call before')
})

test('a turn goes on while something new comes between the same calls', async () => {
  let steps = 0
  const { client, chat } = await chatWith(
    () => {
      if (++steps > 24) return 'Done.'
      return steps % 2
        ? { tool: 'Bash', input: { command: 'false' } }
        : { tool: 'Bash', input: { command: `echo ${steps}` } }
    },
    { mode: 'unrestricted' },
  )
  expect(textOf(await client.say(chat, 'Try until it works'))).toBe('Done.')
})

test('of many helpers a few work at a time, and all of them report', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const task = JSON.stringify({ description: 'Wait', prompt: '!pause 300\n!say Here.' })
  const frames = await client.say(chat, `${`!call Task ${task}\n`.repeat(12)}!say $results`)
  expect(textOf(frames.filter(({ subagent_id }) => !subagent_id)).split('\n')).toEqual(Array(12).fill('Here.'))
  const atOnce = frames
    .filter(({ type }) => type === 'update_subagent_state')
    .map(({ subagents }) => (subagents as Json[]).filter(({ status }) => status === 'running').length)
  expect(Math.max(...atOnce)).toBe(4)
})
