/*
 * Answers a companion's question through the store and checks the answer's place in the queue:
 * ahead of waiting messages, kept while offline, and holding the queue when it is refused.
 */
import { expect, test } from 'vitest'
import { chatting, refusal } from '../fixture/chatting.ts'
import { settled } from '../fixture/store.ts'

const questions = [
  {
    question: 'Tea?',
    header: 'Drink',
    options: [
      { label: 'Yes', description: 'Tea' },
      { label: 'No', description: 'None' },
    ],
  },
]

test('an answer goes ahead of what is queued', async () => {
  const { get, write, finish, sent, chat } = await chatting()
  await write('one', 'two')
  get().answerQuestion('call-1', questions, { 'Tea?': 'Yes' })
  await finish()
  // `one` went out at once, so the answer is the second message sent, and `two` is still queued
  // behind it.
  expect(sent()[1]).toContain('<task-id>call-1</task-id>')
  expect(chat().queue).toMatchObject([{ text: 'two' }])
  expect(() => get().answerQuestion('call-1', questions, {})).toThrow('Invalid AskUserQuestion response')
})

test('an answer given offline goes when the connection is back, unless others are held there', async () => {
  const { get, write, connection, sent, chat } = await chatting()
  await connection('lost')
  get().answerQuestion('call-1', questions, null)
  expect(get().notice).toBe(
    "You're offline, so your answer is waiting in the queue. It goes as soon as you're connected again.",
  )
  get().openChat('main:anna')
  await connection('back')
  // The answer goes to `c1` although another chat is open by now.
  expect(sent()).toHaveLength(1)

  get().openChat('c1')
  await connection('lost')
  get().setNotice(null)
  await write('held')
  get().answerQuestion('call-2', questions, null)
  // With `held` already waiting, no notice promises that the answer will go. Reconnecting sends
  // neither, so the count stays at 1 and both remain queued.
  expect(get().notice).toBeNull()
  await connection('back')
  expect(sent()).toHaveLength(1)
  expect(chat().queue).toHaveLength(2)
})

test('an answer that did not go holds the queue as an error', async () => {
  const { get, chat } = await chatting({ sendMessage: refusal('destination-required') })
  get().answerQuestion('call-1', questions, null)
  await settled()
  expect(chat()).toMatchObject({ queuePauseReason: 'error', queue: [{}] })
})
