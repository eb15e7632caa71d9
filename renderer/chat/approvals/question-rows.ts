// Questions that came as a tool's result, and the person's answers that came as messages.

import type { ShownRow } from '../../store/rows/rows.ts'
import {
  parseAskUserQuestionNotif,
  parseAskUserQuestionReceipt,
  type QuestionReceipt,
  type QuestionResponse,
} from '../../store/sending/question-answers.ts'

const receipts = new WeakMap<ShownRow, QuestionReceipt | null>()

/** What a row asks; reading it again costs nothing. */
export function questionsOf(row: ShownRow): QuestionReceipt | undefined {
  if (row.kind !== 'tool_call' || (row.toolName !== 'AskUserQuestion' && row.toolName !== 'AskUserQuestionAsync'))
    return
  const known = receipts.get(row)
  if (known !== undefined) return known ?? undefined
  const read = row.result && parseAskUserQuestionReceipt(row.result.content)
  receipts.set(row, read ?? null)
  return read
}

/** By the id of the call that asked. One that waits in the queue was given, too: a second would do its work twice. */
export function questionAnswers(
  rows: readonly ShownRow[],
  queue: readonly { text: string }[],
): Map<string, QuestionResponse> {
  const answers = new Map<string, QuestionResponse>()
  const read = (text: string) => {
    for (const response of parseAskUserQuestionNotif(text)) answers.set(response.toolCallId, response)
  }
  for (const row of rows) if (row.kind === 'user') read(row.text)
  for (const { text } of queue) read(text)
  return answers
}
