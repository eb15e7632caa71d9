// Asks the person. The call itself only puts the question; the answer comes later as a message.
import { type Input, record, string, type Tool } from './tool.ts'

/**
 * What `questions` hands on after its checks: no text in it is blank, and it has 2 to 4 options.
 */
interface Question {
  question: string
  header: string
  options: { label: string; description: string }[]
  /**
   * False unless the input has exactly `true`: a missing value or the string "true" gives false.
   */
  multiSelect: boolean
}

/**
 * Blank text counts as missing, but what passes is given back untrimmed. `what` begins the error
 * message.
 */
const said = (value: unknown, what: string): string => {
  if (typeof value !== 'string' || value.trim() === '') throw new Error(`${what} is missing.`)
  return value
}

function questions(input: Input): Question[] {
  // Anything but an array counts as no questions, and so ends in the same error as an empty one.
  const asked = Array.isArray(input.questions) ? (input.questions as Input[]) : []
  if (asked.length < 1 || asked.length > 4) throw new Error('Ask 1 to 4 questions.')
  const checked = asked.map(({ question, header, options, multiSelect }) => {
    const choices = Array.isArray(options) ? (options as Input[]) : []
    if (choices.length < 2 || choices.length > 4) throw new Error('Each question needs 2 to 4 options.')
    // Built anew field by field, so that nothing else from the input gets into the result.
    return {
      question: said(question, 'The text of a question'),
      header: said(header, 'The header of a question'),
      options: choices.map(choice => ({
        label: said(choice.label, 'The label of an option'),
        description: said(choice.description, 'The description of an option'),
      })),
      multiSelect: multiSelect === true,
    }
  })
  // Compared to the letter, by text alone: of three questions with two alike the set keeps 2, and
  // 2 < 3 throws.
  if (new Set(checked.map(({ question }) => question)).size < checked.length)
    throw new Error('Two questions are the same.')
  return checked
}

/**
 * The limits in `parameters` stand in `questions` as well, so change both together.
 */
export const questionTool: Tool = {
  name: 'AskUserQuestion',
  description:
    'Shows the person 1 to 4 questions with 2 to 4 options each. End your turn after it: the answer comes as the next message.',
  parameters: record(
    {
      questions: {
        type: 'array',
        minItems: 1,
        maxItems: 4,
        items: record(
          {
            question: string('The whole question'),
            header: string('One or two words'),
            options: {
              type: 'array',
              minItems: 2,
              maxItems: 4,
              items: record({ label: string('The choice'), description: string('What it means') }, [
                'label',
                'description',
              ]),
            },
            multiSelect: { type: 'boolean' },
          },
          ['question', 'header', 'options'],
        ),
      },
    },
    ['questions'],
  ),
  kind: 'look',
  leaves: 'entry',
  // `questions` throws before any JSON is made, and since this is async, the caller gets a
  // rejected promise.
  run: async (input, { callId }) =>
    JSON.stringify({ type: 'ask_user_question', version: 2, toolCallId: callId, questions: questions(input) }),
}
