import { expect, test, vi } from 'vitest'
import { type PermissionAnswer, UNANSWERED } from '#letta-client'
import { createQuestionTool, LINE_LOST } from './question-tool.ts'

const question = (text: string) => ({ question: text, options: [{ label: 'Yes' }, { label: 'No' }] })
const deny = (message: string): PermissionAnswer => ({ behavior: 'deny', message })
const answers = (given: object): PermissionAnswer => ({ behavior: 'allow', updatedInput: { answers: given } })
const answered = (tea: string) => `The user answered:\n- Tea?\n  Answer: ${tea}\n- Cake?\n  Answer: (no answer)`

// Blank text, a number and missing answers all read as "(no answer)". Denials differ by their
// message alone.
test.each([
  [answers({ 'Tea?': ' Green ' }), answered('Green')],
  [answers({ 'Tea?': '  ', 'Cake?': 7 }), answered('(no answer)')],
  [{ behavior: 'allow' } as const, answered('(no answer)')],
  [deny('The user skipped the question.'), 'The user skipped the question without answering.'],
  [deny('Stopped by the user.'), 'The question was cancelled before the user answered.'],
  [deny('The turn ended.'), 'The question was cancelled before the user answered.'],
])('%j reaches the companion in words', async (answer, text) => {
  const ask = vi.fn(async () => answer)
  // The second question has no options and still passes; its header must reach the person
  // unchanged.
  const questions = [question('Tea?'), { question: 'Cake?', header: 'More' }]
  expect(await createQuestionTool(ask).execute('call', { questions })).toEqual({ content: [{ type: 'text', text }] })
  expect(ask).toHaveBeenCalledWith('call', { questions })
})

test('a question that is lost with the line has no answer', async () => {
  const result = await createQuestionTool(async () => deny(LINE_LOST)).execute('call', {
    questions: [question('Tea?')],
  })
  expect(result).toEqual({ content: [{ type: 'text', text: UNANSWERED }], isError: true })
})

test('nobody is asked what is no question', async () => {
  const ask = vi.fn()
  // In turn: no list, an empty one, one above four, a blank question, and options that are no
  // list.
  const wrong = [undefined, [], Array(5).fill(question('Tea?')), [question('  ')], [{ question: 'Tea?', options: 1 }]]
  for (const questions of wrong) {
    expect((await createQuestionTool(ask).execute('call', { questions })).isError).toBe(true)
  }
  expect(ask).not.toHaveBeenCalled()
})
