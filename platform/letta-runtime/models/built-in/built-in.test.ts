import { expect, test } from 'vitest'
import type { StoredMessage, UserMessage } from '../../store/store.ts'
import { IN_LONGER_WORDS } from '../../tools/memory.ts'
import type { ModelRequest } from '../model.ts'
import { builtInModel } from './built-in.ts'

test.each([
  ['facts.md:5: - My cat is Moss\n(More of this stands in facts.md: read it with path.)', 'There is more in facts.md'],
  ['home/Wi-Fi at home.md:3: It is Otter.', 'In my memory I found: “It is Otter.”.'],
  ['phone/Shed.txt:1: Under the pot.', 'In my memory I found: “Under the pot.”.'],
  [`${IN_LONGER_WORDS}\nfamily.md:1: My parents live in Graz.`, 'I found nothing about that'],
])('of “%s” it says what was asked for', async (found, said) => {
  expect(await answerTo('Where is it?', found)).toContain(said)
})

test('what was told in other words is shown all the same', async () => {
  const answer = await answerTo('What is my name?', 'Nothing speaks of that.', 'facts.md:5: - I’m Sarah')
  expect(answer).toBe('Nothing in my memory has these words. You told me: “I’m Sarah”.')
})

test.each([
  ['Please remind me to take my pills.', 'A reminder: “take my pills”.'],
  ['My plants need water!', 'A reminder: “My plants need water!”.'],
  ['What is on my list?', 'I found nothing'],
])('the schedule “%s” has it say “%s”', async (prompt, said) => {
  expect(await answerTo({ content: prompt, otid: 'schedule-1' }, '', '')).toContain(said)
})

async function answerTo(question: string | Partial<UserMessage>, ...found: string[]) {
  const results = found.map(text => ({ role: 'toolResult', content: [{ type: 'text', text }] }))
  const messages = [
    { role: 'user', ...(typeof question === 'string' ? { content: question } : question) },
    ...results,
  ] as StoredMessage[]
  const request = { system: '', messages, tools: [{ name: 'Memory' }] } as ModelRequest
  let answer = ''
  for await (const event of builtInModel({} as never, {}).answer(request))
    if (event.type === 'text') answer += event.text
  return answer
}
