/*
 * Shows a tool call's questions in the transcript as a form while no answer is passed in, and as
 * one quiet line once there is one. Sending and skipping go through the same store action, where
 * null in place of the answers means a skip.
 */
import { useEffect } from 'react'
import { answerKey, storeDraft, storedDraft } from '../../store/kept-drafts.ts'
import type { QuestionReceipt, QuestionResponse } from '../../store/sending/question-answers.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { CheckIcon } from '../../ui/icons.tsx'
import { QuestionForm } from './question-form.tsx'

/** Questions that wait in the transcript until the person's answer stands there too. */
export function QuestionCard({ receipt, answer }: { receipt: QuestionReceipt; answer?: QuestionResponse }) {
  const answerQuestion = useAppStore(state => state.answerQuestion)
  const { toolCallId, questions } = receipt
  // Not every model gives its calls ids that no other chat has.
  const id = useAppStore(({ activeId }) => `${activeId} ${toolCallId}`)
  const answered = answer !== undefined
  // Stands above the early return because hooks must run in the same order on each render. Once an
  // answer is there, a draft left half filled under this id is of no more use and goes.
  useEffect(() => {
    const key = answerKey(id)
    if (answered && storedDraft(key) !== null) storeDraft(key, null)
  }, [id, answered])
  if (answer)
    return (
      <p className="flex items-center gap-2 text-quiet text-sm">
        <CheckIcon size={14} />
        {answer.status === 'answered' ? "You answered the agent's questions" : "You skipped the agent's questions"}
      </p>
    )
  return (
    <div className="rounded-sheet border border-line-strong bg-card px-4 py-3.5 shadow-lifted">
      <QuestionForm
        id={id}
        questions={questions}
        onAnswer={answers => answerQuestion(toolCallId, questions, answers)}
        onSkip={() => answerQuestion(toolCallId, questions, null)}
      />
    </div>
  )
}
