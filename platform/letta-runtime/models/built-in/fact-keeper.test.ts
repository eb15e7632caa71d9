import { expect, test } from 'vitest'
import { REMEMBER_THIS } from '../../../../ground/marks/remember-this.ts'
import { fulfil, wishIn } from './fact-keeper.ts'

const keep = (fact: string) => ({ kind: 'change', keep: fact })
const forget = (about: string) => ({ kind: 'change', forget: about })

test.each([
  ['Please remember that my sister is called Ana.', keep('my sister is called Ana')],
  ['My son is Leo. Remember that he can’t eat nuts.', keep('My son is Leo. Remember that he can’t eat nuts')],
  ['Leo can’t eat nuts. Please remember that!', keep('Leo can’t eat nuts. Please remember that')],
  ['Can you remember that: tea is at five?', keep('tea is at five')],
  ['Remember my list:\n- Forget-me-nots\n- Thank you cards', keep('my list: Forget-me-nots, Thank you cards')],
  ['Remember, to reset it: Unplug it. Forget the cable.', keep('to reset it: Unplug it. Forget the cable')],
  [`${REMEMBER_THIS} Where is it? Here.`, keep('Where is it? Here')],
  ['Remember this week Leo cooks', keep('this week Leo cooks')],
  ['Don’t forget that Fern bites', keep('Fern bites')],
  ['Forget that I’m allergic to nuts.', forget('I’m allergic to nuts')],
  ['Sum this up: We leave at six. Don’t forget your passport.', { kind: 'other' }],
  ['Write down ten names for a cat', { kind: 'other' }],
  ['Don’t remember that!', { kind: 'other' }],
  ['Remember that', { kind: 'other' }],
  ['Please remember that for me, thanks!', { kind: 'other' }],
  ['Do you remember my birthday?', { kind: 'find' }],
  ['Can you remember my birthday?', { kind: 'find' }],
  ['Hi Wren, remember my birthday?', { kind: 'find' }],
  ['I told you my birthday, remember?', { kind: 'find' }],
  ['tell me about my sister', { kind: 'find' }],
  ['am I allergic to anything', { kind: 'find' }],
  ['whats my dog called', { kind: 'find' }],
  ['Remember that my password is hunter2', { kind: 'secret' }],
  ['Remember my netflix pw: Otter88', { kind: 'secret' }],
  [`Remember this: AIza${'x-1'.repeat(12)}`, { kind: 'secret' }],
  ['Remember my card 4111 1111 1111 1111', { kind: 'secret' }],
  [
    'Remember https://a.org/9-best-chocolate-chip-cookies-ever',
    keep('https://a.org/9-best-chocolate-chip-cookies-ever'),
  ],
  ['Remember my number 0043 660 1234567', keep('my number 0043 660 1234567')],
  ['My sister is called Ana', { kind: 'other' }],
  ['Hello', { kind: 'other' }],
  ['Yes', { kind: 'other' }],
  ['Thanks, Ada!', { kind: 'thanks' }],
])('%s', (text, wish) => {
  expect(wishIn(text)).toEqual(wish)
})

test('what is told stands beside what was there, and nothing is forgotten unasked', () => {
  let file = '---\nname: facts\n---\n\n- ...\n'
  let reply = ''
  let today = '2026-12-28'
  const say = (text: string) => {
    const wish = wishIn(text, reply)
    if (wish.kind !== 'change') throw new Error(`${text} is ${wish.kind}`)
    ;({ file, reply } = fulfil(wish, file, today))
    return reply
  }
  const tell = (fact: string) => say(`Remember that ${fact}.`)
  expect(say('Forget my sister')).toContain('has these words')
  expect(file).toBe('---\nname: facts\n---\n\n- ...\n')
  tell('Leo is 5. He is allergic to nuts')
  tell('My sister’s birthday is 5 May')
  expect(say('Remember what is in this file')).toBe('These words are in my memory now: “what is in this file”.')
  tell('My dentist is Dr. Weber')
  expect(say('Forget my dentist. My new one is Dr. Koch.')).toContain('\n- My dentist is Dr. Weber\n\nShall I')
  for (const answer of ['ok', 'Yes, but only the first']) expect(wishIn(answer, reply).kind).toBe('other')
  expect(say('Yes, forget it please!')).toBe('I’ve forgotten “My dentist is Dr. Weber”, and changed nothing else.')
  say('My boat is called Ida. Please remember that!')
  tell('The plumber comes tomorrow')
  today = '2026-12-29'
  tell('My wife’s boat is called Ada')
  expect(tell('The plumber comes tomorrow')).toContain('in my memory now')
  expect(say('Forget the plumber')).toContain('Shall I')
  say('Yes')
  expect(say('Forget my boat')).toContain('Which of these')
  expect(wishIn('Yes', reply).kind).toBe('other')
  expect(say('Forget that “my boat is called Ida. Please remember that”')).toContain('I’ve forgotten')
  expect(say('Forget everything')).toContain('what it is about')
  expect(file).toBe(
    '---\nname: facts\n---\n\n- ...\n\n## Told on 2026-12-28\n\n- Leo is 5. He is allergic to nuts\n- My sister’s birthday is 5 May\n- what is in this file\n\n## Told on 2026-12-29\n\n- My wife’s boat is called Ada\n',
  )
})

test.each(['  - allergic to nuts', '\n  He is allergic to nuts.'])(
  'a fact with more below it isn’t forgotten in part',
  more => {
    const file = `- Sister: Ana\n- Son: Leo\n${more}\n`
    expect(fulfil({ forget: 'Son: Leo' }, file, '2026-12-28')).toEqual({
      file,
      reply: expect.stringContaining('“Memory”'),
    })
  },
)
