// The runtime has rules for what a memory may hold, and refuses a change that breaks them with a long text for companions.
import { Refusal } from '../../bridge/refusal.ts'
import { messageOf } from '../../ground/message-of.ts'

const REFUSAL = /Memory validation\s+(?:failed|blocked)/
const TEXT_START = 'Memory validation'
const PROBLEMS_START = 'Fix these problems:'

export const isRefused = (failure: unknown) => REFUSAL.test(messageOf(failure))

/** The file is another than was expected. */
export const isMissed = (failure: unknown) => messageOf(failure).includes('was changed by somebody else at this moment')

/** A failure whose message is fit to show: of a refusal it names the problems, any other it repeats. */
export function describeMemoryError(failure: unknown): Error {
  const message = messageOf(failure)
  const start = message.indexOf(TEXT_START)
  if (start === -1) return new Error(message, { cause: failure })
  const refusal = message.slice(start)
  const marker = refusal.indexOf(PROBLEMS_START)
  const problems =
    marker === -1 ? refusal.replace(/^Memory validation failed:/, '') : refusal.slice(marker + PROBLEMS_START.length)
  const [firstParagraph] = problems.trim().split(/\r?\n[ \t]*\r?\n/)
  return new Refusal(`Letta's memory rules blocked this change. ${firstParagraph!.trim()}`, { cause: failure })
}
