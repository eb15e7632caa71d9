import { expect, test } from 'vitest'
import type { StoredMessage } from '../../store/store.ts'
import { IN_LONGER_WORDS } from '../../tools/memory.ts'
import type { ModelRequest } from '../model.ts'
import { builtInModel } from './built-in.ts'

test.each([
  ['home/Wi-Fi at home.md:3: It is Otter.', 'In my memory I found: “It is Otter.”.'],
  ['phone/Shed.txt:1: Under the pot.', 'In my memory I found: “Under the pot.”.'],
  [`${IN_LONGER_WORDS}\nfamily.md:1: My parents live in Graz.`, 'I found nothing about that'],
])('of “%s” it says what was asked for', async (found, said) => {
  const messages = [
    { role: 'user', content: 'Where is it?' },
    { role: 'toolResult', content: [{ type: 'text', text: found }] },
  ] as StoredMessage[]
  const request = { system: '', messages, tools: [{ name: 'Memory' }] } as ModelRequest
  let answer = ''
  for await (const event of builtInModel({} as never, {}).answer(request))
    if (event.type === 'text') answer += event.text
  expect(answer).toContain(said)
})
