/*
 * Asks one question during a sign-in and hands the trimmed answer to its owner. An empty field is
 * handed on as ''.
 */
import { type FormEvent, useState } from 'react'
import { Button } from '../ui/button.tsx'
import { Field } from '../ui/forms/field.tsx'

interface SignInQuestionProps {
  question: string
  onAnswer: (line: string) => void
}

export function SignInQuestion({ question, onAnswer }: SignInQuestionProps) {
  const [typed, setTyped] = useState('')
  function send(event: FormEvent) {
    event.preventDefault()
    onAnswer(typed.trim())
    // The owner keys this form by its question, so the same question asked again keeps this
    // instance; clearing here gives it an empty field.
    setTyped('')
  }
  return (
    <form onSubmit={send} className="flex w-full items-end gap-2">
      <Field
        label={question}
        code
        autoFocus
        className="min-w-0 flex-1"
        value={typed}
        onChange={event => setTyped(event.target.value)}
      />
      <Button type="submit">Send</Button>
    </form>
  )
}
