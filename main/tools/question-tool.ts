// Lets a companion put a few multiple-choice questions to the person and go on with the answers.
import { type PermissionAnswer, UNANSWERED } from '#letta-client'
import { QUESTION_TOOL_NAME, withAnswers } from '../../ground/marks/question-answers.ts'
import { type AgentTool, errorResult, textResult } from './agent-tool.ts'

/** Denies a question with whose reply the person's line was lost. The reply itself may go on. */
export const LINE_LOST = 'The connection was lost.'

/** As the companion wrote it; further fields come along. */
interface Question {
  /**
   * Also the key under which the person's answer comes back, so it must reach them unchanged.
   */
  question: string
  options?: unknown[]
}

/**
 * What is handed to the person. Further fields are allowed beside the questions, though the tool
 * itself passes only these.
 */
export interface QuestionSet {
  questions: Question[]
  [field: string]: unknown
}

/** Waits for the person, however long that takes. */
export type AskPerson = (toolCallId: string, set: QuestionSet) => Promise<PermissionAnswer>

const text = (description: string) => ({ type: 'string', description })

/**
 * Tells the model what to send. Nothing in this schema is enforced here: execute checks the
 * arguments again with parseQuestions, which is less strict about options.
 */
const parameters = {
  type: 'object',
  properties: {
    questions: {
      type: 'array',
      minItems: 1,
      maxItems: 4,
      description: '1-4 questions to ask the user at once.',
      items: {
        type: 'object',
        properties: {
          question: text('The full question, ending with a question mark.'),
          header: text('A very short label for the question (a few words).'),
          options: {
            type: 'array',
            minItems: 2,
            maxItems: 4,
            description: '2-4 choices. The user can always type their own answer instead.',
            items: {
              type: 'object',
              properties: {
                label: text('The choice, in 1-5 words.'),
                description: text('What choosing it means.'),
              },
              required: ['label'],
            },
          },
          multiSelect: { type: 'boolean', description: 'Allow choosing more than one option.' },
        },
        required: ['question', 'options'],
      },
    },
  },
  required: ['questions'],
}

export const createQuestionTool = (ask: AskPerson): AgentTool => ({
  name: QUESTION_TOOL_NAME,
  label: 'Ask the user',
  description:
    "Ask the user one to four multiple-choice questions and wait for their answer. Use it when you need the user's choice or preference before continuing. Each question offers 2-4 options; the user can also type their own answer or skip. The result contains their answers.",
  parameters,
  leaves: 'question',
  // Wrong arguments and a lost line come back as error results, not exceptions. The call stays
  // pending until the person has replied.
  async execute(toolCallId, args) {
    // Checked before asking, so the person never sees a malformed set.
    const questions = parseQuestions(args)
    if (!questions) return errorResult('Expected 1-4 questions, each with a question and 2-4 options.')
    const answer = await ask(toolCallId, { questions })
    // The runtime's own question stays in the chat, whatever becomes of the line.
    if (answer.behavior === 'deny' && answer.message === LINE_LOST) return errorResult(UNANSWERED)
    // A skipped or cancelled question is an ordinary result, so that the companion can go on from
    // it.
    return textResult(answerText(questions, answer))
  },
})

/**
 * Gives the companion's own objects back, not copies, so fields such as header and multiSelect
 * come along. One bad question refuses the whole set.
 */
function parseQuestions(args: Record<string, unknown> | undefined): Question[] | undefined {
  const questions = args?.questions
  if (!Array.isArray(questions) || questions.length < 1 || questions.length > 4) return undefined
  return questions.every(isQuestion) ? questions : undefined
}

function isQuestion(value: unknown): value is Question {
  if (typeof value !== 'object' || value === null) return false
  const { question, options } = value as Partial<Question>
  // Options may be missing, but if given they must be a list; their number and content aren't
  // looked at.
  return typeof question === 'string' && question.trim() !== '' && (options === undefined || Array.isArray(options))
}

function answerText(questions: Question[], answer: PermissionAnswer): string {
  if (answer.behavior === 'deny') {
    // Only the wording tells a cancelled turn from a skipped question: "Stopped by the user." and
    // "The turn ended." count as cancelled, any other message as skipped.
    return /stopped|ended/i.test(answer.message)
      ? 'The question was cancelled before the user answered.'
      : 'The user skipped the question without answering.'
  }
  // An allowed reply may carry no answers at all; each question then gets "(no answer)".
  const answers = (answer.updatedInput?.answers ?? {}) as Record<string, unknown>
  const lines = questions.flatMap(({ question }) => {
    // Answers are looked up by the full text of the question. Only own keys count, or a question
    // called "constructor" would find an inherited function.
    const given = Object.hasOwn(answers, question) ? answers[question] : undefined
    // " Green " becomes "Green", while blank text or a value that is no string, such as 7, becomes
    // "(no answer)".
    return [`- ${question}`, `  Answer: ${(typeof given === 'string' && given.trim()) || '(no answer)'}`]
  })
  return withAnswers(lines.join('\n'))
}
