import { expect, test } from 'vitest'
import type { Json, Scope } from '../../protocol/frames.ts'
import { TestServer } from '../../server.fixture.ts'

test('a chat in which a note was written or found is told once that somebody has corrected it', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  const note = { path: 'people/ana', text: 'Born on 3 March.', description: 'My sister' }
  await client.say(chat, `!call memory_insert ${JSON.stringify(note)}\n!call Memory {"path":"MEMORY.md"}\n!say Noted.`)
  await client.say(
    chat,
    `!call Memory {"path":"people/${'a'.repeat(300)}"}\n!call Memory {"path":"a\\u0000/b"}\n!say Gone.`,
  )
  const { conversation } = await client.request('conversation_create', { body: { agent_id: chat.agent_id } })
  const other = await client.open({ ...chat, conversation_id: conversation.id })
  await client.say(other, 'When was Ana born?')
  const file = { agent_id: chat.agent_id, path: 'people/ana.md' }
  const { content } = await client.request('read_memory_file', file)
  await client.request('write_memory_file', { ...file, content: String(content).replace('3', '5') })
  // Somebody whom the person doesn't know isn't told of their notes.
  const origin = { channel: 'telegram', accountId: 'bot', chatId: '7' }
  const words = '<channel-notification sender_known="no">\nHello\n</channel-notification>'
  const payload = { kind: 'message', content: words, otid: 'bo', guest: { mode: 'standard', known: false, origin } }
  await client.request('input', { runtime: chat, payload })
  await client.frame(({ type, otids }) => type === 'turn_finished' && (otids as string[]).includes('bo'))
  for (const question of ['When was she born?', 'And where?']) await client.say(chat, question)
  await client.say(other, 'When was Ana born?')

  const told = async (chat: Scope) =>
    (await client.history(chat))
      .filter(({ message_type }: Json) => message_type === 'user_message')
      .map(({ content }: Json) => /Changed since.*: (.*?)\./.exec(JSON.stringify(content))?.[1])
  expect(await told(chat)).toEqual([undefined, undefined, undefined, 'people/ana', undefined])
  expect(await told(other)).toEqual([undefined, 'people/ana'])
})

test('a chat that has read a skill is told that somebody has changed it', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  const write = (step: string) =>
    client.request('write_memory_file', {
      agent_id: chat.agent_id,
      path: 'skills/tea/SKILL.md',
      content: `---\nname: tea\ndescription: How to make tea\n---\n\n${step}\n`,
    })
  await write('Warm the pot.')
  await client.say(chat, '!call Skill {"skill":"tea"}\n!say $result')
  await write('Warm the cup.')
  await client.say(chat, 'Make tea')
  const asked = (await client.history(chat)).findLast(({ message_type }: Json) => message_type === 'user_message')
  expect(JSON.stringify(asked)).toContain(
    'Changed since the last message here, by your person or in another chat: skills/tea/SKILL.md.',
  )
})
