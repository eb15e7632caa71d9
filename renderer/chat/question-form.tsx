import type { AskedQuestion } from '../store/question-answers.ts'
import { Button } from '../ui/button.tsx'

interface QuestionFormProps {
  questions: AskedQuestion[]
  /** By the question's text. */
  onAnswer: (answers: Record<string, string>) => void
  onSkip: () => void
}

/** The companion's questions with their choices: in the approval panel and in the transcript. */
export function QuestionForm({ questions, onSkip }: QuestionFormProps) {
  return (
    <div className="flex flex-col gap-2">
      {questions.map(({ question }) => (
        <p key={question}>{question}</p>
      ))}
      <Button small onClick={onSkip}>
        Skip
      </Button>
    </div>
  )
}
