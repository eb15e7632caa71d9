/*
 * Asks the questions of one step, the needed ones in plain sight and the others behind a fold. No
 * answer is kept here: each change goes up with its field's name and returns through the draft.
 * The kind of relationship is picked from chips instead of typed.
 */
import { useId, useState } from 'react'
import { Chip } from '../../ui/chip.tsx'
import { Field, TextArea } from '../../ui/forms/field.tsx'
import { ChevronRightIcon } from '../../ui/icons.tsx'
import { PageHeading } from './page-heading.tsx'
import {
  type CompanionDraft,
  type Field as FieldName,
  HEADINGS,
  initialDraft,
  QUESTIONS,
  type QuestionStep,
  questionOf,
  RELATIONSHIP_TYPES,
  STEP_FIELDS,
} from './questions.ts'

interface QuestionPageProps {
  step: QuestionStep
  draft: CompanionDraft
  onAnswer: (field: FieldName, answer: string) => void
}

export function QuestionPage({ step, draft, onAnswer }: QuestionPageProps) {
  const { title, text, more } = HEADINGS[step]
  // The relationship type has its own control, so it must not appear as a text field too.
  const fields = STEP_FIELDS[step].filter(field => field !== 'relationshipType')
  // On the relationship step nothing is needed, so its three text questions all land here and none
  // takes the keyboard.
  const optional = fields.filter(field => !questionOf(field).needed)
  // Worked out once, on mounting, so emptying an answer later doesn't fold the part away under the
  // person's hands. The prefilled continuity text alone leaves it closed; a foundation someone
  // typed opens it.
  const [isOpen, setOpen] = useState(() =>
    optional.some(field => draft[field].trim() !== '' && draft[field] !== initialDraft[field]),
  )
  const question = (field: FieldName, isFirst = false) => (
    <Question
      key={field}
      field={field}
      answer={draft[field]}
      isFirst={isFirst}
      onAnswer={answer => onAnswer(field, answer)}
    />
  )
  // The toggle handler brings the state in line with what the browser did on a click.
  return (
    <>
      <PageHeading title={title}>{text}</PageHeading>
      {step === 'relationship' && (
        <RelationshipType value={draft.relationshipType} onChange={type => onAnswer('relationshipType', type)} />
      )}
      {fields.filter(field => questionOf(field).needed).map((field, index) => question(field, index === 0))}
      <details open={isOpen} onToggle={event => setOpen(event.currentTarget.open)} className="group">
        <summary className="flex w-fit list-none items-center gap-1.5 rounded-control text-accent">
          <ChevronRightIcon className="transition-transform group-open:rotate-90" />
          {more}
        </summary>
        <div className="mt-5 flex flex-col gap-5">{optional.map(field => question(field))}</div>
      </details>
    </>
  )
}

interface QuestionProps {
  field: FieldName
  answer: string
  /** It has the keyboard when the page opens. */
  isFirst: boolean
  onAnswer: (answer: string) => void
}

function Question({ field, answer, isFirst, onAnswer }: QuestionProps) {
  const { label, hint, placeholder, long, needed } = questionOf(field)
  // Shared by both kinds of field. The autofocus mark is undefined rather than false, since React
  // would write false into a data attribute as text.
  const common = {
    label: needed ? `${label} (needed)` : label,
    hint,
    placeholder,
    value: answer,
    'data-autofocus': isFirst || undefined,
    onChange: (event: { target: { value: string } }) => onAnswer(event.target.value),
  }
  return long ? <TextArea rows={3} {...common} /> : <Field {...common} />
}

/**
 * A value that matches no chip leaves them all unpressed.
 */
function RelationshipType({ value, onChange }: { value: string; onChange: (type: string) => void }) {
  const id = useId()
  return (
    <fieldset aria-labelledby={id} className="flex min-w-0 flex-col gap-2">
      <span id={id} className="font-medium">
        {QUESTIONS.relationshipType.label}
      </span>
      <div className="flex flex-wrap gap-1.5">
        {RELATIONSHIP_TYPES.map(type => (
          <Chip key={type} pressed={type === value} onClick={() => onChange(type)}>
            {type}
          </Chip>
        ))}
      </div>
    </fieldset>
  )
}
