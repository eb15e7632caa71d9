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
  ['Forget Dr. Weber. Thanks!', { kind: 'forget', about: 'Dr. Weber' }],
  ['Do you remember my birthday?', { kind: 'find' }],
  ['Can you remember my birthday?', { kind: 'find' }],
  ['tell me about my sister', { kind: 'find' }],
  ['am I allergic to anything', { kind: 'find' }],
  ['Forget that I’m allergic to nuts.', { kind: 'forget', about: 'I’m allergic to nuts' }],
  ['My password is hunter2', { kind: 'secret' }],
  ['I think we should go', { kind: 'other' }],
  ['Hey Ada, just so you know, I have two cats', keep('I have two cats')],
  ['Thanks!', { kind: 'thanks' }],
  ['My wife and I are vegetarians.', keep('My wife and I are vegetarians')],
  ['My wife and my son are allergic to nuts', keep('My wife and my son are allergic to nuts')],
  ['My wife is diabetic and I am too', keep('My wife is diabetic and I am too')],
  ['Remember that Leo is allergic. No nuts for him.', keep('Leo is allergic', 'No nuts for him')],
  ['Remember my list. Milk, eggs, bread.', keep('my list', 'Milk, eggs, bread')],
  ['My son is called Leo. Leo can’t eat nuts. Thanks!', keep('My son is called Leo', 'Leo can’t eat nuts')],
  ['Leo can’t eat nuts. My son is 5.', keep('Leo can’t eat nuts', 'My son is 5')],
  ['My son can eat eggs, not nuts', keep('My son can eat eggs, not nuts')],
  ['Leo can’t eat nuts. Please remember that!', keep('Leo can’t eat nuts')],
  ['Tomorrow, I fly to Rome', keep('Tomorrow, I fly to Rome')],
  ['I’m from St. Pölten', keep('I’m from St. Pölten')],
  ['I can’t eat gluten', keep('I can’t eat gluten')],
  ['Forget that I worry about Leo', { kind: 'forget', about: 'I worry about Leo', isAll: false }],
])('%s', (text, wish) => {
  expect(wishIn(text)).toMatchObject(wish)
})

test('what is corrected takes the place of the old, and all else stays', () => {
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
  expect(say('Oh no, my sister is ill')).toContain('I still have “My sister is a doctor”')
  expect(say('Forget my brother')).toBe('I’ve forgotten “my brother is called Ben”.')
  say('Remember that Karl is a neighbour. Karl owes me money.')
  expect(say('Delete what you know about Karl')).toBe('I’ve forgotten “Karl is a neighbour” and “Karl owes me money”.')
  say('My dentist is Dr. Weber')
  expect(say('Forget Dr. Weber. My boat is blue.')).toMatch(/^I’ve forgotten “My dentist is Dr. Weber”. I’ll remember/)
  expect(say('Forget my boat')).toContain('forgotten “My boat is blue”')
  expect(say('Forget the boat')).toContain('nothing about that')
  expect(say('Forget the surge')).toContain('nothing about that')
  expect(say('Forget where Ben’s sister lives')).toContain('forgotten nothing yet')
  expect(say('Forget everything')).toContain('what it is about')
  expect(file).toBe(
    '---\nname: facts\n---\n\n- My sister is called Anna, not Ana\n- My sister is a doctor\n- I now live in Linz\n- my sister is ill\n',
  )
})

test.each([
  ['Sorry, I live with Tom', 'I live in Graz'],
  ['Oh no, my son is ill', 'My son is allergic to nuts'],
  ['My daughter is called Mia', 'My daughter is called Eva'],
  ['I now live in Linz', 'I live in Graz with my wife Eva'],
  ['No, my name is not Tom', 'My name is Jonas'],
  ['Forget my birthday', 'My sister’s birthday is 5 May'],
  ['Forget that I’m allergic to nuts', 'My son is allergic to nuts'],
  ['Forget Dr. Koch', 'My dentist is Dr. Weber'],
])('“%s” leaves “%s”', (text, known) => {
  const wish = wishIn(text)
  if (wish.kind !== 'keep' && wish.kind !== 'forget') throw new Error(`${text} is ${wish.kind}`)
  expect(fulfil(wish, `- ${known}\n`).file).toContain(`- ${known}\n`)
})

test('of several facts the one that is told word for word is forgotten', () => {
  const file = '- My son has a dog\n- I have a dog\n- I have a dog bed\n'
  const forget = (about: string) => fulfil({ kind: 'forget', about, isAll: false }, file)
  expect(forget('the dog')).toMatchObject({ file, reply: expect.stringContaining('“I have a dog” or') })
  expect(forget('“I have a dog”').file).toBe('- My son has a dog\n- I have a dog bed\n')
})

test('what else was said of somebody outlasts a new name', () => {
  const known = '- My sister is called Ana. She is allergic to nuts'
  expect(fulfil({ kind: 'keep', facts: ['My sister is called Anna'], corrects: true }, known).file).toBe(
    '- My sister is called Anna. She is allergic to nuts',
  )
})
