// Questions that a companion put through its runtime, and the message that carries the person's answers back.
import { parseJson } from '../../../ground/parse-json.ts'
import '../rules-without-eval.ts'
import { z } from 'zod'
import { withoutAttachedFiles } from '../../../bridge/chat/message-markup.ts'

const label = z.string().min(1)

/**
 * Loose objects keep fields that aren't named here, so what else the runtime says about a question
 * goes back with the answer.
 */
const question = z.looseObject({
  question: label,
  header: label,
  options: z
    .array(z.looseObject({ label, description: label }))
    .min(2)
    .max(4),
  multiSelect: z.boolean().optional(),
})

/** Each answer is named by its question's text. */
const questions = z
  .array(question)
  .min(1)
  .max(4)
  .refine(all => new Set(all.map(one => one.question)).size === all.length)

/**
 * The receipt and the response share these fields, so an answer repeats the questions in full and
 * can be understood without the receipt.
 */
const asked = { version: z.literal(2), toolCallId: label, questions }
const receipt = z.object({ type: z.literal('ask_user_question'), ...asked })

const reply = z.object({ type: z.literal('ask_user_question_response'), ...asked })
/**
 * The answers must match the questions exactly. Question texts are unique, so an equal count and a
 * key for each question leave no room for a strange key: with "One?" and "Two?", a third answer
 * fails the count, and a wrong name fails the lookup.
 */
const response = z.discriminatedUnion('status', [
  reply.extend({ status: z.literal('dismissed'), answers: z.never().optional() }),
  reply
    .extend({ status: z.literal('answered'), answers: z.record(z.string(), label) })
    .refine(
      ({ questions, answers }) =>
        Object.keys(answers).length === questions.length &&
        questions.every(one => Object.hasOwn(answers, one.question)),
    ),
])

export type AskedQuestion = z.output<typeof question>
export type QuestionReceipt = z.output<typeof receipt>
export type QuestionResponse = z.output<typeof response>

const OPENING = '<task-notification>'
const CLOSING = '</task-notification>'
const RESPONSE = /<ask-user-question-response>([\s\S]*?)<\/ask-user-question-response>/

/**
 * The ampersand goes first here and last in the reverse. A typed `&lt;` becomes `&amp;lt;` and
 * then `&lt;` again; in another order it would come back as `<`.
 */
const escapeXml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
const unescapeXml = (text: string) => text.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&')

/** What the question tool's result asks, as its JSON text or as a record. */
export const parseAskUserQuestionReceipt = (result: unknown): QuestionReceipt | undefined =>
  receipt.safeParse(typeof result === 'string' ? parseJson(result) : result).data

/** Null answers mean that the person skipped the questions. */
export function prepareAskUserQuestionNotif(
  toolCallId: string,
  questions: AskedQuestion[],
  answers: Record<string, string> | null,
): string {
  const record = {
    type: 'ask_user_question_response',
    version: 2,
    toolCallId,
    questions,
    ...(answers ? { status: 'answered', answers } : { status: 'dismissed' }),
  }
  // The record passes the same schema that reads it later, so an incomplete set of answers throws
  // here and isn't sent as a message that the reader would ignore.
  if (!response.safeParse(record).success) throw new Error('Invalid AskUserQuestion response')
  return [
    OPENING,
    `<task-id>${escapeXml(toolCallId)}</task-id>`,
    `<summary>User ${record.status} your questions.</summary>`,
    `<ask-user-question-response>${escapeXml(JSON.stringify(record))}</ask-user-question-response>`,
    CLOSING,
  ].join('\n')
}

/** Every answer that a user's message carries, in their order. */
export function parseAskUserQuestionNotif(text: string): QuestionResponse[] {
  if (!text.includes('<ask-user-question-response>')) return []
  // What precedes the first opening tag is dropped. Attached files are taken out before the split,
  // so a notification quoted in one doesn't count as an answer.
  const [, ...begun] = withoutAttachedFiles(text).split(OPENING)
  return begun.flatMap(rest => {
    const end = rest.indexOf(CLOSING)
    // The search ends at this piece's own closing tag, so a notification that was cut off gives
    // nothing.
    const json = end === -1 ? undefined : RESPONSE.exec(rest.slice(0, end))?.[1]
    // Broken JSON or a failed schema becomes an empty list, which `flatMap` leaves out, so one bad
    // response doesn't hide the others.
    return (json && response.safeParse(parseJson(unescapeXml(json))).data) || []
  })
}
