import { expect, test } from 'vitest'
import { fulfil, wishIn } from './fact-keeper.ts'

const keep = (...facts: string[]) => ({ kind: 'keep', facts })

test.each([
  ['Please remember that my sister is called Ana.', keep('my sister is called Ana')],
  ['Hi! My name is Jonas and I live in Graz.', keep('My name is Jonas', 'I live in Graz')],
  ['Can you remember that tea is at five?', keep('tea is at five')],
  ['Remember this: the key is under the pot. The shed is open.', keep('the key is under the pot', 'The shed is open')],
  ['My dog is called Rex. What is my cat called?', keep('My dog is called Rex')],
  ['My dentist is Dr. Weber. I was born on Dec. 5.', keep('My dentist is Dr. Weber', 'I was born on Dec. 5')],
  ['My sister is called Ana. She lives in Graz. Is it far?', keep('My sister is called Ana. She lives in Graz')],
  ['Forget Dr. Weber.', { kind: 'forget', about: 'Dr. Weber' }],
  ['Do you remember my birthday?', { kind: 'find' }],
  ['Can you remember my birthday?', { kind: 'find' }],
  ['tell me about my sister', { kind: 'find' }],
  ['am I allergic to anything', { kind: 'find' }],
  ['Forget that I’m allergic to nuts.', { kind: 'forget', about: 'I’m allergic to nuts' }],
  ['My password is hunter2', { kind: 'secret' }],
  ['I think we should go', { kind: 'other' }],
  ['Hey Ada, just so you know, I have two cats', keep('I have two cats')],
  ['Thanks!', { kind: 'thanks' }],
])('%s', (text, wish) => {
  expect(wishIn(text)).toMatchObject(wish)
})

test('what is said anew takes the place of the old, and all else stays', () => {
  let file = '---\nname: facts\n---\n\n'
  const say = (text: string) => {
    const wish = wishIn(text)
    if (wish.kind !== 'keep' && wish.kind !== 'forget') throw new Error(`${text} is ${wish.kind}`)
    const { reply, ...after } = fulfil(wish, file)
    file = after.file
    return reply
  }
  say('My sister is called Ana and my brother is called Ben.')
  say('My sister is a doctor. I live in Graz.')
  expect(say('my sister is called ana')).toBe('I know that already.')
  expect(say('My sister is called Anna, not Ana.')).toContain('Before, I had “My sister is called Ana”.')
  expect(say('I now live in Linz')).toContain('“I live in Graz”')
  expect(say('Actually, my sister is a surgeon')).toContain('“My sister is a doctor”')
  expect(say('Forget my brother')).toBe('I’ve forgotten “my brother is called Ben”.')
  say('Remember that Karl is a neighbour. Karl owes me money.')
  expect(say('Delete what you know about Karl')).toBe('I’ve forgotten “Karl is a neighbour” and “Karl owes me money”.')
  expect(say('Forget the boat')).toContain('nothing about that')
  expect(say('Forget the surge')).toContain('nothing about that')
  expect(say('Forget where Ben’s sister lives')).toContain('nothing about that')
  expect(say('Forget everything')).toContain('what it is about')
  expect(file).toBe(
    '---\nname: facts\n---\n\n- My sister is called Anna\n- my sister is a surgeon\n- I now live in Linz\n',
  )
})

test('what only begins alike outlasts a correction', () => {
  const file = '- I live in Graz\n- I am a nurse\n- I am allergic to nuts\n- I am 41'
  const keep = (fact: string) => fulfil({ kind: 'keep', facts: [fact], corrects: true }, file).file.trim()
  expect(keep('I live with Tom')).toBe(`${file}\n- I live with Tom`)
  expect(keep('I am 42')).toBe(file.replace('41', '42'))
  expect(keep('I am not a nurse')).toBe(file.replace('a nurse', 'not a nurse'))
})
