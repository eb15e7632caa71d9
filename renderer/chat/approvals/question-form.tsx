/*
 * Draws questions as a form and turns what is pressed or typed into one answer text for each
 * question. Choices and typed text live in a kept draft under the form's id, and the answers are
 * worked out from that draft on each render, so no second copy can fall behind. A lone question
 * with a single choice skips the draft: pressing an option answers it at once.
 */
import type { FormEvent } from 'react'
import { answerKey } from '../../store/kept-drafts.ts'
import { Button } from '../../ui/button.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { Eyebrow } from '../../ui/layout/prose.tsx'
import { useKeptForm } from '../../ui/use-kept-form.ts'

/** A question as it can be shown; whoever asks may leave out all but its text. */
export interface ShownQuestion {
  question: string
  header?: string
  options?: { label: string; description?: string }[]
  multiSelect?: boolean
}

/** By the question's place. */
interface Answers {
  /**
   * Labels in the order of pressing; a question with a single choice holds one at most.
   */
  chosen: Record<number, string[]>
  typed: Record<number, string>
}

interface QuestionFormProps {
  /** Of the request. What is answered in part is kept under it. */
  id: string
  questions: ShownQuestion[]
  /** By the question's text. */
  onAnswer: (answers: Record<string, string>) => void
  onSkip: () => void
}

/** The companion's questions with their choices: in the approval panel and in the transcript. */
export function QuestionForm({ id, questions, onAnswer, onSkip }: QuestionFormProps) {
  const { draft, change } = useKeptForm<Answers>(answerKey(id))
  // Nothing is kept before the first change, so both records start out empty.
  const { chosen = {}, typed = {} }: Partial<Answers> = draft ?? {}
  // Typed text wins over the choices: with Early and Late pressed the answer is "Early, Late", and
  // once "Noon" is typed it is "Noon". Typed blanks are trimmed to nothing and let the choices
  // count again.
  const answers = questions.map((_, index) => typed[index]?.trim() || (chosen[index] ?? []).join(', '))
  const complete = answers.every(answer => answer !== '')

  function choose(index: number, label: string) {
    const { question, multiSelect } = questions[index]!
    if (questions.length === 1 && !multiSelect) return onAnswer({ [question]: label })
    const before = chosen[index] ?? []
    const others = before.filter(one => one !== label)
    // Equal lengths mean that the label wasn't among the chosen ones, so it is added at the end;
    // otherwise the press takes it out. This serves only questions with several choices: a single
    // choice is set to the pressed label, and a second press leaves it chosen.
    const added = others.length === before.length ? [...before, label] : others
    change({ chosen: { ...chosen, [index]: multiSelect ? added : [label] } })
  }
  function submit(event: FormEvent) {
    event.preventDefault()
    // Checked here as well as on the button, so that no way of submitting hands on an empty
    // answer.
    if (complete) onAnswer(Object.fromEntries(questions.map(({ question }, index) => [question, answers[index]!])))
  }

  return (
    <form onSubmit={submit} className="flex min-h-0 flex-col gap-3 [@media(max-height:600px)]:shrink-0">
      <div className="-mx-1 flex min-h-0 flex-col gap-5 overflow-y-auto px-1 py-0.5 [@media(max-height:600px)]:shrink-0">
        {questions.map(({ question, header, options = [], multiSelect }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and two may read alike
          <fieldset key={index} className="flex min-w-0 flex-col gap-2">
            <legend className="mb-2 w-full leading-normal">
              {header && <Eyebrow>{header}</Eyebrow>}
              <span className="block font-semibold">{question}</span>
              {multiSelect && <span className="block text-quiet text-sm">Choose any that apply.</span>}
            </legend>
            {options.map(({ label, description }) => (
              <button
                key={label}
                type="button"
                aria-pressed={chosen[index]?.includes(label) ?? false}
                onClick={() => choose(index, label)}
                className="rounded-box border border-line-strong px-3 py-2 text-start leading-normal transition-colors hover:border-line-hover hover:bg-hover aria-pressed:border-accent aria-pressed:bg-chosen"
              >
                <span className="block font-medium">{label}</span>
                {description && <span className="block text-quiet text-sm">{description}</span>}
              </button>
            ))}
            <Field
              quietLabel
              label={`Your own answer to: ${question}`}
              placeholder="Or type your own answer"
              value={typed[index] ?? ''}
              onChange={event => change({ typed: { ...typed, [index]: event.target.value } })}
            />
          </fieldset>
        ))}
      </div>
      <div className="flex gap-2">
        <Button type="submit" look="first" disabled={!complete}>
          Send answer
        </Button>
        <Button onClick={onSkip}>Skip</Button>
      </div>
    </form>
  )
}
