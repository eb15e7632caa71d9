/*
 * Runs chats against a scripted model server and reads from the first message of a request which
 * notes it names as changed. `ask` sets the model's next step before it speaks, so turns must be
 * awaited one after another.
 */
import { expect, test } from 'vitest'
import { startModelServer } from '../../../model-server.fixture.ts'
import { TestServer } from '../../server.fixture.ts'

/**
 * The match ends at “. Look”, so the dot in “people/ana.md” doesn't cut the path.
 */
const CORRECTED = /Changed in your memory [^:]*: (.*?)\. Look/

async function household() {
  let next: object | undefined
  // Once a tool result stands last, the model answers in words; else it would call the tool again
  // and again.
  const { url, asked } = await startModelServer(({ messages }) =>
    next && messages.at(-1)!.role === 'user' ? (next as { tool: string; input: object }) : 'Well.',
  )
  const client = await (await TestServer.start()).connect()
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const chat = await client.newChat({ execution_settings: { model: 'openai-compatible/large' } })
  const write = (path: string, content: string) =>
    client.request('write_memory_file', {
      agent_id: chat.agent_id,
      path,
      content: `---\nname: it\ndescription: As ever\n---\n\n${content}\n`,
    })
  return {
    write,
    /** What is said in that turn to be otherwise now. */
    async ask(tool?: string, input?: object) {
      next = tool ? { tool, input } : undefined
      // A turn with a tool asks more than once. Its first request shows only what earlier turns
      // left.
      const before = asked.length
      await client.say(chat, 'Hello')
      return CORRECTED.exec(JSON.stringify(asked[before]!.messages[0]))?.[1]
    },
  }
}

test.each([
  ['a note that it read', 'people/ana.md', 'Memory', { path: 'people/ana' }],
  ['a note that it found', 'people/ana.md', 'Memory', { query: 'Born' }],
  ['a note that it read as a file', 'people/ana.md', 'Read', { file_path: '$MEMORY_DIR/people/ana.md' }],
  ['a skill that it used', 'skills/tea/SKILL.md', 'Skill', { skill: 'tea' }],
])('a chat is told that somebody corrected %s, until it has looked again', async (_, path, tool, input) => {
  const { write, ask } = await household()
  await write(path, 'Born on 3 March.')
  expect(await ask(tool, input)).toBeUndefined()
  // 307 characters: a path that can't be looked up must not hide the real note later.
  expect(await ask('Memory', { path: `people/${'a'.repeat(300)}` })).toBeUndefined()
  await write(path, 'Born on 5 March.')
  // The note says 5 March by now, so this replacement fails and doesn't count as having looked.
  expect(await ask('memory_replace', { path, old_string: '3 March', new_string: '4 March' })).toBe(path)
  expect(await ask()).toBe(path)
  // Still named, as this request went out before the tool ran.
  expect(await ask(tool, input)).toBe(path)
  expect(await ask()).toBeUndefined()
})

test('what it writes itself is no news to a chat', async () => {
  const { ask } = await household()
  await ask('memory_insert', { path: 'people/ana', text: 'Born on 3 March.', description: 'My sister' })
  expect(await ask()).toBeUndefined()
})
