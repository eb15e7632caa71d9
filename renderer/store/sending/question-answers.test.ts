/*
 * Checks both directions of the question format: which receipts are accepted as questions, and
 * that answers written into a message are read back unchanged. The small builders make sound
 * questions, which each test then spoils or decorates in one respect.
 */
import { expect, test } from 'vitest'
import { messageText } from '../../../bridge/chat/message-markup.ts'
import {
  type AskedQuestion,
  parseAskUserQuestionNotif,
  parseAskUserQuestionReceipt,
  prepareAskUserQuestionNotif,
} from './question-answers.ts'

const option = (label: string) => ({ label, description: `${label}!` })
const ask = (question: string, change: Partial<AskedQuestion> = {}): AskedQuestion => ({
  question,
  header: 'Pick',
  options: [option('a'), option('b')],
  ...change,
})
const receipt = (...questions: AskedQuestion[]) => ({
  type: 'ask_user_question',
  version: 2,
  toolCallId: 'call-1',
  questions,
})

test('only a sound set of questions is asked', () => {
  // Unknown fields survive inside a question, so `icon` is kept, but are dropped from the receipt
  // itself, so `more` is gone from the result.
  const sound = receipt(ask('One?', { multiSelect: true, icon: 'kept' }), ask('Two?'))
  expect(parseAskUserQuestionReceipt(JSON.stringify({ ...sound, more: 1 }))).toEqual(sound)
  expect(parseAskUserQuestionReceipt(sound)).toEqual(sound)
  // A receipt needs one to four questions with different texts, and each question two to four
  // options with a label and a description. Five questions or a single option therefore make the
  // whole receipt undefined.
  const unsound = [
    'no JSON',
    null,
    { ...sound, version: 1 },
    { ...sound, toolCallId: '' },
    receipt(),
    receipt(...['1', '2', '3', '4', '5'].map(text => ask(text))),
    receipt(ask('Same?'), ask('Same?')),
    receipt(ask('One option?', { options: [option('a')] })),
    receipt(ask('Undescribed?', { options: [option('a'), { label: 'b', description: '' }] })),
  ]
  expect(unsound.map(parseAskUserQuestionReceipt)).toEqual(unsound.map(() => undefined))
})

test('answers come back through the message that carries them', () => {
  // Both the question and its answer contain markup, and the answer even has the closing tag and a
  // ready-made `&lt;`. Without escaping, the message would end too early or the answer would come
  // back changed.
  const tricky = ask('Is <a> & "b" > c?')
  const answers = { [tricky.question]: '</task-notification> &lt; yes' }
  const answered = prepareAskUserQuestionNotif('call<1>', [tricky], answers)
  const skipped = prepareAskUserQuestionNotif('call-2', [ask('Two?')], null)
  expect(skipped).toBe(
    [
      '<task-notification>',
      '<task-id>call-2</task-id>',
      '<summary>User dismissed your questions.</summary>',
      '<ask-user-question-response>{"type":"ask_user_question_response","version":2,"toolCallId":"call-2","questions":[{"question":"Two?","header":"Pick","options":[{"label":"a","description":"a!"},{"label":"b","description":"b!"}]}],"status":"dismissed"}</ask-user-question-response>',
      '</task-notification>',
    ].join('\n'),
  )
  const other = '<task-notification><status>completed</status></task-notification>'
  // The extra opening tag in front has no closing tag before the next one opens, so it yields
  // nothing. The notification without a response is passed over too, which leaves the two answers
  // in their order.
  expect(parseAskUserQuestionNotif(`<task-notification>\n${answered}\n${other}\n${skipped}`)).toMatchObject([
    { toolCallId: 'call<1>', status: 'answered', answers },
    { toolCallId: 'call-2', status: 'dismissed' },
  ])
  // A log that somebody attached answers nothing.
  const log = messageText('See the log', [{ kind: 'text', name: 'a.log', text: answered }])
  expect(parseAskUserQuestionNotif(log)).toEqual([])
})

test('an incomplete answer is neither written nor read', () => {
  const questions = [ask('One?'), ask('Two?')]
  const wrong: Record<string, string>[] = [
    { 'One?': 'a' },
    { 'One?': 'a', 'Two?': '' },
    { 'One?': 'a', 'Two?': 'b', 'Three?': 'c' },
  ]
  for (const answers of wrong) {
    expect(() => prepareAskUserQuestionNotif('call', questions, answers)).toThrow('Invalid AskUserQuestion response')
  }
  const skipped = prepareAskUserQuestionNotif('call', questions, null)
  // A dismissed response may not carry answers, not even an empty record, so the altered text is
  // read as no response.
  expect(parseAskUserQuestionNotif(skipped.replace('"dismissed"}', '"dismissed","answers":{}}'))).toEqual([])
})
