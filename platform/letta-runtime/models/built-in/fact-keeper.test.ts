import { expect, test } from 'vitest'
import { REMEMBER_THIS } from '../../../../ground/remember-this.ts'
import { fulfil, wishIn } from './fact-keeper.ts'

const keep = (fact: string) => ({ kind: 'change', keep: fact })
const forget = (about: string) => ({ kind: 'change', forget: about })

test.each([
  ['Please remember that my sister is called Ana.', keep('my sister is called Ana')],
  ['Hi! My son is Leo. Remember that he can’t eat nuts. Thanks!', keep('My son is Leo. he can’t eat nuts')],
  ['Can you remember that: tea is at five?', keep('tea is at five')],
  ['Remember this: the key is under the pot. The shed is open.', keep('the key is under the pot. The shed is open')],
  ['Remember my list:\n- Remove snow\n- Thank you cards', keep('my list: Remove snow, Thank you cards')],
  ['Remember my list:\n1. Forget-me-nots\n2. Thank you cards', keep('my list: 1. Forget-me-nots, 2. Thank you cards')],
  ['Remember, to reset it: Unplug it. Remove the cable.', keep('to reset it: Unplug it. Remove the cable')],
  [`${REMEMBER_THIS} Where is it? Here.`, keep('Where is it? Here')],
  ['Ada, don’t forget that Fern bites', keep('Fern bites')],
  [
    'My exam is on Friday. Remember that. Can you wake me?',
    { ...keep('My exam is on Friday. Can you wake me'), asks: true },
  ],
  ['Leo can’t eat nuts. Please remember that!', keep('Leo can’t eat nuts')],
  ['Forget Dr. Weber. Thanks!', forget('Dr. Weber')],
  ['Forget Dr. Weber. My new one is Dr. Koch.', { ...forget('Dr. Weber'), tells: true }],
  ['Forget that I’m allergic to nuts.', forget('I’m allergic to nuts')],
  ['Forget Dr. Weber. Remember that my boat is blue.', { ...keep('my boat is blue'), forget: 'Dr. Weber' }],
  ['Do you remember my birthday?', { kind: 'find' }],
  ['Can you remember my birthday?', { kind: 'find' }],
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
  let file = '---\nname: facts\n---\n\n'
  let reply = ''
  const say = (text: string) => {
    const wish = wishIn(text, reply)
    if (wish.kind !== 'change') throw new Error(`${text} is ${wish.kind}`)
    ;({ file, reply } = fulfil(wish, file))
    return reply
  }
  const tell = (fact: string) => say(`Remember that ${fact}.`)
  expect(say('Forget my sister')).toContain('has these words')
  expect(file).toBe('---\nname: facts\n---\n\n')
  tell('My son is called Leo. He is 5. He is allergic to nuts')
  tell('My sister’s birthday is 5 May')
  expect(tell('my sister’s birthday is 5 may')).toBe('I know that already.')
  expect(say('Forget that he is 5')).toContain('\n- My son is called Leo. He is 5. He is allergic to nuts\n')
  expect(say('Forget my birthday')).toContain('“Yes”')
  expect(tell('Oh no, my son is ill')).not.toContain('forget')
  tell('My boat is called Ida')
  expect(say('Forget my ill sister')).toMatch(/^Which of these.*ill\n/s)
  expect(wishIn('Yes', reply).kind).toBe('other')
  say('Forget my ill sister. Remember that my boat is called Ada.')
  expect(say('Yes')).toBe('I’ve forgotten “My boat is called Ida”.')
  tell('My dog is called Rex')
  tell('My wife’s dog is called Bella')
  expect(say('Forget about my dog')).toMatch(
    /\n- My dog is called Rex\n\nShall I .* This stays:\n\n- My wife’s dog is called Bella$/,
  )
  expect(wishIn('ok', reply).kind).toBe('other')
  expect(wishIn('Yes, but only the first', reply).kind).toBe('other')
  expect(say('Yes, forget it please!')).toBe('I’ve forgotten “My dog is called Rex”.')
  tell('I live in Graz')
  expect(tell('I live in Linz, not Graz')).toContain('also have this:\n\n- I live in Graz\n')
  say('Yes')
  tell('My name is Jonas and I’m 34')
  expect(tell('Actually, my name is Jon')).not.toContain('forget')
  tell('My dentist is Dr. Weber')
  expect(say('Forget Dr. Weber. Remember that my new one is Dr. Koch.')).toMatch(
    /^It’s in my memory now.*also have.*Dr. Weber\n/s,
  )
  say('yes')
  expect(say('Forget “my son is ill”')).toContain('“Yes”')
  expect(say('Forget “Oh no, my son is ill”')).toContain('I’ve forgotten')
  expect(say('Forget everything')).toContain('what it is about')
  expect(file).toBe(
    '---\nname: facts\n---\n\n- My son is called Leo. He is 5. He is allergic to nuts\n- My sister’s birthday is 5 May\n- my boat is called Ada\n- My wife’s dog is called Bella\n- I live in Linz, not Graz\n- My name is Jonas and I’m 34\n- Actually, my name is Jon\n- my new one is Dr. Koch\n',
  )
})
