/*
 * Checks what the built-in model says and which calls it makes. Most tests go through answerTo,
 * which makes up a short history of one user message and the tool results that followed it, and
 * joins what comes back into one string. Two tests start a TestServer instead and talk through a
 * client, because they need a real memory file that outlasts a turn and can be read back.
 */
import { expect, test } from 'vitest'
import { INSTRUCTIONS, MAY_STAY_QUIET } from '../../../../ground/marks/schedule-message.ts'
import { TestServer, textOf } from '../../server.fixture.ts'
import type { StoredMessage, UserMessage } from '../../store/store.ts'
import { IN_LONGER_WORDS, MORE_STANDS_IN } from '../../tools/memory.ts'
import type { ModelRequest } from '../model.ts'
import { builtInModel } from './built-in.ts'

// Each row is one search result and a part of the answer to it. A hit on nothing but the heading
// “Told on 2026-12-28” counts as nothing found, and so does one that stands below IN_LONGER_WORDS.
// Paths may contain spaces or end in .txt.
test.each([
  [`facts.md:5: - My cat is Moss\n${MORE_STANDS_IN}facts.md: read it with path.)`, 'There is more in facts.md:'],
  ['facts.md:5: - It comes tomorrow (under “Told on 2026-12-28”)', 'You told me on 2026-12-28: “It comes tomorrow”.'],
  ['facts.md:6: Told on 2026-12-28', 'Nothing in my memory has these words'],
  ['home/Wi-Fi at home.md:3: It is Otter.', 'In my memory I found: “It is Otter.”.'],
  ['phone/Shed.txt:1: Under the pot.', 'In my memory I found: “Under the pot.”.'],
  [`${IN_LONGER_WORDS}\nfamily.md:1: My parents live in Graz.`, 'Nothing in my memory has these words'],
])('of “%s” it says what was asked for', async (found, said) => {
  expect(await answerTo('Where is it?', found)).toContain(said)
})

test('what was told in other words is shown all the same', async () => {
  // Two results in a row stand for two searches: the first found nothing, the second brought the
  // fact. The answer has to admit the one and still show the other.
  const answer = await answerTo('What is my name?', 'Nothing speaks of that.', 'facts.md:5: - I’m Sarah')
  expect(answer).toBe('Nothing in my memory has these words. You told me: “I’m Sarah”.')
  for (const question of ['What’s in your memory?', 'What else do you remember?'])
    expect(await answerTo(question, 'Nothing speaks of that.')).toContain('What do you know about me?')
  // This and the next question sound as if they were about the model itself, by “can you” and
  // “model”, yet the memory has to answer them.
  expect(await answerTo('What can you tell me about Ana?', 'facts.md:5: - Ana sings')).toContain('Ana sings')
  expect(await answerTo('What model is the car?', 'facts.md:5: - The car’s model is a Mini')).toContain('a Mini')
})

test('what was written while the computer was off stands below the day on which it was written', async () => {
  // Noon in UTC has the same date in the zones from UTC−12 to UTC+11, so the expected day doesn't
  // hang on where the test runs.
  const asked = { content: 'Remember that it comes tomorrow', metadata: { created_at: '2026-12-27T12:00:00Z' } }
  // The heading is looked for in the arguments of the call, which answerTo adds to the answer as
  // JSON. It must bear the day of the message, not that of the run.
  expect(await answerTo(asked, 'There is no file facts.md in the memory.')).toContain('Told on 2026-12-27')
})

test('in a group it is asked by its name', async () => {
  // The whole answer is the arguments of a single call, with no word spoken. answerTo leaves out
  // the name of the tool, so this doesn't check which one was called.
  const said = '<channel-notification source="discord">\n@Wren Remember that tea is at five\n</channel-notification>'
  expect(await answerTo(said)).toBe('{"path":"facts.md"}')
})

test.each([
  'Who is this?\n<attached-image name="ana.png" />',
  '<channel-notification source="telegram">\nWho is this?\n<attachment kind="image" />\n</channel-notification>',
])('“%s” isn’t answered from the memory', async question => {
  expect(await answerTo(question)).toContain('not a language model')
})

/**
 * Is put behind a schedule's prompt. Its channel and the name in quotation marks come back as
 * channel and account_id in the expected call.
 */
const TO_PHONE = '\n\n[Deliver via telegram: "Pocket"] Send it with the MessageChannel tool.'

// Prompt, search result, answer. An empty second column still makes one tool result, with empty
// text.
test.each([
  ['Please remind me to take my pills.', '', 'A reminder: “take my pills”.'],
  ['My plants need water!', '', 'A reminder: “My plants need water!”.'],
  [`${MAY_STAY_QUIET}\n\n${INSTRUCTIONS}\nMy plants need water!`, '', 'A reminder: “My plants need water!”.'],
  [MAY_STAY_QUIET, '', ''],
  ['Have you called Ana?', 'Nothing speaks of that.', 'A reminder: “Have you called Ana?”.'],
  ['What is on my list?', 'facts.md:5: - Milk', 'A reminder: “What is on my list?”. You told me: “Milk”.'],
])('the schedule “%s” has it say so, also on the phone', async (prompt, known, said) => {
  // Only this otid sets the message apart from one that the person wrote.
  const scheduled = { otid: 'schedule-1' }
  expect(await answerTo({ ...scheduled, content: prompt }, known)).toBe(said)
  const sent = { channel: 'telegram', account_id: 'Pocket', message: said }
  // For the row with an empty answer, said && … stays empty: where there is nothing to say,
  // nothing may be sent to the phone either.
  expect(await answerTo({ ...scheduled, content: prompt + TO_PHONE }, known)).toBe(said && JSON.stringify(sent))
})

test('it says how to connect another model whenever one is asked for, and begins a deleted file anew', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  const say = async (text: string) => textOf(await client.say(chat, text))
  const file = { agent_id: chat.agent_id, path: 'facts.md' }
  // Said first, so that the question about ChatGPT isn't the opening message of the chat.
  await say('Hello')
  expect(await say('How do I connect ChatGPT?')).toContain('in the settings')
  await say('Remember that my dog is called Rex')
  expect(await say('Don’t remember that!')).toContain('I left my memory as it is')
  await client.request('delete_memory_file', { ...file, commit_message: 'Delete' })
  expect(await say('Remember that my cat is called Moss')).toContain('in my memory now')
  expect(await say('<attached-image name="moss.png" />')).toContain('beyond me')
  // A fact with a picture is kept all the same, and without the tag of the picture, as the file
  // below shows.
  await say('Remember that my cat is ill\n<attached-image name="moss.png" />')
  const { content } = await client.request('read_memory_file', file)
  // The anchors bind the whole file, as there is no m flag. So the dog from before the deletion
  // must be gone, and both facts about the cat share one heading.
  expect(content).toMatch(
    /^---\nname: facts\n.+\n---\n\n## Told on [-\d]+\n\n- my cat is called Moss\n- my cat is ill\n$/,
  )
})

test('what two chats tell it at once is kept', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  const { conversation } = await client.request('conversation_create', { body: { agent_id: chat.agent_id } })
  const other = await client.open({ ...chat, conversation_id: conversation.id })
  await client.say(chat, 'Remember that my dog is called Rex')
  // Moss and Ivy go to the first chat, Fern and Reed to the other. Both chats belong to one agent
  // and so write to the same facts.md.
  const told = ['Moss', 'Fern', 'Ivy', 'Reed'].map((cat, index) => [index % 2 ? other : chat, cat] as const)
  // All four start without waiting for one another, so two of them also meet within the same chat.
  await Promise.all(told.map(([where, cat]) => client.say(where, `Remember that ${cat} is a cat`)))
  const { content } = await client.request('read_memory_file', { agent_id: chat.agent_id, path: 'facts.md' })
  // Sorted, because the order in which they arrive isn't fixed. A cat that was lost or written
  // twice changes the list; Rex doesn't match, being no cat.
  expect(content.match(/\w+(?= is a cat)/g).sort()).toEqual(['Fern', 'Ivy', 'Moss', 'Reed'])
})

test('where its memory is closed to it, it doesn’t say that it keeps what it is told', async () => {
  // A plain statement, not a request to remember, and no tools are offered.
  const messages = [{ role: 'user', content: 'My cat is called Moss' }] as StoredMessage[]
  const events = builtInModel({} as never, {}).answer({ system: '', messages, tools: [] } as unknown as ModelRequest)
  const said = (await Array.fromAsync(events)).map(event => (event.type === 'text' ? event.text : '')).join('')
  expect(said).toContain('I keep nothing that you tell me')
})

/**
 * Each further argument becomes one tool result behind the question, so the number of them sets
 * how far the turn has come. With none, the answer is the model's first step.
 */
async function answerTo(question: string | Partial<UserMessage>, ...found: string[]) {
  const results = found.map(text => ({ role: 'toolResult', content: [{ type: 'text', text }] }))
  const messages = [
    { role: 'user', ...(typeof question === 'string' ? { content: question } : question) },
    ...results,
  ] as StoredMessage[]
  const request = { system: '', messages, tools: [{ name: 'Memory' }, { name: 'MessageChannel' }] } as ModelRequest
  let answer = ''
  for await (const event of builtInModel({} as never, {}).answer(request)) {
    // Words and arguments are joined with nothing between them. A test that compares the whole
    // string therefore also proves that nothing else was said or called with it.
    if (event.type === 'text') answer += event.text
    if (event.type === 'toolCall') answer += JSON.stringify(event.arguments)
  }
  return answer
}
