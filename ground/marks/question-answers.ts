// What the person answers to their companion's questions stands in the result of the call that asked.
export const QUESTION_TOOL_NAME = 'ask_user_question'

const ANSWERED = 'The user answered:\n'

export const withAnswers = (answers: string) => ANSWERED + answers

/** The questions with their answers; null for any other result. */
export const answersIn = (toolName: string, result: string): string | null =>
  toolName === QUESTION_TOOL_NAME && result.startsWith(ANSWERED) ? result.slice(ANSWERED.length) : null
