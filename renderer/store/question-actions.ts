/*
 * Supplies the question actions as a stub: answering changes no state.
 */
import type { QuestionActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const questionActions = (_tools: StoreTools): QuestionActions => ({
  answerQuestion() {},
})
